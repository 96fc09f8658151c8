#pragma once

#include <memory>

#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/String.h"
#include "EngineCore/LowLevel/Resource/RefCounter.h"
#include "EngineCore/LowLevel/Resource/ResourceRef.h"

namespace Corvane::EngineCore {

class EditionData;
class ResourceFactory;

/// Base of everything that is loaded by kind and name.
class Resource : public RefCounter {
public:
    enum Type : uint8_t {
        kNoType = 0,
        kTexture = 1,
        kMesh = 2,
        kMaterial = 3,
        kFont = 4,
        kScript = 5,
        kAIModel = 8,
        kAnimClip = 9,
        kAnimBank = 10,
        kSkeleton = 11,
        kSound = 12,
        kMusic = 13,
        kParticleSystem = 14,
        kCursor = 15,
        kMovie = 16,
        kTextureClip = 17,
        kSoundBank = 18,
        kHUDTemplate = 19,
        kPolygonTrail = 20,
        kTextureCube = 21,
        kRenderMap = 22,
        kHeightMap = 23,
        kPixelMap = 24,
        kTypeCount = 25,
    };
    enum Flags : uint8_t {
        kCanBeSaved = 0x02,
        kModified = 0x04,  ///< since it was loaded or saved; an editor that writes to fields sets it
        kPersistent = 0x08,
        kMissing = 0x10,  ///< only bears the name of what a file refers to; see `ResourceFactory`
    };
    /// Begins the name of a resource that the authoring tool is importing; never stored.
    static constexpr const char* kImportMarker = "@@ImPOrT@@";

    Type GetType() const { return m_type; }
    const String& GetName() const { return m_name; }
    /// The name without the import marker.
    String GetNameForSave() const;
    /// The factory finds a persistent resource under its new name from now on. One that another loaded
    /// resource has is refused, with a warning.
    virtual void SetName(const String& name);

    bool HasFlag(Flags flag) const { return m_flags & flag; }
    void SetFlag(Flags flag, bool value) { m_flags = value ? m_flags | flag : m_flags & ~flag; }
    virtual bool HasBeenModified() const { return HasFlag(kModified); }

    /// Appends what this resource refers to, of one kind or of every kind; tells whether it added any.
    virtual bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const;
    /// Appends this resource itself, if it is what such a search is for; tells whether it did.
    bool AddReference(uint32_t type, ResourceRefs& refs, bool onlyModified) const;
    virtual uint32_t ComputeDeviceMemoryUsed() const { return 0; }
    virtual uint32_t ComputeSystemMemoryUsed() const { return 0; }

    virtual bool Load() { return false; }
    virtual bool Reload() { return Load(); }
    virtual bool Save() { return false; }
    /// Called once per drawn frame for a pending resource, until it answers true.
    virtual bool FinishLoading() { return true; }
    virtual bool CheckIntegrity() { return true; }
    /// Copies the resource's files to those of a new name, with what has been modified since.
    virtual bool Duplicate(const String& newName);

    void Release() override;

    /// The one factory of the engine.
    static ResourceFactory* GetFactory();

    /// The resource's file without looking at its content; the kind's own extension unless one is given.
    /// Without `binary` the first text read is the whole file. Of a streamed one nothing may have arrived
    /// yet.
    bool OpenForLoad(File& file, bool binary, const char* extension = nullptr, bool streamed = false) const;
    bool OpenForSave(File& file, bool binary) const;
    /// Every engine file begins with a tag and a version. A version above `newestVersion` loads with a
    /// warning.
    bool OpenForLoadAndCheckHeader(File& file, uint8_t& version, uint8_t newestVersion);
    bool OpenForSaveAndSaveHeader(File& file, uint8_t version) const;

    /// Only resources of the editor have edition data.
    EditionData* GetEditionData() const { return m_editionData.get(); }
    void LoadEditionData();
    bool SaveEditionData();

protected:
    explicit Resource(Type type);
    ~Resource() override;

    /// For the `Create` of each kind: null without memory, with an error that names the kind.
    template <typename T>
    static Ref<T> TakeNew(T* resource, const char* kind) {
        if (!resource) Log::ErrorF(Log::kGeneral, "Not enougth memory to allocate %s", kind);
        return Ref<T>::Adopt(resource);
    }
    /// For setters: changes a member, and marks the resource as modified.
    template <typename T, typename Value>
    void Set(T& member, Value value) {
        member = value;
        SetFlag(kModified, true);
    }

private:
    String GetEditionPath(const String& name) const;

    Type m_type;
    uint8_t m_flags = 0;
    uint8_t m_headerKind;
    String m_name;
    std::unique_ptr<EditionData> m_editionData;
};

}  // namespace Corvane::EngineCore
