#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/Ray3.h"

namespace Corvane::EngineCore {

/// Triangles sorted into a tree, for segment tests.
class Octree {
public:
    /// Takes triangle corners three at a time; the tree is at most `maxDepth` levels deep.
    bool Build(const Array<Vector3>& points, uint32_t maxDepth);
    /// Whether the segment meets a triangle.
    bool CheckIntersection(const Ray3& segment, bool cullBackFaces) const;

private:
    struct Node {
        Box box;
        uint32_t firstChild;  ///< of eight in a row, or 0
        Array<uint32_t> triangles;  ///< indices of first corners
    };

    void Split(uint32_t node, uint32_t depthLeft);

    Array<Vector3> m_points;
    Array<Node> m_nodes;
};

}  // namespace Corvane::EngineCore
