#pragma once

#include "EngineCore/LowLevel/Sound/SNDVoiceCodec.h"

namespace Corvane::EngineCore {

/// Makes messages to other players of what a microphone hears.
class SNDVoiceRecorder : public Allocated<Memory::kSounds> {
public:
    explicit SNDVoiceRecorder(uint32_t frequency) : m_frequency(frequency) {}

    uint32_t GetFrequency() const { return m_frequency; }
    /// Samples of one channel. Only the newest second waits to be taken.
    void Add(const int16_t* samples, uint32_t count);
    /// Appends the next message. False when there isn't enough for one yet.
    bool Take(Buffer& message);

private:
    /// Whether these hold no more than what is always heard: a fan, the microphone itself.
    bool IsNoise(std::span<const int16_t> samples);

    const uint32_t m_frequency;
    SNDVoiceCodec::Samples m_samples;
    SNDVoiceCodec m_codec;
    /// Of 65536.
    int m_gain = 0;
    float m_noise = 0;
};

}  // namespace Corvane::EngineCore
