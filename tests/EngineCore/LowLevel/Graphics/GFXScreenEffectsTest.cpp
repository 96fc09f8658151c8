#include "EngineCore/LowLevel/Graphics/GFXScreenEffects.h"

#include <numeric>

#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"
#include "tests/Support/GLCalls.h"
#include "tests/Support/TextureTest.h"

namespace Corvane::EngineCore {
namespace {

using Settings = GFXScreenEffects::Settings;
using Testing::Picture;

constexpr GFXColor kBackground = GFXColor(0x204060FF);
constexpr uint32_t kLampColor = 0xFFC080FF;

class GFXScreenEffectsTest : public Testing::TextureTest {
protected:
    void SetUp() override {
        TextureTest::SetUp();
        if (device) effects.reset(new GFXScreenEffects(*device));
    }
    void TearDown() override {
        effects.reset();
        TextureTest::TearDown();
    }

    /// A lamp in the middle of the dark, seen through the effects.
    Picture DrawLamp(const Settings& settings) {
        constexpr int kSide = 16;
        device->SetupViewport(1);
        device->Clear(true, true, true, kBackground);
        effects->Begin(settings, kBackground);
        glEnable(GL_SCISSOR_TEST);
        glScissor((kWidth - kSide) / 2, (kHeight - kSide) / 2, kSide, kSide);
        device->Clear(true, false, false, GFXColor(kLampColor));
        glDisable(GL_SCISSOR_TEST);
        effects->End();
        return ReadPixels();
    }
    static int GetRed(const Picture& picture, int x, int y = kHeight / 2) { return picture.At(x, y) >> 24; }

    std::unique_ptr<GFXScreenEffects> effects;
};

TEST_F(GFXScreenEffectsTest, CostsNothingWithoutEffects) {
    effects->Begin({}, kBackground);
    effects->End();
    const int calls = Testing::GetGLCallCount();
    effects->Begin({}, kBackground);
    effects->End();
    EXPECT_EQ(Testing::GetGLCallCount(), calls);
}

TEST_F(GFXScreenEffectsTest, ChangesColors) {
    const struct {
        const char* name;
        void (*change)(Settings&);
        uint32_t background;
        uint32_t lamp;
    } rows[] = {
        {"nothing", [](Settings&) {}, kBackground.value, kLampColor},
        {"levels",
         [](Settings& s) {
             s.levels = {2, 1, 0.5f};
         },
         0x404030FF, 0xFFC040FF},
        {"saturation",
         [](Settings& s) {
             s.saturation = {0.25f, 0.5f, 0};
         },
         0x5FBF60FF, 0xFFFF80FF},
        {"levels, then saturation",
         [](Settings& s) {
             s.levels = {0.5f, 0.5f, 0.5f};
             s.saturation = {0.5f, 0, 0};
         },
         0x8F2030FF, 0xFF6040FF},
        {"more contrast", [](Settings& s) { s.contrast = 1; }, 0x000040FF, 0xFFFF80FF},
        {"no contrast", [](Settings& s) { s.contrast = -1; }, 0x808080FF, 0x808080FF},
        {"sepia",
         [](Settings& s) {
             s.monochrome = {1, {1, 0.5f, 0}};
         },
         0x3A1D00FF, 0xCC6600FF},
        {"half grey",
         [](Settings& s) {
             s.monochrome = {0.5f, {1, 1, 1}};
         },
         0x2D3D4DFF, 0xE5C6A6FF},
        {"all of them",
         [](Settings& s) {
             s.levels = s.saturation = {0.5f, 0.5f, 0.5f};
             s.contrast = -0.5f;
             s.monochrome.factor = 1;
         },
         0x8F8F8FFF, 0xB3B3B3FF},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        Settings settings;
        row.change(settings);
        const Picture picture = DrawLamp(settings);
        EXPECT_TRUE(IsColor({1, 1, {picture.At(kWidth / 2, kHeight / 2)}}, row.lamp, 3));
        EXPECT_TRUE(IsColor({1, 1, {picture.At(0, 0)}}, row.background, 3));
    }
}

TEST_F(GFXScreenEffectsTest, PicturesAreDrawnInShadesOfGrey) {
    const Ref<GFXTexture> picture = GFXTexture::CreateTemporary();
    constexpr uint8_t kTexels[] = {255, 128, 0};
    ASSERT_TRUE(picture->CreateColor24(1, 1, GFXTexture::kStatic, kTexels));
    device->Clear(true, true, true, GFXColor(0x000000FF));
    GFXScreenDraw(*device).Luminance(*picture, GFXScreenDraw::kReplace, 1);
    EXPECT_TRUE(IsColor(ReadPixels(), 0x979797FF, 2));
    GFXScreenDraw(*device).Luminance(*picture, GFXScreenDraw::kAdd, 0.5f);
    EXPECT_TRUE(IsColor(ReadPixels(), 0xE2E2E2FF, 3));
}

TEST_F(GFXScreenEffectsTest, SlowDevicesChangeColorsAlone) {
    Settings colors;
    colors.levels = {2, 1, 0.5f};
    colors.saturation = {0.25f, 0, 0};
    const Picture picture = DrawLamp(colors);
    Settings all = colors;
    all.motionBlur = 0.5f;
    all.depthBlur = {.factor = 1, .focusMin = 0, .focusMax = 0, .near = 1, .far = 100};
    all.velocityBlur.factor = 1;
    all.distortion = {.amplitude = 0.2f, .frequency = 1, .tiling = 10};
    all.bloom.intensity = 1;
    all.bloom.threshold = 0;
    all.contrast = 1;
    all.monochrome.factor = 1;
    EXPECT_FALSE(IsSame(DrawLamp(all), picture, 50));
    device->EnableScreenEffects(false);
    for (int frame = 0; frame < 3; ++frame) EXPECT_TRUE(IsSame(DrawLamp(all), picture, 0));
}

TEST_F(GFXScreenEffectsTest, BloomIsAsStrongAsItsSettings) {
    const struct {
        float threshold, intensity;
        uint32_t color, bloomed;
    } rows[] = {{0.5f, 0.5f, 0x999999FF, 0xD9D9D9FF},  {0.5f, 1, 0x999999FF, 0xFFFFFFFF},
                {0.25f, 0.5f, 0x666666FF, 0x919191FF}, {0, 3, 0x333333FF, 0x999999FF},
                {0.9f, 0.5f, 0xFFE080FF, 0xFFE080FF},  {0.75f, 1, 0x996633FF, 0x996633FF}};
    for (const auto& row : rows) {
        Settings settings;
        settings.bloom = {.intensity = row.intensity, .threshold = row.threshold, .coloring = 1};
        effects->ForgetFrames();
        device->SetupViewport(1);
        effects->Begin(settings, GFXColor(row.color));
        device->Clear(true, true, true, GFXColor(row.color));
        effects->End();
        const uint32_t color = ReadPixels().At(kWidth / 2, kHeight / 2);
        for (int shift = 24; shift > 0; shift -= 8)
            EXPECT_NEAR(color >> shift & 0xFF, row.bloomed >> shift & 0xFF, 4) << row.threshold;
    }
}

TEST_F(GFXScreenEffectsTest, LightsBloom) {
    Settings settings;
    settings.bloom = {.intensity = 2, .threshold = 0.6f, .coloring = 1};
    for (const char* when : {"at first", "after the context was lost"}) {
        SCOPED_TRACE(when);
        const Picture picture = DrawLamp(settings);
        const int middleX = kWidth / 2, middleY = kHeight / 2;
        // It gets darker and darker on the way out, without steps, and alike on all sides.
        for (int distance = 8; distance < 60; ++distance) {
            const int brightness = GetRed(picture, middleX + distance);
            EXPECT_GE(brightness, GetRed(picture, middleX + distance + 1)) << distance;
            EXPECT_LE(brightness - GetRed(picture, middleX + distance + 1), 16) << distance;
            EXPECT_NEAR(brightness, GetRed(picture, middleX - 1 - distance), 6) << distance;
            EXPECT_NEAR(brightness, GetRed(picture, middleX, middleY + distance), 12) << distance;
        }
        EXPECT_GT(GetRed(picture, middleX + 10), 0x50);
        EXPECT_GT(GetRed(picture, middleX + 40), 0x22);
        EXPECT_TRUE(IsColor({1, 1, {picture.At(0, 0)}}, kBackground.value)) << "far away";
        device->HandleGraphicContextLoss();
    }
}

TEST_F(GFXScreenEffectsTest, EachEyeHasItsOwnFrames) {
    Settings settings;
    settings.motionBlur = 0.9f;
    settings.bloom = {.intensity = 1, .threshold = 0.5f, .coloring = 1, .trail = 0.9f};
    GFXRenderTarget& target = *device->GetRenderTarget();
    target.viewportScale = {0.5f, 1};
    // Nothing is left of what was there before a new level.
    for (const GFXColor color : {GFXColor(0xFFFFFFFF), GFXColor(0x204060FF)}) {
        effects->ForgetFrames();
        for (uint32_t eye = 0; eye < 2; ++eye) {
            target.viewportOffset = {float(eye) / 2, 0};
            device->SetupViewport(1);
            settings.eye = eye;
            effects->Begin(settings, color);
            GetContext().Clear(true, true, true, color, &GetContext().viewport);
            effects->End();
        }
        const Picture picture = ReadPixels();
        for (const int x : {kWidth / 4, kWidth * 3 / 4})
            EXPECT_TRUE(IsColor({1, 1, {picture.At(x, kHeight / 2)}}, color.value, 3)) << x;
    }
}

}  // namespace
}  // namespace Corvane::EngineCore
