#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI_Scene.h"

#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Scene/SceneOcean.h"

namespace Corvane::EngineCore {

/// Functions may ask for the ocean of a scene in its place, for its settings.
static SceneOcean* ReadArgument(ArgumentType<SceneOcean&>, const ScriptCall& call, uint32_t& position) {
    const Scene* scene = ReadArgument(ArgumentType<Scene*>(), call, position);
    return scene ? scene->GetOcean() : nullptr;
}

namespace {

using Settings = SceneOcean::Settings;

SceneOcean* FindOcean(Scene& scene) {
    SceneOcean* ocean = scene.GetOcean();
    return ocean && ocean->HasOcean() ? ocean : nullptr;
}
/// Only while there is one.
using Ocean = Found<FindOcean>;

/// A setting of the ocean, or of its surface.
template <auto kField>
auto& Find(auto& ocean) {
    if constexpr (requires { ocean.settings.*kField; })
        return ocean.settings.*kField;
    else
        return ocean.settings.surface.*kField;
}
template <auto kField>
constexpr auto Set = [](SceneOcean& ocean, float value) { Find<kField>(ocean) = value; };
template <auto kField>
constexpr auto Get = [](const SceneOcean& ocean) -> float { return Find<kField>(ocean); };

}  // namespace

constexpr ScriptFunction kSceneOceanFunctions[] = {
    {"createOcean", "bOK", "hScene, nGridSize, nUnitSize, nWavesTiling",
     CallAs<&SceneOcean::CreateOcean, bool(SceneOcean&, uint16_t, float, float)>},
    {"destroyOcean", "", "hScene", Call<&SceneOcean::Clear>},
    {"setOceanWavesAmplitude", "", "hScene, nAmplitude", Set<&GFXOcean::wavesAmplitude>},
    {"getOceanWavesAmplitude", "nAmplitude", "hScene", Get<&GFXOcean::wavesAmplitude>},
    {"setOceanWavesMeanHeight", "", "hScene, nHeight", Set<&Settings::wavesMeanHeight>},
    {"getOceanWavesMeanHeight", "nHeight", "hScene", Get<&Settings::wavesMeanHeight>},
    {"setOceanWavesFrequency", "", "hScene, nFrequency", Set<&Settings::wavesFrequency>},
    {"getOceanWavesFrequency", "nFrequency", "hScene", Get<&Settings::wavesFrequency>},
    {"setOceanUnderwaterFogDensity", "", "hScene, nDensity", Set<&Settings::underwaterFogDensity>,
     "of what is seen through the surface; a diver sees the scene's own fog"},
    {"getOceanUnderwaterFogDensity", "nDensity", "hScene", Get<&Settings::underwaterFogDensity>},
    {"setOceanUnderwaterFogColor", "", "hScene, r, g, b",
     [](SceneOcean& ocean, GFXColor color) { ocean.settings.underwaterFogColor = color; }},
    {"getOceanUnderwaterFogColor", "r, g, b", "hScene",
     [](const SceneOcean& ocean) { return ocean.settings.underwaterFogColor; }},
    {"setOceanSurfaceColor", "", "hScene, r, g, b",
     [](const Ocean& ocean, GFXColor color) { SetRGB(ocean->settings.surface.surfaceColor, color); }},
    {"getOceanSurfaceColor", "r, g, b", "hScene",
     [](const Ocean& ocean) { return ocean->settings.surface.surfaceColor; }},
    {"setOceanSurfaceColorFactor", "", "hScene, nFactor",
     [](const Ocean& ocean, float factor) { SetAlpha(ocean->settings.surface.surfaceColor, factor); }},
    {"getOceanSurfaceColorFactor", "nFactor", "hScene",
     [](const Ocean& ocean) { return ocean->settings.surface.surfaceColor.GetAlpha() * (1 / 255.0f); }},
    {"setOceanSurfaceColorMaxDistance", "", "hScene, nDistance",
     [](const Ocean& ocean, float value) { ocean->settings.surface.surfaceColorMaxDistance = value; }},
    {"getOceanSurfaceColorMaxDistance", "nDistance", "hScene",
     [](const Ocean& ocean) { return ocean->settings.surface.surfaceColorMaxDistance; }},
    {"getOceanHeight", "nHeight", "hScene, x, z",
     [](const Ocean& ocean, float x, float z) { return ocean->GetHeightAt(x, z); }},
    {"getOceanNormal", "i, j, k", "hScene, x, z",
     [](const Ocean& ocean, float x, float z) { return ocean->GetNormalAt(x, z); }, Else<0, 1, 0>},
    {"setOceanFoamMap", "", "hScene, sMapName",
     [](SceneOcean& ocean, const NamedResource<GFXTexture, Resource::kTexture>& texture) {
         ocean.settings.surface.foamMap = texture.resource;
     }},
    {"setOceanFoamMapTiling", "", "hScene, nValue", Set<&GFXOcean::foamMapTiling>},
    {"getOceanFoamMapTiling", "nValue", "hScene", Get<&GFXOcean::foamMapTiling>},
    {"setOceanNormalMapTiling", "", "hScene, nValue", Set<&GFXOcean::normalMapTiling>},
    {"getOceanNormalMapTiling", "nValue", "hScene", Get<&GFXOcean::normalMapTiling>},
    {"setOceanReflectionNoiseScale", "", "hScene, nScale", Set<&GFXOcean::reflectionNoiseScale>},
    {"getOceanReflectionNoiseScale", "nScale", "hScene", Get<&GFXOcean::reflectionNoiseScale>},
    {"setOceanRefractionNoiseScale", "", "hScene, nScale", Set<&GFXOcean::refractionNoiseScale>},
    {"getOceanRefractionNoiseScale", "nScale", "hScene", Get<&GFXOcean::refractionNoiseScale>},
    {"setOceanFresnelPower", "", "hScene, nPower", Set<&GFXOcean::fresnelPower>},
    {"getOceanFresnelPower", "nPower", "hScene", Get<&GFXOcean::fresnelPower>},
    {"setOceanFresnelBias", "", "hScene, nBias", Set<&GFXOcean::fresnelBias>},
    {"getOceanFresnelBias", "nBias", "hScene", Get<&GFXOcean::fresnelBias>},
    {"setOceanReflectorBias", "", "hScene, nBias", Set<&Settings::reflectorOffset>},
    {"getOceanReflectorBias", "nBias", "hScene", Get<&Settings::reflectorOffset>},
};

}  // namespace Corvane::EngineCore
