#include "EngineCore/LowLevel/Core/Wave.h"

#include <gtest/gtest.h>

namespace Corvane::EngineCore {

TEST(Wave, Shapes) {
    const struct {
        uint8_t type;
        float atQuarter, atThreeQuarters, atNineTenths;
    } cases[] = {
        {Wave::kConstant, 1, 1, 1},
        {Wave::kSine, 1, -1, -0.58779f},
        {Wave::kTriangle, 0, 0, -0.6f},
        {Wave::kSquare, 1, -1, -1},
        {Wave::kSawtooth, 0.25f, 0.75f, 0.9f},
        {Wave::kInvertedSawtooth, 0.75f, 0.25f, 0.1f},
        {Wave::kNoise, 0, 0, 0},
        {7, 0, 0, 0},
    };
    for (const auto& c : cases) {
        Wave wave;
        wave.type = c.type;
        wave.offset = 10;
        wave.amplitude = 2;
        wave.phase = 0.25f;
        wave.frequency = 0.5f;
        // Each place in the period, reached forwards and backwards in time.
        EXPECT_NEAR(wave.Evaluate(0), 10 + 2 * c.atQuarter, 1e-4f) << int(c.type);
        EXPECT_NEAR(wave.Evaluate(1), 10 + 2 * c.atThreeQuarters, 1e-4f) << int(c.type);
        EXPECT_NEAR(wave.Evaluate(-1), 10 + 2 * c.atThreeQuarters, 1e-4f) << int(c.type);
        EXPECT_NEAR(wave.Evaluate(3.3f), 10 + 2 * c.atNineTenths, 1e-4f) << int(c.type);
    }
}

TEST(Wave, RunsAsSmoothlyAfterMonths) {
    Wave wave;
    wave.type = Wave::kSawtooth;
    wave.amplitude = 1;
    wave.frequency = 0.5f;
    constexpr double kHundredDays = 100 * 24 * 3600, kFrame = 1 / 60.;
    for (int frame = 0; frame < 60; ++frame) {
        const double time = kHundredDays + frame * kFrame;
        EXPECT_NEAR(wave.Evaluate(time + kFrame) - wave.Evaluate(time), kFrame / 2, 1e-6) << frame;
    }
}

}  // namespace Corvane::EngineCore
