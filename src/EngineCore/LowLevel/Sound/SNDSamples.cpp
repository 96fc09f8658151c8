#include "EngineCore/LowLevel/Sound/SNDSamples.h"

#include <SDL_audio.h>
#include <SDL_error.h>
#include <SDL_mixer.h>

#include <algorithm>
#include <cstring>
#include <mutex>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Sound/OGGMemoryFile.h"

namespace Corvane::EngineCore {

namespace {

constexpr char kWAVTag[] = "RIFF", kOggTag[] = "OggS";

bool BeginsBy(const Buffer& file, const char* tag) {
    return file.GetSize() >= 4 && std::memcmp(file.GetData(), tag, 4) == 0;
}

}  // namespace

class SNDSamples::Source final : public SNDSource {
public:
    explicit Source(std::shared_ptr<const SNDSamples> owner) : m_owner(std::move(owner)) {}

    uint32_t Read(int16_t* samples, uint32_t count) override {
        if (!m_owner->m_isDecoded) {
            std::fill_n(samples, count, int16_t(0));
            return count;
        }
        const auto& all = m_owner->m_samples;
        uint32_t done = 0;
        while (done < count && !all.IsEmpty()) {
            if (m_position == all.GetCount()) {
                if (!isLooping) break;
                m_position = 0;
            }
            const uint32_t step = std::min(count - done, all.GetCount() - m_position);
            std::memcpy(samples + done, all.GetData() + m_position, step * sizeof(int16_t));
            done += step;
            m_position += step;
        }
        return done;
    }
    float GetProgress() override {
        return m_position > 0 ? float(m_position) / float(m_owner->m_samples.GetCount()) : 0;
    }

private:
    std::shared_ptr<const SNDSamples> m_owner;
    uint32_t m_position = 0;
};

std::shared_ptr<const SNDSamples> SNDSamples::Decode(const Buffer& file) {
    const std::shared_ptr<SNDSamples> samples(new SNDSamples);
    const char* fault = samples ? samples->Open(file) : "there is no memory";
    if (fault) {
        Log::WarningF(Log::kSound, "Cannot decode a sound: %s", fault);
        return nullptr;
    }
    // What only has to be copied needs no thread.
    if (samples->m_isPlain || !samples->Start()) samples->Run();
    return samples;
}

std::unique_ptr<SNDSource> SNDSamples::CreateSource(std::shared_ptr<const SNDSamples> samples) {
    return std::unique_ptr<SNDSource>(new Source(std::move(samples)));
}

SNDSamples::~SNDSamples() {
    m_isCancelled = true;
    Wait();
}

const char* SNDSamples::Open(const Buffer& file) {
    const bool isWAV = BeginsBy(file, kWAVTag), isOgg = BeginsBy(file, kOggTag);
    if (const char* fault = isWAV ? OpenWAV(file) : isOgg ? OpenOgg(file) : OpenOther(file)) return fault;
    if (!SNDSource::IsFrequency(m_recording.frequency)) return "its frequency is no sound's";
    SDL_AudioCVT converter;
    const int result = SDL_BuildAudioCVT(&converter, m_recording.format, m_recording.channelCount,
                                         m_recording.frequency, AUDIO_S16SYS, 1, SNDSource::kFrequency);
    m_isPlain = result == 0 && isWAV;
    return result < 0 ? SDL_GetError() : nullptr;
}

const char* SNDSamples::OpenOgg(const Buffer& file) {
    OGGMemoryFile reader;
    if (!reader.Open(file.GetData(), file.GetSize())) return "it is no Ogg Vorbis file";
    m_recording.format = AUDIO_S16SYS;
    m_recording.channelCount = uint8_t(std::min(reader.GetChannelCount(), 255u));
    m_recording.frequency = int(std::min<uint32_t>(reader.GetFrequency(), INT32_MAX));
    return m_file.AddData(file.GetSize(), file.GetData()) ? nullptr : "there is no memory";
}

const char* SNDSamples::OpenWAV(const Buffer& file) {
    SDL_AudioSpec format;
    uint8_t* samples = nullptr;
    uint32_t size = 0;
    if (!SDL_LoadWAV_RW(SDL_RWFromConstMem(file.GetData(), int(file.GetSize())), 1, &format, &samples, &size))
        return SDL_GetError();
    const bool isTaken = m_recording.samples.AddData(size, samples);
    SDL_FreeWAV(samples);
    m_recording.format = format.format;
    m_recording.channelCount = format.channels;
    m_recording.frequency = format.freq;
    return !isTaken ? "there is no memory" : size == 0 ? "it is empty" : nullptr;
}

const char* SNDSamples::OpenOther(const Buffer& file) {
    Mix_Music* music = Mix_LoadMUS_RW(SDL_RWFromConstMem(file.GetData(), int(file.GetSize())), 1);
    if (!music) return Mix_GetError();
    Mix_FreeMusic(music);
    // It comes as the mixer wants it.
    int channelCount = 0;
    Mix_QuerySpec(&m_recording.frequency, &m_recording.format, &channelCount);
    m_recording.channelCount = uint8_t(channelCount);
    return m_file.AddData(file.GetSize(), file.GetData()) ? nullptr : "there is no memory";
}

void SNDSamples::Run() {
    if (!(DecodeFile() && Convert()) && !m_isCancelled) Log::Warning(Log::kSound, "A sound is damaged");
    m_file.Empty(true);
    m_recording.samples.Empty(true);
    m_isDecoded = true;
}

bool SNDSamples::DecodeFile() {
    if (m_file.IsEmpty()) return true;
    return BeginsBy(m_file, kOggTag) ? DecodeOgg() : DecodeOther();
}

bool SNDSamples::DecodeOgg() {
    OGGMemoryFile reader;
    if (!reader.Open(m_file.GetData(), m_file.GetSize())) return false;
    // Growing step by step would leave gaps in the memory. A file that says it is far longer than others of
    // its size may be damaged.
    const uint64_t likelySize = uint64_t(m_file.GetSize()) * 32;
    m_recording.samples.Reserve(
        uint32_t(std::min<uint64_t>({reader.GetDecodedSize(), likelySize, INT32_MAX})));
    // Ten minutes in stereo. What is longer is a music, or silence that fills the memory.
    constexpr uint32_t kMaxSize = 10 * 60 * 44100 * 2 * sizeof(int16_t);
    uint8_t piece[4096];
    while (const uint32_t size = m_isCancelled ? 0 : reader.Read(piece, sizeof(piece))) {
        if (m_recording.samples.GetSize() > kMaxSize || !m_recording.samples.AddData(size, piece))
            return false;
    }
    return true;
}

bool SNDSamples::DecodeOther() {
    std::shared_lock lock(s_systemMutex);
    Mix_Chunk* chunk = Mix_LoadWAV_RW(SDL_RWFromConstMem(m_file.GetData(), int(m_file.GetSize())), 1);
    const bool isTaken = chunk && m_recording.samples.AddData(chunk->alen, chunk->abuf);
    Mix_FreeChunk(chunk);
    return isTaken;
}

bool SNDSamples::Convert() {
    std::shared_lock lock(s_systemMutex);
    const Buffer& recorded = m_recording.samples;
    const int frequency = m_recording.frequency;
    const uint32_t frameSize = m_recording.channelCount * SDL_AUDIO_BITSIZE(m_recording.format) / 8;
    const uint32_t frameCount = recorded.GetSize() / frameSize;
    const auto getCount = [frequency](uint32_t frames) {
        return uint32_t((uint64_t(frames) * SNDSource::kFrequency + uint32_t(frequency) / 2) /
                        uint32_t(frequency));
    };
    const uint32_t count = getCount(frameCount);
    SDL_AudioCVT converter;
    if (m_isCancelled || count == 0 || !m_samples.Reserve(count) ||
        SDL_BuildAudioCVT(&converter, m_recording.format, m_recording.channelCount, frequency, AUDIO_S16SYS,
                          1, SNDSource::kFrequency) < 0) {
        return false;
    }

    // At each end lies what a repeated sound has there. With silence instead, it would click.
    const uint32_t margin = std::min(frameCount, uint32_t(frequency) / 100);
    const uint32_t marginSize = margin * frameSize, size = frameCount * frameSize;
    const uint64_t room = (uint64_t(size) + 2 * marginSize) * uint32_t(converter.len_mult);
    Buffer work;
    if (room > INT32_MAX || !work.Reserve(uint32_t(room))) return false;
    work.AddData(marginSize, recorded.GetData() + size - marginSize);
    work.AddData(size, recorded.GetData());
    work.AddData(marginSize, recorded.GetData());
    converter.buf = work.GetData();
    converter.len = int(work.GetSize());
    if (SDL_ConvertAudio(&converter) != 0) return false;

    const uint32_t skipped = getCount(margin) * uint32_t(sizeof(int16_t));
    m_samples.AddEmpty(count);
    if (skipped + count * sizeof(int16_t) > uint32_t(converter.len_cvt)) return false;
    std::memcpy(m_samples.GetData(), converter.buf + skipped, count * sizeof(int16_t));
    return true;
}

}  // namespace Corvane::EngineCore
