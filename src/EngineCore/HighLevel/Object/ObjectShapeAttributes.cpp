#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"

#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

enum StoredFlags : uint8_t { kHasMeshInstance = 0x2, kHasCurves = 0x4 };

}  // namespace

bool ObjectShapeAttributes::CopyMeshInstance(const GFXMeshInstance* source) {
    if (!source) return true;
    if (!m_meshInstance) m_meshInstance.reset(new GFXMeshInstance);
    if (m_meshInstance) m_meshInstance->Copy(*source);
    return m_meshInstance != nullptr;
}

GFXCurve* ObjectShapeAttributes::AddCurve() {
    return m_curves.AddEmpty() == m_curves.kNone ? nullptr : &m_curves.GetLast();
}

bool ObjectShapeAttributes::SearchIntersectingMeshSubsets(const Ray3& ray, Array<Hit>& hits) const {
    const Transform& transform = GetObject()->GetTransform();
    const Matrix44& toLocal = transform.GetInverseGlobalMatrix();
    const Ray3 localRay(toLocal.TransformVector34(ray.origin), toLocal.TransformVector34(ray.end));
    const uint32_t oldCount = hits.GetCount();
    if (!m_meshInstance || !m_meshInstance->SearchIntersectingSubsets(localRay, hits)) return false;

    // A distance in the object's space says little about the one in the world.
    for (uint32_t i = oldCount; i < hits.GetCount(); ++i) {
        const Vector3 step = localRay.GetDirection() * std::sqrt(hits[i].squaredDistance);
        const Vector3 point = transform.GetGlobalMatrix().TransformVector34(localRay.origin + step);
        hits[i].squaredDistance = (point - ray.origin).SquaredLength();
    }
    return true;
}

bool ObjectShapeAttributes::SearchNearestIntersectingMeshSubset(const Ray3& ray, Hit& hit) const {
    Array<Hit> hits;
    if (!SearchIntersectingMeshSubsets(ray, hits)) return false;
    hit = *std::min_element(hits.begin(), hits.end(),
                            [](const Hit& a, const Hit& b) { return a.squaredDistance < b.squaredDistance; });
    return true;
}

void ObjectShapeAttributes::GetTriangles(uint32_t index, Array<Vector3>& corners) const {
    const GFXMesh* mesh = m_meshInstance ? m_meshInstance->GetMesh() : nullptr;
    Array<uint32_t> indices;
    if (!mesh || index >= mesh->GetSubsetCount() || !mesh->GetSubset(index)->GetTriangles(indices)) return;
    const Matrix44& matrix = GetObject()->GetTransform().GetGlobalMatrix();
    // In a mirror, triangles would show their backs.
    const bool isMirrored = matrix.GetColumn(0).Cross(matrix.GetColumn(1)).Dot(matrix.GetColumn(2)) < 0;
    const GFXVertexBuffer& vertices = *mesh->GetSubset(index)->GetVB();
    for (uint32_t i = 0; i < indices.GetCount(); i += 3) {
        Vector3 triangle[3];
        for (uint32_t k = 0; k < 3; ++k) {
            triangle[k] =
                matrix.TransformVector34(vertices.Get<Vector3>(GFXVertexBuffer::kPosition, indices[i + k]));
        }
        if (isMirrored) std::swap(triangle[1], triangle[2]);
        constexpr float kNoArea = 1e-6f;
        if (!(Math::Calculate3DPolygonArea(triangle, 3) > kNoArea)) continue;
        for (const Vector3& corner : triangle) corners.Add(corner);
    }
}

bool ObjectShapeAttributes::ComputeBoundingBox(Box& box) const {
    Box local = Box::Nothing();
    const bool hasMesh = m_meshInstance && m_meshInstance->GetBoundingBox(local);
    for (const GFXCurve& curve : m_curves) local.Extend(curve.curve.GetBounds());
    const bool hasBounds = hasMesh || !m_curves.IsEmpty();
    box = hasBounds ? local.GetTransformed(GetObject()->GetTransform().GetGlobalMatrix()) : Box();
    // There is room for a billboard whichever way it turns.
    if (hasMesh && m_meshInstance->IsBillboard()) box = Box::Around(box.GetCenter(), box.GetDiagonal() / 2);
    return hasBounds;
}

void ObjectShapeAttributes::OnObjectReinit() {
    if (m_meshInstance) m_meshInstance->SetInitialPose();
}

bool ObjectShapeAttributes::LoadContent(File& file, uint8_t version) {
    if (file.GetCurrentSectionSize() == 0) return true;
    uint8_t flags = kHasMeshInstance;
    if (version >= 29) file >> flags;
    m_meshInstance.reset(flags & kHasMeshInstance ? new GFXMeshInstance : nullptr);
    if (m_meshInstance) m_meshInstance->Load(file, version);
    return true;
}

bool ObjectShapeAttributes::SaveContent(File& file) {
    file << uint8_t((m_meshInstance ? kHasMeshInstance : 0) | (m_curves.IsEmpty() ? 0 : kHasCurves));
    const bool isSaved = !m_meshInstance || m_meshInstance->Save(file);
    if (!isSaved) Log::Warning(Log::kLoadSave, "Could not save mesh instance data");
    return isSaved;
}

bool ObjectShapeAttributes::Copy(const Object* source) {
    const ObjectShapeAttributes* other = source->GetShapeAttributes();
    return !other || CopyMeshInstance(other->GetMeshInstance());
}

bool ObjectShapeAttributes::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified,
                                                      bool) const {
    return m_meshInstance && m_meshInstance->SearchReferencedResources(type, refs, onlyModified);
}

}  // namespace Corvane::EngineCore
