#include "tests/Support/SoundFiles.h"

#include <cmath>
#include <cstdint>
#include <numbers>
#include <vector>

#include "EngineCore/LowLevel/Sound/OGGEncoder.h"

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

}  // namespace Corvane::Testing
