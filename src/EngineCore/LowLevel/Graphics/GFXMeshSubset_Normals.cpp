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

/// The directions in which the texture's coordinates grow, and how far each takes to grow by 1.
struct TextureAxes {
    Vector3 u, v;

    TextureAxes() = default;
    TextureAxes(const Vector3 (&positions)[3], const Vector2 (&texCoords)[3]) {
        const Vector3 sideA = positions[1] - positions[0], sideB = positions[2] - positions[0];
        const Vector2 a = texCoords[1] - texCoords[0], b = texCoords[2] - texCoords[0];
        // Where the texture has no width, it has no direction; in fine meshes it has very little.
        const float area = a.x * b.y - b.x * a.y;
        if (area * area <= 1e-12f * a.Dot(a) * b.Dot(b)) return;
        u = (sideA * b.y - sideB * a.y) / area;
        v = (sideB * a.x - sideA * b.x) / area;
    }
};

}  // namespace

bool GFXMeshSubset::ComputeNormals() {
    if (IsEmpty()) return true;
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

bool GFXMeshSubset::ComputeAverageNormals(Array<Vector3>& normals) const {
    normals.RemoveAll(false);
    if (IsEmpty()) return true;
    Array<uint32_t> corners;
    GFXVertexPlaces places;
    Array<Vector3> sums;
    if (!HasNormals() || !GetTriangles(corners) || !places.Find(*m_vb)) return false;
    if (sums.AddEmpty(places.GetCount()) == sums.kNone || normals.AddEmpty(m_vb->GetCount()) == normals.kNone)
        return false;
    for (uint32_t i = 0; i < corners.GetCount(); i += 3) {
        const Vector3 normal = GetFaceNormal(*m_vb, &corners[i]);
        for (uint32_t k = 0; k < 3; ++k) sums[places.GetPlace(corners[i + k])] += normal;
    }
    for (Vector3& sum : sums) sum.Normalize();
    for (uint32_t i = 0; i < normals.GetCount(); ++i) normals[i] = sums[places.GetPlace(i)];
    return true;
}

bool GFXMeshSubset::ComputeAverageNormals() {
    Array<Vector3> normals;
    if (!ComputeAverageNormals(normals)) return false;
    if (normals.IsEmpty()) return true;
    if (!m_vb->Lock(VB::kReadWrite)) return false;
    for (uint32_t i = 0; i < normals.GetCount(); ++i) m_vb->GetLocked<Vector3>(VB::kNormal, i) = normals[i];
    m_vb->Unlock();
    return true;
}

bool GFXMeshSubset::AverageNormals() {
    return SmoothNormals(Math::kPi);
}

bool GFXMeshSubset::SmoothNormals(float angle) {
    if (IsEmpty()) return true;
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

Vector3 GFXMeshSubset::CalculateTangentSpaceVector(const Vector3 (&positions)[3],
                                                   const Vector2 (&texCoords)[3]) {
    return TextureAxes(positions, texCoords).u.Normalize();
}

bool GFXMeshSubset::BuildTangentSpace() {
    RemoveTangentSpace();
    if (IsEmpty()) return true;
    Array<uint32_t> corners;
    if (!HasNormals() || !m_vb->Has(VB::kTexCoord0) || !GetTriangles(corners)) return false;
    Array<TextureAxes> sums;
    const Ref<GFXVertexBuffer> tangents = VB::Create(VB::kG, VB::kStatic, m_vb->GetCount());
    if (sums.AddEmpty(m_vb->GetCount()) == sums.kNone || !tangents || !tangents->Lock(VB::kWrite))
        return false;
    for (uint32_t i = 0; i < corners.GetCount(); i += 3) {
        Vector3 positions[3];
        Vector2 texCoords[3];
        for (uint32_t k = 0; k < 3; ++k) {
            positions[k] = m_vb->Get<Vector3>(VB::kPosition, corners[i + k]);
            texCoords[k] = m_vb->Get<Vector2>(VB::kTexCoord0, corners[i + k]);
        }
        const TextureAxes axes(positions, texCoords);
        for (uint32_t k = 0; k < 3; ++k) {
            sums[corners[i + k]].u += axes.u;
            sums[corners[i + k]].v += axes.v;
        }
    }
    for (uint32_t i = 0; i < m_vb->GetCount(); ++i) {
        const Vector3& normal = m_vb->Get<Vector3>(VB::kNormal, i);
        const TextureAxes& axes = sums[i];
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
