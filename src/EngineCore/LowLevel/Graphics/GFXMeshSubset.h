#pragma once

#include <memory>

#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Graphics/GFXCullingTree.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDrawingState.h"

namespace Corvane::EngineCore {

class GFXSkeleton;

/// What one draw of a mesh takes: vertices, and the indices that connect them. Whoever changes the buffers
/// calls `GFXMesh::ComputeBoundingVolumes` afterwards.
class GFXMeshSubset : public Allocated<Memory::kMeshes> {
public:
    using PrimitiveType = GFXDrawingState::PrimitiveType;

    /// Fewer triangles between the same vertices.
    struct GFXLODInfo {
        Ref<GFXIndexBuffer> ib;
        float threshold;  ///< drawn for factors below this one
    };
    /// A joint that pulls at the vertices. They know it by its place in the subset's list.
    struct GFXJointInfo {
        uint32_t id;    ///< `GFXSkeleton::GetKey` of its name
        uint8_t index;  ///< in the mesh's skeleton, or `GFXSkeleton::kNoJoint`
    };

    GFXMeshSubset() = default;
    GFXMeshSubset(const GFXMeshSubset&) = delete;
    GFXMeshSubset& operator=(const GFXMeshSubset&) = delete;

    /// What is computed below needs a triangle list. All others are only drawn.
    PrimitiveType primitiveType = GFXDrawingState::kTriangleList;

    // Buffers; null for none.

    GFXVertexBuffer* GetVB() const { return m_vb; }
    /// The tangents belong to the old vertices and go with them.
    void SetVB(GFXVertexBuffer* vb);
    GFXIndexBuffer* GetIB() const { return m_ib; }
    void SetIB(GFXIndexBuffer* ib);
    /// A tangent for each vertex; null also when the vertices have become more or fewer since.
    GFXVertexBuffer* GetTangentVB() const;

    const Box& GetBoundingBox() const { return m_boundingBox; }
    void ComputeBoundingBox();

    // Triangles.

    /// False for lines, without positions, and with indices that have no vertex.
    bool HasTriangles() const;
    /// The numbers of the triangles' vertices, three for each. False when there are none.
    bool GetTriangles(Array<uint32_t>& corners) const;
    /// Looks for triangles that are as good as a line or a point.
    bool CheckNullAreaPolygons();
    /// The last check, perhaps that of the file's writer, found none.
    bool IsFreeOfNullAreaPolygons() const { return m_isFreeOfNullAreas; }

    /// Numbers the vertices in their order.
    bool BuildIB();
    /// Gives each corner of a triangle a vertex of its own. Levels of detail go.
    void RemoveIB();
    /// Welds equal vertices and drops unused ones. When there are still too many for indices, these go.
    void OptimizeIB();

    // Levels of detail, in the order of falling thresholds.

    const Array<GFXLODInfo>& GetLODs() const { return m_lods; }
    void AddLOD(GFXIndexBuffer* ib, float threshold);
    void RemoveLOD(uint32_t index) { m_lods.RemoveAt(index); }
    void RemoveAllLOD() { m_lods.RemoveAll(true); }
    /// Adds a level with about a share of the triangles. What is flat loses its triangles first, and borders
    /// stay. Tells how many edges could still go; 0 also when there was nothing to take away.
    uint32_t GenerateLOD(float threshold, float ratio);
    /// The indices to draw for a factor that is 1 up close.
    GFXIndexBuffer* ChooseIB(float lod) const;

    // Skinning.

    const Array<GFXJointInfo>& GetInfluencingJoints() const { return m_joints; }
    void AddInfluencingJoint(uint32_t id);
    void RemoveAllInfluencingJoints() { m_joints.RemoveAll(true); }
    /// Finds the joints in a skeleton.
    void ComputeInfluencingJointsIndices(const GFXSkeleton* skeleton);
    void RemoveUnusedInfluencingJoints();
    /// Around what each joint of the list pulls at, in the mesh's space. Found on first use and when the
    /// vertices have changed.
    const Array<Box>& GetJointBounds();

    // Normals, texture coordinates, and tangents for normal maps. False for subsets that can't have them.

    /// Each triangle gets the normal of its plane.
    bool ComputeNormals();
    /// Each vertex gets the mean normal of the triangles that meet where it lies.
    bool ComputeAverageNormals();
    /// The same without changing the vertices.
    bool ComputeAverageNormals(Array<Vector3>& normals) const;
    /// Each vertex gets the mean of the normals that there are where it lies.
    bool AverageNormals();
    /// The same, but edges that are sharper than an angle in radians stay sharp.
    bool SmoothNormals(float angle);
    /// Lays the texture, which repeats itself, on each triangle from the side that its normals face most.
    /// `scale` is how often it does so in one unit.
    bool ComputeTexCoordsCubic(float scale);
    bool BuildTangentSpace();
    /// The tangent of one triangle; zero where the texture has no width.
    static Vector3 CalculateTangentSpaceVector(const Vector3 (&positions)[3], const Vector2 (&texCoords)[3]);
    void RemoveTangentSpace() { m_tangentVB = nullptr; }

    /// The triangles in a tree, which is made on first use and when the buffers have changed. Null when there
    /// can't be one.
    const GFXCullingTree* GetCullingTree();

    uint32_t ComputeDeviceMemoryUsed() const;

    /// The record of a mesh file, whose version decides what is in it. False for a damaged one.
    bool Load(File& file, uint8_t version);
    bool Save(File& file);

private:
    void WeldVertices();
    bool LoadLODs(File& file);
    bool LoadJoints(File& file, uint8_t version);
    bool HasDamagedIndices(const GFXIndexBuffer* ib) const;
    bool IsEmpty() const { return !m_vb || m_vb->GetCount() == 0; }
    bool HasNormals() const { return m_vb && m_vb->Has(GFXVertexBuffer::kNormal); }

    Ref<GFXVertexBuffer> m_vb;
    Ref<GFXIndexBuffer> m_ib;
    Ref<GFXVertexBuffer> m_tangentVB;
    Box m_boundingBox;
    bool m_isFreeOfNullAreas = false;
    Array<GFXLODInfo> m_lods;
    Array<GFXJointInfo> m_joints;
    Array<Box> m_jointBounds;
    /// That of the vertices that they were found for.
    uint32_t m_jointBoundsRevision = 0;

    std::unique_ptr<GFXCullingTree> m_cullingTree;
    /// Those of the buffers that the tree was made from.
    uint32_t m_cullingTreeRevisions[2] = {};
};

}  // namespace Corvane::EngineCore
