#include "EngineCore/LowLevel/Movie/MOVColors.h"

#include <algorithm>
#include <cstring>

namespace Corvane::EngineCore {

namespace {

/// Eight pixels at once. The compilers take these for what every processor has.
constexpr uint32_t kPixels = 8;
using Shorts = int16_t __attribute__((vector_size(16)));
using Bytes = uint8_t __attribute__((vector_size(8)));

Shorts Load(const uint8_t* parts) {
    Bytes bytes;
    std::memcpy(&bytes, parts, sizeof(bytes));
    return __builtin_convertvector(bytes, Shorts);
}

/// The same for colours that stand for two pixels each.
Shorts LoadHalf(const uint8_t* parts) {
    Bytes bytes = {};
    std::memcpy(&bytes, parts, sizeof(bytes) / 2);
    return __builtin_convertvector(__builtin_shufflevector(bytes, bytes, 0, 0, 1, 1, 2, 2, 3, 3), Shorts);
}

Shorts Saturate(Shorts value) {
    value >>= 6;
    value = value < 0 ? Shorts{} : value;
    return value > 255 ? Shorts{} + 255 : value;
}

/// Brightness lies between 16 and 235 and colours around 128. With 6 bits behind the point, all sums fit into
/// 16 bits.
void ConvertPixels(Shorts y, Shorts u, Shorts v, uint8_t* texels) {
    y = (y > 235 ? Shorts{} + 235 : y) - 16;
    // The factor has one more bit, which white needs to be white.
    y = (y * 149 + 64) >> 1;
    u -= 128;
    v -= 128;
    const Shorts redGreen = Saturate(y + 102 * v) | Saturate(y - 25 * u - 52 * v) << 8;
    const Shorts blueAlpha = Saturate(y + 129 * u) | int16_t(0xFF00);
    const Shorts first = __builtin_shufflevector(redGreen, blueAlpha, 0, 8, 1, 9, 2, 10, 3, 11);
    const Shorts second = __builtin_shufflevector(redGreen, blueAlpha, 4, 12, 5, 13, 6, 14, 7, 15);
    std::memcpy(texels, &first, sizeof(first));
    std::memcpy(texels + sizeof(first), &second, sizeof(second));
}

}  // namespace

void MOVColors::ConvertRow(const uint8_t* luma, const uint8_t* blue, const uint8_t* red, bool isHalfWide,
                           uint8_t* texels, uint32_t width) {
    uint32_t x = 0;
    for (; x + kPixels <= width; x += kPixels) {
        const uint32_t color = x >> isHalfWide;
        if (isHalfWide)
            ConvertPixels(Load(luma + x), LoadHalf(blue + color), LoadHalf(red + color), texels + 4 * x);
        else
            ConvertPixels(Load(luma + x), Load(blue + color), Load(red + color), texels + 4 * x);
    }
    if (x == width) return;
    // The rest of the row must not be read or written behind its end.
    uint8_t parts[3][kPixels] = {}, rest[4 * kPixels];
    for (uint32_t i = 0; x + i < width; ++i) {
        parts[0][i] = luma[x + i];
        parts[1][i] = blue[(x + i) >> isHalfWide];
        parts[2][i] = red[(x + i) >> isHalfWide];
    }
    ConvertPixels(Load(parts[0]), Load(parts[1]), Load(parts[2]), rest);
    std::memcpy(texels + 4 * x, rest, 4 * (width - x));
}

void MOVColors::MakeTransparent(GFXColor color, uint8_t* texels, uint32_t count) {
    const uint8_t parts[3] = {color.GetRed(), color.GetGreen(), color.GetBlue()};
    const int tolerance = color.GetAlpha();
    uint8_t lowest[3], reach[3];
    for (int i = 0; i < 3; ++i) {
        lowest[i] = uint8_t(std::max(parts[i] - tolerance, 0));
        reach[i] = uint8_t(std::min(parts[i] + tolerance, 255) - lowest[i]);
    }
    for (uint8_t* texel = texels; texel < texels + size_t(count) * 4; texel += 4) {
        bool isMeant = true;
        for (int i = 0; i < 3; ++i) isMeant &= uint8_t(texel[i] - lowest[i]) <= reach[i];
        texel[3] = isMeant ? 0 : 255;
    }
}

void MOVColors::MakeOpaque(uint8_t* texels, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) texels[size_t(i) * 4 + 3] = 255;
}

}  // namespace Corvane::EngineCore
