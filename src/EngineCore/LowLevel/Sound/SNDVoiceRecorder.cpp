#include "EngineCore/LowLevel/Sound/SNDVoiceRecorder.h"

#include <bit>

#include "EngineCore/LowLevel/Sound/SNDCapture.h"

namespace Corvane::EngineCore {

void SNDVoiceRecorder::Add(const int16_t* samples, uint32_t count) {
    const uint32_t kept = std::min(count, m_frequency);
    const uint32_t waiting = m_samples.GetCount();
    if (waiting + kept > m_frequency) m_samples.RemoveAt(0, waiting + kept - m_frequency);
    const uint32_t first = m_samples.AddEmpty(kept);
    if (first != SNDVoiceCodec::Samples::kNone)
        std::copy_n(samples + count - kept, kept, m_samples.begin() + first);
}

bool SNDVoiceRecorder::Take(Buffer& message) {
    // Powers of two end where the codec's next header is due.
    const uint32_t size = m_samples.GetCount() * uint32_t(sizeof(int16_t));
    const uint32_t block = size > 1 ? std::bit_floor(size - 1) : 0;
    if (block <= m_frequency / 8) return false;

    const std::span samples(m_samples.GetData(), block / sizeof(int16_t));
    // Leaves room for the voices of others.
    constexpr int kGain = 43086;
    const int gain = IsNoise(samples) ? 0 : kGain;
    for (int16_t& sample : samples) {
        m_gain = (m_gain + gain) >> 1;
        sample = int16_t(sample * m_gain >> 16);
    }
    m_codec.Encode(samples, message);
    m_samples.RemoveAt(0, uint32_t(samples.size()));
    return true;
}

bool SNDVoiceRecorder::IsNoise(std::span<const int16_t> samples) {
    const int peak = SNDCapture::GetPeak(samples);
    // Speech has pauses in which the noise shows. It seems to grow so slowly that a held note isn't taken for
    // it.
    constexpr float kGrowth = 100;
    constexpr float kLoudest = 1000;
    const float seconds = float(samples.size()) / float(m_frequency);
    m_noise = std::min({float(peak), m_noise + kGrowth * seconds, kLoudest});
    return float(peak) < m_noise * 1.5f;
}

}  // namespace Corvane::EngineCore
