#include "EngineCore/HighLevel/Navigation/SceneNavigationManager.h"

#include <cmath>

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

static constexpr uint8_t kVersion = 6;

bool SceneNavigationManager::Save(File& file) {
    file << kVersion << m_precision << m_nodes.GetCount();
    for (const Node& node : m_nodes) {
        file << node.flags << node.position;
        file.WriteBuffer(node.links, sizeof(uint32_t), kLinkCount);
        file << node.cluster;
    }
    file << m_lookupTable.GetCount();
    for (const NodeLookupInfo& column : m_lookupTable)
        file << column.x << column.firstNode << column.nodeCount;
    file << m_clusters.GetCount();
    for (const NodeClusterInfo& cluster : m_clusters) {
        file << cluster.GetCount();
        file.WriteBuffer(cluster.GetData(), sizeof(uint32_t), cluster.GetCount());
    }
    return true;
}

bool SceneNavigationManager::Load(File& file, uint8_t) {
    Clear();
    uint8_t version;
    file >> version;
    const bool isSound = LoadNodes(file, version);
    if (!isSound) {
        Log::WarningF(Log::kLoadSave, "Skipping the damaged navigation mesh of '%s'",
                      file.GetPath().GetText());
        m_nodes.RemoveAll(true);
    } else if (version < 6) {
        Remesh();
    } else {
        CheckIntegrity();
        if (!LoadLookupTable(file)) BuildLookupTable();
        if (!LoadClusterTable(file)) BuildClusterTable();
    }
    OnNodesChanged();
    return isSound;
}

bool SceneNavigationManager::LoadNodes(File& file, uint8_t version) {
    float precision = m_precision;
    if (version > 2) file >> precision;
    if (!(precision > 0) || !std::isfinite(precision)) return false;
    m_precision = precision;

    const uint32_t linkCount = version > 3 ? kLinkCount : kStraightLinkCount;
    const size_t nodeSize = sizeof(Node::flags) + sizeof(Node::position) + linkCount * sizeof(uint32_t) +
                            (version > 5 ? sizeof(Node::cluster) : 0);
    uint32_t count;
    file >> count;
    if (!file.CanHold(count, uint32_t(nodeSize)) || m_nodes.AddEmpty(count) == kNone) return false;
    for (Node& node : m_nodes) {
        file >> node.flags >> node.position;
        file.ReadBuffer(node.links, sizeof(uint32_t), linkCount);
        if (version > 5) file >> node.cluster;
        node.flags = uint16_t(node.flags & ~(Node::kOccupied | Node::kDisabled | Node::kSelected));
        if (!std::isfinite(node.position.x + node.position.y + node.position.z)) return false;
    }
    return true;
}

/// Sound when its columns have all nodes, one after the other.
bool SceneNavigationManager::LoadLookupTable(File& file) {
    uint32_t count, nodeCount = 0;
    file >> count;
    if (!file.CanHold(count, sizeof(NodeLookupInfo)) || m_lookupTable.AddEmpty(count) == kNone) return false;
    for (NodeLookupInfo& column : m_lookupTable) {
        file >> column.x >> column.firstNode >> column.nodeCount;
        if (column.firstNode != nodeCount || column.nodeCount == 0 ||
            column.nodeCount > m_nodes.GetCount() - nodeCount)
            return false;
        nodeCount += column.nodeCount;
    }
    return nodeCount == m_nodes.GetCount();
}

/// Sound when its clusters have all nodes, which know theirs.
bool SceneNavigationManager::LoadClusterTable(File& file) {
    uint32_t count, nodeCount = 0;
    file >> count;
    if (!file.CanHold(count, sizeof(uint32_t)) || m_clusters.AddEmpty(count) == kNone) return false;
    for (uint32_t i = 0; i < count; ++i) {
        uint32_t size;
        file >> size;
        if (!file.CanHold(size, sizeof(uint32_t)) || m_clusters[i].AddEmpty(size) == kNone) return false;
        file.ReadBuffer(m_clusters[i].GetData(), sizeof(uint32_t), size);
        for (uint32_t node : m_clusters[i]) {
            if (node >= m_nodes.GetCount() || m_nodes[node].cluster != i) return false;
        }
        nodeCount += size;
    }
    return nodeCount == m_nodes.GetCount();
}

}  // namespace Corvane::EngineCore
