#include "EngineCore/LowLevel/Sound/SNDSpectrum.h"

#include <algorithm>
#include <cmath>

namespace Corvane::EngineCore {

void SNDSpectrum::Add(std::span<const int16_t> samples, uint32_t levelCount) {
    samples = samples.last(std::min<size_t>(samples.size(), kMostSamples));
    std::shift_left(std::begin(m_samples), std::end(m_samples), ptrdiff_t(samples.size()));
    std::copy(samples.begin(), samples.end(), std::end(m_samples) - samples.size());
    m_count = std::min(m_count + uint32_t(samples.size()), kMostSamples);
    if (m_count < kFewestSamples) return;

    // The half that is still silent in the beginning makes the tones less sharp, not quieter.
    IFFTransform::Complex tones[kMostSamples];
    std::copy(std::begin(m_samples), std::end(m_samples), tones);
    IFFTransform::TransformColumns(tones, 1, m_roots);
    const float scale = 2 / float(m_count);
    constexpr uint32_t kToneCount = kMostSamples / 2;

    // Below the first level lies what is no tone, but the microphone's own level.
    const uint32_t width = kToneCount / (levelCount + 1) + 1;
    for (uint32_t i = 0; i < kMaxLevels; ++i) {
        const uint32_t begin = std::min((i + 1) * width, kToneCount);
        const uint32_t end = i < levelCount ? std::min(begin + width, kToneCount) : begin;
        float loudest = 0;
        for (uint32_t tone = begin; tone < end; ++tone)
            loudest = std::max(loudest, std::abs(tones[tone]) * scale);
        m_levels[i] = std::trunc(loudest) / 255;
    }
}

}  // namespace Corvane::EngineCore
