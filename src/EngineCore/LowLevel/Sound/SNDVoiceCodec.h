#pragma once

#include <span>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Buffer.h"

namespace Corvane::EngineCore {

/// How voices travel between players: IMA ADPCM, four bits for each sample of one channel.
///
/// Every 256 bytes, and each message, begin with a header: the byte 0x55, the step's index and the last
/// sample. So nobody needs to have heard a speaker from the beginning.
class SNDVoiceCodec {
public:
    using Samples = Array<int16_t, Memory::kSounds>;

    /// Appends an even number of samples as a message that follows the one before.
    void Encode(std::span<const int16_t> samples, Buffer& message);
    /// Makes some noise of whatever is no voice.
    static Samples Decode(std::span<const uint8_t> message);

private:
    static constexpr uint32_t kHeaderSize = 4;
    static constexpr uint8_t kHeaderMark = 0x55;
    /// Bytes of samples between two headers.
    static constexpr uint32_t kHeaderDistance = 256;

    int GetStep() const;
    uint8_t Code(int sample);
    /// Moves on by a code, to the sample that it stands for.
    int16_t Advance(uint8_t code);

    int m_sample = 0;
    int m_stepIndex = 0;
};

}  // namespace Corvane::EngineCore
