#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXPrograms.h"

#include <cstddef>
#include <iterator>
#include <utility>

namespace Corvane::EngineCore {

namespace {

/// Where the byte at `offset` of a configuration stands in the identifier.
struct Field {
    size_t offset;
    uint8_t bit;
    uint8_t width;
};

constexpr Field kVertexFields[] = {
    {offsetof(VPUConfig, nSkinWeights), 0, 3},   {offsetof(VPUConfig, nDirLights), 3, 2},
    {offsetof(VPUConfig, nPointLights), 5, 2},   {offsetof(VPUConfig, bVertexColor), 7, 1},
    {offsetof(VPUConfig, bPixelLighting), 8, 1}, {offsetof(VPUConfig, aTexGenMode[0]), 9, 2},
    {offsetof(VPUConfig, aTexMatrix[0]), 11, 1}, {offsetof(VPUConfig, aTexGenMode[1]), 12, 2},
    {offsetof(VPUConfig, aTexMatrix[1]), 14, 1}, {offsetof(VPUConfig, aTexGenMode[2]), 15, 2},
    {offsetof(VPUConfig, aTexMatrix[2]), 17, 1}, {offsetof(VPUConfig, aTexGenMode[3]), 18, 2},
    {offsetof(VPUConfig, aTexMatrix[3]), 20, 1}, {offsetof(VPUConfig, bTangentSpace), 21, 1},
    {offsetof(VPUConfig, bLightMapUV), 22, 1},   {offsetof(VPUConfig, bVertexAlpha), 23, 1},
    {offsetof(VPUConfig, bFog), 24, 1},          {offsetof(VPUConfig, bHeightFog), 25, 1},
    {offsetof(VPUConfig, bSecondUV), 26, 1},     {offsetof(VPUConfig, bNormalOut), 27, 1},
    {offsetof(VPUConfig, bEyePosOut), 28, 1},    {offsetof(VPUConfig, bShadow), 29, 1},
    {offsetof(VPUConfig, bNoSpecular), 30, 1},
};

constexpr Field kFragmentFields[] = {
    {offsetof(FPUConfig, nEffectType), 0, 4},
    {offsetof(FPUConfig, bShadowOnly), 4, 1},
    {offsetof(FPUConfig, nShadowSamples), 5, 3},
    {offsetof(FPUConfig, bVertexColor), 8, 1},
    {offsetof(FPUConfig, bFog), 9, 1},
    {offsetof(FPUConfig, nDirLights), 10, 2},
    {offsetof(FPUConfig, nPointLights), 12, 2},
    {offsetof(FPUConfig, bSpecularMap), 14, 1},
    {offsetof(FPUConfig, bNormalMap), 15, 1},
    {offsetof(FPUConfig, bSteppedLighting), 16, 1},
    {offsetof(FPUConfig, bSpecular), 17, 1},
    {offsetof(FPUConfig, bNormalMapBaseUV), 18, 1},
    {offsetof(FPUConfig, bSpecularMapBaseUV), 19, 1},
    {offsetof(FPUConfig, bBaseProjective), 20, 1},
    {offsetof(FPUConfig, bLightMap), 21, 1},
    {offsetof(FPUConfig, bNormalMap2Ch), 22, 1},
    {offsetof(FPUConfig, bEffectByBaseAlpha), 23, 1},
    {offsetof(FPUConfig, bFresnelAlpha), 24, 1},
    {offsetof(FPUConfig, bFresnelColor), 25, 1},
    {offsetof(FPUConfig, bFresnelAlphaInverse), 26, 1},
    {offsetof(FPUConfig, bCut), 27, 1},
    {offsetof(FPUConfig, bEffectIntensity), 28, 1},
    {offsetof(FPUConfig, bNormalIntensity), 29, 1},
    {offsetof(FPUConfig, bAlphaTest), 30, 1},
    {offsetof(FPUConfig, bEffectProjective), 31, 1},
};

/// The compiler knows every offset, so no table is read: each pass of each draw comes here.
template <const auto& Fields, size_t... Indices>
uint32_t PackFields(const void* config, std::index_sequence<Indices...>) {
    const auto* bytes = static_cast<const uint8_t*>(config);
    return ((uint32_t(bytes[Fields[Indices].offset]) << Fields[Indices].bit) | ...);
}

template <typename Config, size_t Count>
Config UnpackFields(uint32_t id, const Field (&fields)[Count]) {
    Config config;
    auto* bytes = reinterpret_cast<uint8_t*>(&config);
    for (const Field& field : fields) bytes[field.offset] = id >> field.bit & ((1u << field.width) - 1);
    return config;
}

}  // namespace

uint32_t VPUConfig::Pack() const {
    return PackFields<kVertexFields>(this, std::make_index_sequence<std::size(kVertexFields)>());
}
VPUConfig VPUConfig::Unpack(uint32_t id) {
    return UnpackFields<VPUConfig>(id, kVertexFields);
}
uint32_t FPUConfig::Pack() const {
    return PackFields<kFragmentFields>(this, std::make_index_sequence<std::size(kFragmentFields)>());
}
FPUConfig FPUConfig::Unpack(uint32_t id) {
    return UnpackFields<FPUConfig>(id, kFragmentFields);
}

}  // namespace Corvane::EngineCore
