#pragma once

#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/HighLevel/Terrain/TerrainGeometryMap.h"
#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/HashTable.h"

namespace Corvane::EngineCore {

class GFXMesh;

/// One square of a terrain: its heights, the names of its textures, and the plants on it.
class TerrainChunk {
public:
    /// What has been changed since the tree of levels looked at it. Files keep other bits.
    enum Flags : uint32_t {
        kGeometryModified = 0x02,
        kAlbedoMapModified = 0x04,
        kNormalMapModified = 0x08,
        kLightMapModified = 0x10,
        kAllModified = 0x1E,
    };
    enum Map : uint8_t { kAlbedoMap, kNormalMap, kLightMap, kMapCount };

    /// One plant.
    struct EntityAnchor {
        Vector3 position;        ///< from where the chunk's object is
        int8_t axes[3][3] = {};  ///< x, y and z, times 127
        GFXColor color;          ///< alpha is the plant's size, from 0 to 1
    };
    using EntityAnchors = Array<EntityAnchor, Memory::kTerrain>;

    uint32_t flags = 0;
    /// In the world. Its width is that of the grid of heights.
    Box boundingBox;
    /// Shows the chunk; in no scene.
    Ref<Object> object;
    TerrainGeometryMap geometryMap;
    /// Empty for none.
    String mapNames[kMapCount];
    /// By the indices of vegetation layers: one entry for each layer that the chunk has a part in.
    IntegerHashTable<EntityAnchors, Memory::kTerrain> vegetation;

    /// Where a sample of the map lies in the world.
    Vector3 GetPoint(uint32_t i, uint32_t j) const;
    /// Takes the lowest and the highest point from the heights.
    void FitBoundingBox();
    /// Shows a mesh of the caller's.
    void SetMesh(GFXMesh* mesh);

    /// The object stays the chunk's own.
    void Copy(const TerrainChunk& other);

    /// The version is that of the terrain. False for damaged data.
    bool Load(File& file, uint8_t version);
    void Save(File& file);
};

}  // namespace Corvane::EngineCore
