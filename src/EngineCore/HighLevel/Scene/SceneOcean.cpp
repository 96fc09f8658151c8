#include "EngineCore/HighLevel/Scene/SceneOcean.h"

#include <bit>

#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Scene/StoredTexture.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

bool SceneOcean::CreateOcean(uint32_t gridSize, float unitSize, float wavesTiling) {
    DestroyOcean();
    // Larger ones have more points than can be drawn at once.
    constexpr uint32_t kMaxGridSize = 256;
    // With others, the waves are too fast or too far apart to be counted.
    const auto isSize = [](float size) { return size >= 1e-3f && size <= 1e6f; };
    if (!std::has_single_bit(gridSize) || !isSize(unitSize) || !isSize(wavesTiling)) return false;
    if (gridSize > kMaxGridSize)
        Log::WarningF(Log::kGeneral, "The ocean's grid has %d units on a side : no more can be drawn",
                      int(kMaxGridSize));
    settings.gridSize = uint16_t(std::min(gridSize, kMaxGridSize));
    settings.unitSize = unitSize;
    settings.wavesTiling = wavesTiling;
    return m_waves.Create(settings.gridSize, settings.wavesTiling, settings.wind);
}

void SceneOcean::DestroyOcean() {
    m_waves.Clear();
}

void SceneOcean::Clear() {
    DestroyOcean();
    settings.surface.foamMap = nullptr;
}

void SceneOcean::RunOneFrame(float seconds) {
    if (HasOcean()) m_waves.Run(seconds * settings.wavesFrequency);
}

OceanWaves::Sample SceneOcean::GetSampleAt(float x, float z) const {
    const Object* camera = GetScene()->GetActiveCamera();
    if (!HasOcean() || !camera) return {};
    const Vector3 eye = camera->GetTransform().ComputeGlobalTranslation();
    const float share = 1 - eye.DistTo({x, settings.wavesMeanHeight, z}) / GetWavesRange();
    if (!(share > 0)) return {};
    OceanWaves::Sample sample = m_waves.GetSampleAt(x / settings.unitSize, z / settings.unitSize);
    const float height = share * settings.surface.wavesAmplitude;
    return {sample.height * height, sample.slopeX * height / settings.unitSize,
            sample.slopeZ * height / settings.unitSize};
}

float SceneOcean::GetHeightAt(float x, float z) const {
    return settings.wavesMeanHeight + GetSampleAt(x, z).height;
}

Vector3 SceneOcean::GetNormalAt(float x, float z) const {
    const OceanWaves::Sample sample = GetSampleAt(x, z);
    return Vector3(-sample.slopeX, 1, -sample.slopeZ).Normalize();
}

bool SceneOcean::Load(File& file, uint8_t version) {
    Settings& s = settings;
    uint8_t hasOcean;
    Vector3 place;
    file >> hasOcean >> place >> s.gridSize >> s.unitSize >> s.surface.wavesAmplitude >> s.wavesTiling >>
        s.wavesFrequency >> s.wind >> s.surface.surfaceColor >> s.underwaterFogColor >>
        s.underwaterFogDensity >> s.surface.reflectionNoiseScale >> s.surface.refractionNoiseScale >>
        s.surface.surfaceColorMaxDistance >> s.surface.normalMapTiling >> s.surface.foamMapTiling >>
        s.surface.fresnelPower >> s.surface.fresnelBias >>
        StoredTexture{s.surface.foamMap, "Could not load ocean foam texture"};
    if (version > 32) file >> s.reflectorOffset;
    s.wavesMeanHeight = place.y;
    if (hasOcean) CreateOcean(s.gridSize, s.unitSize, s.wavesTiling);
    return true;
}

bool SceneOcean::Save(File& file) {
    Settings& s = settings;
    file << uint8_t(HasOcean()) << Vector3(0, s.wavesMeanHeight, 0) << s.gridSize << s.unitSize
         << s.surface.wavesAmplitude << s.wavesTiling << s.wavesFrequency << s.wind << s.surface.surfaceColor
         << s.underwaterFogColor << s.underwaterFogDensity << s.surface.reflectionNoiseScale
         << s.surface.refractionNoiseScale << s.surface.surfaceColorMaxDistance << s.surface.normalMapTiling
         << s.surface.foamMapTiling << s.surface.fresnelPower << s.surface.fresnelBias
         << StoredTexture{s.surface.foamMap, ""} << s.reflectorOffset;
    return true;
}

bool SceneOcean::Copy(const ScenePart& source) {
    const auto& other = static_cast<const SceneOcean&>(source);
    settings = other.settings;
    m_waves = other.m_waves;
    return true;
}

bool SceneOcean::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const {
    return HasOcean() && settings.surface.foamMap &&
           settings.surface.foamMap->AddReference(type, refs, onlyModified);
}

}  // namespace Corvane::EngineCore
