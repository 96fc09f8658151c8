#pragma once

#include <SDL_audio.h>

#include <memory>

#include "EngineCore/LowLevel/Sound/SNDSource.h"

namespace Corvane::EngineCore {

/// Turns samples of any kind into what the mixer works with. It can't outlive the sound system, as long as
/// only its channel owns it.
class SNDConvertedSource : public SNDSource {
public:
    uint32_t Read(int16_t* samples, uint32_t count) override;

protected:
    /// Comes first. False when there is no way to convert them.
    bool SetFormat(SDL_AudioFormat format, uint32_t channelCount, uint32_t frequency);
    /// Puts some more samples; false at the end.
    virtual bool Decode() = 0;
    bool Put(const void* samples, uint32_t size);
    /// What comes next isn't what followed.
    void Clear() {
        SDL_AudioStreamClear(m_converter.get());
        m_waiting = 0;
    }

private:
    struct Free {
        void operator()(SDL_AudioStream* converter) const { SDL_FreeAudioStream(converter); }
    };

    std::unique_ptr<SDL_AudioStream, Free> m_converter;
    /// Of the samples that are put in, one for each channel.
    uint32_t m_frameSize = 0;
    /// How many samples of the mixer it lasts.
    double m_frameLength = 0;
    /// How many of those have been put in, but not read.
    double m_waiting = 0;
};

}  // namespace Corvane::EngineCore
