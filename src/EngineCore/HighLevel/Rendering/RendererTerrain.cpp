#include "EngineCore/HighLevel/Rendering/RendererTerrain.h"

#include "EngineCore/HighLevel/Terrain/Terrain.h"
#include "EngineCore/LowLevel/Graphics/GFXGrass.h"

namespace Corvane::EngineCore {

void RendererTerrain::DrawGrass(const RendererView& view) {
    const Terrain* terrain = view.GetScene().GetTerrain();
    if (!terrain) return;
    bool isBegun = false;
    for (const TerrainVegetationLayer& layer : terrain->GetVegetationLayers()) {
        const auto cards = layer.GetDrawnInstances();
        if (layer.type != TerrainVegetationLayer::kGrass || cards.empty() || !view.IsShown(layer)) continue;
        if (!isBegun && !m_device.DrawGrassBegin(view.GetFogKind())) return;
        isBegun = true;
        m_device.DrawGrass({.anchors = cards.data(),
                            .count = uint32_t(cards.size()),
                            .texture = layer.grassTexture,
                            .alphaReference = layer.alphaReference,
                            .windAmplitude = layer.windAmplitude,
                            .windSpeed = layer.windSpeed,
                            .filteringMode = GFXMaterial::TextureFilteringMode(layer.textureFilteringMode)});
    }
    if (isBegun) m_device.DrawGrassEnd();
}

}  // namespace Corvane::EngineCore
