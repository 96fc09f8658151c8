#include "EngineCore/LowLevel/Sound/SNDChannel.h"

#include <algorithm>
#include <utility>

namespace Corvane::EngineCore {

float SNDChannel::GetAttenuation(const Placement& placement, const Vector3& listener) {
    const float nearest = placement.referenceDistance;
    const float way = placement.position.DistTo(listener) - nearest;
    // Scripts set these to anything.
    const bool isFading = nearest > 0 && placement.rolloffFactor > 0 && way > 0;
    return isFading ? nearest / (nearest + placement.rolloffFactor * way) : 1;
}

void SNDChannel::MixInto(int16_t* stream, uint32_t count) {
    // Three milliseconds: as sudden as it can be without a click.
    constexpr uint32_t kShortFade = 64;

    while (count > 0 && !m_hasEnded) {
        if (m_gain == 0) Move();
        const bool isSilenced = m_isStopped || m_isPaused || isWaiting || m_wantedProgress != kHere;
        if (isSilenced && m_gain == 0) {
            m_hasEnded = m_isStopped.load();
            if (isWaiting && !m_isPaused) Skip(count);
            return;
        }
        const float gain = isSilenced ? 0 : m_targetGain.load();
        // A short sound is over before it could fade in.
        if (!std::exchange(m_hasBegun, true)) m_gain = gain;
        uint32_t block = std::min(count, kMaxBlock);
        // Volumes change once a frame at most. Spread over the block, many small changes make one even fade.
        const uint32_t fade = isSilenced || m_gain == 0 ? std::min(block, kShortFade) : block;
        // A pause takes nothing of the sound.
        if (isSilenced) block = fade;

        int16_t samples[kMaxBlock];
        Read(samples, block);
        const float step = (gain - m_gain) / float(fade);
        for (uint32_t i = 0; i < block; ++i) {
            m_gain = i + 1 < fade ? m_gain + step : gain;
            const int mixed = stream[i] + int(float(samples[i]) * m_gain);
            stream[i] = int16_t(std::clamp(mixed, INT16_MIN, INT16_MAX));
        }
        stream += block;
        count -= block;
    }
}

void SNDChannel::Move() {
    float wanted = m_wantedProgress;
    if (wanted == kHere || !m_source->SetProgress(wanted)) return;
    m_progress = m_source->GetProgress();
    m_hasBegun = true;
    // Meanwhile it may be wanted elsewhere.
    m_wantedProgress.compare_exchange_strong(wanted, kHere);
}

void SNDChannel::Skip(uint32_t count) {
    m_source->Skip(count);
    m_progress = m_source->GetProgress();
    m_hasBegun = true;
}

void SNDChannel::Read(int16_t* samples, uint32_t count) {
    const uint32_t read = m_source->Read(samples, count);
    if (read > 0) m_lastSample = samples[read - 1];
    m_progress = m_source->GetProgress();
    // What ends in the middle of a wave dies away.
    for (uint32_t i = read; i < count; ++i) samples[i] = m_lastSample = int16_t(m_lastSample * 15 / 16);
    m_hasEnded = read < count && m_lastSample == 0;
}

}  // namespace Corvane::EngineCore
