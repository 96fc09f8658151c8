#include "EngineCore/LowLevel/Core/GFXColor.h"

#include <gtest/gtest.h>

#include <limits>

namespace Corvane::EngineCore {

TEST(GFXColor, ChannelsFromFloats) {
    EXPECT_EQ(GFXColor(1.0f, 0.5f, 0.25f, 0.0f).value, 0xFF7F3F00);
    const struct {
        float channel;
        int expected;
    } cases[] = {
        {0.999f, 254},
        {-0.5f, 0},
        {1.5f, 255},
        {200, 255},
        {-200, 0},
        {1e30f, 255},
        {std::numeric_limits<float>::quiet_NaN(), 0},
    };
    for (const auto& c : cases) EXPECT_EQ(GFXColor(0, 0, c.channel, 0).GetBlue(), c.expected) << c.channel;
}

TEST(GFXColor, Arithmetic) {
    const GFXColor color(0x10408020), white(0xFFFFFFFF);
    EXPECT_EQ(color * white, color);
    EXPECT_EQ(color * 1.0f, color);
    EXPECT_EQ(color / 1.0f, color);
    EXPECT_EQ((color * color).value, 0x01104004u);
    EXPECT_EQ((color * 3.0f).value, 0x30C0FF60u);
    EXPECT_EQ((color * -1.0f).value, 0u);
    EXPECT_EQ((color / 0.25f).value, 0x40FFFF80u);
    EXPECT_EQ((color + GFXColor(0xF0C00001)).value, 0xFFFF8021u);
    GFXColor faded = color;
    faded.ScaleAF(0.5f);
    EXPECT_EQ(faded.value, 0x10408010u);
}

TEST(GFXColor, Fades) {
    const struct {
        float t;
        uint32_t expected;
    } cases[] = {{-1, 0x00FF8040},
                 {0.0000005f, 0x00FF8040},
                 {0.5f, 0x7F80809F},
                 {0.9999995f, 0xFF0080FF},
                 {7, 0xFF0080FF}};
    for (const auto& c : cases) {
        GFXColor color(0x00FF8040);
        color.FadeToColor(GFXColor(0xFF0080FF), c.t);
        EXPECT_EQ(color.value, c.expected) << c.t;
    }
}

}  // namespace Corvane::EngineCore
