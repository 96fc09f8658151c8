#include "EngineCore/LowLevel/Sound/SNDSamples.h"

#include <SDL_mixer.h>

#include <algorithm>
#include <cstring>

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

class SamplesSource final : public SNDSource {
public:
    SamplesSource(std::shared_ptr<const SNDSamples> owner, const int16_t* samples, uint32_t count)
        : m_owner(std::move(owner)), m_samples(samples), m_count(count) {}

    uint32_t Read(int16_t* samples, uint32_t count) override {
        uint32_t done = 0;
        while (done < count) {
            if (m_position == m_count) {
                if (!isLooping) break;
                m_position = 0;
            }
            const uint32_t step = std::min(count - done, m_count - m_position);
            std::memcpy(samples + done, m_samples + m_position, step * sizeof(int16_t));
            done += step;
            m_position += step;
        }
        return done;
    }
    float GetProgress() override { return float(m_position) / float(m_count); }

private:
    std::shared_ptr<const SNDSamples> m_owner;
    const int16_t* m_samples;
    uint32_t m_count;
    uint32_t m_position = 0;
};

}  // namespace

std::shared_ptr<const SNDSamples> SNDSamples::Decode(const Buffer& file) {
    // The mixer doesn't free it in every case.
    SDL_RWops* reader = SDL_RWFromConstMem(file.GetData(), int(file.GetSize()));
    Mix_Chunk* chunk = reader ? Mix_LoadWAV_RW(reader, 0) : nullptr;
    if (reader) SDL_RWclose(reader);
    const uint32_t count = chunk ? chunk->alen / sizeof(int16_t) : 0;
    std::shared_ptr<SNDSamples> samples;
    if (count > 0) samples.reset(new SNDSamples);
    // The mixer's own copy would have to go before the mixer does.
    if (samples && samples->m_samples.Reserve(count)) {
        samples->m_samples.AddEmpty(count);
        std::memcpy(samples->m_samples.GetData(), chunk->abuf, count * sizeof(int16_t));
    } else {
        Log::WarningF(Log::kSound, "Cannot decode a sound: %s", chunk ? "it is empty" : Mix_GetError());
        samples = nullptr;
    }
    Mix_FreeChunk(chunk);
    return samples;
}

std::unique_ptr<SNDSource> SNDSamples::CreateSource(std::shared_ptr<const SNDSamples> samples) {
    const auto& data = samples->m_samples;
    return std::unique_ptr<SNDSource>(new SamplesSource(std::move(samples), data.GetData(), data.GetCount()));
}

}  // namespace Corvane::EngineCore
