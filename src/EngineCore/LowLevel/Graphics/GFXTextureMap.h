#pragma once

#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

class GFXTexture;

/// What a surface or a projector shows: a texture, or a resource that gives one. Files refer to it by its
/// name. One that can't be found keeps its type and name, so that they are there in the next file, too.
class GFXTextureMap {
public:
    /// The numbers by which files and scripts know them.
    enum Type : uint8_t {
        kNone = 0,
        kTexture = 1,
        kTextureClip = 2,
        kRenderMap = 3,
        kMovie = 4,
        kPixelMap = 5,
        kTypeCount = 6,
    };

    /// A resource that gives no texture counts as none.
    GFXTextureMap& operator=(Resource* resource);

    /// Null also for one that could not be found.
    operator Resource*() const { return m_resource; }
    Resource* operator->() const { return m_resource; }
    Type GetType() const { return m_type; }
    /// What there is to see at a time; may be null at any time.
    GFXTexture* GetTexture(double seconds) const;

    /// The map itself, and what it refers to.
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const;

    // These read and write the name. The type stands elsewhere in a file, if there is a choice.

    /// One that is not needed isn't looked for, and stays a name.
    void Load(File& file, Type type, bool isNeeded = true);
    void Save(File& file) const;

private:
    Type m_type = kNone;
    Ref<Resource> m_resource;
    /// As it stands in the file; counts while there is no resource.
    String m_name;
};

}  // namespace Corvane::EngineCore
