#include "EngineCore/LowLevel/Sound/SNDConvertedSource.h"

#include <algorithm>

namespace Corvane::EngineCore {

bool SNDConvertedSource::SetFormat(SDL_AudioFormat format, uint32_t channelCount, uint32_t frequency) {
    if (!IsFrequency(frequency) || channelCount > UINT8_MAX) return false;
    m_frameSize = SDL_AUDIO_BITSIZE(format) / 8 * channelCount;
    m_frameLength = double(kFrequency) / frequency;
    m_converter.reset(
        SDL_NewAudioStream(format, uint8_t(channelCount), int(frequency), AUDIO_S16SYS, 1, kFrequency));
    return m_converter != nullptr;
}

bool SNDConvertedSource::Put(const void* samples, uint32_t size) {
    m_waiting += size / m_frameSize * m_frameLength;
    return SDL_AudioStreamPut(m_converter.get(), samples, int(size)) == 0;
}

uint32_t SNDConvertedSource::Read(int16_t* samples, uint32_t count) {
    const auto has = [&](uint32_t wanted) {
        return SDL_AudioStreamAvailable(m_converter.get()) >= int(wanted * sizeof(int16_t));
    };
    while (!has(count) && Decode()) continue;
    // SDL keeps the end to itself until something follows. This is not heard.
    constexpr uint8_t kSilence[UINT8_MAX * sizeof(float)] = {};
    const uint32_t size = sizeof(kSilence) / m_frameSize * m_frameSize;
    count = std::min(count, uint32_t(m_waiting));
    while (!has(count) && SDL_AudioStreamPut(m_converter.get(), kSilence, int(size)) == 0) continue;
    m_waiting -= count;
    const int read = SDL_AudioStreamGet(m_converter.get(), samples, int(count * sizeof(int16_t)));
    return uint32_t(std::max(0, read)) / sizeof(int16_t);
}

}  // namespace Corvane::EngineCore
