#include "EngineCore/LowLevel/Graphics/GFXMaterial.h"
#include "tests/Support/TextureTest.h"

namespace Corvane::EngineCore {
namespace {

using GFXDevice_OwnResourcesTest = Testing::TextureTest;

TEST_F(GFXDevice_OwnResourcesTest, ProjectorsEndBeforeAndBehindTheirReach) {
    // Losing the context takes the texels along.
    for (int round = 0; round < 2; ++round) {
        GFXDevice::ProjectorPass* pass = device->GetProjectorPass();
        ASSERT_TRUE(pass);
        EXPECT_EQ(device->GetProjectorPass(), pass);
        for (int i = 0; i < 2; ++i) {
            SCOPED_TRACE(i);
            for (const Channels channels : {kColors, kAlpha}) {
                const uint32_t middle = channels == kAlpha || i == 0 ? 0xFFFFFFFF : 0x7F7F7FFF;
                Testing::Picture expected = {32, 32, std::vector<uint32_t>(32 * 32, middle)};
                for (int x = 0; x < 32; ++x) expected.pixels[x] = expected.pixels[31 * 32 + x] = 0x000000FF;
                Testing::Picture picture = Draw(pass->attenuations[i], 32, 32, channels);
                for (uint32_t& pixel : picture.pixels) pixel |= 0xFF;
                EXPECT_TRUE(IsSame(picture, expected));
                Save(picture, std::to_string(2 * i + channels));
            }
        }
        device->HandleGraphicContextLoss();
    }
}

TEST_F(GFXDevice_OwnResourcesTest, WhatStandsInIsPlain) {
    for (const Channels channels : {kColors, kAlpha})
        EXPECT_TRUE(IsColor(Draw(&device->GetDummyTexture(), 16, 16, channels), 0xFFFFFFFF));
    ASSERT_TRUE(device->GetDummyMaterial());
    for (const GFXTextureMap& map : device->GetDummyMaterial()->maps) EXPECT_FALSE(map);
}

}  // namespace
}  // namespace Corvane::EngineCore
