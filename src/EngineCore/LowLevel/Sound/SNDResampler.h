#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace Corvane::EngineCore {

/// Knows what lies between samples, which makes them last longer or shorter. SDL's converter can't change its
/// speed, and would keep back a tenth of a second.
class SNDResampler {
public:
    /// For every `step`th sample.
    explicit SNDResampler(float step) : m_stretch(std::max(1.0f, step)), m_reach(int(kReach * m_stretch)) {}

    /// How many samples on either side of a place it takes to know what is there.
    int GetReach() const { return m_reach; }
    /// `position` goes from the sample 0 to the sample 1. `getSample` is asked for those from
    /// `1 - GetReach ()` to `GetReach ()`.
    template <typename GetSample>
    int16_t Get(float position, GetSample getSample) const {
        float sum = 0;
        for (int i = 1 - m_reach; i <= m_reach; ++i) {
            const float distance = std::abs(float(i) - position) / m_stretch;
            sum += float(getSample(i)) * m_shape[uint32_t(distance * kFineness)];
        }
        return int16_t(std::clamp(sum / m_stretch, float(INT16_MIN), float(INT16_MAX)));
    }

private:
    static constexpr int kReach = 8;
    static constexpr int kFineness = 512;

    /// A sinc that ends smoothly.
    static const float* GetShape();

    const float* const m_shape = GetShape();
    const float m_stretch;
    const int m_reach;
};

}  // namespace Corvane::EngineCore
