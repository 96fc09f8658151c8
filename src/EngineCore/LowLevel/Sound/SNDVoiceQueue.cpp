#include "EngineCore/LowLevel/Sound/SNDVoiceQueue.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "EngineCore/LowLevel/Sound/SNDResampler.h"
#include "EngineCore/LowLevel/Sound/SNDSource.h"

namespace Corvane::EngineCore {

SNDVoiceQueue::SNDVoiceQueue(uint32_t frequency, const SNDVoiceCodec::Samples& samples)
    : m_frequency(frequency) {
    const auto silence = int(kDelay * float(frequency)) - int(samples.GetCount()) / 2;
    m_samples.AddEmpty(uint32_t(std::max(0, silence)));
    Add(samples);
}

bool SNDVoiceQueue::IsSilent(const SNDVoiceCodec::Samples& samples) {
    return std::all_of(samples.begin(), samples.end(), [](int sample) { return std::abs(sample) <= 256; });
}

bool SNDVoiceQueue::Add(const SNDVoiceCodec::Samples& samples) {
    const std::lock_guard lock(m_mutex);
    if (m_isDry) return false;
    const bool isSilent = IsSilent(samples);
    // When a link has been slow, pauses make good for it.
    if (isSilent && float(m_samples.GetCount()) > 2 * kDelay * float(m_frequency)) return true;
    for (int i = 0; i < int(samples.GetCount()); ++i) {
        constexpr int kFade = 64;
        const int volume = isSilent ? std::max(0, kFade - i) : kFade;
        m_samples.Add(int16_t(samples[uint32_t(i)] * volume / kFade));
    }
    // Nobody answers what was said longer ago than a second.
    if (m_samples.GetCount() > m_frequency) m_samples.RemoveAt(0, m_samples.GetCount() - m_frequency);
    return true;
}

uint32_t SNDVoiceQueue::Read(int16_t* samples, uint32_t count) {
    const std::lock_guard lock(m_mutex);
    constexpr int kRate = SNDSource::kFrequency;
    const float delay = float(m_samples.GetCount()) / float(m_frequency);
    m_delay += (delay - m_delay) * float(count) / kRate;
    // The speaker's clock is faster or slower than ours. Nobody hears a tone that is off by so little.
    constexpr float kMaxBend = 0.02f;
    const float speed = 1 + std::clamp((m_delay - kDelay) / 5, -kMaxBend, kMaxBend);
    const float step = speed * float(m_frequency) / kRate;

    const SNDResampler resampler(step);
    const auto reach = uint32_t(resampler.GetReach());
    for (uint32_t i = 0; i < count; ++i, m_position += step) {
        const auto first = uint32_t(m_position);
        m_isDry |= first + 2 * reach > m_samples.GetCount();
        if (m_isDry) return i;
        const int16_t* sample = &m_samples[first + reach - 1];
        samples[i] = resampler.Get(float(m_position - first), [sample](int j) { return sample[j]; });
    }
    m_samples.RemoveAt(0, uint32_t(m_position));
    m_position -= std::floor(m_position);
    return count;
}

}  // namespace Corvane::EngineCore
