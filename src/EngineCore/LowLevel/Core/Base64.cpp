#include "EngineCore/LowLevel/Core/Base64.h"

#include <algorithm>

namespace Corvane::EngineCore {

String Base64::Encode(uint32_t size, const void* bytes) {
    static constexpr char kDigits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    const auto* source = static_cast<const uint8_t*>(bytes);
    String result;
    for (size_t i = 0; i < size; i += 3) {
        const size_t count = std::min<size_t>(size - i, 3);
        uint32_t group = 0;
        for (uint32_t j = 0; j < 3; ++j) group = group << 8 | (j < count ? source[i + j] : 0);
        char digits[4];
        for (uint32_t j = 0; j < 4; ++j) digits[j] = j <= count ? kDigits[group >> (18 - 6 * j) & 63] : '=';
        result.AddData(4, digits);
    }
    return result;
}

}  // namespace Corvane::EngineCore
