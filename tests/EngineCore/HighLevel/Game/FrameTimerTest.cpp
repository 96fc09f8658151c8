#include "EngineCore/HighLevel/Game/FrameTimer.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

namespace Corvane::EngineCore {

TEST(FrameTimerTest, HoldsAFrameBetweenItsLimits) {
    FrameTimer timer;
    timer.SetMinFrameTime(0.02f);
    timer.Update();
    EXPECT_GE(timer.GetLastFrameTime(), 0.02f);
    EXPECT_EQ(timer.GetTotalFrameTime(), timer.GetLastFrameTime());

    timer.SetMaxFrameTime(0.01f);
    std::this_thread::sleep_for(std::chrono::milliseconds(15));
    timer.Update();
    EXPECT_EQ(timer.GetLastFrameTime(), 0.01f);
}

TEST(FrameTimerTest, SlowMotionWorksWithALeastFrameTime) {
    FrameTimer timer;
    timer.SetMinFrameTime(0.02f);
    timer.SetFrameTimeFactor(0.25f);
    timer.Update();
    EXPECT_GE(timer.GetLastFrameTime(), 0.005f);
    EXPECT_LT(timer.GetLastFrameTime(), 0.02f);
    timer.SetFrameTimeFactor(0);
    timer.Update();
    EXPECT_EQ(timer.GetLastFrameTime(), FrameTimer::kShortestFrameTime);
}

TEST(FrameTimerTest, TheAverageLeavesOutTheExtremes) {
    FrameTimer timer;
    timer.ResetAverageFrameTimeSampleQueue(0);
    // Frames too long for their limit last just that long.
    for (const float length : {1e-3f, 4e-3f, 2e-3f, 3e-3f}) {
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        timer.SetMaxFrameTime(length);
        timer.Update();
    }
    EXPECT_FLOAT_EQ(timer.GetAverageFrameTime(), 3e-3f);
}

TEST(FrameTimerTest, SettersLimitTheirValues) {
    FrameTimer timer;
    timer.SetMinFrameTime(-1);
    timer.SetMaxFrameTime(5);
    timer.SetTotalFrameTime(-3);
    timer.SetFrameTimeFactor(-2);
    EXPECT_EQ(timer.GetMinFrameTime(), FrameTimer::kShortestFrameTime);
    EXPECT_EQ(timer.GetMaxFrameTime(), 1);
    EXPECT_EQ(timer.GetTotalFrameTime(), 0);
    EXPECT_EQ(timer.GetFrameTimeFactor(), 0);
}

}  // namespace Corvane::EngineCore
