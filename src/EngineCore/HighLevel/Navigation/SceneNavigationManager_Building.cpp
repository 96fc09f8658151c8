#include "EngineCore/HighLevel/Navigation/SceneNavigationManager.h"

#include <algorithm>
#include <cmath>

#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Octree.h"
#include "EngineCore/LowLevel/Core/Vector2.h"

namespace Corvane::EngineCore {

namespace {

/// How far beside its place a node may find its ground, as a part of the precision. A ray may slip through a
/// seam between triangles.
constexpr float kSpread = 0.1f;

/// What characters could walk on: the upper sides of an object.
class Surface {
public:
    explicit Surface(const ObjectShapeAttributes& shape) {
        const GFXMeshInstance* instance = shape.GetMeshInstance();
        const GFXMesh* mesh = instance ? instance->GetMesh() : nullptr;
        Array<Vector3> corners;
        for (uint32_t i = 0; mesh && i < mesh->GetSubsetCount(); ++i) shape.GetTriangles(i, corners);
        m_triangles.Build(corners, 32);
    }
    /// The height at which something that falls from one height to another lands.
    bool FindTop(float x, float z, float from, float to, float& height) const {
        float squaredDistance;
        if (!m_triangles.SearchNearestIntersection({{x, from, z}, {x, to, z}}, true, squaredDistance))
            return false;
        height = from - std::sqrt(squaredDistance);
        return true;
    }

private:
    Octree m_triangles;
};

Vector3 FindNearestPointBetween(const Vector3& a, const Vector3& b, const Vector3& point) {
    const Vector3 way = b - a;
    const float squaredLength = way.SquaredLength();
    return squaredLength > 0 ? a + way * Math::Saturate((point - a).Dot(way) / squaredLength) : a;
}

}  // namespace

bool SceneNavigationManager::Add(Object* object) {
    const ObjectShapeAttributes* shape = object ? object->GetShapeAttributes() : nullptr;
    if (!shape || !std::isfinite(object->GetBoundingBox().GetDiagonal())) return false;
    Log::Message(Log::kDebug, "Navigation mesh : adding object...");
    const Box& box = object->GetBoundingBox();
    const float top = box.GetCenter().y + box.GetDiagonal();
    const float bottom = top - 2 * box.GetDiagonal();
    const Surface surface(*shape);

    constexpr int kRayCount = 16;
    const float minX = (std::floor(box.min.x / m_precision) - 1) * m_precision;
    const float minZ = (std::floor(box.min.z / m_precision) - 1) * m_precision;
    // Whole steps, so that the last rows of a large ground stand as straight as the first ones.
    for (uint32_t column = 0; minX + float(column) * m_precision <= box.max.x + m_precision; ++column) {
        for (uint32_t row = 0; minZ + float(row) * m_precision <= box.max.z + m_precision; ++row) {
            Node node;
            node.position = {minX + float(column) * m_precision, 0, minZ + float(row) * m_precision};
            for (int i = 0; i < kRayCount; ++i) {
                const float x = Math::GaussianRand(node.position.x, kSpread * m_precision);
                const float z = Math::GaussianRand(node.position.z, kSpread * m_precision);
                if (!surface.FindTop(x, z, top, bottom, node.position.y)) continue;
                m_nodes.Add(node);
                break;
            }
        }
    }
    Log::Message(Log::kDebug, "Navigation mesh : object added");
    Remesh();
    return true;
}

bool SceneNavigationManager::Remove(const Object* object) {
    const ObjectShapeAttributes* shape = object ? object->GetShapeAttributes() : nullptr;
    if (!shape) return false;
    const float top = object->GetBoundingBox().max.y + m_precision;
    const float spread = kSpread * m_precision;
    const Surface surface(*shape);
    RemoveNodes([&](const Node& node) {
        // Nodes on the object itself go, too, though they lie on its very surface, or just beside its rim.
        constexpr Vector2 kPlaces[] = {{0, 0}, {-1, -1}, {-1, 1}, {1, -1}, {1, 1}};
        const float bottom = node.position.y - m_precision / 4;
        return bottom < top && std::any_of(std::begin(kPlaces), std::end(kPlaces), [&](const Vector2& place) {
                   float height;
                   return surface.FindTop(node.position.x + place.x * spread,
                                          node.position.z + place.y * spread, top, bottom, height);
               });
    });
    return true;
}

void SceneNavigationManager::RemoveSelection() {
    RemoveNodes([](const Node& node) { return node.flags & Node::kSelected; });
}

template <typename Condition>
void SceneNavigationManager::RemoveNodes(Condition condition) {
    Array<Node, Memory::kNavigation> kept;
    for (const Node& node : m_nodes) {
        if (!condition(node)) kept.Add(node);
    }
    m_nodes = std::move(kept);
    Remesh();
}

void SceneNavigationManager::SetPrecision(float precision) {
    if (!(precision > 0) || std::abs(precision - m_precision) < Math::kEpsilon) return;
    m_precision = precision;
    Clear();
}

Vector3 SceneNavigationManager::GetNodeNormalVector(uint32_t index) const {
    constexpr int kPairs[][2] = {{0, 2}, {2, 1}, {1, 3}, {3, 0}};
    Vector3 sum;
    if (const Node* node = GetNode(index)) {
        for (const auto& [first, second] : kPairs) {
            const Node *a = GetNode(node->links[first]), *b = GetNode(node->links[second]);
            if (!a || !b) continue;
            const Vector3 wayIn = node->position - a->position, wayOut = b->position - node->position;
            sum += Vector3(wayIn).Normalize().Cross(Vector3(wayOut).Normalize());
        }
    }
    return sum.SquaredLength() > 0 ? sum.Normalize() : Vector3(0, 1, 0);
}

bool SceneNavigationManager::FindNearestPoint(const Vector3& point, Vector3& nearest) const {
    const Node* node = GetNode(FindNearestNode(point));
    if (!node) return false;
    nearest = node->position;
    for (uint32_t link : node->links) {
        if (link == kNone) continue;
        const Vector3 other = FindNearestPointBetween(node->position, m_nodes[link].position, point);
        if (other.DistTo(point) < nearest.DistTo(point)) nearest = other;
    }
    return true;
}

}  // namespace Corvane::EngineCore
