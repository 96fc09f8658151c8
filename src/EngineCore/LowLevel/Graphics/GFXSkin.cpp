#include "EngineCore/LowLevel/Graphics/GFXSkin.h"

#include <algorithm>
#include <cstring>

namespace Corvane::EngineCore {

namespace {

/// Joint indices are bytes.
constexpr uint32_t kMaxJoints = 256;
constexpr Matrix44 kAtRest;

struct Format {
    GFXVertexBuffer::VertexFormat source;
    GFXVertexBuffer::VertexFormat skinned;
};

/// The same without weights and joints.
constexpr Format kFormats[] = {
    {GFXVertexBuffer::kPNTW, GFXVertexBuffer::kPNT},
    {GFXVertexBuffer::kPNTTW, GFXVertexBuffer::kPNTT},
    {GFXVertexBuffer::kPNCTW, GFXVertexBuffer::kPNCT},
    {GFXVertexBuffer::kPNCTTW, GFXVertexBuffer::kPNCTT},
    {GFXVertexBuffer::kPNCTTTW, GFXVertexBuffer::kPNCTTT},
};

/// What the joints do to one vertex.
class Influence {
public:
    Influence(const uint8_t* weights, const uint8_t* joints, const Matrix44* const* palette) {
        for (int k = 0; k < 4; ++k) {
            for (int c = 0; c < 4; ++c) {
                Column column;
                std::memcpy(&column, &palette[joints[k]]->m[4 * c], sizeof(column));
                m_columns[c] += column * float(weights[k]);
            }
        }
        // What nothing pulls at stays where it is.
        if (m_columns[3][3] == 0) std::memcpy(m_columns, kAtRest.m, sizeof(m_columns));
    }

    Vector3 Move(const Vector3& position) const {
        // The last number is the sum of the weights, which may be any.
        return GetVector((Apply(position) + m_columns[3]) * (1 / m_columns[3][3]));
    }
    Vector3 Turn(const Vector3& direction) const { return GetVector(Apply(direction)).Normalize(); }

private:
    /// The processor takes all four numbers at once.
    typedef float Column __attribute__((vector_size(16)));

    Column Apply(const Vector3& v) const {
        return m_columns[0] * v.x + m_columns[1] * v.y + m_columns[2] * v.z;
    }
    static Vector3 GetVector(const Column& column) { return {column[0], column[1], column[2]}; }

    Column m_columns[4] = {};
};

}  // namespace

bool GFXSkin::Update(GFXVertexBuffer* vertices, GFXVertexBuffer* tangents,
                     std::span<const Matrix44* const> joints, uint32_t pose) {
    if (IsUpToDate(vertices, tangents, pose)) return true;
    if (!IsSameMesh(vertices, tangents) && !CreateBuffers(*vertices, tangents)) return false;
    m_pose = pose;

    const Matrix44* palette[kMaxJoints];
    std::fill_n(palette, kMaxJoints, &kAtRest);
    for (size_t i = 0; i < std::min<size_t>(joints.size(), kMaxJoints); ++i) {
        if (joints[i]) palette[i] = joints[i];
    }

    const uint32_t count = vertices->GetCount();
    if (count == 0 || !m_vertices->Lock(GFXBuffer::kWrite, 0, 0, GFXBuffer::kDiscard)) return true;
    const bool hasTangents = m_tangents && m_tangents->Lock(GFXBuffer::kWrite, 0, 0, GFXBuffer::kDiscard);
    for (uint32_t i = 0; i < count; ++i) {
        const Influence influence(&vertices->Get<uint8_t>(GFXVertexBuffer::kWeights, i),
                                  &vertices->Get<uint8_t>(GFXVertexBuffer::kJoints, i), palette);
        m_vertices->GetLocked<Vector3>(GFXVertexBuffer::kPosition, i) =
            influence.Move(vertices->Get<Vector3>(GFXVertexBuffer::kPosition, i));
        m_vertices->GetLocked<Vector3>(GFXVertexBuffer::kNormal, i) =
            influence.Turn(vertices->Get<Vector3>(GFXVertexBuffer::kNormal, i));
        if (!hasTangents) continue;
        m_tangents->GetLocked<Vector3>(GFXVertexBuffer::kTangent, i) =
            influence.Turn(tangents->Get<Vector3>(GFXVertexBuffer::kTangent, i));
    }
    m_vertices->Unlock();
    if (hasTangents) m_tangents->Unlock();
    return true;
}

bool GFXSkin::CreateBuffers(GFXVertexBuffer& vertices, GFXVertexBuffer* tangents) {
    m_vertices = nullptr;
    m_tangents = nullptr;
    for (const Format& format : kFormats) {
        if (format.source != vertices.GetFormat()) continue;
        m_vertices = GFXVertexBuffer::Create(format.skinned, GFXBuffer::kDynamic, vertices.GetCount());
    }
    if (!m_vertices || !m_vertices->CopyRange(&vertices, 0, 0, vertices.GetCount())) return false;
    if (tangents && tangents->Has(GFXVertexBuffer::kTangent) && tangents->GetCount() == vertices.GetCount()) {
        m_tangents =
            GFXVertexBuffer::Create(tangents->GetFormat(), GFXBuffer::kDynamic, tangents->GetCount());
        if (m_tangents) m_tangents->CopyRange(tangents, 0, 0, tangents->GetCount());
    }
    m_source = &vertices;
    m_sourceRevision = vertices.GetRevision();
    m_tangentSource = tangents;
    return true;
}

}  // namespace Corvane::EngineCore
