#pragma once

#include "EngineCore/LowLevel/Core/Curve3.h"
#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

class File;

/// Roads of one kind. The authoring tool bakes them into the chunks' textures.
struct TerrainRoadLayer {
    enum Flags : uint8_t { kIsNeverClosest = 0x02 };  ///< `Terrain::FindClosestRoad` passes it over

    String name;
    uint8_t reserved = 0;  ///< kept for files, as are the map names and the extra value
    uint8_t flags = 0;
    String mapNames[2];
    float extra = 0;
    GFXColor color{0xFFFFFFFF};
    float innerWidth = 2;
    float outerWidth = 8;
    Array<Curve3, Memory::kTerrain> curves;
    Array<uint32_t, Memory::kTerrain> affectedChunks;

    /// A new one without points.
    Curve3& AddCurve();

    /// The version is that of the terrain. False for damaged data.
    bool Load(File& file, uint8_t version);
    void Save(File& file);
};

}  // namespace Corvane::EngineCore
