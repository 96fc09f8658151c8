#include "EngineCore/HighLevel/Scene/SceneSettings.h"

#include <gtest/gtest.h>

#include <cmath>

namespace Corvane::EngineCore {

TEST(SceneSettingsTest, StayWithinTheirBounds) {
    SceneSettings settings;
    settings.bloom.exposure = 5;
    settings.bloom.kernelSize = 0.5f;
    settings.contrast = -3;
    settings.levels.red = 1.5f;
    settings.monochrome.red = NAN;
    EXPECT_EQ(settings.bloom.exposure, 3);
    EXPECT_EQ(settings.bloom.kernelSize, 1);
    EXPECT_EQ(settings.contrast, -1);
    EXPECT_EQ(settings.levels.red, 1.5f);
    EXPECT_EQ(settings.monochrome.red, 0);
}

TEST(SceneSettingsTest, AnEmptiedSceneKeepsSome) {
    SceneSettings settings;
    EXPECT_EQ(settings.background.color, GFXColor(0x303030FF));
    settings.contrast = 2;
    settings.ambientOcclusion.master = 0.5f;
    settings.depthOutline.distance = 0.6f;
    settings.background.uvScale = {3, 3};
    settings.bloom.exposure = 2;
    settings.Clear();
    EXPECT_EQ(settings.background.color, GFXColor(0x8C808CFF));
    EXPECT_EQ(settings.contrast, 2);
    EXPECT_EQ(settings.ambientOcclusion.master, 0.5f);
    EXPECT_EQ(settings.depthOutline.distance, 0.6f);
    EXPECT_EQ(settings.background.uvScale.x, 3);
    EXPECT_EQ(settings.bloom.exposure, 0);
}

}  // namespace Corvane::EngineCore
