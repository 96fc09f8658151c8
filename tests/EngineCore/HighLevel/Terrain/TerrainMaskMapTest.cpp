#include "EngineCore/HighLevel/Terrain/TerrainMaskMap.h"

#include <gtest/gtest.h>

#include "EngineCore/LowLevel/Core/File.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {

TEST(TerrainMaskMapTest, FullMasksNeedNoValues) {
    const Testing::TemporaryFolder folder;
    for (const bool isFull : {true, false}) {
        TerrainMaskMap mask;
        ASSERT_TRUE(mask.SetSize(4));
        EXPECT_EQ(mask.GetInterpolatedValue(0.5f, 0.5f), 0);
        for (uint8_t& value : mask.GetValues()) value = 255;
        if (!isFull) mask.GetValues()[5] = 0;
        File file;
        ASSERT_TRUE(file.OpenForSave((folder / "mask").c_str()));
        mask.Save(file);
        ASSERT_TRUE(file.Close());
        EXPECT_EQ(folder.Read("mask").size(), isFull ? 1u : 17u);

        TerrainMaskMap copy;
        File written;
        ASSERT_TRUE(written.OpenForLoad((folder / "mask").c_str()));
        ASSERT_TRUE(copy.Load(written));
        EXPECT_EQ(copy.GetSize(), isFull ? 0u : 4u);
        EXPECT_EQ(copy.GetInterpolatedValue(0.25f, 0.25f), isFull ? 1 : 0);
        EXPECT_EQ(copy.GetInterpolatedValue(0.375f, 0.25f), isFull ? 1 : 0.5f);
        EXPECT_EQ(copy.GetInterpolatedValue(1, 1), 1);
    }
}

}  // namespace Corvane::EngineCore
