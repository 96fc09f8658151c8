#pragma once

#include "EngineCore/LowLevel/Core/Buffer.h"

namespace Corvane::EngineCore {

/// Makes Ogg Vorbis files, of what a microphone hears and for the tools that build games.
class OGGEncoder {
public:
    /// `count` samples between -1 and 1 for each channel, those of the channels side by side; a quality from
    /// -0.1, for the smallest file, to 1. Gives an empty buffer where the format can't hold that.
    static Buffer Encode(const float* samples, uint32_t count, uint32_t channelCount, uint32_t frequency,
                         float quality);
};

}  // namespace Corvane::EngineCore
