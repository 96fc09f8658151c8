#include "EngineCore/HighLevel/Navigation/SceneNavigationManager.h"

#include <algorithm>
#include <cmath>

#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Timer.h"

namespace Corvane::EngineCore {

namespace {

using Node = SceneNavigationManager::Node;

/// A place on the grid, by whole numbers. Nodes of several floors share it.
struct Cell {
    float column;
    float row;
    auto operator<=>(const Cell&) const = default;
};

class Grid {
public:
    template <typename Nodes>
    Grid(const Nodes& nodes, float precision) : m_precision(precision) {
        if (!nodes.IsEmpty()) m_corner = nodes[0].position;
        for (const Node& node : nodes) m_corner = Vector3::Min(m_corner, node.position);
    }
    Cell GetCell(const Node& node) const {
        const Vector3 way = node.position - m_corner;
        return {std::round(way.x / m_precision), std::round(way.z / m_precision)};
    }

private:
    float m_precision;
    Vector3 m_corner;
};

void UpdateBorder(Node& node) {
    const bool isOnBorder = std::any_of(node.links, node.links + SceneNavigationManager::kStraightLinkCount,
                                        [](uint32_t link) { return link == SceneNavigationManager::kNone; });
    node.flags = uint16_t(isOnBorder ? node.flags | Node::kBorder : node.flags & ~Node::kBorder);
}

}  // namespace

void SceneNavigationManager::Remesh() {
    constexpr struct {
        const char* begin;
        const char* end;
        void (SceneNavigationManager::*run)();
    } kSteps[] = {
        {"sorting nodes", "sorted nodes", &SceneNavigationManager::SortNodes},
        {"cleaning nodes", "cleaned nodes", &SceneNavigationManager::CleanNodes},
        {"connecting nodes", "connected nodes", &SceneNavigationManager::ConnectNodes},
        {"finding border nodes", "found border nodes", &SceneNavigationManager::FindBorderNodes},
        {"building lookup table", "built lookup table", &SceneNavigationManager::BuildLookupTable},
        {"building clusters table", "built clusters table", &SceneNavigationManager::BuildClusterTable},
        {"checking integrity", "checked integrity", &SceneNavigationManager::CheckIntegrity},
    };
    for (const auto& step : kSteps) {
        Log::MessageF(Log::kDebug, "Navigation mesh : %s...", step.begin);
        EngineServices::GetInstance()->RefreshEditorUI();
        Timer timer;
        (this->*step.run)();
        timer.Update();
        Log::MessageF(Log::kDebug, "Navigation mesh : %s in %ds", step.end, int(timer.GetElapsed()));
        EngineServices::GetInstance()->RefreshEditorUI();
    }
    OnNodesChanged();
    const size_t nodeSize = m_nodes.GetCount() * (sizeof(Node) + sizeof(Mark));
    const size_t lookupSize = m_lookupTable.GetCount() * sizeof(NodeLookupInfo);
    Log::MessageF(Log::kDebug, "Navigation mesh updated : %u nodes (%zuKo+%zuKo)", m_nodes.GetCount(),
                  nodeSize / 1024, lookupSize / 1024);
}

/// By columns, then by rows, then from the highest floor to the lowest.
void SceneNavigationManager::SortNodes() {
    const Grid grid(m_nodes, m_precision);
    std::sort(m_nodes.begin(), m_nodes.end(), [&grid](const Node& a, const Node& b) {
        const Cell cellA = grid.GetCell(a), cellB = grid.GetCell(b);
        return cellA == cellB ? a.position.y > b.position.y : cellA < cellB;
    });
}

/// Removes floors that are too low to walk on.
void SceneNavigationManager::CleanNodes() {
    const Grid grid(m_nodes, m_precision);
    const float headroom = 1.6f * m_precision;
    const Node* end = std::unique(m_nodes.begin(), m_nodes.end(), [&](const Node& above, const Node& below) {
        return grid.GetCell(above) == grid.GetCell(below) && above.position.y - below.position.y < headroom;
    });
    const uint32_t count = uint32_t(end - m_nodes.begin());
    m_nodes.RemoveAt(count, m_nodes.GetCount() - count);
    for (Node& node : m_nodes) {
        const Vector3 position = node.position;
        node = {};
        node.position = position;
    }
}

void SceneNavigationManager::ConnectNodes() {
    constexpr Cell kSteps[kLinkCount] = {{0, -1}, {0, 1}, {1, 0},   {-1, 0},
                                         {1, -1}, {1, 1}, {-1, -1}, {-1, 1}};
    const Grid grid(m_nodes, m_precision);
    const Node* first = m_nodes.begin();
    for (Node& node : m_nodes) {
        const Cell cell = grid.GetCell(node);
        for (uint32_t link = 0; link < kLinkCount; ++link) {
            const Cell wanted = {cell.column + kSteps[link].column, cell.row + kSteps[link].row};
            // The first one there that isn't too high. Of those that are near enough, the lowest counts.
            const Node* neighbour =
                std::partition_point(first, first + m_nodes.GetCount(), [&](const Node& other) {
                    const Cell otherCell = grid.GetCell(other);
                    return otherCell == wanted ? other.position.y - node.position.y >= m_precision
                                               : otherCell < wanted;
                });
            for (; neighbour != m_nodes.end() && grid.GetCell(*neighbour) == wanted &&
                   node.position.y - neighbour->position.y < m_precision;
                 ++neighbour)
                node.links[link] = uint32_t(neighbour - first);
        }
    }
}

void SceneNavigationManager::FindBorderNodes() {
    for (Node& node : m_nodes) UpdateBorder(node);
}

void SceneNavigationManager::BuildLookupTable() {
    m_lookupTable.RemoveAll(true);
    for (uint32_t i = 0; i < m_nodes.GetCount(); ++i) {
        const float x = m_nodes[i].position.x;
        if (m_lookupTable.IsEmpty() || x - m_lookupTable.GetLast().x > m_precision / 4)
            m_lookupTable.Add({x, i, 0});
        ++m_lookupTable.GetLast().nodeCount;
    }
}

void SceneNavigationManager::BuildClusterTable() {
    m_clusters.RemoveAll(true);
    for (Node& node : m_nodes) node.cluster = kNone;
    Array<uint32_t> way;
    const auto enter = [&](uint32_t node) {
        m_nodes[node].cluster = m_clusters.GetCount() - 1;
        m_clusters.GetLast().Add(node);
        way.Add(node);
    };
    for (uint32_t i = 0; i < m_nodes.GetCount(); ++i) {
        if (m_nodes[i].cluster != kNone) continue;
        m_clusters.AddEmpty();
        enter(i);
        // As far as the links lead, then back to where another one leads on.
        while (!way.IsEmpty()) {
            const Node& node = m_nodes[way.GetLast()];
            const uint32_t* next = std::find_if(node.links, node.links + kLinkCount, [this](uint32_t link) {
                return link != kNone && m_nodes[link].cluster == kNone;
            });
            if (next != node.links + kLinkCount)
                enter(*next);
            else
                way.RemoveAt(way.GetCount() - 1);
        }
    }
}

/// Cuts links to nodes that there are not.
void SceneNavigationManager::CheckIntegrity() {
    for (Node& node : m_nodes) {
        for (uint32_t& link : node.links) {
            if (link == kNone || link < m_nodes.GetCount()) continue;
            link = kNone;
            UpdateBorder(node);
        }
    }
}

}  // namespace Corvane::EngineCore
