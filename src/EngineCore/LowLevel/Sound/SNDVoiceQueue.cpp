#include "EngineCore/LowLevel/Sound/SNDVoiceQueue.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <numbers>

#include "EngineCore/LowLevel/Sound/SNDSource.h"

namespace Corvane::EngineCore {

namespace {

/// What is between samples, at another rate. The converter of other sources would keep back a tenth of a
/// second.
class Resampler {
public:
    /// For every `step`th sample.
    explicit Resampler(float step) : m_stretch(std::max(1.0f, step)), m_reach(uint32_t(kReach * m_stretch)) {}

    /// How many samples it takes to know one between the two in the middle.
    uint32_t GetWidth() const { return 2 * m_reach; }
    /// `position` goes from the first of those two to the second.
    int16_t GetSample(const int16_t* samples, float position) const {
        float sum = 0;
        for (uint32_t i = 0; i < GetWidth(); ++i) {
            const float distance = std::abs(float(i) - float(m_reach - 1) - position) / m_stretch;
            sum += samples[i] * m_shape[uint32_t(distance * kFineness)];
        }
        return int16_t(std::clamp(sum / m_stretch, float(INT16_MIN), float(INT16_MAX)));
    }

private:
    static constexpr uint32_t kReach = 8;
    static constexpr uint32_t kFineness = 512;
    using Shape = std::array<float, kReach * kFineness + 1>;

    /// A sinc that ends smoothly.
    static Shape MakeShape() {
        Shape shape = {1};
        for (uint32_t i = 1; i < shape.size(); ++i) {
            const float angle = std::numbers::pi_v<float> * float(i) / kFineness;
            shape[i] = std::sin(angle) / angle * (0.5f + 0.5f * std::cos(angle / kReach));
        }
        return shape;
    }
    static const Shape& GetShape() {
        static const Shape s_shape = MakeShape();
        return s_shape;
    }

    const Shape& m_shape = GetShape();
    const float m_stretch;
    const uint32_t m_reach;
};

}  // namespace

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

    const Resampler resampler(step);
    for (uint32_t i = 0; i < count; ++i, m_position += step) {
        const auto first = uint32_t(m_position);
        m_isDry |= first + resampler.GetWidth() > m_samples.GetCount();
        if (m_isDry) return i;
        samples[i] = resampler.GetSample(&m_samples[first], float(m_position - first));
    }
    m_samples.RemoveAt(0, uint32_t(m_position));
    m_position -= std::floor(m_position);
    return count;
}

}  // namespace Corvane::EngineCore
