#include "EngineCore/HighLevel/Terrain/TerrainMaterialLayer.h"

#include "EngineCore/LowLevel/Core/File.h"

namespace Corvane::EngineCore {

bool TerrainMaterialLayer::Load(File& file, uint8_t version) {
    file >> reserved;
    if (version > 5) file >> blendOperator;
    file >> flags >> albedoMapName >> normalMapName >> uvOffset >> uvScale;
    if (version > 6) file >> slopeRange.min >> slopeRange.max >> slopeRange.extra[0];
    if (version > 7) file >> slopeRange.extra[1];
    if (version > 23) file >> heightRange >> softness;
    if (version > 24) file >> relaxingIterations;
    uint32_t obsolete[3];
    if (version <= 3) file.ReadBuffer(obsolete, sizeof(uint32_t), 3);
    if (!masks.Load(file, version > 27)) return false;
    if (version > 14) file >> name;
    if (version > 15) file >> color;
    return true;
}

void TerrainMaterialLayer::Save(File& file) {
    file << reserved << blendOperator << flags << albedoMapName << normalMapName << uvOffset << uvScale
         << slopeRange << heightRange << softness << relaxingIterations;
    masks.Save(file);
    file << name << color;
}

}  // namespace Corvane::EngineCore
