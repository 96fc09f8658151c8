#pragma once

#include <span>

#include "EngineCore/LowLevel/Core/IFFTransform.h"

namespace Corvane::EngineCore {

/// How loud the tones are in what is heard, from the low ones to the high ones.
class SNDSpectrum : public Allocated<Memory::kSounds> {
public:
    static constexpr uint32_t kMaxLevels = 256;

    /// Goes by the newest samples, these and those before. In the beginning there may be too few.
    void Add(std::span<const int16_t> samples, uint32_t levelCount);
    /// A tone has the same level whatever its phase: its loudness in a sample, of 255.
    float GetLevel(uint32_t index) const { return index < kMaxLevels ? m_levels[index] : 0; }

private:
    static constexpr uint32_t kFewestSamples = 128;
    static constexpr uint32_t kMostSamples = 1024;

    const IFFTransform::Roots m_roots = IFFTransform::ComputeRoots(kMostSamples);
    /// The newest at the end.
    int16_t m_samples[kMostSamples] = {};
    uint32_t m_count = 0;
    float m_levels[kMaxLevels] = {};
};

}  // namespace Corvane::EngineCore
