#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Box.h"

namespace Corvane::EngineCore {

class GFXIndexBuffer;
class GFXVertexBuffer;
struct Frustum;

/// Triangles sorted by where they are, so that a draw can leave out those that the camera doesn't see.
class GFXCullingTree : public Allocated<Memory::kMeshes> {
public:
    /// Replaces the tree by one over triangles that are given by the numbers of their vertices. False without
    /// memory, and with more vertices than 16 bits can count.
    bool Build(const GFXVertexBuffer& vertices, const Array<uint32_t>& corners);

    uint32_t GetIndexCount() const { return m_triangles.GetCount() * 3; }
    /// Writes the triangles that may be inside a frustum, given in the vertices' own space, and makes them
    /// all that the buffer draws. False when it can't take all triangles as 16-bit indices.
    bool UpdateIB(GFXIndexBuffer& ib, const Frustum& frustum) const;

private:
    struct Triangle {
        uint16_t corners[3];
    };
    /// Nodes lie depth first, and so do their triangles: a node with all that is below it is one run of both.
    struct Node {
        Box box;
        uint32_t firstTriangle;
        uint32_t ownEnd;  ///< up to here, the triangles that lie across the node's middle
        uint32_t trianglesEnd;
        uint32_t nodesEnd;
    };

    void AddNode(const GFXVertexBuffer& vertices, uint32_t firstTriangle, uint32_t trianglesEnd,
                 uint32_t depth);

    Array<Node, Memory::kMeshes> m_nodes;
    Array<Triangle, Memory::kMeshes> m_triangles;
};

}  // namespace Corvane::EngineCore
