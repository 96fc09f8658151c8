#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXPrograms.h"

#include <gtest/gtest.h>

namespace Corvane::EngineCore {
namespace {

TEST(GFXProgramsTest, PacksConfigurations) {
    EXPECT_EQ(VPUConfig{.nDirLights = 1}.Pack(), 0x8u);
    EXPECT_EQ(VPUConfig{.aTexGenMode = {VPUConfig::kSphereMap}}.Pack(), 0x200u);
    EXPECT_EQ(VPUConfig{.bFog = 1}.Pack(), 0x1000000u);
    EXPECT_EQ(
        (VPUConfig{.aTexGenMode = {0, 0, 0, 0, 1, 2, 3, 1}, .aTexMatrix = {0, 0, 0, 0, 1, 1, 1, 1}}.Pack()),
        0u);

    FPUConfig config = {.nEffectType = FPUConfig::kBaseOnly, .bVertexColor = 1};
    EXPECT_EQ(config.Pack(), 0x101u);
    config.nDirLights = 1;
    config.fEffectIntensity = config.fNormalIntensity = 0.5f;
    EXPECT_EQ(config.Pack(), 0x501u);
    config.bAlphaTest = 1;
    EXPECT_EQ(config.Pack(), 0x40000501u);
    EXPECT_EQ(LinkedProgram::GetKey(0x8, 0x501), 0x0000050100000008u);
}

TEST(GFXProgramsTest, UnpacksEveryBit) {
    for (uint32_t bit = 0; bit < 32; ++bit) {
        const uint32_t id = 1u << bit;
        EXPECT_EQ(FPUConfig::Unpack(id).Pack(), id);
        EXPECT_EQ(FPUConfig::Unpack(~id).Pack(), ~id);
        EXPECT_EQ(VPUConfig::Unpack(id).Pack(), bit < 31 ? id : 0);
        EXPECT_EQ(VPUConfig::Unpack(~id).Pack(), ~id & 0x7FFFFFFF);
    }
}

}  // namespace
}  // namespace Corvane::EngineCore
