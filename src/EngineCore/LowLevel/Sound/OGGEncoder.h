#pragma once

#include <functional>

#include "EngineCore/LowLevel/Core/Buffer.h"

namespace Corvane::EngineCore {

/// Makes Ogg Vorbis files, of what a microphone hears and for the tools that build games.
class OGGEncoder {
public:
    /// Gives the next samples, at most `count` for each channel, and tells how many there are; 0 at the end.
    using Reader = std::function<uint32_t(float* samples, uint32_t count)>;

    /// `count` samples between -1 and 1 for each channel, those of the channels side by side; a quality from
    /// -0.1, for the smallest file, to 1. Gives an empty buffer where the format can't hold that.
    static Buffer Encode(const float* samples, uint32_t count, uint32_t channelCount, uint32_t frequency,
                         float quality);
    /// The same for a sound that is never in memory as a whole.
    static Buffer Encode(const Reader& read, uint32_t channelCount, uint32_t frequency, float quality);
};

}  // namespace Corvane::EngineCore
