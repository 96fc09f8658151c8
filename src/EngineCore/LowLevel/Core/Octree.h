#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/Ray3.h"

namespace Corvane::EngineCore {

/// Triangles sorted into a tree, for segment tests. Each lies in one node only, whose box is wide enough for
/// it.
class Octree {
public:
    /// Takes triangle corners three at a time; the tree is at most `maxDepth` levels deep. False without
    /// memory.
    bool Build(const Array<Vector3>& points, uint32_t maxDepth);
    /// Whether the segment meets a triangle.
    bool CheckIntersection(const Ray3& segment, bool cullBackFaces) const;
    /// The squared distance from the segment's origin to the first triangle that it meets. False when there
    /// is none.
    bool SearchNearestIntersection(const Ray3& segment, bool cullBackFaces, float& squaredDistance) const;
    /// How many triangles the segment meets from behind, less those that it meets from the front. On the way
    /// out of a closed shape, that is more than 0.
    int CountExits(const Ray3& segment) const;

private:
    struct Triangle {
        Vector3 corners[3];
    };
    struct Node {
        Box box;
        uint32_t firstTriangle;
        uint32_t triangleCount;
        uint32_t firstChild;  ///< up to eight in a row
        uint32_t childCount;
    };

    bool AddNode(uint32_t firstTriangle, uint32_t triangleCount);
    bool Split(uint32_t node, uint32_t levelsLeft);
    /// Asks about the triangles that can be near the segment, up to the first answer that is true.
    template <typename Condition>
    bool AnyOf(const Node& node, const Ray3& segment, Condition condition) const;

    Array<Triangle> m_triangles;
    Array<Node> m_nodes;
};

}  // namespace Corvane::EngineCore
