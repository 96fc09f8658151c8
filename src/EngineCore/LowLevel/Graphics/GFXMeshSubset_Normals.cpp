#include "EngineCore/LowLevel/Graphics/GFXMeshSubset.h"

#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Core/Vector4.h"
#include "EngineCore/LowLevel/Graphics/GFXVertexPlaces.h"

namespace Corvane::EngineCore {

namespace {

using VB = GFXVertexBuffer;

/// Also of triangles so small that their edges have to be made longer first.
Vector3 GetFaceNormal(const VB& vertices, const uint32_t* corners) {
    const Vector3& middle = vertices.Get<Vector3>(VB::kPosition, corners[1]);
    Vector3 to = middle - vertices.Get<Vector3>(VB::kPosition, corners[0]);
    Vector3 from = vertices.Get<Vector3>(VB::kPosition, corners[2]) - middle;
    return to.Normalize().Cross(from.Normalize()).Normalize();
}

}  // namespace

bool GFXMeshSubset::ComputeNormals() {
    Array<uint32_t> corners;
    if (!HasNormals() || !GetTriangles(corners)) return false;
    const bool hadIB = m_ib;
    RemoveIB();
    if (!m_vb->Lock(VB::kReadWrite)) return false;
    for (uint32_t corner = 0; corner + 2 < m_vb->GetCount(); corner += 3) {
        const uint32_t triangle[3] = {corner, corner + 1, corner + 2};
        const Vector3 normal = GetFaceNormal(*m_vb, triangle);
        for (uint32_t vertex : triangle) m_vb->GetLocked<Vector3>(VB::kNormal, vertex) = normal;
    }
    m_vb->Unlock();
    if (hadIB && BuildIB()) OptimizeIB();
    return true;
}

bool GFXMeshSubset::ComputeAverageNormals() {
    Array<uint32_t> corners;
    GFXVertexPlaces places;
    Array<Vector3> sums;
    if (!HasNormals() || !GetTriangles(corners) || !places.Find(*m_vb)) return false;
    if (sums.AddEmpty(places.GetCount()) == sums.kNone || !m_vb->Lock(VB::kReadWrite)) return false;
    for (uint32_t i = 0; i < corners.GetCount(); i += 3) {
        const Vector3 normal = GetFaceNormal(*m_vb, &corners[i]);
        for (uint32_t k = 0; k < 3; ++k) sums[places.GetPlace(corners[i + k])] += normal;
    }
    for (Vector3& sum : sums) sum.Normalize();
    for (uint32_t i = 0; i < m_vb->GetCount(); ++i)
        m_vb->GetLocked<Vector3>(VB::kNormal, i) = sums[places.GetPlace(i)];
    m_vb->Unlock();
    return true;
}

bool GFXMeshSubset::AverageNormals() {
    return SmoothNormals(Math::kPi);
}

bool GFXMeshSubset::SmoothNormals(float angle) {
    GFXVertexPlaces places;
    if (!HasNormals() || !places.Find(*m_vb)) return false;
    if (angle <= 0) return true;
    // Rounding must not keep opposite normals apart when all are asked for.
    const float limit = angle < Math::kPi ? std::cos(angle) : -2;
    if (!m_vb->Lock(VB::kReadWrite)) return false;
    struct Normal {
        Vector3 normal;
        float count;
    };
    Array<Normal> normals;
    for (uint32_t place = 0; place < places.GetCount(); ++place) {
        // Many are equal where many triangles meet: each is looked at once.
        normals.RemoveAll(false);
        for (uint32_t vertex : places.GetVertices(place)) {
            const Vector3& normal = m_vb->Get<Vector3>(VB::kNormal, vertex);
            Normal* const equal = std::find_if(normals.begin(), normals.end(),
                                               [&](const Normal& other) { return other.normal == normal; });
            if (equal == normals.end())
                normals.Add({normal, 1});
            else
                ++equal->count;
        }
        for (uint32_t vertex : places.GetVertices(place)) {
            Vector3& normal = m_vb->GetLocked<Vector3>(VB::kNormal, vertex);
            Vector3 sum;
            for (const Normal& other : normals) {
                if (other.normal.Dot(normal) >= limit) sum += other.normal * other.count;
            }
            normal = sum.Normalize();
        }
    }
    m_vb->Unlock();
    return true;
}

bool GFXMeshSubset::ComputeTexCoordsCubic(float scale) {
    Array<uint32_t> corners;
    if (!HasNormals() || !m_vb->Has(VB::kTexCoord0) || !GetTriangles(corners)) return false;
    const bool hadIB = m_ib;
    RemoveIB();
    if (!m_vb->Lock(VB::kReadWrite)) return false;
    for (uint32_t corner = 0; corner + 2 < m_vb->GetCount(); corner += 3) {
        Vector3 facing;
        for (uint32_t i = 0; i < 3; ++i) facing += m_vb->Get<Vector3>(VB::kNormal, corner + i);
        const float x = std::abs(facing.x), y = std::abs(facing.y), z = std::abs(facing.z);
        const int u = x > y && x > z ? 1 : 0, v = u == 0 && y <= z ? 1 : 2;
        for (uint32_t i = corner; i < corner + 3; ++i) {
            const Vector3& position = m_vb->Get<Vector3>(VB::kPosition, i);
            m_vb->GetLocked<Vector2>(VB::kTexCoord0, i) = Vector2(position[u], position[v]) * scale;
        }
    }
    m_vb->Unlock();
    // They followed the old coordinates.
    RemoveTangentSpace();
    if (hadIB && BuildIB()) OptimizeIB();
    return true;
}

bool GFXMeshSubset::BuildTangentSpace() {
    RemoveTangentSpace();
    Array<uint32_t> corners;
    if (!HasNormals() || !m_vb->Has(VB::kTexCoord0) || !GetTriangles(corners)) return false;
    /// The directions in which the texture's coordinates grow.
    struct Axes {
        Vector3 u, v;
    };
    Array<Axes> sums;
    const Ref<GFXVertexBuffer> tangents = VB::Create(VB::kG, VB::kStatic, m_vb->GetCount());
    if (sums.AddEmpty(m_vb->GetCount()) == sums.kNone || !tangents || !tangents->Lock(VB::kWrite))
        return false;
    for (uint32_t i = 0; i < corners.GetCount(); i += 3) {
        const Vector3& start = m_vb->Get<Vector3>(VB::kPosition, corners[i]);
        const Vector3 sideA = m_vb->Get<Vector3>(VB::kPosition, corners[i + 1]) - start;
        const Vector3 sideB = m_vb->Get<Vector3>(VB::kPosition, corners[i + 2]) - start;
        const Vector2& origin = m_vb->Get<Vector2>(VB::kTexCoord0, corners[i]);
        const Vector2 a = m_vb->Get<Vector2>(VB::kTexCoord0, corners[i + 1]) - origin;
        const Vector2 b = m_vb->Get<Vector2>(VB::kTexCoord0, corners[i + 2]) - origin;
        // Where the texture has no width, it has no direction; in fine meshes it has very little.
        const float area = a.x * b.y - b.x * a.y;
        const bool isFlat = area * area <= 1e-12f * a.Dot(a) * b.Dot(b);
        const float scale = isFlat ? 0 : 1 / area;
        const Axes axes = {(sideA * b.y - sideB * a.y) * scale, (sideB * a.x - sideA * b.x) * scale};
        for (uint32_t k = 0; k < 3; ++k) {
            sums[corners[i + k]].u += axes.u;
            sums[corners[i + k]].v += axes.v;
        }
    }
    for (uint32_t i = 0; i < m_vb->GetCount(); ++i) {
        const Vector3& normal = m_vb->Get<Vector3>(VB::kNormal, i);
        const Axes& axes = sums[i];
        // Upright on the normal.
        const Vector3 tangent = Vector3(axes.u - normal * normal.Dot(axes.u)).Normalize();
        const float handedness = normal.Cross(axes.u).Dot(axes.v) < 0 ? -1 : 1;
        tangents->GetLocked<Vector4>(VB::kTangent, i) = {tangent.x, tangent.y, tangent.z, handedness};
    }
    tangents->Unlock();
    m_tangentVB = tangents;
    return true;
}

}  // namespace Corvane::EngineCore
