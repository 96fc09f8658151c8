#pragma once

#include "EngineCore/HighLevel/Scene/ScenePart.h"
#include "EngineCore/LowLevel/Core/Box.h"

namespace Corvane::EngineCore {

struct Ray3;

/// The navigation mesh of a scene: where characters can walk. Its nodes stand on a grid, on one floor or on
/// several, and are linked to their neighbours. A node is named by its index.
class SceneNavigationManager : public ScenePart, public Allocated<Memory::kNavigation> {
public:
    static constexpr uint32_t kNone = 0xFFFFFFFF;
    static constexpr uint32_t kLinkCount = 8;
    /// The links up to here go along the grid, the others across.
    static constexpr uint32_t kStraightLinkCount = 4;

    struct Node {
        enum Flags : uint16_t {
            kBorder = 0x001,  ///< lacks a neighbour along the grid
            // These two are not stored.
            kOccupied = 0x100,  ///< by an object that walks
            kDisabled = 0x200,  ///< no path leads there
            kSelected = 0x400,  ///< in an editor
        };

        uint16_t flags = 0;
        uint32_t cluster = kNone;
        Vector3 position;
        uint32_t links[kLinkCount] = {kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone};
    };
    /// The nodes in one column of the grid, which follow each other.
    struct NodeLookupInfo {
        float x;
        uint32_t firstNode;
        uint32_t nodeCount;
    };
    /// Nodes that links connect, whether or not they are disabled.
    using NodeClusterInfo = Array<uint32_t, Memory::kNavigation>;

    static std::unique_ptr<ScenePart> Create() {
        return std::unique_ptr<ScenePart>(new SceneNavigationManager);
    }

    uint32_t GetNodeCount() const { return m_nodes.GetCount(); }
    uint32_t ComputeSystemMemoryUsed() const {
        return m_nodes.GetCount() * sizeof(Node) + m_lookupTable.GetCount() * sizeof(NodeLookupInfo);
    }
    /// Null when there is no such node.
    const Node* GetNode(uint32_t node) const { return node < m_nodes.GetCount() ? &m_nodes[node] : nullptr; }
    void SetNodeOccupied(uint32_t node, bool occupied);
    void EnableNode(uint32_t node, bool enable);
    void EnableNodesInBox(const Box& box, bool enable);

    // These give `kNone` when there is no such node, and take `kNone` for any cluster.

    /// The nearest one that is enabled.
    uint32_t FindNearestNode(const Vector3& position) const;
    uint32_t FindNearestNodeInCluster(const Vector3& position, uint32_t cluster) const;
    uint32_t FindRandomNode() const;
    uint32_t FindRandomNodeInCluster(uint32_t cluster) const;

    /// Appends the way from one node to another, the goal first and the start last. The way from a node to
    /// itself has no nodes. False when there is no way.
    bool FindPath(uint32_t start, uint32_t goal, Array<uint32_t>& path);

    /// Where the mesh is nearest, on a node or between two. False for an empty mesh.
    bool FindNearestPoint(const Vector3& point, Vector3& nearest) const;
    /// Up, where a node lacks neighbours.
    Vector3 GetNodeNormalVector(uint32_t node) const;
    /// Rays go through the mesh.
    bool LaunchRay(const Ray3&) const { return false; }

    // For those who build games.

    /// The distance between neighbours. Another one empties the mesh.
    void SetPrecision(float precision);
    float GetPrecision() const { return m_precision; }
    /// Lays nodes on top of a shape, wherever it is. False for other objects.
    bool Add(Object* object);
    /// Removes the nodes on a shape and below it.
    bool Remove(const Object* object);
    void SelectNode(uint32_t node, bool select);
    void RemoveSelection();
    /// Makes links, lookup table and clusters anew from the nodes' positions.
    void Remesh();
    /// The mesh has only one level of detail.
    bool BuildLODs() { return true; }

    bool Load(File& file, uint8_t sceneVersion) override;
    bool Save(File& file) override;
    bool Copy(const ScenePart& source) override;
    void Clear() override;

private:
    /// What path searches note about a node.
    struct Mark {
        uint32_t state = 0;  ///< `m_openState` or `m_closedState` while a search runs
        float cost = 0;      ///< of the way from the start
        uint32_t parent = kNone;
        uint32_t place = 0;  ///< in the open list
        uint32_t area = 0;   ///< see `RememberArea`
    };
    struct OpenNode {
        float totalCost;  ///< from the start to the goal, by estimate
        uint32_t node;
    };

    template <typename Condition>
    void RemoveNodes(Condition condition);

    // The steps of `Remesh`.

    void SortNodes();
    void CleanNodes();
    void ConnectNodes();
    void FindBorderNodes();
    void BuildLookupTable();
    void BuildClusterTable();
    void CheckIntegrity();

    // These three give false for what is damaged.
    bool LoadNodes(File& file, uint8_t version);
    bool LoadLookupTable(File& file);
    bool LoadClusterTable(File& file);
    void OnNodesChanged();

    /// Disabled nodes count, too.
    uint32_t FindNearestNodeUsingLookupTable(const Vector3& position) const;
    /// In the whole mesh, if the cluster is null.
    uint32_t FindNearestEnabledNode(const Vector3& position, const NodeClusterInfo* cluster) const;

    bool IsEnabled(uint32_t node) const { return node != kNone && !(m_nodes[node].flags & Node::kDisabled); }
    /// Whether a link across leads past the corner of a wall, where there is also a way around it.
    bool CutsCorner(const Node& node, uint32_t link) const;
    /// Notes a way to a node, unless a cheaper one is known.
    void Open(uint32_t node, uint32_t parent, float cost, uint32_t goal);
    uint32_t CloseCheapestNode();
    void PutOpenNode(uint32_t place, const OpenNode& node);
    bool IsKnownOutOfReach(uint32_t start, uint32_t goal) const;
    void RememberArea();

    Array<Node, Memory::kNavigation> m_nodes;
    Array<NodeLookupInfo, Memory::kNavigation> m_lookupTable;
    Array<NodeClusterInfo, Memory::kNavigation> m_clusters;
    float m_precision = 1;  ///< the distance between columns, and between rows

    Array<Mark, Memory::kNavigation> m_marks;  ///< one for each node
    Array<OpenNode, Memory::kNavigation> m_openNodes;
    // These two go up with each search, so that old marks need not be cleared.
    uint32_t m_openState = 0;
    uint32_t m_closedState = 1;
    // Areas from the first one on are still closed.
    uint32_t m_firstArea = 1;
    uint32_t m_lastArea = 0;
};

}  // namespace Corvane::EngineCore
