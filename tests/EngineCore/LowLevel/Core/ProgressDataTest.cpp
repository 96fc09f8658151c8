#include "EngineCore/LowLevel/Core/ProgressData.h"

#include <gtest/gtest.h>

namespace Corvane::EngineCore {
namespace {

int s_calls = 0;

TEST(ProgressData, CountsTheChildAsPartOfTheStep) {
    ProgressData progress;
    EXPECT_EQ(progress.GetProgress(), 0);
    progress.SetProgressCallback([] { ++s_calls; });
    progress.SetProgressTotal(4);
    progress.SetProgressStep(1);
    EXPECT_EQ(progress.GetProgress(), 0.25f);
    {
        ProgressData child(&progress);
        child.SetProgressTotal(2);
        child.SetProgressStep(1);
        child.SetProgressAction("half");
        EXPECT_EQ(progress.GetProgress(), 0.375f);
        EXPECT_STREQ(child.GetProgressAction().GetText(), "half");
    }
    EXPECT_EQ(progress.GetProgress(), 0.25f);
    EXPECT_EQ(s_calls, 3);
    progress.SetProgressStep(5);
    EXPECT_EQ(progress.GetProgress(), 1);
}

TEST(ProgressData, StopsWithItsChildrenUntilItBeginsAnew) {
    ProgressData progress;
    ProgressData child(&progress);
    child.StopProgress();
    EXPECT_TRUE(child.IsProgressStopped());
    EXPECT_FALSE(progress.IsProgressStopped());
    child.ResetProgress(1);
    EXPECT_FALSE(child.IsProgressStopped());
    progress.StopProgress();
    EXPECT_TRUE(progress.IsProgressStopped());
    EXPECT_TRUE(child.IsProgressStopped());
    progress.ResetProgress(1);
    EXPECT_FALSE(child.IsProgressStopped());
}

}  // namespace
}  // namespace Corvane::EngineCore
