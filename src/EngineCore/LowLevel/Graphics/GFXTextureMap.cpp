#include "EngineCore/LowLevel/Graphics/GFXTextureMap.h"

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXMovie.h"
#include "EngineCore/LowLevel/Graphics/GFXPixelMap.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderMap.h"
#include "EngineCore/LowLevel/Graphics/GFXTextureClip.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

constexpr struct {
    Resource::Type resourceType;
    const char* name;
} kTypes[GFXTextureMap::kTypeCount] = {
    {Resource::kNoType, ""},
    {Resource::kTexture, "texture"},
    {Resource::kTextureClip, "texture clip"},
    {Resource::kRenderMap, "render map"},
    {Resource::kMovie, "movie"},
    {Resource::kPixelMap, "pixel map"},
};

}  // namespace

GFXTextureMap& GFXTextureMap::operator=(Resource* resource) {
    m_type = kNone;
    for (uint8_t type = kTexture; resource && type < kTypeCount; ++type) {
        if (kTypes[type].resourceType == resource->GetType()) m_type = Type(type);
    }
    m_resource = m_type == kNone ? nullptr : resource;
    m_name.Empty();
    return *this;
}

GFXTexture* GFXTextureMap::GetTexture(double seconds) const {
    if (!m_resource) return nullptr;
    switch (m_type) {
        case kTexture:
            return static_cast<GFXTexture*>(m_resource.Get());
        case kTextureClip:
            return static_cast<GFXTextureClip*>(m_resource.Get())->GetTextureAtTime(seconds);
        case kRenderMap:
            return static_cast<GFXRenderMap*>(m_resource.Get())->GetColorTexture();
        case kMovie:
            return static_cast<GFXMovie*>(m_resource.Get())->GetTexture();
        case kPixelMap:
            return static_cast<GFXPixelMap*>(m_resource.Get())->GetTexture();
        default:
            return nullptr;
    }
}

bool GFXTextureMap::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const {
    if (!m_resource) return false;
    const bool isNew = m_resource->AddReference(type, refs, onlyModified);
    return m_resource->SearchReferencedResources(type, refs, onlyModified) || isNew;
}

void GFXTextureMap::Load(File& file, Type type, bool isNeeded) {
    *this = nullptr;
    file >> m_name;
    if (type < kTypeCount) m_type = type;
    if (m_type == kNone || m_name.IsEmpty() || !isNeeded) return;
    m_resource = Resource::GetFactory()->GetNamed<Resource>(kTypes[type].resourceType, m_name);
    if (!m_resource)
        Log::WarningF(Log::kLoadSave, "Could not load %s : '%s'", kTypes[type].name, m_name.GetText());
}

void GFXTextureMap::Save(File& file) const {
    file << (m_resource ? m_resource->GetNameForSave() : m_name);
}

}  // namespace Corvane::EngineCore
