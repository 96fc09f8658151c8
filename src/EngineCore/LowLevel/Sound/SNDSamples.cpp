#include "EngineCore/LowLevel/Sound/SNDSamples.h"

#include <SDL_audio.h>
#include <SDL_error.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <mutex>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Sound/OGGMemoryFile.h"
#include "EngineCore/LowLevel/Sound/SNDResampler.h"

namespace Corvane::EngineCore {

class SNDSamples::Source final : public SNDSource {
public:
    explicit Source(std::shared_ptr<const SNDSamples> owner) : m_owner(std::move(owner)) {}

    uint32_t Read(int16_t* samples, uint32_t count) override {
        if (!m_owner->m_isDecoded) {
            std::fill_n(samples, count, int16_t(0));
            return count;
        }
        const uint32_t length = m_owner->m_samples.GetCount();
        // Scripts change it once a frame. An engine that speeds up would play a scale if it didn't glide.
        const float speedAtEnd = speed;
        if (m_step == 0) m_step = speedAtEnd;
        const float change = (speedAtEnd - m_step) / float(count);
        const SNDResampler resampler(std::max(m_step, speedAtEnd));
        for (uint32_t i = 0; i < count; ++i, m_position += m_step, m_step += change) {
            if (m_position >= length) {
                if (!isLooping || length == 0) return i;
                m_position = std::fmod(m_position, length);
            }
            const auto first = uint32_t(m_position);
            const auto rest = float(m_position - first);
            const bool isPlain = m_step == 1 && change == 0 && rest == 0;
            samples[i] = isPlain ? m_owner->m_samples[first]
                                 : resampler.Get(rest, [&](int j) { return GetSample(int64_t(first) + j); });
        }
        m_step = speedAtEnd;
        return count;
    }
    void Skip(uint32_t count) override {
        const uint32_t length = m_owner->m_isDecoded ? m_owner->m_samples.GetCount() : 0;
        if (length == 0) return;
        const float speedAtEnd = speed;
        if (m_step == 0) m_step = speedAtEnd;
        m_position = std::fmod(m_position + double(m_step + speedAtEnd) / 2 * count, length);
        m_step = speedAtEnd;
    }
    float GetProgress() override {
        return m_position > 0 ? std::min(float(m_position / m_owner->m_samples.GetCount()), 1.0f) : 0;
    }
    bool SetProgress(float progress) override {
        if (!m_owner->m_isDecoded) return false;
        m_position = double(progress) * m_owner->m_samples.GetCount();
        m_step = 0;
        return true;
    }

private:
    int16_t GetSample(int64_t index) const {
        const int64_t length = m_owner->m_samples.GetCount();
        if (index < 0 || index >= length) {
            if (!isLooping) return 0;
            index = (index % length + length) % length;
        }
        return m_owner->m_samples[uint32_t(index)];
    }

    const std::shared_ptr<const SNDSamples> m_owner;
    double m_position = 0;
    /// The speed that it has reached; 0 before it begins, or goes on from another place.
    float m_step = 0;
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
    const bool isOgg = OGGMemoryFile::IsOgg(file.GetData(), file.GetSize());
    if (const char* fault = isOgg ? OpenOgg(file) : OpenWAV(file)) return fault;
    if (!SNDSource::IsFrequency(m_recording.frequency)) return "its frequency is no sound's";
    SDL_AudioCVT converter;
    const int result = SDL_BuildAudioCVT(&converter, m_recording.format, m_recording.channelCount,
                                         m_recording.frequency, AUDIO_S16SYS, 1, SNDSource::kFrequency);
    m_isPlain = result == 0 && !isOgg;
    return result < 0 ? SDL_GetError() : nullptr;
}

const char* SNDSamples::OpenOgg(const Buffer& file) {
    OGGMemoryFile reader;
    if (!reader.Open(file.GetData(), file.GetSize())) return "it is no Ogg Vorbis file";
    m_recording.format = AUDIO_S16SYS;
    m_recording.channelCount = uint8_t(std::min(reader.GetChannelCount(), 255u));
    m_recording.frequency = int(std::min<uint32_t>(reader.GetFrequency(), INT32_MAX));
    return m_oggFile.AddData(file.GetSize(), file.GetData()) ? nullptr : "there is no memory";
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

void SNDSamples::Run() {
    if (!(DecodeOgg() && Convert()) && !m_isCancelled) Log::Warning(Log::kSound, "A sound is damaged");
    m_oggFile.Empty(true);
    m_recording.samples.Empty(true);
    m_isDecoded = true;
}

bool SNDSamples::DecodeOgg() {
    OGGMemoryFile reader;
    if (m_oggFile.IsEmpty()) return true;
    if (!reader.Open(m_oggFile.GetData(), m_oggFile.GetSize())) return false;
    // Ten minutes in stereo. What is longer is a music, or silence that fills the memory.
    constexpr uint32_t kMaxSize = 10 * 60 * 44100 * 2 * sizeof(int16_t);
    if (reader.GetDecodedSize() > kMaxSize) return false;
    // Growing step by step would leave gaps in the memory. A file that says it is far longer than others of
    // its size may be damaged.
    const uint64_t likelySize = uint64_t(m_oggFile.GetSize()) * 32;
    m_recording.samples.Reserve(uint32_t(std::min(reader.GetDecodedSize(), likelySize)));
    uint8_t piece[4096];
    while (const uint32_t size = m_isCancelled ? 0 : reader.Read(piece, sizeof(piece))) {
        if (m_recording.samples.GetSize() > kMaxSize || !m_recording.samples.AddData(size, piece))
            return false;
    }
    return true;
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
