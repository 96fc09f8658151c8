#pragma once

#include <limits>

#include "EngineCore/HighLevel/Scene/ScenePart.h"
#include "EngineCore/HighLevel/Terrain/TerrainChunkTree.h"
#include "EngineCore/HighLevel/Terrain/TerrainRoadLayer.h"
#include "EngineCore/HighLevel/Terrain/TerrainVegetationLayer.h"

namespace Corvane::EngineCore {

struct Ray3;

/// A scene's landscape: a grid of square chunks, row after row along X, shown in levels of detail, and what
/// grows on it.
class Terrain final : public ScenePart, public Allocated<Memory::kTerrain> {
public:
    static std::unique_ptr<ScenePart> Create() { return std::make_unique<Terrain>(); }
    Terrain();
    ~Terrain() override;

    /// Files keep other bits.
    enum Flags : uint32_t {
        kMovesLightMaps = 0x02,  ///< nodes without a light map of their own use a part of a coarser one
        kReceivesShadows = 0x04,
        kCastsShadows = 0x08,
        kIsDynamicallyLit = 0x10,
        kIsCollider = 0x20,  ///< bodies of the physics world collide with it
        kStoresBorderNormalsOnly = 0x40,
        kKeepsNodeTexturesSecret = 0x80,  ///< `SearchReferencedResources` leaves them out, but for the roots'
    };

    struct Settings {
        uint32_t flags = 0;
        GFXColor emissive{0x000000FF};
        GFXColor ambient{0x404040FF};
        GFXColor diffuse{0x808080FF};
        GFXColor specular{0x000000FF};
        uint8_t textureFilteringMode = 1;  ///< not stored
        /// The screen size from which on a node is too coarse, from 0 to 1; not stored.
        float nodeScreenSizeThreshold = 0.5f;
        uint8_t chunkSize = 32;            ///< cells in a row of a node's mesh
        uint16_t chunkTextureSize = 1024;  ///< for the authoring tool
    };
    Settings settings;
    bool HasFlag(Flags flag) const { return settings.flags & flag; }

    // Called by the renderer.

    /// Chooses what the camera sees, once a frame and before anything is drawn: nodes with their meshes and
    /// textures, and plants.
    void Update(const Object* camera);
    const TerrainChunkTree& GetChunkTree() const { return m_tree; }
    TerrainChunkTree& GetChunkTree() { return m_tree; }
    float GetLoadingProgress() const { return m_tree.GetLoadingProgress(); }

    // The ground, whether or not bodies collide with it. These are false outside, and then change nothing.

    bool GetHeight(float x, float z, float& height) const;
    bool GetNormal(float x, float z, Vector3& normal) const;
    bool GetHeightAndNormal(float x, float z, float& height, Vector3& normal) const;
    /// The nearest place where a ray meets the ground from above; the distance counts from its origin.
    bool LaunchRay(const Ray3& ray, uint32_t& chunk, Vector3& point, Vector3& normal, float& distance) const;

    /// Another number whenever heights or chunks have changed, which no other terrain has had; for the
    /// physics world, which keeps shapes of them.
    uint32_t GetGroundRevision() const { return m_groundRevision; }

    /// Where the textures of the nodes are fetched from, for a terrain that is not in a pack.
    const String& GetDatasURL() const { return m_datasURL; }
    void SetDatasURL(const String& url);

    // What the terrain is made of. The indices of chunks go along X first. Who has changed one says so.

    using Chunks = Array<TerrainChunk, Memory::kTerrain>;
    const Chunks& GetChunks() const { return m_chunks; }
    Chunks& GetChunks() { return m_chunks; }
    const Box& GetBoundingBox() const { return m_boundingBox; }
    uint32_t GetColumnCount() const { return m_columnCount; }
    uint32_t GetRowCount() const { return m_rowCount; }

    using VegetationLayers = Array<TerrainVegetationLayer, Memory::kTerrain>;
    const VegetationLayers& GetVegetationLayers() const { return m_vegetationLayers; }
    VegetationLayers& GetVegetationLayers() { return m_vegetationLayers; }
    using MaterialLayers = Array<TerrainMaterialLayer, Memory::kTerrain>;
    const MaterialLayers& GetMaterialLayers() const { return m_materialLayers; }
    MaterialLayers& GetMaterialLayers() { return m_materialLayers; }
    using RoadLayers = Array<TerrainRoadLayer, Memory::kTerrain>;
    const RoadLayers& GetRoadLayers() const { return m_roadLayers; }
    RoadLayers& GetRoadLayers() { return m_roadLayers; }

    /// How the authoring tool shapes the ground somewhere.
    struct GeometryModifier {
        uint8_t options = 0;
        uint8_t type = 0;
        uint8_t operatorType = 0;
        float amount = 1;
        float softness = 0.5f;
        float heightMin = std::numeric_limits<float>::min();
        float heightMax = Math::kLargest;
        float dotMin = std::numeric_limits<float>::min();
        float dotMax = Math::kLargest;
        float parameters[8] = {};
        Ref<Resource> resources[2];
        TerrainMasks masks;

        bool Load(File& file, uint8_t version);
        void Save(File& file);
    };
    using GeometryModifiers = Array<GeometryModifier, Memory::kTerrain>;
    const GeometryModifiers& GetGeometryModifiers() const { return m_geometryModifiers; }
    GeometryModifiers& GetGeometryModifiers() { return m_geometryModifiers; }

    // For the authoring tool. What needs an index gives false, or does nothing, for one that is not there.

    /// A chunk of 32 metres around the origin. Gives its index, or `Chunks::kNone` without memory.
    uint32_t AddChunk();
    /// Chunks behind it get new indices, of which the layers and modifiers don't know.
    void RemoveChunkAt(uint32_t chunk);
    /// Tells what has changed in a chunk, by the bits of `TerrainChunk::Flags`.
    void SetChunkModifiedAt(uint32_t chunk, uint32_t flags);
    /// From the heights.
    void UpdateChunkBoundingBoxAt(uint32_t chunk);
    /// Finds the bounds, the columns and the rows from the chunks' boxes.
    void ComputeBoundingBox();
    /// After chunks were added, removed or moved.
    void RebuildChunkTree();
    /// Makes neighbours meet without seams.
    void UnifyChunkBorders(uint32_t chunk);
    void UnifyChunksBorders();

    /// The steps are -1, 0 or 1.
    bool GetAdjacentChunk(uint32_t chunk, int alongX, int alongZ, uint32_t& neighbour) const;
    bool GetContainingChunk(uint32_t& chunk, const Vector3& point, bool ignoreHeight) const;
    /// By where the chunks' objects are.
    bool GetNearestChunk(uint32_t& chunk, const Vector3& point) const;

    /// The chunks' plants follow their layers.
    void RemoveVegetationLayerAt(uint32_t layer);
    void SwapVegetationLayers(uint32_t a, uint32_t b);
    /// Lets a layer have plants on a chunk.
    bool AddChunkVegetationLayerInfluence(uint32_t chunk, uint32_t layer);
    void RemoveChunkVegetationLayerInfluence(uint32_t chunk, uint32_t layer);
    /// The position is seen from the chunk's object.
    bool AddChunkVegetationAnchor(uint32_t chunk, uint32_t layer, const Vector3& position,
                                  const Vector3& xAxis, const Vector3& yAxis, const Vector3& zAxis,
                                  float scale, GFXColor color);
    void ClearChunkVegetationAnchorList(uint32_t chunk, uint32_t layer);

    /// The precision is that of the steps along a road.
    bool FindClosestRoad(const Vector3& point, uint32_t& layer, uint32_t& curve, Vector3& position,
                         float precision, bool ignoreHeight) const;
    /// Gives the squared distance to the ground, unless it is null.
    bool SearchNearestActiveNodeIntersection(const Ray3& ray, float* squaredDistance) const;
    /// Appends the points of a circle that lies on the ground.
    bool SearchActiveNodeProjectedCirclePoints(const Vector3& center, float radius, uint32_t count,
                                               Array<Vector3>& points) const;
    /// What a brush shows on the ground. Both pairs go along Z first.
    struct SplatVertex {
        Vector3 position;
        Vector2 uv;
    };
    static void ComputeSplatVertices(const Vector2& center, const Vector2& size,
                                     Array<SplatVertex>& vertices);

    bool Load(File& file, uint8_t sceneVersion) override;
    bool Save(File& file) override;
    /// The settings that are not stored stay.
    bool Copy(const ScenePart& source) override;
    void Clear() override;
    void OnSceneLoaded() override;
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const override;
    bool SearchReferencedObjectModels(ObjectModels& models) const override;

private:
    void OnGroundChanged();
    bool LoadContent(File& file, uint8_t version);
    /// The chunk at a place, and where on it that is: u goes along Z, v along X. Null outside.
    const TerrainChunk* FindChunk(float x, float z, float& u, float& v) const;

    struct VegetationView;
    struct VisiblePlant {
        const TerrainChunk::EntityAnchor* anchor;
        Vector3 place;
        float squaredDistance;
    };
    void UpdateVegetation(const Object& camera);
    void FindVisiblePlants(const VegetationView& view, uint32_t layerIndex);
    void PlaceVisiblePlants(TerrainVegetationLayer& layer);

    Chunks m_chunks;
    GeometryModifiers m_geometryModifiers;
    MaterialLayers m_materialLayers;
    VegetationLayers m_vegetationLayers;
    RoadLayers m_roadLayers;
    Box m_boundingBox;
    uint32_t m_columnCount = 0;
    uint32_t m_rowCount = 0;
    float m_columnsPerMetre = 0;
    float m_rowsPerMetre = 0;
    uint32_t m_groundRevision = 0;
    String m_datasURL;
    TerrainChunkTree m_tree{*this};
    Array<VisiblePlant, Memory::kTerrain> m_visiblePlants;  ///< of one layer at a time
};

}  // namespace Corvane::EngineCore
