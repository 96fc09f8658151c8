#include "EngineCore/LowLevel/Sound/SNDConvertedSource.h"

#include <algorithm>

namespace Corvane::EngineCore {

bool SNDConvertedSource::SetFormat(SDL_AudioFormat format, uint32_t channelCount, uint32_t frequency) {
    if (!IsFrequency(frequency) || channelCount > UINT8_MAX) return false;
    m_converter.reset(
        SDL_NewAudioStream(format, uint8_t(channelCount), int(frequency), AUDIO_S16SYS, 1, kFrequency));
    return m_converter != nullptr;
}

bool SNDConvertedSource::Put(const void* samples, uint32_t size) {
    return SDL_AudioStreamPut(m_converter.get(), samples, int(size)) == 0;
}

uint32_t SNDConvertedSource::Read(int16_t* samples, uint32_t count) {
    const int size = int(count * sizeof(int16_t));
    while (SDL_AudioStreamAvailable(m_converter.get()) < size) {
        if (Decode()) continue;
        SDL_AudioStreamFlush(m_converter.get());
        break;
    }
    return uint32_t(std::max(0, SDL_AudioStreamGet(m_converter.get(), samples, size))) / sizeof(int16_t);
}

}  // namespace Corvane::EngineCore
