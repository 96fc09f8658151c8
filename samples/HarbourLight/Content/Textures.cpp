#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

#include "Content.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "Tools/Texture.h"

namespace HarbourLight {

using namespace GameTools;

namespace {

struct Stop {
    float place;
    uint32_t color;
};

/// The colour at a place between stops, of which the first is at 0 and the last at 1.
Color GetColor(const std::vector<Stop>& stops, float place) {
    size_t next = 1;
    while (next + 1 < stops.size() && stops[next].place < place) ++next;
    const Stop &from = stops[next - 1], &to = stops[next];
    float share = std::clamp((place - from.place) / (to.place - from.place), 0.f, 1.f);
    share *= share * (3 - 2 * share);
    const auto mix = [&](int shift) {
        const float a = float(from.color >> shift & 0xFF), b = float(to.color >> shift & 0xFF);
        return (a + (b - a) * share) / 255;
    };
    return {mix(16), mix(8), mix(0)};
}

float GetRandom(uint32_t& state) {
    state = state * 1664525u + 1013904223u;
    return float(state >> 8) / float(1 << 24);
}

bool BuildNight() {
    constexpr uint32_t kWidth = 1024, kHeight = 512;
    std::vector<float> stars(kWidth * kHeight);
    uint32_t random = 7;
    for (int i = 0; i < 900; ++i) {
        const float y = GetRandom(random);
        const uint32_t place =
            uint32_t((0.1f + 0.9f * y) * (kHeight - 1)) * kWidth + uint32_t(GetRandom(random) * kWidth);
        stars[place] = 0.25f + 0.75f * std::pow(GetRandom(random), 3.f);
    }
    return PaintTexture("Night", kWidth, kHeight, [&](float x, float y) {
        Color color = GetColor({{0, 0x3A4A78}, {0.12f, 0x2B3765}, {0.4f, 0x161D42}, {1, 0x0B1030}}, y);
        const float star = stars[uint32_t(y * kHeight) * kWidth + uint32_t(x * kWidth)];
        return Color{color.red + star, color.green + star, color.blue + star * 0.9f};
    });
}

/// The button for the sound: on the left half as it is while sounds are on, on the right half with them off.
bool BuildSoundButton() {
    constexpr uint32_t kSide = 128;
    constexpr float kRadius = 0.38f;
    return PaintTexture("Sound", 2 * kSide, kSide, [](float u, float v) {
        // In units of the button's radius, around its middle.
        const bool isOn = u < 0.5f;
        const float x = (std::fmod(2 * u, 1.f) - 0.5f) / kRadius, y = std::abs(v - 0.5f) / kRadius;
        // How much of a pixel lies in a shape, by the distance from its edge.
        const auto fill = [](float distance) {
            return std::clamp(0.5f - distance * kRadius * kSide, 0.f, 1.f);
        };
        const float box = std::max(std::abs(x + 0.5f) - 0.14f, y - 0.18f);
        const float cone = std::max(std::abs(x + 0.25f) - 0.23f, y - 0.34f - 0.7f * (x + 0.25f));
        float sign = std::min(box, cone);
        if (isOn) {
            const float distance = std::hypot(x, y);
            const float toWave = std::min(std::abs(distance - 0.28f), std::abs(distance - 0.58f));
            sign = std::min(sign, std::max(toWave - 0.07f, (y - x) * 0.7f));
        } else {
            const float along = std::abs(x - 0.4f + y) * 0.7f, across = std::abs(x - 0.4f - y) * 0.7f;
            sign = std::min(sign, std::max(std::min(along, across) - 0.07f, std::max(along, across) - 0.3f));
        }
        return Color{1, 0.96f, 0.9f, std::max(fill(sign), 0.2f * fill(std::hypot(x, y) - 1))};
    });
}

}  // namespace

bool BuildTextures() {
    // Where the sun goes down, the horizon is brighter.
    const auto sunset = [](float x, float y) {
        const float toSun = 0.5f + 0.5f * std::cos(2 * Math::kPi * (x - 0.125f));
        const Color warm = GetColor(
            {{0, 0xFFC489}, {0.08f, 0xFFAE7A}, {0.25f, 0xF08A80}, {0.55f, 0x8A6FA6}, {1, 0x3F5590}}, y);
        const Color cool =
            GetColor({{0, 0xF2B49C}, {0.1f, 0xDB9AA0}, {0.3f, 0xA283AC}, {0.6f, 0x6C70A8}, {1, 0x3F5590}}, y);
        const auto mix = [&](float a, float b) { return b + (a - b) * toSun; };
        return Color{mix(warm.red, cool.red), mix(warm.green, cool.green), mix(warm.blue, cool.blue)};
    };
    const auto glow = [](float x, float y) {
        const float distance = 2 * std::hypot(x - 0.5f, y - 0.5f);
        const float light = std::pow(std::max(1 - distance, 0.f), 2.5f);
        return Color{light, light, light, light};
    };
    const auto puff = [](float x, float y) {
        const float distance = 2 * std::hypot(x - 0.5f, y - 0.5f);
        return Color{1, 1, 1, std::min(2 * (1 - distance), 1.f)};
    };
    const auto beam = [](float, float y) {
        const float light = 0.65f * std::pow(1 - y, 1.6f);
        return Color{light, light, light, light};
    };
    // Lets bright texts stand out from the sky.
    const auto shade = [](float, float y) { return Color{0.25f, 0.1f, 0.3f, 0.36f * std::pow(y, 1.5f)}; };
    return PaintTexture("Sunset", 64, 256, sunset) && BuildNight() && PaintTexture("Glow", 64, 64, glow) &&
           PaintTexture("Puff", 32, 32, puff) && PaintTexture("Beam", 4, 128, beam) &&
           PaintTexture("Shade", 4, 64, shade) && BuildSoundButton();
}

}  // namespace HarbourLight
