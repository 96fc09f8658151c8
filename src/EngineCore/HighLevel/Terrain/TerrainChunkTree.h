#pragma once

#include "EngineCore/HighLevel/Terrain/TerrainChunk.h"
#include "EngineCore/LowLevel/Graphics/GFXIndexBuffer.h"
#include "EngineCore/LowLevel/Graphics/GFXMaterial.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

namespace Corvane::EngineCore {

class ObjectCameraAttributes;
class Terrain;

/// Shows a terrain in levels of detail. Its leaves are the chunks; each node above them stands for a block of
/// them, with a coarser mesh and textures of its own.
class TerrainChunkTree {
public:
    static constexpr uint32_t kNone = 0xFFFFFFFF;
    static constexpr uint32_t kMapCount = TerrainChunk::kMapCount;

    struct Node {
        uint32_t parent = kNone;
        uint32_t children[4] = {kNone, kNone, kNone, kNone};
        uint32_t chunk = kNone;  ///< of leaves only
        uint8_t level = 0;       ///< 0 for leaves
        /// Files keep other bits than those of `NodeFlags`.
        uint32_t flags = 0;
        /// The chunks below the node.
        uint32_t column = 0, row = 0, columnCount = 1, rowCount = 1;
        /// Without the skirts around the mesh, which hide the gaps to coarser neighbours.
        Box boundingBox;
        /// A shape with the node's mesh and material, in no scene. A leaf has that of its chunk.
        Ref<Object> object;
        String mapNames[kMapCount];
        /// Null until they are loaded.
        Ref<GFXTexture> textures[kMapCount];

        // What the tree keeps in mind.

        uint32_t crcs[kMapCount] = {};  ///< of textures that nodes share, or 0
        uint32_t lastActive = 0;        ///< the last frame that showed it
        uint32_t lastUseful = 0;        ///< the last frame that showed it, or a node below it
        uint32_t lastRefined = 0;       ///< the last frame in which its children were shown, not itself
        uint32_t shownMaps = kNone;     ///< the node whose textures its object has
        bool isHeld = false;            ///< may have a mesh or textures
        bool isNeeded = false;          ///< the authoring tool wants the mesh
    };

    /// A node that this frame shows. Its object's material and overrides have all that a draw needs.
    struct ActiveNode {
        uint32_t node;
        Object* object;
        float squaredDistance;  ///< from the camera to the node's box
        bool isVisible;         ///< to the camera that the terrain was updated for
    };

    explicit TerrainChunkTree(Terrain& terrain) : m_terrain(terrain) {}

    /// The nearest first, but for those that are not visible, which come last.
    const Array<ActiveNode, Memory::kTerrain>& GetActiveNodes() const { return m_activeNodes; }
    const Array<Node, Memory::kTerrain>& GetNodes() const { return m_nodes; }
    const Array<uint32_t, Memory::kTerrain>& GetRoots() const { return m_roots; }
    uint32_t GetTotalDepth() const { return m_totalDepth; }
    /// How many of the active nodes have all of their textures, from 0 to 1.
    float GetLoadingProgress() const { return m_loadingProgress; }

    /// From the chunks, in place of what there is.
    void Build();
    void Clear();
    /// The levels of another terrain with the same chunks.
    void Copy(const TerrainChunkTree& other);
    /// The version is that of the terrain. What a damaged tree leaves out is built anew.
    bool Load(File& file, uint8_t version);
    void Save(File& file) const;

    /// Chooses the nodes to show, and gives them their meshes. Textures follow, one in a frame.
    void Update(const Object& camera);
    /// From those of the chunks.
    void UpdateBoundingVolumes();
    /// What a chunk's flags tell has changed; they are off afterwards.
    void UpdateModificationFlags(uint32_t chunk);
    /// The name is complete. A leaf has that of its chunk until the chunk's map is changed.
    void SetNodeMapNameAt(uint32_t node, TerrainChunk::Map map, const String& name);
    void UpdateNodesSectors();
    /// For the authoring tool, which draws chunks that are not active, too.
    void EditionNeedsChunkMeshToBeLoaded(uint32_t chunk, bool load);

private:
    enum NodeFlags : uint32_t {
        kMeshOutOfDate = 0x02,
        kAlbedoMapUnavailable = 0x04,  ///< the other maps' bits follow
        kAnyMapUnavailable = 0x1C,
    };

    // The structure.

    struct StoredTree;
    uint32_t AddNode(uint32_t parent, uint32_t column, uint32_t row, uint32_t columnCount, uint32_t rowCount);
    uint32_t BuildNode(uint32_t parent, uint32_t column, uint32_t row, uint32_t columnCount,
                       uint32_t rowCount);
    /// Calls a function for each block of chunks that has a root: column, row, columns and rows.
    template <typename Call>
    void ForEachRootBlock(Call call) const;
    uint32_t TakeStoredNode(StoredTree& stored, uint32_t index, uint32_t parent, uint32_t depth);
    /// Levels, bounds and objects follow from the structure.
    void FinishNodes();
    void UpdateBoundingBox(Node& node) const;
    /// False while somebody adds, removes or moves chunks.
    bool IsUpToDate() const;

    // The choice.

    struct Candidate {
        uint32_t node;
        float childSize;
        bool isVisible;
    };
    /// Of the meshes of all active nodes together.
    static constexpr uint32_t kMaxActiveCells = 1 << 21;
    /// However fine the details that a script asks for, this is what can be drawn. There may be more roots.
    uint32_t GetMaxActiveNodeCount() const;
    void ChooseActiveNodes(const Vector3& eye, const ObjectCameraAttributes& lens);
    /// How large the largest child is on the screen; 0 for leaves.
    float GetChildScreenSize(const Node& node, const Vector3& eye, float viewExtent) const;
    void DropUnusedNodes();

    // Meshes.

    /// Cells in a row. With more of them, 2 bytes can't number the vertices.
    static constexpr uint32_t kMaxMeshSize = 253;
    struct GridPlace;
    struct Border;
    /// Materials and indices, which all nodes share.
    bool PrepareMeshes();
    void BuildNodeMesh(uint32_t index);
    static void DestroyNodeMesh(Node& node);
    /// The place of a mesh's vertex in a row of chunks.
    GridPlace GetVertexPlace(uint32_t vertex, uint32_t first, uint32_t length, uint32_t totalLength) const;
    float GetHeight(const GridPlace& x, const GridPlace& z) const;
    float GetBorderHeight(const Border& border, const GridPlace& place) const;
    void FindSkirtHeights(const Border& border, float* heights) const;
    void LowerSkirt(const Node& node, const Border& border, float* heights) const;

    // Textures.

    struct SharedTexture {
        GFXTexture* texture = nullptr;
        uint32_t useCount = 0;
    };
    static uint8_t GetQuality();
    /// Some levels do without, depending on the quality.
    bool WantsTextures(const Node& node) const;
    static bool IsMapMissing(const Node& node, uint32_t map);
    static bool HasMissingMaps(const Node& node);
    void UpdateTextures();
    // These tell whether they have loaded a texture.
    bool LoadNodeTextures(uint32_t index);
    bool LoadNodeTexture(Node& node, uint32_t map);
    bool DownloadNodeTexture(uint32_t index, uint32_t map);
    void UpdateDownload();
    bool TakeTexture(Node& node, uint32_t map, const String& name, uint32_t crc);
    void SetNodeTexture(Node& node, uint32_t map, GFXTexture* texture, uint32_t crc);
    void UnloadNodeTextures(Node& node);
    void ShowMaps(uint32_t index);

    Terrain& m_terrain;
    Array<Node, Memory::kTerrain> m_nodes;
    Array<uint32_t, Memory::kTerrain> m_roots;
    Array<uint32_t, Memory::kTerrain> m_leaves;  ///< by chunk
    uint32_t m_columnCount = 0;                  ///< of the chunks that the tree is for
    uint32_t m_totalDepth = 0;

    uint32_t m_frame = 0;
    Array<Candidate, Memory::kTerrain> m_candidates;
    Array<ActiveNode, Memory::kTerrain> m_activeNodes;
    Array<uint32_t, Memory::kTerrain> m_heldNodes;  ///< those with a mesh or textures
    float m_loadingProgress = 1;

    Ref<GFXMaterial> m_materials[2];  ///< without and with a light map
    Ref<GFXIndexBuffer> m_indices;    ///< of all meshes
    uint32_t m_meshSize = 0;          ///< that the indices are for
    IntegerHashTable<SharedTexture, Memory::kTerrain> m_sharedTextures;
    uint8_t m_quality = 0;
    struct {
        String file;  ///< empty for none
        uint32_t node, map;
    } m_download;
};

}  // namespace Corvane::EngineCore
