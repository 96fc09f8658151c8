#include "EngineCore/LowLevel/Graphics/GFXEffect.h"

#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

void GFXEffect::Stop() {
    Clear();
    m_isPaused = m_mustRestart = true;
}

void GFXEffect::SetResource(Resource* resource) {
    if (resource == m_resource) return;
    m_resource = resource;
    if (!resource)
        Clear();
    else if (!StartsByItself())
        Stop();
}

bool GFXEffect::Load(File& file) {
    if (!file.BeginReadSection()) return false;
    uint8_t version;
    String name;
    file >> version >> name;
    LoadPlace(file);
    file.EndReadSection();
    if (name.IsEmpty()) return false;
    SetResource(Resource::GetFactory()->GetReferenced<Resource>(m_type, name));
    // An empty particle system has particles all the same.
    if (m_resource && m_resource->HasFlag(Resource::kMissing)) Stop();
    return m_resource;
}

bool GFXEffect::Save(File& file) const {
    if (!file.BeginWriteSection()) return false;
    constexpr uint8_t kVersion = 1;
    file << kVersion << (m_resource ? m_resource->GetNameForSave() : String());
    SavePlace(file);
    file.EndWriteSection();
    return true;
}

bool GFXEffect::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const {
    if (!m_resource) return false;
    const bool isNew = m_resource->AddReference(type, refs, onlyModified);
    return m_resource->SearchReferencedResources(type, refs, onlyModified) || isNew;
}

}  // namespace Corvane::EngineCore
