#include "EngineCore/HighLevel/Object/ObjectOccluderAttributes.h"

#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

void ObjectOccluderAttributes::ComputeLocalBoundingBox() {
    m_localBox = m_triangles.IsEmpty() ? Box() : Box::Nothing();
    for (const Triangle& triangle : m_triangles) {
        for (const Vector3& corner : triangle.corners) m_localBox.Extend(corner);
    }
}

bool ObjectOccluderAttributes::ComputeBoundingBox(Box& box) const {
    const bool hasBounds = !m_localBox.IsNull();
    box = hasBounds ? m_localBox.GetTransformed(GetObject()->GetTransform().GetGlobalMatrix()) : Box();
    return hasBounds;
}

bool ObjectOccluderAttributes::LoadContent(File& file, uint8_t) {
    uint32_t count;
    file >> count;
    if (!file.CanHold(count, sizeof(Triangle))) {
        Log::Warning(Log::kLoadSave, "Skipping an occluder whose triangles are not all there");
        return false;
    }
    const uint32_t first = m_triangles.AddEmpty(count);
    if (first == m_triangles.kNone) return false;
    file.ReadBuffer(m_triangles.GetData() + first, sizeof(Triangle), count);
    ComputeLocalBoundingBox();
    return true;
}

bool ObjectOccluderAttributes::SaveContent(File& file) {
    file << m_triangles.GetCount();
    return file.WriteBuffer(m_triangles.GetData(), sizeof(Triangle), m_triangles.GetCount());
}

bool ObjectOccluderAttributes::Copy(const Object* source) {
    const ObjectOccluderAttributes& other = *source->GetOccluderAttributes();
    m_triangles = other.m_triangles;
    m_localBox = other.m_localBox;
    return true;
}

}  // namespace Corvane::EngineCore
