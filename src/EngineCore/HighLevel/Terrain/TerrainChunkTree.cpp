#include "EngineCore/HighLevel/Terrain/TerrainChunkTree.h"

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Terrain/Terrain.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

// The structure.

uint32_t TerrainChunkTree::AddNode(uint32_t parent, uint32_t column, uint32_t row, uint32_t columnCount,
                                   uint32_t rowCount) {
    Node node;
    node.parent = parent;
    node.flags = kMeshOutOfDate;
    node.column = column, node.row = row, node.columnCount = columnCount, node.rowCount = rowCount;
    return m_nodes.Add(std::move(node));
}

uint32_t TerrainChunkTree::BuildNode(uint32_t parent, uint32_t column, uint32_t row, uint32_t columnCount,
                                     uint32_t rowCount) {
    const uint32_t index = AddNode(parent, column, row, columnCount, rowCount);
    if (index == kNone) return kNone;
    if (columnCount == 1 && rowCount == 1) {
        m_nodes[index].chunk = row * m_terrain.GetColumnCount() + column;
        return index;
    }
    const uint32_t left = columnCount / 2, top = rowCount / 2;
    for (uint32_t i = 0; i < 4; ++i) {
        const uint32_t columns = i / 2 ? columnCount - left : left, rows = i % 2 ? rowCount - top : top;
        // A single row, or column, has no first half.
        if (columns == 0 || rows == 0) continue;
        const uint32_t child =
            BuildNode(index, i / 2 ? column + left : column, i % 2 ? row + top : row, columns, rows);
        m_nodes[index].children[i] = child;
    }
    return index;
}

template <typename Call>
void TerrainChunkTree::ForEachRootBlock(Call call) const {
    const uint32_t columnCount = m_terrain.GetColumnCount(), rowCount = m_terrain.GetRowCount();
    const uint32_t side = std::min(columnCount, rowCount);
    if (side == 0) return;
    for (uint32_t row = 0; row < rowCount; row += side) {
        for (uint32_t column = 0; column < columnCount; column += side)
            call(column, row, std::min(side, columnCount - column), std::min(side, rowCount - row));
    }
}

void TerrainChunkTree::Clear() {
    m_activeNodes.RemoveAll(true);
    m_heldNodes.RemoveAll(true);
    m_roots.RemoveAll(true);
    m_leaves.RemoveAll(true);
    m_nodes.RemoveAll(true);
    m_sharedTextures.RemoveAll(true);
    m_totalDepth = 0;
    m_loadingProgress = 1;
    m_download.file.Empty();
}

bool TerrainChunkTree::IsUpToDate() const {
    const uint32_t chunkCount = m_terrain.GetChunks().GetCount(), columnCount = m_terrain.GetColumnCount();
    return !m_roots.IsEmpty() && m_leaves.GetCount() == chunkCount && m_columnCount == columnCount &&
           columnCount * m_terrain.GetRowCount() == chunkCount;
}

void TerrainChunkTree::Build() {
    Clear();
    if (m_terrain.GetChunks().GetCount() != m_terrain.GetColumnCount() * m_terrain.GetRowCount()) return;
    ForEachRootBlock([&](uint32_t column, uint32_t row, uint32_t columnCount, uint32_t rowCount) {
        m_roots.Add(BuildNode(kNone, column, row, columnCount, rowCount));
    });
    FinishNodes();
    Log::MessageF(Log::kGeneral, "Terrain quadtree built : %u nodes (total depth : %u)", m_nodes.GetCount(),
                  m_totalDepth);
}

void TerrainChunkTree::FinishNodes() {
    m_columnCount = m_terrain.GetColumnCount();
    m_leaves.RemoveAll(false);
    for (uint32_t i = 0; i < m_terrain.GetChunks().GetCount(); ++i) m_leaves.Add(kNone);
    // Children stand behind their parents.
    for (uint32_t i = m_nodes.GetCount(); i-- > 0;) {
        Node& node = m_nodes[i];
        if (node.chunk != kNone) {
            const TerrainChunk& chunk = m_terrain.GetChunks()[node.chunk];
            m_leaves[node.chunk] = i;
            node.object = chunk.object;
            std::copy(std::begin(chunk.mapNames), std::end(chunk.mapNames), node.mapNames);
        }
        UpdateBoundingBox(node);
        if (node.chunk != kNone) continue;
        for (const uint32_t child : node.children) {
            if (child != kNone) node.level = std::max<uint8_t>(node.level, m_nodes[child].level + 1);
        }
        node.object = Ref<Object>::Adopt(Object::GetFactory()->CreateObject(Object::kTypeShape, 0));
        if (!node.object) continue;
        node.object->SetStatus(Object::kStatusVisible, true);
        // Heights are absolute.
        const Vector3 center = node.boundingBox.GetCenter();
        node.object->GetTransform().SetTranslation({center.x, 0, center.z}, Space::kGlobal);
        node.object->Update(true);
    }
    m_totalDepth = 0;
    for (const uint32_t root : m_roots) m_totalDepth = std::max(m_totalDepth, m_nodes[root].level + 1u);
}

void TerrainChunkTree::UpdateBoundingBox(Node& node) const {
    if (node.chunk < m_terrain.GetChunks().GetCount()) {
        node.boundingBox = m_terrain.GetChunks()[node.chunk].boundingBox;
        return;
    }
    node.boundingBox = Box::Nothing();
    for (const uint32_t child : node.children) {
        if (child != kNone) node.boundingBox.Extend(m_nodes[child].boundingBox);
    }
}

void TerrainChunkTree::UpdateBoundingVolumes() {
    for (uint32_t i = m_nodes.GetCount(); i-- > 0;) UpdateBoundingBox(m_nodes[i]);
}

void TerrainChunkTree::Copy(const TerrainChunkTree& other) {
    if (!other.IsUpToDate()) return Build();
    Clear();
    m_nodes = other.m_nodes;
    m_roots = other.m_roots;
    for (Node& node : m_nodes) {
        node.flags = (node.flags & ~kAnyMapUnavailable) | kMeshOutOfDate;
        node.lastActive = node.lastUseful = node.lastRefined = 0;
        node.shownMaps = kNone;
        node.isHeld = node.isNeeded = false;
        for (uint32_t map = 0; map < kMapCount; ++map) {
            node.textures[map] = nullptr;
            node.crcs[map] = 0;
        }
    }
    FinishNodes();
}

/// A tree as it lies in a file, which may be damaged. Those of grids that are no powers of two hold some
/// chunks more than once, and others not at all.
struct TerrainChunkTree::StoredTree {
    struct StoredNode {
        uint32_t chunk;
        uint32_t flags;
        uint32_t children[4] = {kNone, kNone, kNone, kNone};
        String mapNames[kMapCount];
        bool isTaken = false;
    };
    Array<StoredNode> nodes;
    Array<bool> hasChunk;
    bool isDamaged = false;
};

bool TerrainChunkTree::Load(File& file, uint8_t version) {
    Clear();
    StoredTree stored;
    Array<uint32_t> roots;
    uint16_t count;
    file >> count;
    if (!file.CanHold(count, sizeof(uint16_t))) return false;
    for (uint32_t i = 0; i < count; ++i) {
        uint16_t root;
        file >> root;
        roots.Add(root);
    }
    file >> count;
    if (!file.CanHold(count, 3 * sizeof(uint32_t)) || !stored.nodes.Reserve(count)) return false;
    for (uint32_t i = 0; i < count; ++i) {
        stored.nodes.AddEmpty();
        StoredTree::StoredNode& node = stored.nodes.GetLast();
        uint32_t parent;
        file >> parent >> node.chunk >> node.flags;
        if (node.chunk != kNone) continue;
        Box box;
        file >> box.min >> box.max;
        for (String& name : node.mapNames) {
            if (version > 17 || &name != &node.mapNames[TerrainChunk::kLightMap]) file >> name;
        }
        for (uint32_t& child : node.children) file >> child;
    }

    stored.hasChunk.AddEmpty(m_terrain.GetChunks().GetCount());
    for (const uint32_t root : roots) {
        const uint32_t index = TakeStoredNode(stored, root, kNone, 0);
        if (index != kNone) m_roots.Add(index);
    }
    // Blocks that the tree leaves out get their roots now.
    ForEachRootBlock([&](uint32_t column, uint32_t row, uint32_t columnCount, uint32_t rowCount) {
        uint32_t presentCount = 0;
        for (uint32_t i = 0; i < columnCount * rowCount; ++i) {
            const uint32_t chunk =
                (row + i / columnCount) * m_terrain.GetColumnCount() + column + i % columnCount;
            presentCount += stored.hasChunk[chunk];
        }
        if (presentCount == 0)
            m_roots.Add(BuildNode(kNone, column, row, columnCount, rowCount));
        else
            stored.isDamaged |= presentCount < columnCount * rowCount;
    });
    if (stored.isDamaged)
        Build();
    else
        FinishNodes();
    return true;
}

uint32_t TerrainChunkTree::TakeStoredNode(StoredTree& stored, uint32_t index, uint32_t parent,
                                          uint32_t depth) {
    // The largest terrain that files can hold has 16 levels.
    constexpr uint32_t kMaxDepth = 32;
    if (index >= stored.nodes.GetCount() || stored.nodes[index].isTaken || depth > kMaxDepth) return kNone;
    StoredTree::StoredNode& source = stored.nodes[index];
    source.isTaken = true;
    const uint32_t totalColumnCount = m_terrain.GetColumnCount();
    if (source.chunk != kNone) {
        if (source.chunk >= stored.hasChunk.GetCount() || stored.hasChunk[source.chunk]) return kNone;
        stored.hasChunk[source.chunk] = true;
        const uint32_t node =
            AddNode(parent, source.chunk % totalColumnCount, source.chunk / totalColumnCount, 1, 1);
        m_nodes[node].chunk = source.chunk;
        m_nodes[node].flags |= source.flags & ~kAnyMapUnavailable;
        return node;
    }

    const uint32_t node = AddNode(parent, kNone, kNone, 0, 0);
    uint32_t endColumn = 0, endRow = 0, chunkCount = 0;
    for (uint32_t i = 0; i < 4; ++i) {
        const uint32_t child = TakeStoredNode(stored, source.children[i], node, depth + 1);
        m_nodes[node].children[i] = child;
        if (child == kNone) continue;
        const Node& added = m_nodes[child];
        m_nodes[node].column = std::min(m_nodes[node].column, added.column);
        m_nodes[node].row = std::min(m_nodes[node].row, added.row);
        endColumn = std::max(endColumn, added.column + added.columnCount);
        endRow = std::max(endRow, added.row + added.rowCount);
        chunkCount += added.columnCount * added.rowCount;
    }
    if (chunkCount == 0) {
        m_nodes.RemoveAt(node);
        return kNone;
    }
    Node& taken = m_nodes[node];
    taken.columnCount = endColumn - taken.column;
    taken.rowCount = endRow - taken.row;
    taken.flags |= source.flags & ~kAnyMapUnavailable;
    std::copy(std::begin(source.mapNames), std::end(source.mapNames), taken.mapNames);
    // A mesh is for a whole block.
    stored.isDamaged |= chunkCount != taken.columnCount * taken.rowCount;
    return node;
}

void TerrainChunkTree::Save(File& file) const {
    // Files count nodes in 16 bits. Without any, the reader builds the tree.
    const bool isStorable = m_nodes.GetCount() <= 0xFFFF;
    file << uint16_t(isStorable ? m_roots.GetCount() : 0);
    if (isStorable) {
        for (const uint32_t root : m_roots) file << uint16_t(root);
    }
    file << uint16_t(isStorable ? m_nodes.GetCount() : 0);
    if (!isStorable) return;
    for (const Node& node : m_nodes) {
        file << node.parent << node.chunk << node.flags;
        if (node.chunk != kNone) continue;
        file << node.boundingBox.min << node.boundingBox.max;
        for (const String& name : node.mapNames) file << name;
        for (const uint32_t child : node.children) file << child;
    }
}

void TerrainChunkTree::UpdateNodesSectors() {
    const Scene* scene = m_terrain.GetScene();
    SceneSectorManager* sectors = scene ? scene->GetSectorManager() : nullptr;
    if (!sectors) return;
    for (const Node& node : m_nodes) {
        if (node.object) sectors->UpdateObject(node.object, &node.boundingBox);
    }
}

void TerrainChunkTree::UpdateModificationFlags(uint32_t chunkIndex) {
    TerrainChunk& chunk = m_terrain.GetChunks()[chunkIndex];
    const uint32_t flags = chunk.flags & TerrainChunk::kAllModified;
    chunk.flags &= ~TerrainChunk::kAllModified;
    if (!IsUpToDate()) return;
    const uint32_t leaf = m_leaves[chunkIndex];
    for (uint32_t i = leaf; i != kNone; i = m_nodes[i].parent) {
        Node& node = m_nodes[i];
        if (flags & TerrainChunk::kGeometryModified) UpdateBoundingBox(node);
        for (uint32_t map = 0; map < kMapCount; ++map) {
            if (!(flags & TerrainChunk::kAlbedoMapModified << map)) continue;
            if (i == leaf) node.mapNames[map] = chunk.mapNames[map];
            // Meshes may still hold the old picture, which must not be found again.
            if (node.textures[map]) Resource::GetFactory()->Forget(node.textures[map]);
            SetNodeTexture(node, map, nullptr, 0);
            node.flags &= ~(kAlbedoMapUnavailable << map);
        }
    }
    if (!(flags & TerrainChunk::kGeometryModified)) return;
    // The neighbours' meshes hang down to the border.
    for (int k = 0; k < 9; ++k) {
        uint32_t neighbour;
        if (!m_terrain.GetAdjacentChunk(chunkIndex, k % 3 - 1, k / 3 - 1, neighbour)) continue;
        for (uint32_t i = m_leaves[neighbour]; i != kNone; i = m_nodes[i].parent)
            m_nodes[i].flags |= kMeshOutOfDate;
    }
}

void TerrainChunkTree::EditionNeedsChunkMeshToBeLoaded(uint32_t chunk, bool load) {
    if (chunk >= m_leaves.GetCount() || !IsUpToDate()) return;
    Node& leaf = m_nodes[m_leaves[chunk]];
    leaf.isNeeded = load;
    if (!load)
        DestroyNodeMesh(leaf);
    else if (PrepareMeshes())
        BuildNodeMesh(m_leaves[chunk]);
}

// The choice.

void TerrainChunkTree::Update(const Object& camera) {
    m_activeNodes.RemoveAll(false);
    m_loadingProgress = 1;
    if (!IsUpToDate()) return;
    ++m_frame;
    if (!PrepareMeshes()) return;
    ChooseActiveNodes(camera.GetTransform().ComputeGlobalTranslation(), *camera.GetCameraAttributes());
    for (const ActiveNode& active : m_activeNodes) {
        if (m_nodes[active.node].flags & kMeshOutOfDate) BuildNodeMesh(active.node);
    }
    UpdateTextures();
    DropUnusedNodes();
}

float TerrainChunkTree::GetChildScreenSize(const Node& node, const Vector3& eye, float viewExtent) const {
    float largest = 0;
    for (const uint32_t child : node.children) {
        if (child == kNone) continue;
        const Box& box = m_nodes[child].boundingBox;
        const float distance = std::max(eye.DistTo(box.GetCenter()), Math::kEpsilon);
        largest = std::max(largest, box.GetDiagonal() / (distance * viewExtent));
    }
    // What swings around the threshold stays as it was.
    constexpr float kReluctance = 1.05f;
    return node.lastRefined + 1 == m_frame ? largest * kReluctance : largest;
}

uint32_t TerrainChunkTree::GetMaxActiveNodeCount() const {
    return std::min(1000u, kMaxActiveCells / (m_meshSize * m_meshSize));
}

void TerrainChunkTree::ChooseActiveNodes(const Vector3& eye, const ObjectCameraAttributes& lens) {
    // Who looks through a telescope needs no finer land beside him than others do.
    constexpr float kUsualExtent = 0.8f;
    const float unseenExtent = std::max(lens.GetViewExtent(), kUsualExtent);
    const auto isLess = [](const Candidate& a, const Candidate& b) { return a.childSize < b.childSize; };
    const auto add = [&](uint32_t node) {
        const bool isVisible = lens.GetFrustum().IntersectFast(m_nodes[node].boundingBox);
        const float extent = isVisible ? lens.GetViewExtent() : unseenExtent;
        m_candidates.Add({node, GetChildScreenSize(m_nodes[node], eye, extent), isVisible});
        std::push_heap(m_candidates.begin(), m_candidates.end(), isLess);
    };
    m_candidates.RemoveAll(false);
    for (const uint32_t root : m_roots) add(root);

    // The node whose children are largest gives way to them, until all of them are small.
    const uint32_t maxCount = GetMaxActiveNodeCount();
    while (m_candidates.GetCount() < maxCount) {
        const Candidate& largest = m_candidates[0];
        if (largest.childSize == 0 ||
            !(std::min(largest.childSize, 1.f) >= m_terrain.settings.nodeScreenSizeThreshold))
            break;
        Node& node = m_nodes[largest.node];
        node.lastRefined = m_frame;
        std::pop_heap(m_candidates.begin(), m_candidates.end(), isLess);
        m_candidates.RemoveAt(m_candidates.GetCount() - 1);
        for (const uint32_t child : node.children) {
            if (child != kNone) add(child);
        }
    }

    for (const Candidate& candidate : m_candidates) {
        const Node& node = m_nodes[candidate.node];
        m_activeNodes.Add(
            {candidate.node, node.object, node.boundingBox.GetSquaredDistanceTo(eye), candidate.isVisible});
    }
    std::sort(m_activeNodes.begin(), m_activeNodes.end(), [](const ActiveNode& a, const ActiveNode& b) {
        return a.isVisible != b.isVisible ? a.isVisible : a.squaredDistance < b.squaredDistance;
    });
    for (const ActiveNode& active : m_activeNodes) {
        m_nodes[active.node].lastActive = m_frame;
        for (uint32_t i = active.node; i != kNone && m_nodes[i].lastUseful != m_frame; i = m_nodes[i].parent)
            m_nodes[i].lastUseful = m_frame;
    }
}

void TerrainChunkTree::DropUnusedNodes() {
    // Whoever turns around, or goes back and forth, finds everything as it was for some seconds. But those
    // who are carried across the land again and again would fill the memory.
    constexpr uint32_t kKeptFrames = 240;
    const uint32_t maxHeldCount = GetMaxActiveNodeCount() * 3 / 2;
    const uint32_t keptFrames = m_heldNodes.GetCount() > maxHeldCount ? 0 : kKeptFrames;
    uint32_t count = 0;
    for (const uint32_t index : m_heldNodes) {
        Node& node = m_nodes[index];
        if (m_frame - node.lastActive > keptFrames && !node.isNeeded) DestroyNodeMesh(node);
        if (m_frame - node.lastUseful > keptFrames) UnloadNodeTextures(node);
        node.isHeld = m_frame - node.lastUseful <= keptFrames || node.isNeeded;
        if (node.isHeld) m_heldNodes[count++] = index;
    }
    m_heldNodes.RemoveAt(count, m_heldNodes.GetCount() - count);
}

}  // namespace Corvane::EngineCore
