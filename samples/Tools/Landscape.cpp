#include "Landscape.h"

#include <cmath>
#include <random>

namespace GameTools {

void PaintLandscape(Terrain& terrain, const char* name, const std::function<Color(float x, float z)>& paint) {
    terrain.settings.flags = Terrain::kIsDynamicallyLit | Terrain::kReceivesShadows | Terrain::kIsCollider;
    terrain.settings.ambient = GFXColor(0x505050FF);
    constexpr uint32_t kSide = 64;
    // Each part of the land has a picture, and so has the whole, for whoever sees it from afar.
    TerrainChunkTree& tree = terrain.GetChunkTree();
    for (uint32_t i = 0; i < tree.GetNodes().GetCount(); ++i) {
        const Box& box = tree.GetNodes()[i].boundingBox;
        const String texture = String().Format("%s%u", name, i);
        // It shows the colours at the middles of its texels. The outer ones take those of the land's edges,
        // which neighbours have in common.
        const auto stretch = [](float part) { return (part * kSide - 0.5f) / (kSide - 1); };
        // Its X goes along the land's Z, its Y along X.
        PaintTexture(texture.GetText(), kSide, kSide, [&](float x, float y) {
            return paint(std::lerp(box.min.x, box.max.x, stretch(y)),
                         std::lerp(box.min.z, box.max.z, stretch(x)));
        });
        tree.SetNodeMapNameAt(i, TerrainChunk::kAlbedoMap, texture);
    }
}

void SowPlants(Terrain& terrain, uint32_t layer, float density,
               const std::function<bool(const Vector3& place)>& isAllowed) {
    // So deep they stand in the ground.
    constexpr float kDepth = 0.05f;
    std::minstd_rand random(3);
    for (uint32_t i = 0; i < terrain.GetChunks().GetCount(); ++i) {
        terrain.AddChunkVegetationLayerInfluence(i, layer);
        const TerrainChunk& chunk = terrain.GetChunks()[i];
        const Vector3 middle = chunk.object->GetTransform().GetTranslation(Space::kGlobal);
        const Vector3 &min = chunk.boundingBox.min, &max = chunk.boundingBox.max;
        std::uniform_real_distribution<float> anyX(min.x, max.x), anyZ(min.z, max.z), angles(0, Math::kPi);
        for (auto count = int(density * (max.x - min.x) * (max.z - min.z)); count > 0; --count) {
            Vector3 place = {anyX(random), 0, anyZ(random)};
            const float angle = angles(random);
            if (!terrain.GetHeight(place.x, place.z, place.y) || !isAllowed(place)) continue;
            const Vector3 side = {std::cos(angle), 0, std::sin(angle)};
            terrain.AddChunkVegetationAnchor(i, layer, place - Vector3(0, kDepth, 0) - middle, side,
                                             {0, 1, 0}, {-side.z, 0, side.x}, 0.9f, GFXColor(0xFFFFFFFF));
        }
    }
}

}  // namespace GameTools
