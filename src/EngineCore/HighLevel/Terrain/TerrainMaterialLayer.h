#pragma once

#include "EngineCore/HighLevel/Terrain/TerrainMaskMap.h"
#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/Vector2.h"

namespace Corvane::EngineCore {

/// Between which heights, or which steepness, something is. The authoring tool knows the last two values.
struct TerrainRange {
    float min = 0;
    float max = 1;
    float extra[2] = {0, 0};

    friend File& operator<<(File& file, const TerrainRange& range) {
        return file << range.min << range.max << range.extra[0] << range.extra[1];
    }
    friend File& operator>>(File& file, TerrainRange& range) {
        return file >> range.min >> range.max >> range.extra[0] >> range.extra[1];
    }
};

/// What the ground is made of somewhere. The authoring tool bakes these layers into the chunks' textures.
struct TerrainMaterialLayer {
    enum Flags : uint8_t { kUsesTerrainUVSpace = 0x04, kDisappearsUnderRoads = 0x08 };

    String name;
    uint8_t reserved = 0;  ///< kept for files
    uint8_t flags = 0;
    uint8_t blendOperator = 0;
    String albedoMapName;
    String normalMapName;
    GFXColor color{0xFFFFFFFF};
    Vector2 uvOffset = {0, 0};
    Vector2 uvScale = {1, 1};
    float softness = 0;
    TerrainRange heightRange = {-10000, 10000};
    TerrainRange slopeRange;
    uint16_t relaxingIterations = 0;
    TerrainMasks masks;

    /// The version is that of the terrain. False for damaged data.
    bool Load(File& file, uint8_t version);
    void Save(File& file);
};

}  // namespace Corvane::EngineCore
