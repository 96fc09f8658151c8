#include "EngineCore/LowLevel/Graphics/GFXMesh.h"

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXSkeleton.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

using VB = GFXVertexBuffer;

constexpr uint8_t kVersion = 9;
constexpr uint32_t kHasSkeleton = 1;
/// Flags, primitive type, and a vertex buffer without vertices.
constexpr uint32_t kSmallestSubset = 4 + 4 + 6;
constexpr float kSmallestRadius = 0.01f;

}  // namespace

GFXMesh::GFXMesh() : Resource(kMesh) {
    SetFlag(kCanBeSaved, true);
}

GFXMesh::~GFXMesh() = default;

Ref<GFXMesh> GFXMesh::Create() {
    return TakeNew(new GFXMesh, "mesh.");
}

GFXMeshSubset* GFXMesh::CreateSubset() {
    std::unique_ptr<GFXMeshSubset> subset(new GFXMeshSubset);
    if (!subset || m_subsets.Add(std::move(subset)) == m_subsets.kNone) return nullptr;
    return m_subsets.GetLast().get();
}

void GFXMesh::SetSkeleton(GFXSkeleton* skeleton) {
    if (skeleton == m_skeleton) return;
    m_skeleton = skeleton;
    for (const auto& subset : m_subsets) subset->ComputeInfluencingJointsIndices(skeleton);
}

void GFXMesh::ComputeBoundingVolumes() {
    if (m_subsets.IsEmpty()) Log::WarningF(Log::kGeneral, "Mesh '%s' has no subsets", GetName().GetText());
    m_boundingBox = Box::Nothing();
    float squaredRadius = kSmallestRadius * kSmallestRadius;
    for (const auto& subset : m_subsets) {
        const VB* vertices = subset->GetVB();
        if (!vertices || vertices->GetCount() == 0 || !vertices->Has(VB::kPosition)) continue;
        subset->ComputeBoundingBox();
        m_boundingBox.Extend(subset->GetBoundingBox());
        for (uint32_t i = 0; i < vertices->GetCount(); ++i)
            squaredRadius = std::max(squaredRadius, vertices->Get<Vector3>(VB::kPosition, i).SquaredLength());
    }
    // What has no vertices is as large as a point.
    if (m_boundingBox.min.x > m_boundingBox.max.x) m_boundingBox = {};
    m_boundingSphere = {{}, std::sqrt(squaredRadius)};
    SetFlag(kModified, true);
}

bool GFXMesh::SearchIntersectingSubsets(const Ray3& ray, Array<Hit>& hits) const {
    if (!ray.Intersect(m_boundingSphere)) return false;
    const uint32_t oldCount = hits.GetCount();
    for (uint32_t i = 0; i < m_subsets.GetCount(); ++i) {
        const GFXMeshSubset& subset = *m_subsets[i];
        // A flat subset must have some thickness, lest rounding lets the ray miss it.
        Box box = subset.GetBoundingBox();
        const float margin = box.GetDiagonal() / 1000;
        box = {box.min - Vector3(margin, margin, margin), box.max + Vector3(margin, margin, margin)};
        float distance;
        if (ray.Intersect(box, distance)) SearchIntersectingTriangles(ray, i, subset.GetVB(), hits);
    }
    return hits.GetCount() > oldCount;
}

void GFXMesh::SearchIntersectingTriangles(const Ray3& ray, uint32_t subset, const GFXVertexBuffer* vertices,
                                          Array<Hit>& hits) const {
    if (!m_subsets[subset]->HasTriangles()) return;
    const GFXIndexBuffer* const ib = m_subsets[subset]->GetIB();
    const auto getCorner = [&](uint32_t corner) -> const Vector3& {
        return vertices->Get<Vector3>(VB::kPosition, ib ? ib->GetIndex(corner) : corner);
    };
    const uint32_t triangleCount = (ib ? ib->GetDrawCount() : vertices->GetCount()) / 3;
    for (uint32_t k = 0; k < triangleCount; ++k) {
        float distance;
        if (ray.Intersect(getCorner(3 * k), getCorner(3 * k + 1), getCorner(3 * k + 2), distance, true))
            hits.Add({subset, k, distance});
    }
}

bool GFXMesh::SearchIntersectingTriangles(const Box& box, Array<Vector3>& triangles) const {
    const uint32_t oldCount = triangles.GetCount();
    for (const auto& subset : m_subsets) {
        Array<uint32_t> corners;
        if (!box.Intersect(subset->GetBoundingBox()) || !subset->GetTriangles(corners)) continue;
        for (uint32_t i = 0; i < corners.GetCount(); i += 3) {
            Vector3 points[3];
            for (uint32_t k = 0; k < 3; ++k)
                points[k] = subset->GetVB()->Get<Vector3>(VB::kPosition, corners[i + k]);
            if (!box.Intersect(points[0], points[1], points[2])) continue;
            for (const Vector3& point : points) triangles.Add(point);
        }
    }
    return triangles.GetCount() > oldCount;
}

void GFXMesh::Optimize() {
    for (const auto& subset : m_subsets) {
        if (!subset->GetVB()) continue;
        subset->GetVB()->OptimizeSkinningData();
        subset->BuildIB();
        subset->OptimizeIB();
        subset->RemoveUnusedInfluencingJoints();
    }
    SetFlag(kModified, true);
}

uint32_t GFXMesh::ComputeDeviceMemoryUsed() const {
    uint32_t size = 0;
    for (const auto& subset : m_subsets) size += subset->ComputeDeviceMemoryUsed();
    return size;
}

bool GFXMesh::Load() {
    File file;
    uint8_t version;
    if (!OpenForLoadAndCheckHeader(file, version, kVersion)) return false;
    DestroyAllSubsets();
    SetSkeleton(nullptr);

    uint32_t flags, subsetCount;
    file >> flags;
    if (version >= 3) file >> m_boundingSphere.center >> m_boundingSphere.radius;
    if (version >= 9) file >> m_boundingBox.min >> m_boundingBox.max;
    file >> subsetCount;
    bool isSound = file.CanHold(subsetCount, kSmallestSubset);
    for (; subsetCount > 0 && isSound; --subsetCount) {
        GFXMeshSubset* subset = CreateSubset();
        isSound = subset && subset->Load(file, version);
    }
    String skeletonName;
    if (flags & kHasSkeleton && isSound) file >> skeletonName;
    if (!isSound || file.HasOverrun()) {
        Log::WarningF(Log::kLoadSave, "Corrupted mesh '%s'", GetName().GetText());
        DestroyAllSubsets();
        return false;
    }

    if (!skeletonName.IsEmpty()) {
        SetSkeleton(GetFactory()->GetReferenced<GFXSkeleton>(kSkeleton, skeletonName));
        if (!m_skeleton) Log::Warning(Log::kLoadSave, "Could not load skeleton");
    }
    if (m_subsets.IsEmpty()) {
        Log::WarningF(Log::kLoadSave, "Mesh '%s' has no subsets", GetName().GetText());
        m_boundingBox = {};
        m_boundingSphere = {};
    } else if (version <= 8) {
        ComputeBoundingVolumes();
    }
    SetFlag(kModified, false);
    return true;
}

bool GFXMesh::Save() {
    File file;
    if (!OpenForSaveAndSaveHeader(file, kVersion)) return false;
    ComputeBoundingVolumes();
    file << (m_skeleton ? kHasSkeleton : 0u) << m_boundingSphere.center << m_boundingSphere.radius
         << m_boundingBox.min << m_boundingBox.max << m_subsets.GetCount();
    bool isSaved = true;
    for (const auto& subset : m_subsets) isSaved &= subset->Save(file);
    if (m_skeleton) file << m_skeleton->GetNameForSave();
    if (!isSaved || !file.Close()) return false;
    SetFlag(kModified, false);
    return true;
}

}  // namespace Corvane::EngineCore
