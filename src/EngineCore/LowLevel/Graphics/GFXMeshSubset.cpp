#include "EngineCore/LowLevel/Graphics/GFXMeshSubset.h"

#include <numeric>

#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXSkeleton.h"
#include "EngineCore/LowLevel/Graphics/GFXVertexPlaces.h"

namespace Corvane::EngineCore {

namespace {

using VB = GFXVertexBuffer;

enum StoredFlags : uint32_t {
    kHasIB = 1 << 0,
    kHasLODs = 1 << 1,
    kIsSkinned = 1 << 2,
    kHasTangents = 1 << 4,
    kIsFreeOfNullAreas = 1 << 5,
};

/// An empty buffer becomes null. False for a damaged one.
template <typename Buffer>
bool LoadBuffer(File& file, Ref<Buffer>& buffer) {
    buffer = Buffer::CreateEmpty();
    if (!buffer || !buffer->Load(file)) return false;
    if (buffer->GetCount() == 0) buffer = nullptr;
    return true;
}

}  // namespace

void GFXMeshSubset::SetVB(GFXVertexBuffer* vb) {
    if (vb == m_vb) return;
    m_vb = vb;
    m_cullingTree.reset();
    m_jointBounds.RemoveAll(true);
    RemoveTangentSpace();
}

void GFXMeshSubset::SetIB(GFXIndexBuffer* ib) {
    if (ib != m_ib) m_cullingTree.reset();
    m_ib = ib;
}

GFXVertexBuffer* GFXMeshSubset::GetTangentVB() const {
    return m_tangentVB && m_tangentVB->GetCount() == m_vb->GetCount() ? m_tangentVB.Get() : nullptr;
}

void GFXMeshSubset::ComputeBoundingBox() {
    if (!m_vb || m_vb->GetCount() == 0 || !m_vb->Has(VB::kPosition)) return;
    m_boundingBox = Box::Nothing();
    for (uint32_t i = 0; i < m_vb->GetCount(); ++i)
        m_boundingBox.Extend(m_vb->Get<Vector3>(VB::kPosition, i));
}

bool GFXMeshSubset::HasTriangles() const {
    return primitiveType == GFXDrawingState::kTriangleList && m_vb && m_vb->Has(VB::kPosition) &&
           !HasDamagedIndices(m_ib);
}

bool GFXMeshSubset::GetTriangles(Array<uint32_t>& corners) const {
    corners.RemoveAll(false);
    if (!HasTriangles()) return false;
    if (m_ib) {
        corners = m_ib->GetIndices();
    } else {
        corners.AddEmpty(m_vb->GetCount());
        std::iota(corners.begin(), corners.end(), 0);
    }
    corners.RemoveAt(corners.GetCount() / 3 * 3, corners.GetCount() % 3);
    return !corners.IsEmpty();
}

bool GFXMeshSubset::CheckNullAreaPolygons() {
    constexpr float kNoArea = 1e-6f;
    Array<uint32_t> corners;
    m_isFreeOfNullAreas = GetTriangles(corners);
    for (uint32_t i = 0; i < corners.GetCount() && m_isFreeOfNullAreas; i += 3) {
        Vector3 points[3];
        for (uint32_t k = 0; k < 3; ++k) points[k] = m_vb->Get<Vector3>(VB::kPosition, corners[i + k]);
        m_isFreeOfNullAreas = Math::Calculate3DPolygonArea(points, 3) >= kNoArea;
    }
    return !m_isFreeOfNullAreas;
}

bool GFXMeshSubset::BuildIB() {
    if (m_ib) return true;
    if (!m_vb || m_vb->GetCount() == 0) return false;
    Array<uint32_t> indices;
    indices.AddEmpty(m_vb->GetCount());
    std::iota(indices.begin(), indices.end(), 0);
    SetIB(GFXIndexBuffer::Create(indices));
    return m_ib;
}

void GFXMeshSubset::RemoveIB() {
    Array<uint32_t> corners;
    if (!m_ib || !GetTriangles(corners)) return;
    const Ref<GFXVertexBuffer> vertices = m_vb->CreateSelection(corners);
    if (!vertices) return;
    SetVB(vertices);
    SetIB(nullptr);
    RemoveAllLOD();
}

void GFXMeshSubset::OptimizeIB() {
    if (!m_ib) return;
    m_ib->Optimize();
    WeldVertices();
    // Devices take indices of 16 bits only. Without any, there may be more vertices.
    if (m_ib->GetIndexSize() != sizeof(uint16_t) && m_lods.IsEmpty()) RemoveIB();
}

void GFXMeshSubset::WeldVertices() {
    Array<uint32_t> corners;
    GFXVertexPlaces places;
    if (!GetTriangles(corners) || !places.Find(*m_vb)) return;

    // Each vertex gives way to the first equal one.
    const uint32_t count = m_vb->GetCount();
    Array<uint32_t> numbers, different;
    if (numbers.AddEmpty(count) == numbers.kNone) return;
    for (uint32_t place = 0; place < places.GetCount(); ++place) {
        different.RemoveAll(false);
        for (uint32_t vertex : places.GetVertices(place)) {
            const uint32_t* const equal =
                std::find_if(different.begin(), different.end(),
                             [&](uint32_t other) { return m_vb->Compare(other, vertex); });
            numbers[vertex] = equal == different.end() ? vertex : *equal;
            if (equal == different.end()) different.Add(vertex);
        }
    }

    // Levels of detail need their vertices, too.
    Array<uint8_t> isUsed;
    if (isUsed.AddEmpty(count) == isUsed.kNone) return;
    for (uint32_t vertex : corners) isUsed[numbers[vertex]] = true;
    for (const GFXLODInfo& lod : m_lods) {
        for (uint32_t vertex : lod.ib->GetIndices()) {
            if (vertex >= count) return;
            isUsed[numbers[vertex]] = true;
        }
    }
    Array<uint32_t> kept;
    for (uint32_t vertex = 0; vertex < count; ++vertex) {
        const uint32_t first = numbers[vertex];
        if (first < vertex)
            numbers[vertex] = numbers[first];
        else if (isUsed[vertex])
            numbers[vertex] = kept.Add(vertex);
    }
    if (kept.GetCount() == count) return;

    const auto renumber = [&](const GFXIndexBuffer& ib) {
        Array<uint32_t> indices = ib.GetIndices();
        for (uint32_t& index : indices) index = numbers[index];
        return GFXIndexBuffer::Create(indices, ib.GetUsage());
    };
    const Ref<GFXVertexBuffer> vertices = m_vb->CreateSelection(kept);
    const Ref<GFXVertexBuffer> tangents = GetTangentVB() ? m_tangentVB->CreateSelection(kept) : nullptr;
    const Ref<GFXIndexBuffer> indices = renumber(*m_ib);
    if (!vertices || !indices) return;
    SetVB(vertices);
    m_tangentVB = tangents;
    SetIB(indices);
    // Those that get no memory are left out.
    const Array<GFXLODInfo> lods = std::move(m_lods);
    for (const GFXLODInfo& lod : lods) AddLOD(renumber(*lod.ib), lod.threshold);
}

void GFXMeshSubset::AddLOD(GFXIndexBuffer* ib, float threshold) {
    if (ib && ib->GetCount() > 0) m_lods.Add({ib, threshold});
}

GFXIndexBuffer* GFXMeshSubset::ChooseIB(float lod) const {
    GFXIndexBuffer* chosen = m_ib;
    for (const GFXLODInfo& info : m_lods) {
        if (!(lod < info.threshold)) break;
        chosen = info.ib;
    }
    return chosen;
}

void GFXMeshSubset::AddInfluencingJoint(uint32_t id) {
    m_joints.Add({id, GFXSkeleton::kNoJoint});
}

void GFXMeshSubset::ComputeInfluencingJointsIndices(const GFXSkeleton* skeleton) {
    for (GFXJointInfo& joint : m_joints)
        joint.index = skeleton ? skeleton->GetJointIndex(joint.id) : GFXSkeleton::kNoJoint;
}

void GFXMeshSubset::RemoveUnusedInfluencingJoints() {
    if (m_joints.IsEmpty() || !m_vb || !m_vb->Has(VB::kWeights) || !m_vb->Lock(VB::kReadWrite)) return;
    bool isUsed[256] = {};
    const auto forEachInfluence = [&](auto visit) {
        for (uint32_t i = 0; i < m_vb->GetCount(); ++i) {
            for (int k = 0; k < 4; ++k)
                visit((&m_vb->GetLocked<uint8_t>(VB::kWeights, i))[k],
                      (&m_vb->GetLocked<uint8_t>(VB::kJoints, i))[k]);
        }
    };
    forEachInfluence([&](uint8_t weight, uint8_t joint) { isUsed[joint] |= weight > 0; });

    uint8_t numbers[256] = {};
    Array<GFXJointInfo> kept;
    for (uint32_t i = 0; i < std::min(m_joints.GetCount(), 256u); ++i) {
        if (isUsed[i]) numbers[i] = uint8_t(kept.Add(m_joints[i]));
    }
    forEachInfluence([&](uint8_t, uint8_t& joint) { joint = numbers[joint]; });
    m_vb->Unlock();
    m_joints = std::move(kept);
}

const Array<Box>& GFXMeshSubset::GetJointBounds() {
    const uint32_t revision = m_vb ? m_vb->GetRevision() : 0, count = m_joints.GetCount();
    if (revision == m_jointBoundsRevision && m_jointBounds.GetCount() == count) return m_jointBounds;
    m_jointBoundsRevision = revision;
    m_jointBounds.RemoveAll(false);
    for (uint32_t i = 0; i < count; ++i) m_jointBounds.Add(Box::Nothing());
    if (!m_vb || !m_vb->Has(VB::kWeights)) return m_jointBounds;
    for (uint32_t i = 0; i < m_vb->GetCount(); ++i) {
        for (int k = 0; k < 4; ++k) {
            const uint8_t joint = (&m_vb->Get<uint8_t>(VB::kJoints, i))[k];
            if ((&m_vb->Get<uint8_t>(VB::kWeights, i))[k] > 0 && joint < m_jointBounds.GetCount())
                m_jointBounds[joint].Extend(m_vb->Get<Vector3>(VB::kPosition, i));
        }
    }
    return m_jointBounds;
}

const GFXCullingTree* GFXMeshSubset::GetCullingTree() {
    const uint32_t revisions[2] = {m_vb ? m_vb->GetRevision() : 0, m_ib ? m_ib->GetRevision() : 0};
    if (m_cullingTree && std::equal(revisions, revisions + 2, m_cullingTreeRevisions))
        return m_cullingTree.get();
    Array<uint32_t> corners;
    m_cullingTree.reset(new GFXCullingTree);
    if (!m_cullingTree || !GetTriangles(corners) || !m_cullingTree->Build(*m_vb, corners))
        m_cullingTree.reset();
    std::copy_n(revisions, 2, m_cullingTreeRevisions);
    return m_cullingTree.get();
}

uint32_t GFXMeshSubset::ComputeDeviceMemoryUsed() const {
    size_t size = 0;
    for (const GFXBuffer* buffer :
         {static_cast<GFXBuffer*>(m_vb), static_cast<GFXBuffer*>(m_tangentVB), static_cast<GFXBuffer*>(m_ib)})
        size += buffer ? buffer->GetSize() : 0;
    for (const GFXLODInfo& lod : m_lods) size += lod.ib->GetSize();
    return uint32_t(size);
}

bool GFXMeshSubset::Load(File& file, uint8_t version) {
    uint32_t flags;
    file >> flags >> primitiveType;
    if (primitiveType > GFXDrawingState::kLineStrip) return false;
    // Joints and tangents of older files are of no use.
    if (version <= 5) flags &= ~kIsSkinned;
    if (version <= 7) flags &= ~kHasTangents;
    m_isFreeOfNullAreas = flags & kIsFreeOfNullAreas;

    if (!LoadBuffer(file, m_vb) || (flags & kHasIB && !LoadBuffer(file, m_ib))) return false;
    if (flags & kHasTangents && !LoadBuffer(file, m_tangentVB)) return false;
    if (version == 1) {
        String unused;
        file >> unused;
    }
    if (flags & kHasLODs && !LoadLODs(file)) return false;
    if (flags & kIsSkinned && !LoadJoints(file, version)) return false;
    if (version >= 9) file >> m_boundingBox.min >> m_boundingBox.max;

    if (!m_vb || (m_tangentVB && !m_tangentVB->Has(VB::kTangent))) RemoveTangentSpace();
    if (HasDamagedIndices(m_ib)) {
        Log::Warning(Log::kLoadSave, "Mesh subset with indices beyond its vertices, discarding it.");
        SetVB(nullptr);
        SetIB(nullptr);
        RemoveAllLOD();
    }
    return !file.HasOverrun();
}

bool GFXMeshSubset::LoadLODs(File& file) {
    uint32_t count;
    file >> count;
    for (; count > 0; --count) {
        GFXLODInfo lod;
        file >> lod.threshold;
        if (!LoadBuffer(file, lod.ib)) return false;
        if (lod.ib && !HasDamagedIndices(lod.ib)) m_lods.Add(lod);
    }
    return true;
}

bool GFXMeshSubset::LoadJoints(File& file, uint8_t version) {
    uint32_t count;
    file >> count;
    if (!file.CanHold(count, sizeof(uint32_t))) return false;
    for (; count > 0; --count) {
        uint32_t id;
        String name;
        if (version >= 7)
            file >> id;
        else
            file >> name;
        AddInfluencingJoint(version >= 7 ? id : GFXSkeleton::GetKey(name));
    }
    return true;
}

bool GFXMeshSubset::HasDamagedIndices(const GFXIndexBuffer* ib) const {
    return ib && (!m_vb || ib->GetLargestIndex() >= m_vb->GetCount());
}

bool GFXMeshSubset::Save(File& file) {
    const bool hasIB = m_ib && m_ib->GetCount() > 0;
    const bool hasTangents = GetTangentVB() && m_tangentVB->GetCount() > 0;
    CheckNullAreaPolygons();
    file << ((hasIB ? kHasIB : 0u) | (m_lods.IsEmpty() ? 0u : kHasLODs) |
             (m_joints.IsEmpty() ? 0u : kIsSkinned) | (hasTangents ? kHasTangents : 0u) |
             (m_isFreeOfNullAreas ? kIsFreeOfNullAreas : 0u))
         << primitiveType;

    bool isSaved = true;
    if (m_vb && m_vb->GetCount() > 0)
        isSaved = m_vb->Save(file);
    else
        file << 0u << uint8_t(0) << VB::kNoFormat;  // An old record: no vertices, of no size and format.
    if (hasIB) isSaved &= m_ib->Save(file);
    if (hasTangents) isSaved &= m_tangentVB->Save(file);
    if (!m_lods.IsEmpty()) {
        file << m_lods.GetCount();
        for (const GFXLODInfo& lod : m_lods) {
            file << lod.threshold;
            isSaved &= lod.ib->Save(file);
        }
    }
    if (!m_joints.IsEmpty()) {
        file << m_joints.GetCount();
        for (const GFXJointInfo& joint : m_joints) file << joint.id;
    }
    file << m_boundingBox.min << m_boundingBox.max;
    return isSaved;
}

}  // namespace Corvane::EngineCore
