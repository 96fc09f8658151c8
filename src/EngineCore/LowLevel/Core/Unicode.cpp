#include "EngineCore/LowLevel/Core/Unicode.h"

#include <bit>

namespace Corvane::EngineCore {

uint32_t Unicode::UTF8toUCS4(const uint8_t* bytes, uint32_t& code) {
    code = 0;
    // The ones at the top of the first byte tell the length; a single one marks a following byte.
    const auto ones = uint32_t(std::countl_one(*bytes));
    if (ones == 1 || ones > kMaxBytes) return 0;
    const uint32_t length = ones ? ones : 1;
    uint32_t result = *bytes & (0xFF >> (ones + 1));
    for (uint32_t i = 1; i < length; ++i) {
        if ((bytes[i] & 0xC0) != 0x80) return 0;
        result = result << 6 | (bytes[i] & 0x3F);
    }
    code = result;
    return length;
}

uint32_t Unicode::UTF8toUCS2(const uint8_t* bytes, uint16_t& code) {
    uint32_t wide;
    const uint32_t length = UTF8toUCS4(bytes, wide);
    code = wide > 0xFFFF ? kReplacement : uint16_t(wide);
    return length;
}

uint32_t Unicode::UCS4toUTF8(uint32_t code, uint8_t* bytes) {
    if (code < 0x80) {
        *bytes = uint8_t(code);
        return 1;
    }
    if (code > 0x7FFFFFFF) return 0;
    // Two bytes hold 11 bits, and each further one 5 more.
    uint32_t length = 2;
    while (code >> (5 * length + 1)) ++length;
    for (uint32_t i = length; i-- > 1; code >>= 6) bytes[i] = uint8_t(0x80 | (code & 0x3F));
    bytes[0] = uint8_t(0xFF00 >> length | code);
    return length;
}

uint32_t Unicode::UCS2toUTF8(uint16_t code, uint8_t* bytes) {
    return UCS4toUTF8(code, bytes);
}

uint32_t Unicode::GetCharacterCount(const char* text) {
    uint32_t count = 0;
    const auto* bytes = reinterpret_cast<const uint8_t*>(text);
    while (bytes && *bytes) {
        uint32_t code;
        const uint32_t length = UTF8toUCS4(bytes, code);
        bytes += length ? length : 1;
        ++count;
    }
    return count;
}

}  // namespace Corvane::EngineCore
