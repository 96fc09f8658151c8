#include "EngineCore/LowLevel/Sound/SNDVoiceCodec.h"

#include <algorithm>
#include <cstdlib>

namespace Corvane::EngineCore {

namespace {

constexpr int16_t kSteps[] = {
    7,    8,     9,     10,    11,    12,    13,    14,    16,    17,    19,    21,    23,    25,   28,
    31,   34,    37,    41,    45,    50,    55,    60,    66,    73,    80,    88,    97,    107,  118,
    130,  143,   157,   173,   190,   209,   230,   253,   279,   307,   337,   371,   408,   449,  494,
    544,  598,   658,   724,   796,   876,   963,   1060,  1166,  1282,  1411,  1552,  1707,  1878, 2066,
    2272, 2499,  2749,  3024,  3327,  3660,  4026,  4428,  4871,  5358,  5894,  6484,  7132,  7845, 8630,
    9493, 10442, 11487, 12635, 13899, 15289, 16818, 18500, 20350, 22385, 24623, 27086, 29794, 32767};
constexpr int kLastStep = int(std::size(kSteps)) - 1;
/// Wide steps follow large codes, narrow ones small codes.
constexpr int kStepChanges[] = {-1, -1, -1, -1, 2, 4, 6, 8};

/// The bit of a code that goes down.
constexpr uint8_t kDown = 8;

}  // namespace

int SNDVoiceCodec::GetStep() const {
    return kSteps[m_stepIndex];
}

int16_t SNDVoiceCodec::Advance(uint8_t code) {
    const int way = (GetStep() >> 3) + ((GetStep() * (code & 7)) >> 2);
    m_sample = std::clamp(m_sample + (code & kDown ? -way : way), INT16_MIN, INT16_MAX);
    m_stepIndex = std::clamp(m_stepIndex + kStepChanges[code & 7], 0, kLastStep);
    return int16_t(m_sample);
}

uint8_t SNDVoiceCodec::Code(int sample) {
    const int way = sample - m_sample;
    const auto code = uint8_t(std::min(7, 4 * std::abs(way) / GetStep()) | (way < 0 ? kDown : 0));
    Advance(code);
    return code;
}

void SNDVoiceCodec::Encode(std::span<const int16_t> samples, Buffer& message) {
    const uint32_t size = uint32_t(samples.size()) / 2;
    message.Reserve(message.GetSize() + size + (size / kHeaderDistance + 1) * kHeaderSize);
    for (uint32_t i = 0; i < size; ++i) {
        if (i % kHeaderDistance == 0) {
            const uint8_t header[kHeaderSize] = {kHeaderMark, uint8_t(m_stepIndex), uint8_t(m_sample),
                                                 uint8_t(m_sample >> 8)};
            message.AddData(kHeaderSize, header);
        }
        const uint8_t first = Code(samples[i * 2]);
        const auto codes = uint8_t(first << 4 | Code(samples[i * 2 + 1]));
        message.AddData(1, &codes);
    }
}

SNDVoiceCodec::Samples SNDVoiceCodec::Decode(std::span<const uint8_t> message) {
    Samples samples;
    samples.Reserve(uint32_t(message.size()) * 2);
    SNDVoiceCodec codec;
    uint32_t untilHeader = 0;
    for (size_t i = 0; i < message.size(); ++i) {
        // Where a header is missing, the next one may be anywhere.
        if (untilHeader > 0) {
            --untilHeader;
        } else if (message.size() - i >= kHeaderSize && message[i] == kHeaderMark &&
                   message[i + 1] <= kLastStep) {
            codec.m_stepIndex = message[i + 1];
            codec.m_sample = int16_t(message[i + 2] | message[i + 3] << 8);
            untilHeader = kHeaderDistance;
            i += kHeaderSize - 1;
            continue;
        }
        samples.Add(codec.Advance(message[i] >> 4));
        samples.Add(codec.Advance(message[i] & 15));
    }
    return samples;
}

}  // namespace Corvane::EngineCore
