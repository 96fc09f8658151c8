#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

/// The registry of all resources by kind and name.
class ResourceFactory : public Allocated<Memory::kGeneral> {
public:
    /// Makes an empty resource of a kind, with one reference, or null.
    using Creator = Resource* (*)();

    ResourceFactory();
    ~ResourceFactory();
    static ResourceFactory* GetInstance();

    /// The layer that knows a kind's class tells how to make one.
    void SetCreator(Resource::Type type, Creator creator);

    /// "Resources/", and below it the folder and the file endings of each kind.
    static const char* GetRootFolder();
    static const char* GetFolder(Resource::Type type);
    static uint32_t GetExtensionCount(Resource::Type type);
    static const char* GetExtension(Resource::Type type, uint32_t index = 0);
    /// The kind whose files have this ending, or `kNoType`.
    static Resource::Type GetTypeByExtension(const String& extension);

    /// The resource with a reference for the caller, loaded when needed; null, with a warning, when there is none.
    Resource* GetResource(Resource::Type type, const String& name);
    /// The same as a smart pointer of the kind's class.
    template <typename T>
    Ref<T> Get(Resource::Type type, const String& name) {
        return Ref<T>::Adopt(static_cast<T*>(GetResource(type, name)));
    }
    /// The loaded resource or null; adds no reference.
    Resource* SearchResource(Resource::Type type, const String& name) const;

    /// Unnamed resources, with one reference for the caller.
    Resource* CreateTemporaryResource(Resource::Type type);
    Resource* CreatePersistantResource(Resource::Type type, const String& name);
    Resource* DuplicatePersistantResource(Resource::Type type, const String& oldName, const String& newName);

    const Array<Resource*>& GetTemporaryResources(Resource::Type type) const { return m_temporary[type]; }
    const StringHashTable<Resource*>& GetPersistentResources(Resource::Type type) const { return m_persistent[type]; }

    /// Resources whose loading goes on in the frames to come.
    void AddPendingResource(Resource* resource);
    void UpdatePendingResources();
    bool HasPendingResources() const { return !m_pending.IsEmpty(); }

private:
    friend class Resource;

    /// The resource is being destroyed.
    void Forget(Resource* resource);
    Resource* Create(Resource::Type type) const;

    Creator m_creators[Resource::kTypeCount] = {};
    StringHashTable<Resource*> m_persistent[Resource::kTypeCount];
    Array<Resource*> m_temporary[Resource::kTypeCount];
    Array<Ref<Resource>> m_pending;
};

}  // namespace Corvane::EngineCore
