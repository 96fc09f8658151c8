#pragma once

#include <chrono>
#include <functional>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

/// The registry of all resources by kind and name. It belongs to the main thread; any thread may call the
/// static functions about folders, endings and paths.
class ResourceFactory : public Allocated<Memory::kGeneral> {
public:
    /// Makes an empty resource of a kind, with one reference, or null.
    using Creator = Resource* (*)();
    /// Puts a file into the host's cache, where resources are found from then on.
    using CacheWriter = std::function<bool(const String& fileName, const Buffer& file)>;

    ResourceFactory();
    ~ResourceFactory();
    static ResourceFactory* GetInstance();

    /// The layer that knows a kind's class tells how to make one.
    void SetCreator(Resource::Type type, Creator creator);
    template <typename T>
    void SetCreator(Resource::Type type) {
        SetCreator(type, []() -> Resource* { return T::Create().Detach(); });
    }
    /// The kernel knows the cache.
    void SetCacheWriter(CacheWriter writer) { m_cacheWriter = std::move(writer); }

    /// "Resources/", and below it the folder and the file endings of each kind. An unknown kind logs a
    /// warning.
    static const char* GetRootFolder() { return "Resources/"; }
    static const char* GetFolder(Resource::Type type);
    static uint32_t GetExtensionCount(Resource::Type type);
    static const char* GetExtension(Resource::Type type, uint32_t index = 0);
    /// The kind whose files have this ending, in any case, or `kNoType`.
    static Resource::Type GetTypeByExtension(const String& extension);
    /// The path of a resource's file below the work path: the folders in its name stand before "Resources/".
    /// With the kind's own ending unless one is given.
    static String GetFilePath(Resource::Type type, const String& name, const char* extension = nullptr);

    /// The resource with a reference for the caller, loaded when needed; null, with a warning, when there is
    /// none. Names are complete.
    Resource* GetResource(Resource::Type type, const String& name);
    /// The same as a smart pointer of the kind's class.
    template <typename T>
    Ref<T> Get(Resource::Type type, const String& name) {
        return Ref<T>::Adopt(static_cast<T*>(GetResource(type, name)));
    }
    /// What a script or the file that is being read names.
    template <typename T>
    Ref<T> GetNamed(Resource::Type type, const String& name) {
        return Get<T>(type, GetReferencedName(type, name));
    }
    /// The same for a link that is saved again. Lest the editor lose it, there an empty resource with the
    /// flag `kMissing` stands for one that can't be loaded. Nobody else finds that, and it has no file.
    template <typename T>
    Ref<T> GetReferenced(Resource::Type type, const String& name) {
        const Ref<T> resource = GetNamed<T>(type, name);
        return resource ? resource : Ref<T>::Adopt(static_cast<T*>(CreateMissingResource(type, name)));
    }
    /// The complete name of what is named there. See `EngineEnvironment::FindName`.
    String GetReferencedName(Resource::Type type, const String& name) const;
    /// The loaded resource or null; adds no reference.
    Resource* SearchResource(Resource::Type type, const String& name) const;
    /// Takes a resource out of the lists: whoever asks for its name next gets a new one, from the file.
    void Forget(Resource* resource);

    // These give a resource with one reference for the caller, or null.

    /// An empty resource that can't be found by name.
    Resource* CreateTemporaryResource(Resource::Type type);
    /// An empty resource of a name that no loaded one has.
    Resource* CreatePersistantResource(Resource::Type type, const String& name);
    /// A copy of a resource and its files under a name that no loaded one has.
    Resource* DuplicatePersistantResource(Resource::Type type, const String& oldName, const String& newName);

    /// Gives a resource a file that the running game has made. A loaded one changes at once.
    bool SaveInCache(Resource::Type type, const String& name, const String& fileName, const Buffer& file);

    const Array<Resource*>& GetTemporaryResources(Resource::Type type) const { return m_temporary[type]; }

    /// Resources whose loading goes on in the frames to come.
    void AddPendingResource(Resource* resource);
    /// Finishes what can be. The first one that takes longer than the time given is the last.
    void UpdatePendingResources(std::chrono::milliseconds time = std::chrono::hours(1));
    bool HasPendingResources() const { return !m_pending.IsEmpty(); }

private:
    friend class Resource;

    /// Enters a persistent resource under its name.
    void Register(Resource* resource);
    Resource* Create(Resource::Type type) const;
    /// Null in the player.
    Resource* CreateMissingResource(Resource::Type type, const String& name) const;

    Creator m_creators[Resource::kTypeCount] = {};
    CacheWriter m_cacheWriter;
    StringHashTable<Resource*> m_persistent[Resource::kTypeCount];
    Array<Resource*> m_temporary[Resource::kTypeCount];
    Array<Ref<Resource>> m_pending;
};

}  // namespace Corvane::EngineCore
