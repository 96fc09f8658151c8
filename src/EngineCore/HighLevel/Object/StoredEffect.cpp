#include "EngineCore/HighLevel/Object/StoredEffect.h"

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"

namespace Corvane::EngineCore {

bool StoredEffect::Load(File& file) {
    if (!file.BeginReadSection()) return false;
    uint8_t version;
    String name;
    file >> version >> name >> m_position;
    if (IsTrail())
        file >> m_secondPoint;
    else
        file >> m_rotation;
    file.EndReadSection();
    if (name.IsEmpty()) return false;
    m_name = EngineEnvironment::Get().GetPackName() + name;
    return true;
}

bool StoredEffect::Save(File& file) {
    if (!file.BeginWriteSection()) return false;
    constexpr uint8_t kVersion = 1;
    file << kVersion << m_name << m_position;
    if (IsTrail())
        file << m_secondPoint;
    else
        file << m_rotation;
    file.EndWriteSection();
    return true;
}

bool StoredEffect::Copy(const GFXEffect& source) {
    const auto& other = static_cast<const StoredEffect&>(source);
    m_name = other.m_name;
    m_position = other.m_position;
    m_rotation = other.m_rotation;
    m_secondPoint = other.m_secondPoint;
    return true;
}

bool StoredEffect::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const {
    const bool isWanted = (type == ResourceRef::kEveryType || type == m_type) && !onlyModified;
    return isWanted && refs.AddIfNotPresent({m_type, m_name});
}

void StoredEffect::ExtendBoundingBox(Box& box) const {
    const Matrix44& matrix = GetTransform().GetGlobalMatrix();
    box.Extend(matrix.TransformVector34(m_position));
    if (IsTrail()) box.Extend(matrix.TransformVector34(m_secondPoint));
}

}  // namespace Corvane::EngineCore
