#pragma once

#include <numbers>

#include "EngineCore/HighLevel/Scene/OceanWaves.h"
#include "EngineCore/HighLevel/Scene/ScenePart.h"
#include "EngineCore/LowLevel/Graphics/GFXOcean.h"

namespace Corvane::EngineCore {

/// The sea of a scene, which reaches to the horizon on all sides. Waves run around the active camera, and get
/// lower with the distance from it.
class SceneOcean final : public ScenePart, public Allocated<Memory::kGeneral> {
public:
    static std::unique_ptr<ScenePart> Create() { return std::make_unique<SceneOcean>(); }

    /// They are there, and stored, whether or not there is a sea.
    struct Settings {
        GFXOcean surface;
        float wavesMeanHeight = 0;
        float wavesFrequency = 0.2f;  ///< how fast they run
        float reflectorOffset = 0;    ///< how much higher the water seems to stand to what is reflected in it
        GFXColor underwaterFogColor = GFXColor(0x405060FF);
        float underwaterFogDensity = 0.05f;

        // For `CreateOcean`, which sets all of them but the wind.

        uint16_t gridSize = 128;
        float unitSize = 1;
        float wavesTiling = 4;
        Vector2 wind = {std::numbers::sqrt2_v<float> / 2, std::numbers::sqrt2_v<float> / 2};
    };
    Settings settings;

    /// In place of the sea that there is. The waves repeat themselves after `gridSize` samples, a power of
    /// two, that lie `unitSize` apart; about `wavesTiling` of them are between. The largest grid has 256.
    bool CreateOcean(uint32_t gridSize, float unitSize, float wavesTiling);
    void DestroyOcean();
    bool HasOcean() const { return m_waves.GetSide() > 0; }

    const OceanWaves& GetWaves() const { return m_waves; }
    /// How far from the camera the waves end.
    float GetWavesRange() const { return 0.75f * float(m_waves.GetSide()) * settings.unitSize; }

    // The surface at a point; flat where there are no waves.

    float GetHeightAt(float x, float z) const;
    Vector3 GetNormalAt(float x, float z) const;

    void RunOneFrame(float seconds) override;
    bool Load(File& file, uint8_t version) override;
    bool Save(File& file) override;
    bool Copy(const ScenePart& source) override;
    /// The settings stay, but for the foam.
    void Clear() override;
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const override;

private:
    /// With the sizes in the world.
    OceanWaves::Sample GetSampleAt(float x, float z) const;

    OceanWaves m_waves;
};

}  // namespace Corvane::EngineCore
