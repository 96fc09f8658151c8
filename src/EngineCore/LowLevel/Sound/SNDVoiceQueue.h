#pragma once

#include "EngineCore/LowLevel/Core/Thread.h"
#include "EngineCore/LowLevel/Sound/SNDVoiceCodec.h"

namespace Corvane::EngineCore {

/// What another player has said and nobody has heard yet. It comes in jerks, by a clock that isn't ours, and
/// goes evenly, a fifth of a second late. One thread adds, another one reads.
class SNDVoiceQueue {
public:
    /// Begins with these samples, and a silence before them.
    SNDVoiceQueue(uint32_t frequency, const SNDVoiceCodec::Samples& samples);

    uint32_t GetFrequency() const { return m_frequency; }
    /// False when the queue has run dry: nobody reads it any more.
    bool Add(const SNDVoiceCodec::Samples& samples);
    /// Gives samples as the mixer needs them; fewer than `count` when it runs dry, and none from then on.
    uint32_t Read(int16_t* samples, uint32_t count);

    static bool IsSilent(const SNDVoiceCodec::Samples& samples);

private:
    /// How many seconds wait on average: enough for messages that are late.
    static constexpr float kDelay = 0.2f;

    const uint32_t m_frequency;
    Thread::Mutex m_mutex;
    SNDVoiceCodec::Samples m_samples;
    bool m_isDry = false;
    /// Follows the seconds that wait, but not each message.
    float m_delay = kDelay;
    /// How far it is from the first sample to where the reader is.
    double m_position = 0;
};

}  // namespace Corvane::EngineCore
