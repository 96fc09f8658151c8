#include "tests/Support/SoundFiles.h"

#include <ogg/ogg.h>
#include <sndfile.h>

#include <cmath>
#include <cstdint>
#include <numbers>
#include <numeric>
#include <vector>

#include "EngineCore/LowLevel/Sound/OGGEncoder.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::Testing {

namespace {

template <typename T>
std::string ToBytes(T value) {
    return {reinterpret_cast<const char*>(&value), sizeof(value)};
}

}  // namespace

Wave Tone(double pitch) {
    return [pitch](double time) { return std::sin(time * pitch * 2 * std::numbers::pi) / 2; };
}

std::string MakeWav(const Wave& wave, int frequency, int channels, double seconds) {
    std::string samples;
    for (int i = 0; i < int(frequency * seconds); ++i) {
        const auto sample = int16_t(std::lround(wave(double(i) / frequency) * 32767));
        for (int channel = 0; channel < channels; ++channel) samples += ToBytes(sample);
    }
    const uint32_t size = uint32_t(samples.size());
    return "RIFF" + ToBytes(36 + size) + "WAVEfmt " + ToBytes(16u) + ToBytes(uint16_t(1)) +
           ToBytes(uint16_t(channels)) + ToBytes(frequency) + ToBytes(frequency * channels * 2) +
           ToBytes(uint16_t(channels * 2)) + ToBytes(uint16_t(16)) + "data" + ToBytes(size) + samples;
}

std::string MakeOgg(const Wave& wave, int frequency, int channels, double seconds) {
    std::vector<float> samples;
    for (int i = 0; i < int(frequency * seconds); ++i)
        samples.insert(samples.end(), size_t(channels), float(wave(double(i) / frequency)));
    const EngineCore::Buffer file = EngineCore::OGGEncoder::Encode(
        samples.data(), uint32_t(frequency * seconds), uint32_t(channels), uint32_t(frequency), 0.6f);
    return {reinterpret_cast<const char*>(file.GetData()), file.GetSize()};
}

std::string MakeOther(int format, const Wave& wave) {
    constexpr int kFrequency = 44100;
    std::vector<double> samples;
    for (int i = 0; i < kFrequency; ++i) samples.insert(samples.end(), 2, wave(double(i) / kFrequency));
    SF_INFO info = {};
    info.samplerate = kFrequency;
    info.channels = 2;
    info.format = format;
    const TemporaryFolder folder;
    SNDFILE* file = sf_open((folder / "sound").c_str(), SFM_WRITE, &info);
    sf_writef_double(file, samples.data(), kFrequency);
    sf_close(file);
    return folder.Read("sound");
}

void UpdateCheckSums(std::string& file) {
    for (size_t start = 0; start < file.size();) {
        auto* header = reinterpret_cast<uint8_t*>(file.data()) + start;
        const long headerSize = 27 + header[26], size = std::accumulate(header + 27, header + headerSize, 0L);
        ogg_page page = {header, headerSize, header + headerSize, size};
        ogg_page_checksum_set(&page);
        start += size_t(headerSize + size);
    }
}

}  // namespace Corvane::Testing
