#pragma once

#include <cstdint>

namespace Corvane::EngineCore {

/// Conversion of single characters. Every function gives the number of UTF-8 bytes read or written.
class Unicode {
public:
    /// UTF-8 of up to 6 bytes, as 31-bit codes need.
    static constexpr uint32_t kMaxBytes = 6;
    /// Stands for the characters that UCS-2 lacks.
    static constexpr uint16_t kReplacement = 0xFFFD;

    /// Gives 0, and the code 0, for bytes that are no UTF-8 character.
    static uint32_t UTF8toUCS4(const uint8_t* bytes, uint32_t& code);
    static uint32_t UTF8toUCS2(const uint8_t* bytes, uint16_t& code);
    static uint32_t UCS4toUTF8(uint32_t code, uint8_t* bytes);
    static uint32_t UCS2toUTF8(uint16_t code, uint8_t* bytes);

    /// The characters of a zero-terminated text; a byte that begins none counts as one.
    static uint32_t GetCharacterCount(const char* text);
};

}  // namespace Corvane::EngineCore
