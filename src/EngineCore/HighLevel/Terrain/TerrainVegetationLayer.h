#pragma once

#include <span>

#include "EngineCore/HighLevel/Model/ObjectModel.h"
#include "EngineCore/HighLevel/Terrain/TerrainMaterialLayer.h"
#include "EngineCore/LowLevel/Graphics/GFXEntityAnchor.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

namespace Corvane::EngineCore {

class GFXMeshInstance;

/// Plants of one kind: cards of grass, or copies of an object model. Where they stand is known to the chunks.
struct TerrainVegetationLayer {
    enum Type : uint8_t { kGrass = 0, kMesh = 1 };
    enum Flags : uint8_t { kHidden = 0x02, kIsReflected = 0x04, kIsRefracted = 0x08 };

    String name;
    uint8_t type = kGrass;
    uint8_t flags = 0;
    uint8_t textureFilteringMode = 1;  ///< of grass; not stored
    Ref<GFXTexture> grassTexture;      ///< of grass
    Ref<ObjectModel> meshModel;        ///< of meshes
    String missingModel;               ///< its name while it can't be loaded
    float viewDistance = 0;
    Vector2 size = {1, 1};  ///< width and height, of meshes, too
    float alphaReference = 0;
    float windAmplitude = 0.2f;
    float windSpeed = 1;
    uint32_t maxVisibleInstances = 1000000;  ///< not stored

    // For the authoring tool, which sows the plants.

    GFXColor color{0x808080FF};
    float scaleRandomFactor = 0.7f;
    float density = 0.5f;
    TerrainRange slopeRange;
    float slopeInfluence = 1;
    TerrainRange heightRange = {-10000, 10000};
    float albedoMapMix = 0;
    float lightMapMix = 0;
    TerrainMasks masks;

    /// The mesh of the layer's model, with its materials; null for grass, and when there is none.
    GFXMeshInstance* GetMeshInstance() const;

    /// What `Terrain::Update` found to be seen, the farthest first.
    Array<GFXEntityAnchor, Memory::kTerrain> instances;
    /// The nearest of them, as many as are to be drawn, again with the farthest first.
    std::span<const GFXEntityAnchor> GetDrawnInstances() const {
        const uint32_t count = std::min(instances.GetCount(), maxVisibleInstances);
        return {instances.end() - count, count};
    }

    /// The version is that of the terrain. False for damaged data.
    bool Load(File& file, uint8_t version);
    void Save(File& file);
};

}  // namespace Corvane::EngineCore
