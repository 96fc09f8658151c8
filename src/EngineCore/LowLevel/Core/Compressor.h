#pragma once

#include <cstdint>

#include "EngineCore/LowLevel/Core/Buffer.h"

namespace Corvane::EngineCore {

/// Whole-buffer compression. Sizes go in as the room there is and come out as the bytes written.
class Compressor {
public:
    /// The best may take seven times as long, for a few bytes.
    enum Effort { kFast = 6, kBest = 9 };

    static bool CompressZLIB(const uint8_t* source, uint32_t sourceSize, Buffer& destination,
                             Effort effort = kBest);
    static bool DecompressZLIB(const uint8_t* source, uint32_t sourceSize, uint8_t* destination,
                               uint32_t& destinationSize);
    /// The NRV2B stream of early packs.
    static bool DecompressUCL(const uint8_t* source, uint32_t sourceSize, uint8_t* destination,
                              uint32_t& destinationSize);
};

}  // namespace Corvane::EngineCore
