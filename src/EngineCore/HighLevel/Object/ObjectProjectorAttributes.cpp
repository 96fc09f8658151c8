#include "EngineCore/HighLevel/Object/ObjectProjectorAttributes.h"

#include "EngineCore/HighLevel/Object/Object.h"

namespace Corvane::EngineCore {

void ObjectProjectorAttributes::UpdateProjectionMatrix() {
    if (m_lens.flags & kOrthographic) {
        const Vector2 half = {m_lens.orthoSize / 2 * m_lens.aspect, m_lens.orthoSize / 2};
        m_projection.CreateOrtho({-half.x, -half.y}, half, m_lens.clipMin, m_lens.clipMax);
    } else {
        m_projection.CreatePersp(m_lens.perspFov * m_lens.aspect, m_lens.perspFov, m_lens.clipMin,
                                 m_lens.clipMax);
    }
    OnObjectUpdate();
    GetObject()->SetRuntime(Object::kRuntimeBoundsOutOfDate, true);
}

void ObjectProjectorAttributes::OnObjectUpdate() {
    m_frustum.Setup(GetObject()->GetTransform().GetInverseGlobalMatrix(), m_projection);
}

bool ObjectProjectorAttributes::ComputeBoundingBox(Box& box) const {
    Vector3 corners[8];
    // A projector without an angle or a size reaches nothing.
    if (!m_frustum.GetCorners(corners)) return false;
    box = Box::Nothing();
    for (const Vector3& corner : corners) box.Extend(corner);
    return true;
}

bool ObjectProjectorAttributes::Load(File& file, uint8_t version) {
    // Older records have nothing for projectors, not even an empty section.
    return version <= 37 || ObjectAttributes::Load(file, version);
}

bool ObjectProjectorAttributes::LoadContent(File& file, uint8_t) {
    GFXTextureMap::Type mapType;
    file >> m_lens.flags >> m_lens.clipMin >> m_lens.clipMax >> m_lens.aspect >> m_lens.perspFov >>
        m_lens.orthoSize >> color >> blendMode >> mapType;
    map.Load(file, mapType);
    UpdateProjectionMatrix();
    return true;
}

bool ObjectProjectorAttributes::SaveContent(File& file) {
    file << m_lens.flags << m_lens.clipMin << m_lens.clipMax << m_lens.aspect << m_lens.perspFov
         << m_lens.orthoSize << color << blendMode << map.GetType();
    map.Save(file);
    return true;
}

bool ObjectProjectorAttributes::Copy(const Object* source) {
    const ObjectProjectorAttributes& other = *source->GetProjectorAttributes();
    color = other.color;
    blendMode = other.blendMode;
    m_lens = other.m_lens;
    map = other.map;
    UpdateProjectionMatrix();
    return true;
}

bool ObjectProjectorAttributes::SearchReferencedResources(uint32_t type, ResourceRefs& refs,
                                                          bool onlyModified, bool) const {
    return map.SearchReferencedResources(type, refs, onlyModified);
}

}  // namespace Corvane::EngineCore
