#pragma once

#include <functional>

#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Terrain/Terrain.h"
#include "Texture.h"

namespace GameTools {

struct LandscapeSize {
    uint32_t columns = 1;
    uint32_t rows = 1;
    uint8_t cells = 16;  ///< in a row of a chunk
    float chunkWidth = 16;
};

/// Gives a scene a terrain with the origin in its middle. The function tells the height at X and Z.
template <typename GetHeight>
Terrain& AddLandscape(Scene& scene, const LandscapeSize& size, GetHeight getHeight) {
    scene.CreateTerrain();
    Terrain& terrain = *scene.GetTerrain();
    const float width = size.chunkWidth;
    for (uint32_t i = 0; i < size.columns * size.rows; ++i) {
        TerrainChunk& chunk = terrain.GetChunks()[terrain.AddChunk()];
        const Vector3 corner = {(float(i % size.columns) - float(size.columns) / 2) * width, 0,
                                (float(i / size.columns) - float(size.rows) / 2) * width};
        chunk.boundingBox = {corner, corner + Vector3(width, 0, width)};
        chunk.object->GetTransform().SetTranslation(chunk.boundingBox.GetCenter(), Space::kGlobal);
        chunk.geometryMap.SetSize(uint8_t(size.cells + 1));
        const float cellWidth = width / float(size.cells);
        for (uint32_t z = 0; z <= size.cells; ++z) {
            for (uint32_t x = 0; x <= size.cells; ++x) {
                const auto getHeightAt = [&](int stepX, int stepZ) {
                    return float(getHeight(corner.x + float(int(x) + stepX) * cellWidth,
                                           corner.z + float(int(z) + stepZ) * cellWidth));
                };
                chunk.geometryMap.SetHeight(z, x, getHeightAt(0, 0));
                chunk.geometryMap.SetNormal(z, x,
                                            Vector3(getHeightAt(-1, 0) - getHeightAt(1, 0), 2 * cellWidth,
                                                    getHeightAt(0, -1) - getHeightAt(0, 1))
                                                .Normalize());
            }
        }
        chunk.FitBoundingBox();
    }
    terrain.RebuildChunkTree();
    return terrain;
}

/// Paints the ground with textures of that name. The function tells the colour at X and Z. From now on, the
/// ground takes light and shadows, and holds what falls on it.
void PaintLandscape(Terrain& terrain, const char* name, const std::function<Color(float x, float z)>& paint);

/// Sows plants of a layer, so many on each square meter where the function allows it. Light doesn't reach
/// grass: it is as bright as its texture, also in the evening.
void SowPlants(Terrain& terrain, uint32_t layer, float density,
               const std::function<bool(const Vector3& place)>& isAllowed);

}  // namespace GameTools
