#include "EngineCore/LowLevel/Core/Octree.h"

#include <algorithm>

#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

bool Octree::Build(const Array<Vector3>& points, uint32_t maxDepth) {
    m_nodes.RemoveAll(true);
    m_triangles.RemoveAll(true);
    const uint32_t count = points.GetCount() / 3;
    if (count == 0) return true;
    if (!m_triangles.Reserve(count)) return false;
    for (uint32_t i = 0; i < count; ++i)
        m_triangles.Add({{points[i * 3], points[i * 3 + 1], points[i * 3 + 2]}});
    return AddNode(0, count) && Split(0, maxDepth);
}

bool Octree::AddNode(uint32_t firstTriangle, uint32_t triangleCount) {
    Box box = Box::Nothing();
    for (uint32_t i = 0; i < triangleCount; ++i) {
        for (const Vector3& corner : m_triangles[firstTriangle + i].corners) box.Extend(corner);
    }
    return m_nodes.Add({box, firstTriangle, triangleCount, 0, 0}) != Array<Node>::kNone;
}

bool Octree::Split(uint32_t node, uint32_t levelsLeft) {
    constexpr uint32_t kFewTriangles = 8;
    const Node parent = m_nodes[node];
    if (levelsLeft <= 1 || parent.triangleCount <= kFewTriangles) return true;

    Triangle* end = m_triangles.GetData() + parent.firstTriangle + parent.triangleCount;
    Triangle* begin = end - parent.triangleCount;
    // The sum of the corners stands for the triangle's middle.
    const auto getPlace = [](const Triangle& t) { return t.corners[0] + t.corners[1] + t.corners[2]; };
    Box places = Box::Nothing();
    for (const Triangle* t = begin; t != end; ++t) places.Extend(getPlace(*t));
    const Vector3 middle = places.GetCenter();
    const auto getOctant = [&](const Triangle& triangle) {
        const Vector3 place = getPlace(triangle);
        return (place.x > middle.x) | (place.y > middle.y) << 1 | (place.z > middle.z) << 2;
    };

    const uint32_t firstChild = m_nodes.GetCount();
    while (begin != end) {
        const int octant = getOctant(*begin);
        Triangle* next =
            std::partition(begin, end, [&](const Triangle& t) { return getOctant(t) == octant; });
        const uint32_t first = uint32_t(begin - m_triangles.GetData()), count = uint32_t(next - begin);
        // Triangles that can't be told apart stay together.
        if (count == parent.triangleCount) return true;
        if (!AddNode(first, count)) return false;
        begin = next;
    }
    const uint32_t childCount = m_nodes.GetCount() - firstChild;
    m_nodes[node].firstChild = firstChild;
    m_nodes[node].childCount = childCount;
    for (uint32_t i = 0; i < childCount; ++i) {
        if (!Split(firstChild + i, levelsLeft - 1)) return false;
    }
    return true;
}

bool Octree::CheckIntersection(const Ray3& segment, bool cullBackFaces) const {
    float squaredDistance;
    return !m_nodes.IsEmpty() && AnyOf(m_nodes[0], segment, [&](const Triangle& t) {
        return segment.Intersect(t.corners[0], t.corners[1], t.corners[2], squaredDistance, cullBackFaces);
    });
}

bool Octree::SearchNearestIntersection(const Ray3& segment, bool cullBackFaces,
                                       float& squaredDistance) const {
    squaredDistance = Math::kLargest;
    if (m_nodes.IsEmpty()) return false;
    AnyOf(m_nodes[0], segment, [&](const Triangle& t) {
        float next;
        if (segment.Intersect(t.corners[0], t.corners[1], t.corners[2], next, cullBackFaces))
            squaredDistance = std::min(squaredDistance, next);
        return false;
    });
    return squaredDistance < Math::kLargest;
}

int Octree::CountExits(const Ray3& segment) const {
    int count = 0;
    if (m_nodes.IsEmpty()) return count;
    AnyOf(m_nodes[0], segment, [&](const Triangle& t) {
        float squaredDistance;
        const auto meets = [&](bool cullBackFaces) {
            return segment.Intersect(t.corners[0], t.corners[1], t.corners[2], squaredDistance,
                                     cullBackFaces);
        };
        if (meets(false)) count += meets(true) ? -1 : 1;
        return false;
    });
    return count;
}

template <typename Condition>
bool Octree::AnyOf(const Node& node, const Ray3& segment, Condition condition) const {
    float squaredDistance;
    if (!segment.Intersect(node.box, squaredDistance)) return false;
    for (uint32_t i = 0; i < node.childCount; ++i) {
        if (AnyOf(m_nodes[node.firstChild + i], segment, condition)) return true;
    }
    if (node.childCount > 0) return false;
    const Triangle* triangles = m_triangles.GetData() + node.firstTriangle;
    return std::any_of(triangles, triangles + node.triangleCount, condition);
}

}  // namespace Corvane::EngineCore
