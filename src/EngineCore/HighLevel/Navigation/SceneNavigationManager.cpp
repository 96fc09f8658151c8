#include "EngineCore/HighLevel/Navigation/SceneNavigationManager.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "EngineCore/HighLevel/Navigation/NAVController.h"
#include "EngineCore/HighLevel/Scene/Scene.h"

namespace Corvane::EngineCore {

namespace {

using Node = SceneNavigationManager::Node;

/// The one of some elements in rising order that is nearest to a value. `isNearer` compares the distances to
/// the one below and to the one above.
template <typename T, typename GetValue, typename IsNearer>
const T* SearchNearest(const T* begin, const T* end, float value, GetValue getValue, IsNearer isNearer) {
    const T* next =
        std::lower_bound(begin, end, value, [&](const T& element, float v) { return getValue(element) < v; });
    if (next == begin) return next;
    const bool isBelow = next == end || isNearer(value - getValue(next[-1]), getValue(*next) - value);
    return isBelow ? next - 1 : next;
}

/// Of nodes above each other, the one nearest to a height.
const Node* SearchFloor(const Node* begin, const Node* end, float height) {
    return std::min_element(begin, end, [height](const Node& a, const Node& b) {
        return std::abs(a.position.y - height) < std::abs(b.position.y - height);
    });
}

void SetFlag(Node& node, Node::Flags flag, bool value) {
    node.flags = uint16_t(value ? node.flags | flag : node.flags & ~flag);
}

}  // namespace

void SceneNavigationManager::SetNodeOccupied(uint32_t node, bool occupied) {
    if (node < m_nodes.GetCount()) SetFlag(m_nodes[node], Node::kOccupied, occupied);
}

void SceneNavigationManager::SelectNode(uint32_t node, bool select) {
    if (node < m_nodes.GetCount()) SetFlag(m_nodes[node], Node::kSelected, select);
}

void SceneNavigationManager::EnableNode(uint32_t node, bool enable) {
    if (node >= m_nodes.GetCount()) return;
    // A new way may lead out of a closed area.
    if (enable && m_nodes[node].flags & Node::kDisabled) m_firstArea = m_lastArea + 1;
    SetFlag(m_nodes[node], Node::kDisabled, !enable);
}

void SceneNavigationManager::EnableNodesInBox(const Box& box, bool enable) {
    for (uint32_t i = 0; i < m_nodes.GetCount(); ++i) {
        if (box.Contains(m_nodes[i].position)) EnableNode(i, enable);
    }
}

uint32_t SceneNavigationManager::FindNearestNode(const Vector3& position) const {
    const uint32_t node = FindNearestNodeUsingLookupTable(position);
    const bool isFound = node == kNone || !(m_nodes[node].flags & Node::kDisabled);
    return isFound ? node : FindNearestEnabledNode(position, nullptr);
}

uint32_t SceneNavigationManager::FindNearestNodeInCluster(const Vector3& position, uint32_t cluster) const {
    if (cluster == kNone) return FindNearestNode(position);
    return cluster < m_clusters.GetCount() ? FindNearestEnabledNode(position, &m_clusters[cluster]) : kNone;
}

uint32_t SceneNavigationManager::FindNearestNodeUsingLookupTable(const Vector3& position) const {
    if (m_lookupTable.IsEmpty()) return kNone;
    const NodeLookupInfo& column = *SearchNearest(
        m_lookupTable.begin(), m_lookupTable.end(), position.x,
        [](const NodeLookupInfo& info) { return info.x; }, std::less());
    const Node *begin = &m_nodes[column.firstNode], *end = begin + column.nodeCount;
    const Node* node = SearchNearest(
        begin, end, position.z, [](const Node& n) { return n.position.z; }, std::less_equal());

    // There may be more floors, above as well as below.
    const auto isAtSamePlace = [z = node->position.z](const Node& other) {
        return std::abs(other.position.z - z) < Math::kEpsilon;
    };
    const Node *top = node, *bottom = node + 1;
    while (top != begin && isAtSamePlace(top[-1])) --top;
    while (bottom != end && isAtSamePlace(*bottom)) ++bottom;
    return uint32_t(SearchFloor(top, bottom, position.y) - m_nodes.begin());
}

uint32_t SceneNavigationManager::FindNearestEnabledNode(const Vector3& position,
                                                        const NodeClusterInfo* cluster) const {
    uint32_t nearest = kNone;
    float nearestDistance = Math::kLargest;
    const uint32_t count = cluster ? cluster->GetCount() : m_nodes.GetCount();
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t node = cluster ? (*cluster)[i] : i;
        const float distance = (m_nodes[node].position - position).SquaredLength();
        if (distance >= nearestDistance || m_nodes[node].flags & Node::kDisabled) continue;
        nearest = node;
        nearestDistance = distance;
    }
    return nearest;
}

uint32_t SceneNavigationManager::FindRandomNode() const {
    return m_nodes.IsEmpty() ? kNone : uint32_t(Math::Rand() * float(m_nodes.GetCount() - 1));
}

uint32_t SceneNavigationManager::FindRandomNodeInCluster(uint32_t cluster) const {
    if (cluster == kNone) return FindRandomNode();
    if (cluster >= m_clusters.GetCount() || m_clusters[cluster].IsEmpty()) return kNone;
    const NodeClusterInfo& nodes = m_clusters[cluster];
    return nodes[uint32_t(Math::Rand() * float(nodes.GetCount() - 1))];
}

void SceneNavigationManager::Clear() {
    m_nodes.RemoveAll(true);
    m_lookupTable.RemoveAll(true);
    m_clusters.RemoveAll(true);
    m_openNodes.RemoveAll(true);
    OnNodesChanged();
}

bool SceneNavigationManager::Copy(const ScenePart& source) {
    const auto& other = static_cast<const SceneNavigationManager&>(source);
    m_nodes = other.m_nodes;
    m_lookupTable = other.m_lookupTable;
    m_clusters = other.m_clusters;
    m_precision = other.m_precision;
    // Who walks there is in the other scene.
    for (Node& node : m_nodes) node.flags = uint16_t(node.flags & ~(Node::kOccupied | Node::kSelected));
    OnNodesChanged();
    return true;
}

void SceneNavigationManager::OnNodesChanged() {
    m_marks.RemoveAll(true);
    m_marks.AddEmpty(m_nodes.GetCount());
    if (!GetScene()) return;
    for (const Object* object : GetScene()->GetControllerObjectList(Object::kStatusNAVController))
        object->GetNAVController()->OnNodesChanged();
}

}  // namespace Corvane::EngineCore
