#include "EngineCore/LowLevel/Graphics/GFXCullingTree.h"

#include "EngineCore/LowLevel/Core/Frustum.h"
#include "EngineCore/LowLevel/Graphics/GFXIndexBuffer.h"
#include "EngineCore/LowLevel/Graphics/GFXVertexBuffer.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint32_t kMaxDepth = 32;
/// Fewer are not worth another test.
constexpr uint32_t kTrianglesPerLeaf = 16;

}  // namespace

bool GFXCullingTree::Build(const GFXVertexBuffer& vertices, const Array<uint32_t>& corners) {
    m_nodes.RemoveAll(false);
    m_triangles.RemoveAll(false);
    const uint32_t count = corners.GetCount() / 3;
    if (vertices.GetCount() > 0x10000 || m_triangles.AddEmpty(count) == m_triangles.kNone) return false;
    for (uint32_t i = 0; i < count; ++i) {
        for (uint32_t corner = 0; corner < 3; ++corner)
            m_triangles[i].corners[corner] = uint16_t(corners[3 * i + corner]);
    }
    if (count > 0) AddNode(vertices, 0, count, kMaxDepth);
    return true;
}

void GFXCullingTree::AddNode(const GFXVertexBuffer& vertices, uint32_t firstTriangle, uint32_t trianglesEnd,
                             uint32_t depth) {
    const auto getPosition = [&](uint16_t vertex) -> const Vector3& {
        return vertices.Get<Vector3>(GFXVertexBuffer::kPosition, vertex);
    };
    Triangle *const first = m_triangles.begin() + firstTriangle, *const end =
                                                                     m_triangles.begin() + trianglesEnd;
    Box box = Box::Nothing();
    Vector3 sum;
    for (const Triangle* triangle = first; triangle < end; ++triangle) {
        for (uint16_t corner : triangle->corners) {
            box.Extend(getPosition(corner));
            sum += getPosition(corner);
        }
    }
    const uint32_t node = m_nodes.Add({box, firstTriangle, trianglesEnd, trianglesEnd, 0});
    if (node == m_nodes.kNone) return;

    const uint32_t count = trianglesEnd - firstTriangle;
    if (depth > 0 && count > kTrianglesPerLeaf) {
        const Vector3 size = box.max - box.min;
        const int axis = size.x > size.y && size.x > size.z ? 0 : size.y > size.z ? 1 : 2;
        const float mean = sum[axis] / float(3 * count);
        // Through a vertex, so that the triangles around it need not be cut.
        float middle = box.min[axis];
        for (const Triangle* triangle = first; triangle < end; ++triangle) {
            for (uint16_t corner : triangle->corners) {
                const float coordinate = getPosition(corner)[axis];
                if (std::abs(coordinate - mean) < std::abs(middle - mean)) middle = coordinate;
            }
        }
        const auto isAbove = [&](const Triangle& triangle) {
            return std::all_of(triangle.corners, triangle.corners + 3,
                               [&](uint16_t corner) { return getPosition(corner)[axis] >= middle; });
        };
        const auto isBelow = [&](const Triangle& triangle) {
            return std::all_of(triangle.corners, triangle.corners + 3,
                               [&](uint16_t corner) { return getPosition(corner)[axis] <= middle; });
        };
        Triangle* const above = std::partition(
            first, end, [&](const Triangle& triangle) { return !isAbove(triangle) && !isBelow(triangle); });
        Triangle* const below = std::partition(above, end, isAbove);
        // Where all are on one side, another try would end the same.
        const uint32_t aboveCount = uint32_t(below - above), belowCount = uint32_t(end - below);
        if (aboveCount < count && belowCount < count) {
            const uint32_t ownEnd = trianglesEnd - belowCount - aboveCount;
            m_nodes[node].ownEnd = ownEnd;
            if (aboveCount > 0) AddNode(vertices, ownEnd, ownEnd + aboveCount, depth - 1);
            if (belowCount > 0) AddNode(vertices, ownEnd + aboveCount, trianglesEnd, depth - 1);
        }
    }
    m_nodes[node].nodesEnd = m_nodes.GetCount();
}

bool GFXCullingTree::UpdateIB(GFXIndexBuffer& ib, const Frustum& frustum) const {
    if (ib.GetIndexSize() != sizeof(uint16_t) || ib.GetCount() < GetIndexCount()) return false;
    if (!ib.Lock(GFXBuffer::kWrite, 0, 0, GFXBuffer::kDiscard)) return false;
    auto* const triangles = reinterpret_cast<Triangle*>(ib.GetLocked());
    Triangle* next = triangles;
    for (uint32_t i = 0; i < m_nodes.GetCount();) {
        const Node& node = m_nodes[i];
        const Frustum::Result result = frustum.Intersect(node.box);
        if (result != Frustum::kOutside) {
            next = std::copy(
                m_triangles.begin() + node.firstTriangle,
                m_triangles.begin() + (result == Frustum::kInside ? node.trianglesEnd : node.ownEnd), next);
        }
        i = result == Frustum::kIntersecting ? i + 1 : node.nodesEnd;
    }
    const uint32_t indexCount = uint32_t(next - triangles) * 3;
    ib.Unlock(indexCount);
    ib.SetDrawCount(indexCount);
    return true;
}

}  // namespace Corvane::EngineCore
