#pragma once

#include <cstdint>

namespace Corvane::EngineCore {

/// Four 8-bit channels in one word, red in its most significant byte.
struct GFXColor {
    uint32_t value = 0;

    GFXColor() = default;
    constexpr explicit GFXColor(uint32_t value) : value(value) {}
    /// Channels from 0 to 1.
    GFXColor(float red, float green, float blue, float alpha);
    static constexpr GFXColor FromBytes(uint8_t red, uint8_t green, uint8_t blue, uint8_t alpha) {
        return GFXColor(uint32_t(red) << 24 | uint32_t(green) << 16 | uint32_t(blue) << 8 | alpha);
    }

    constexpr uint8_t GetRed() const { return value >> 24; }
    constexpr uint8_t GetGreen() const { return value >> 16; }
    constexpr uint8_t GetBlue() const { return value >> 8; }
    constexpr uint8_t GetAlpha() const { return value; }
    /// Whether it is not black; the alpha doesn't matter.
    constexpr bool HasRGB() const { return value & 0xFFFFFF00; }

    bool operator==(const GFXColor&) const = default;
    GFXColor operator*(const GFXColor& color) const;
    GFXColor operator*(float factor) const;
    GFXColor operator/(float divisor) const;
    /// Saturates channel by channel.
    GFXColor operator+(const GFXColor& color) const;
    /// 0 changes nothing, 1 gives the target.
    void FadeToColor(const GFXColor& target, float t);
    /// Scales the alpha channel only.
    void ScaleAF(float factor);
};

}  // namespace Corvane::EngineCore
