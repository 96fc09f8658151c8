#pragma once

#include "EngineCore/LowLevel/Core/IFFTransform.h"
#include "EngineCore/LowLevel/Core/Vector2.h"

namespace Corvane::EngineCore {

/// The waves of a sea: a square of samples that repeats itself on all sides. Its rows follow each other along
/// the x axis, its columns along the z axis.
class OceanWaves {
public:
    struct Sample {
        float height = 0;  ///< between -0.5 and 0.5
        // How much it rises from one sample to the next.
        float slopeX = 0;
        float slopeZ = 0;
    };

    /// Makes waves of random sizes that run with the wind. About `tiling` of them lie side by side. False,
    /// without any waves, when the side is not a power of two.
    bool Create(uint32_t side, float tiling, const Vector2& wind);
    void Clear() { *this = OceanWaves(); }
    uint32_t GetSide() const { return m_transform.GetSize(); }

    void Run(float seconds);

    /// The square, row by row.
    const Array<Sample>& GetSamples() const { return m_samples; }
    /// The row or column at a place that is counted in samples.
    uint32_t GetIndex(float place) const;
    /// Between the samples.
    Sample GetSampleAt(float x, float z) const;

private:
    using Complex = IFFTransform::Complex;

    void BuildSpectrum(float tiling, const Vector2& wind);
    void UpdateSpectrum();
    void UpdateSamples();

    float m_time = 0;
    // Of each frequency: how often it swings until all begin anew, and what it is at a crest and between.
    Array<float> m_turns;
    Array<Complex> m_cosines;
    Array<Complex> m_sines;
    Array<Complex> m_spectrum;
    IFFTransform m_transform;
    Array<Sample> m_samples;
};

}  // namespace Corvane::EngineCore
