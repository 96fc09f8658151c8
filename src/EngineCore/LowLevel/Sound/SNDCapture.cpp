#include "EngineCore/LowLevel/Sound/SNDCapture.h"

#include <SDL_audio.h>

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace Corvane::EngineCore {

bool SNDCapture::Open(uint32_t frequency) {
    Close();
    SDL_AudioSpec format = {};
    format.freq = int(frequency);
    format.format = AUDIO_S16SYS;
    format.channels = 1;
    format.samples = 512;
    m_device = SDL_OpenAudioDevice(nullptr, 1, &format, nullptr, 0);
    m_frequency = frequency;
    if (m_device) SDL_PauseAudioDevice(m_device, 0);
    return IsOpen();
}

void SNDCapture::Close() {
    if (m_device) SDL_CloseAudioDevice(std::exchange(m_device, 0));
    m_samples.RemoveAll(true);
}

const SNDCapture::Samples& SNDCapture::Read() {
    // Nobody has asked for so long: the game stood still, and what was said meanwhile isn't for it.
    constexpr uint32_t kLongestWait = 10;

    m_samples.RemoveAll(false);
    if (!m_device) return m_samples;
    const uint32_t count = SDL_GetQueuedAudioSize(m_device) / sizeof(int16_t);
    if (count > kLongestWait * m_frequency) {
        SDL_ClearQueuedAudio(m_device);
    } else if (m_samples.AddEmpty(count) != Samples::kNone) {
        SDL_DequeueAudio(m_device, m_samples.GetData(), count * uint32_t(sizeof(int16_t)));
    }
    return m_samples;
}

int SNDCapture::GetPeak(std::span<const int16_t> samples) {
    int peak = 0;
    for (const int16_t sample : samples) peak = std::max(peak, std::abs(int(sample)));
    return peak;
}

}  // namespace Corvane::EngineCore
