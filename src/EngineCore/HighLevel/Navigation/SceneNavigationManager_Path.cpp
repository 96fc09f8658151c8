#include "EngineCore/HighLevel/Navigation/SceneNavigationManager.h"

#include <algorithm>
#include <cmath>

namespace Corvane::EngineCore {

bool SceneNavigationManager::FindPath(uint32_t start, uint32_t goal, Array<uint32_t>& path) {
    if (start == goal) return true;
    if (std::max(start, goal) >= m_marks.GetCount() || IsKnownOutOfReach(start, goal)) return false;

    m_openState += 2;
    m_closedState += 2;
    m_openNodes.RemoveAll(false);
    Open(start, kNone, 0, goal);
    while (m_marks[goal].state != m_openState) {
        if (m_openNodes.IsEmpty()) {
            RememberArea();
            return false;
        }
        const uint32_t current = CloseCheapestNode();
        for (uint32_t link = 0; link < kLinkCount; ++link) {
            const uint32_t neighbour = m_nodes[current].links[link];
            if (!IsEnabled(neighbour) || m_marks[neighbour].state == m_closedState ||
                CutsCorner(m_nodes[current], link))
                continue;
            constexpr float kStraight = 10, kDiagonal = 14;
            const float step = link < kStraightLinkCount ? kStraight : kDiagonal;
            Open(neighbour, current, m_marks[current].cost + step, goal);
        }
    }
    for (uint32_t node = goal; node != kNone; node = m_marks[node].parent) path.Add(node);
    return true;
}

bool SceneNavigationManager::CutsCorner(const Node& node, uint32_t link) const {
    if (link < kStraightLinkCount) return false;
    // The links along the grid that lead to the same place together.
    const uint32_t besideX = node.links[link / 2], besideZ = node.links[link % 2];
    if (IsEnabled(besideX) == IsEnabled(besideZ)) return false;
    const uint32_t* around = m_nodes[IsEnabled(besideX) ? besideX : besideZ].links;
    return std::find(around, around + kLinkCount, node.links[link]) != around + kLinkCount;
}

// The open nodes are a heap by their total costs. Its order decides between ways that cost the same: the
// children of place i are 2i and 2i + 1, so that the first place has only one.

void SceneNavigationManager::Open(uint32_t node, uint32_t parent, float cost, uint32_t goal) {
    Mark& mark = m_marks[node];
    const bool isNew = mark.state != m_openState;
    if (!isNew && cost >= mark.cost) return;
    if (isNew) mark.place = m_openNodes.AddEmpty();
    mark.state = m_openState;
    mark.cost = cost;
    mark.parent = parent;

    const Vector3 way = m_nodes[goal].position - m_nodes[node].position;
    const float totalCost = cost + 10 * (std::abs(way.x) + std::abs(way.z));
    uint32_t place = mark.place;
    for (; place > 0; place /= 2) {
        // Of equal ones, the newest comes first.
        const OpenNode& above = m_openNodes[place / 2];
        if (above.totalCost < totalCost || (!isNew && above.totalCost == totalCost)) break;
        PutOpenNode(place, above);
    }
    PutOpenNode(place, {totalCost, node});
}

uint32_t SceneNavigationManager::CloseCheapestNode() {
    const uint32_t cheapest = m_openNodes[0].node;
    m_marks[cheapest].state = m_closedState;
    const OpenNode last = m_openNodes.GetLast();
    m_openNodes.RemoveAt(m_openNodes.GetCount() - 1);
    if (m_openNodes.IsEmpty()) return cheapest;

    PutOpenNode(0, last);
    for (uint32_t place = 0;;) {
        uint32_t best = place;
        for (uint32_t child : {2 * place, 2 * place + 1}) {
            if (child < m_openNodes.GetCount() && m_openNodes[child].totalCost <= m_openNodes[best].totalCost)
                best = child;
        }
        if (best == place) return cheapest;
        PutOpenNode(place, m_openNodes[best]);
        PutOpenNode(best, last);
        place = best;
    }
}

void SceneNavigationManager::PutOpenNode(uint32_t place, const OpenNode& node) {
    m_openNodes[place] = node;
    m_marks[node.node].place = place;
}

// A search in vain goes through all that can be reached. Characters repeat theirs in every frame, and in
// crowds. So its nodes are remembered as a closed area, out of which no way leads until a node is enabled.

bool SceneNavigationManager::IsKnownOutOfReach(uint32_t start, uint32_t goal) const {
    if (!IsEnabled(goal)) return true;
    const uint32_t area = m_marks[start].area;
    return area >= m_firstArea && area != m_marks[goal].area;
}

void SceneNavigationManager::RememberArea() {
    const uint32_t area = ++m_lastArea;
    // The search may have come into older areas, where a new wall divides them or links go one way only.
    // Nothing is known any more about the rest of them.
    Array<uint32_t> oldAreas;
    for (const Mark& mark : m_marks) {
        if (mark.state == m_closedState && mark.area >= m_firstArea) oldAreas.AddIfNotPresent(mark.area);
    }
    for (Mark& mark : m_marks) {
        if (mark.state == m_closedState)
            mark.area = area;
        else if (oldAreas.Search(mark.area) != Array<uint32_t>::kNone)
            mark.area = 0;
    }
}

}  // namespace Corvane::EngineCore
