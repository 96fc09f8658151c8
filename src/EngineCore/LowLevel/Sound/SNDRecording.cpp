#include "EngineCore/LowLevel/Sound/SNDRecording.h"

#include <algorithm>
#include <vector>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Sound/OGGEncoder.h"
#include "EngineCore/LowLevel/Sound/SNDCapture.h"

namespace Corvane::EngineCore {

SNDRecording::SNDRecording(const String& name, uint32_t frequency)
    : m_name(name), m_frequency(frequency), m_samples(std::tmpfile()) {
    SetName("SoundRecording");
    if (!m_samples) Log::Warning(Log::kSound, "There is no room on the disk for a recording");
}

void SNDRecording::Add(std::span<const int16_t> samples) {
    // What was there before the disk was full can still be heard.
    if (!m_samples || std::ferror(m_samples.get())) return;
    if (std::fwrite(samples.data(), sizeof(int16_t), samples.size(), m_samples.get()) < samples.size())
        Log::Warning(Log::kSound, "A recording ends early, as the disk is full");
    m_count += samples.size();
    m_peak = std::max(m_peak, SNDCapture::GetPeak(samples));
}

void SNDRecording::Encode(float quality) {
    // Up to here it takes an eighth of a second at most, and games find the music at once.
    constexpr uint64_t kLongest = 1'000'000;

    m_quality = quality;
    if (m_count > kLongest && Start()) return;
    if (m_count > 0) Run();
}

const Buffer& SNDRecording::GetFile() {
    Wait();
    return m_file;
}

void SNDRecording::Run() {
    constexpr int kFullScale = 32767;
    const float scale = (m_peak > 0 && m_peak < kFullScale ? float(kFullScale) / float(m_peak) : 1) / 32768;
    std::vector<int16_t> piece;
    const auto read = [&](float* samples, uint32_t count) {
        piece.resize(count);
        count = uint32_t(std::fread(piece.data(), sizeof(int16_t), count, m_samples.get()));
        for (uint32_t i = 0; i < count; ++i) samples[i] = float(piece[i]) * scale;
        return count;
    };
    std::rewind(m_samples.get());
    m_file = OGGEncoder::Encode(read, 1, m_frequency, m_quality);
    m_samples.reset();
}

}  // namespace Corvane::EngineCore
