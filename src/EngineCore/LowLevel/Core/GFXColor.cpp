#include "EngineCore/LowLevel/Core/GFXColor.h"

#include <algorithm>

namespace Corvane::EngineCore {

namespace {

/// From 0..1, rounded down.
uint8_t ToByte(float channel) {
    return channel > 0 ? uint8_t(std::min(channel, 1.0f) * 255) : 0;
}

float ToFloat(uint8_t channel) {
    return channel * 0.003921569f;
}

/// Makes a colour of what `function` gives for each channel of two others.
template <typename Function>
GFXColor Combine(const GFXColor& a, const GFXColor& b, Function function) {
    return GFXColor::FromBytes(function(a.GetRed(), b.GetRed()), function(a.GetGreen(), b.GetGreen()),
                               function(a.GetBlue(), b.GetBlue()), function(a.GetAlpha(), b.GetAlpha()));
}

}  // namespace

GFXColor::GFXColor(float red, float green, float blue, float alpha)
    : GFXColor(FromBytes(ToByte(red), ToByte(green), ToByte(blue), ToByte(alpha))) {}

GFXColor GFXColor::operator*(const GFXColor& color) const {
    return Combine(*this, color, [](uint8_t a, uint8_t b) { return ToByte(ToFloat(a) * ToFloat(b)); });
}

GFXColor GFXColor::operator*(float factor) const {
    return Combine(*this, *this, [=](uint8_t a, uint8_t) { return ToByte(ToFloat(a) * factor); });
}

GFXColor GFXColor::operator/(float divisor) const {
    return *this * (1 / divisor);
}

GFXColor GFXColor::operator+(const GFXColor& color) const {
    return Combine(*this, color, [](uint8_t a, uint8_t b) { return uint8_t(std::min(a + b, 255)); });
}

void GFXColor::FadeToColor(const GFXColor& target, float t) {
    if (!(t >= 0.000001f)) return;
    const int weight = t > 0.999999f ? 255 : int(t * 255);
    *this = Combine(*this, target, [=](uint8_t a, uint8_t b) { return uint8_t(a + (b - a) * weight / 255); });
}

void GFXColor::ScaleAF(float factor) {
    value = (value & 0xFFFFFF00) | ToByte(ToFloat(GetAlpha()) * factor);
}

}  // namespace Corvane::EngineCore
