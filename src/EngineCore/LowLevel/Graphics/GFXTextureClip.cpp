#include "EngineCore/LowLevel/Graphics/GFXTextureClip.h"

#include <cmath>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

/// Version 1 had no duration.
constexpr uint8_t kVersion = 2;

}  // namespace

Ref<GFXTextureClip> GFXTextureClip::Create() {
    return TakeNew(new GFXTextureClip, "texture clip.");
}

bool GFXTextureClip::AddTexture(GFXTexture* texture) {
    return texture && m_textures.Add(texture) != m_textures.kNone;
}

void GFXTextureClip::RemoveTexture(GFXTexture* texture) {
    while (m_textures.Remove(texture)) {
    }
}

GFXTexture* GFXTextureClip::GetTextureAtTime(double seconds) const {
    if (m_textures.IsEmpty()) return nullptr;
    const double passes = seconds * Math::InvIfNotNull(m_duration);
    const float position = float(passes - std::floor(passes)) * float(m_textures.GetCount());
    return m_textures[position < float(m_textures.GetCount()) ? uint32_t(position) : 0];
}

bool GFXTextureClip::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const {
    bool hasAdded = false;
    for (const GFXTexture* texture : m_textures) hasAdded |= texture->AddReference(type, refs, onlyModified);
    return hasAdded;
}

bool GFXTextureClip::Load() {
    File file;
    uint8_t version;
    if (!OpenForLoadAndCheckHeader(file, version, kVersion)) return false;
    uint32_t count;
    for (file >> count; count > 0 && !file.HasOverrun(); --count) {
        String name;
        file >> name;
        const auto texture = GetFactory()->GetReferenced<GFXTexture>(kTexture, name);
        if (!AddTexture(texture)) Log::Warning(Log::kLoadSave, "Could not load texture");
    }
    if (version >= 2) file >> m_duration;
    SetFlag(kModified, false);
    return !file.HasOverrun();
}

bool GFXTextureClip::Reload() {
    RemoveAllTextures();
    return Load();
}

bool GFXTextureClip::Save() {
    File file;
    if (!OpenForSaveAndSaveHeader(file, kVersion)) return false;
    file << m_textures.GetCount();
    for (const GFXTexture* texture : m_textures) file << texture->GetNameForSave();
    file << m_duration;
    if (!file.Close()) return false;
    SetFlag(kModified, false);
    return true;
}

}  // namespace Corvane::EngineCore
