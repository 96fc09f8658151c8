#pragma once

#include <cstdint>

namespace Corvane::EngineCore {

/// The standard reflected CRC-32: the key of pack entries, and the hash of names.
class Crc32 {
public:
    static uint32_t Compute(uint32_t length, const void* data);
    /// Of a text without its terminating zero; 0 for a null or empty text.
    static uint32_t Compute(const char* text);
};

}  // namespace Corvane::EngineCore
