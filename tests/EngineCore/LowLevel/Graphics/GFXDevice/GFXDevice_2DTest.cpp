#include <GLES2/gl2.h>
#include <gmock/gmock.h>

#include <cmath>
#include <limits>

#include "tests/Support/FontTest.h"
#include "tests/Support/GLCalls.h"

namespace Corvane::EngineCore {
namespace {

using Picture = Testing::Picture;

class GFXDevice_2DTest : public Testing::FontTest {
protected:
    void Begin(uint32_t background = 0x000000FF) {
        device->Clear(true, true, true, GFXColor(background));
        ASSERT_TRUE(device->Draw2DBegin());
    }
    /// From pixels of the window to what shapes are given in.
    static Vector2 At(float x, float y) { return {x / kWidth * 2 - 1, y / kHeight * 2 - 1}; }
    /// A picture of random texels, and the texture that shows it.
    Ref<GFXTexture> CreateTexture(Picture& picture, int width, int height) {
        picture = {width, height, {}};
        std::vector<uint8_t> texels;
        for (int i = 0; i < width * height; ++i) {
            const uint32_t color = uint32_t(i) * 2654435761u | 0xFF;
            picture.pixels.push_back(color);
            for (int shift = 24; shift >= 0; shift -= 8) texels.push_back(uint8_t(color >> shift));
        }
        const Ref<GFXTexture> texture = GFXTexture::CreateTemporary();
        EXPECT_TRUE(
            texture->CreateColor32(uint16_t(width), uint16_t(height), GFXTexture::kStatic, texels.data()));
        return texture;
    }
};

TEST_F(GFXDevice_2DTest, BlendModes) {
    const struct {
        GFX2DShape::BlendMode mode;
        uint32_t color;
        uint32_t result;
    } rows[] = {
        // Colours are doubled.
        {GFX2DShape::kBlend, 0x204060FF, 0x4080C0FF},    {GFX2DShape::kBlend, 0x40404080, 0x707080FF},
        {GFX2DShape::kModulate, 0x402080FF, 0x301880FF}, {GFX2DShape::kAdd, 0x101010FF, 0x8080A0FF},
        {GFX2DShape::kAdd, 0x40404080, 0xA0A0C0FF},
    };
    const GFX2DShape base = {.min = At(32, 32), .max = At(64, 64)};
    for (const auto& row : rows) {
        Begin(0x606080FF);
        GFX2DShape shape = base;
        shape.color = GFXColor(row.color);
        shape.blendMode = row.mode;
        device->Draw2DRectangle(shape);
        device->Draw2DEnd();
        EXPECT_TRUE(IsColor(ReadPixels(32, 32, 32, 32), row.result)) << std::hex << row.color;
        EXPECT_TRUE(IsColor(ReadPixels(64, 32, 8, 32), 0x606080FF)) << "beside the shape";
        EXPECT_TRUE(IsColor(ReadPixels(32, 24, 32, 8), 0x606080FF)) << "below the shape";
    }
}

TEST_F(GFXDevice_2DTest, AlignedPicturesAreSharp) {
    Picture picture;
    const Ref<GFXTexture> texture = CreateTexture(picture, 48, 32);
    Begin();
    const Vector2 min = device->AlignToPixels(At(10.4f, 19.7f));
    const GFX2DShape shape = {
        .min = min, .max = min + Vector2(48.f / kWidth, 32.f / kHeight) * 2, .texture = texture};
    device->Draw2DRectangle(shape);
    // Its right half, where it would be in the whole picture.
    GFX2DShape cropped = shape;
    cropped.min += Vector2(64.f / kWidth, 0) * 2;
    cropped.max += Vector2(64.f / kWidth, 0) * 2;
    cropped.cropLeft = 0.5f;
    cropped.cropTop = 0.25f;
    device->Draw2DRectangle(cropped);
    // Turned inside out, it is mirrored.
    GFX2DShape turned = shape;
    turned.min = {shape.max.x, shape.min.y + 1};
    turned.max = {shape.min.x, shape.max.y + 1};
    device->Draw2DRectangle(turned);
    // A background that has scrolled for hours.
    GFX2DShape scrolled = shape;
    scrolled.min += Vector2(64.f / kWidth * 2, 1);
    scrolled.max += Vector2(64.f / kWidth * 2, 1);
    scrolled.textureOffset = {100000, 0};
    scrolled.clampU = false;
    device->Draw2DRectangle(scrolled);
    device->Draw2DEnd();

    EXPECT_TRUE(IsSame(ReadPixels(10, 20, 48, 32), picture));
    Picture half = picture, mirrored = picture;
    for (int y = 0; y < 32; ++y) {
        for (int x = 0; x < 48; ++x) {
            if (x < 24 || y >= 24) half.pixels[y * 48 + x] = 0x000000FF;
            mirrored.pixels[y * 48 + x] = picture.At(47 - x, y);
        }
    }
    EXPECT_TRUE(IsSame(ReadPixels(74, 20, 48, 32), half));
    EXPECT_TRUE(IsSame(ReadPixels(10, 140, 48, 32), mirrored));
    EXPECT_TRUE(IsSame(ReadPixels(74, 140, 48, 32), picture));
}

TEST_F(GFXDevice_2DTest, OutlinesLieInsideTheirBox) {
    Begin();
    device->Draw2DRectangle({.min = {-1, -1}, .max = {1, 1}, .filled = false});
    device->Draw2DRectangle({.min = At(20, 20), .max = At(40, 30), .filled = false});
    device->Draw2DEnd();
    const Picture picture = ReadPixels();
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            const bool isOnEdge = x == 0 || y == 0 || x == kWidth - 1 || y == kHeight - 1;
            const bool isInBox = x >= 20 && x < 40 && y >= 20 && y < 30;
            const bool isInside = x >= 21 && x < 39 && y >= 21 && y < 29;
            ASSERT_EQ(picture.At(x, y) >> 8, isOnEdge || (isInBox && !isInside) ? 0xFFFFFF : 0)
                << x << " " << y;
        }
    }
}

/// The share of a shape's box that it covers.
TEST_F(GFXDevice_2DTest, ShapesHaveTheirArea) {
    const struct {
        const char* name;
        void (GFXDevice::*draw)(const GFX2DShape&);
        GFX2DShape shape;
        double pixels;
    } rows[] = {
        {"rectangle", &GFXDevice::Draw2DRectangle, {}, 100 * 60},
        {"turned", &GFXDevice::Draw2DRectangle, {.rotation = 0.7f}, 100 * 60},
        {"ellipsoid", &GFXDevice::Draw2DEllipsoid, {}, M_PI * 50 * 30},
        {"round",
         &GFXDevice::Draw2DRoundRectangle,
         {.cornerRadius = 20 / 120.f},
         6000 - (4 - M_PI) * 20 * 20},
        // No rounder than half a circle at each end.
        {"very round", &GFXDevice::Draw2DRoundRectangle, {.cornerRadius = 9}, 6000 - (4 - M_PI) * 30 * 30},
        {"cropped",
         &GFXDevice::Draw2DRoundRectangle,
         {.cropLeft = 0.25f, .cropRight = 0.5f, .cornerRadius = 0.01f},
         25 * 60},
        {"half an ellipsoid", &GFXDevice::Draw2DEllipsoid, {.cropTop = 0.5f}, M_PI * 50 * 30 / 2},
        {"its end", &GFXDevice::Draw2DEllipsoid, {.cropRight = 0.9f}, 0.05204 * M_PI * 50 * 30},
        {"half a round end",
         &GFXDevice::Draw2DRoundRectangle,
         {.cropRight = 0.85f, .cornerRadius = 9},
         0.19550 * M_PI * 30 * 30},
        {"outline", &GFXDevice::Draw2DRectangle, {.rotation = 0.2f, .filled = false}, 2 * 100 + 2 * 60 - 4},
        {"nothing left", &GFXDevice::Draw2DRectangle, {.cropTop = 0.6f, .cropBottom = 0.6f}, 0},
    };
    for (const auto& row : rows) {
        Begin();
        GFX2DShape shape = row.shape;
        shape.min = At(100, 80);
        shape.max = At(200, 140);
        (device.get()->*row.draw)(shape);
        device->Draw2DEnd();
        double sum = 0;
        for (uint32_t pixel : ReadPixels().pixels) sum += (pixel >> 24) / 255.0;
        EXPECT_NEAR(sum, row.pixels, row.pixels * 0.01) << row.name;
    }
}

TEST_F(GFXDevice_2DTest, TurnsWithTheScreen) {
    const struct {
        int16_t rotation;
        bool turns;
        int x, y;  ///< of a pixel in the lower left corner, as the viewer sees it
    } rows[] = {{0, true, 0, 0},
                {90, true, 0, kHeight - 1},
                {180, true, kWidth - 1, kHeight - 1},
                {-90, true, kWidth - 1, 0},
                {90, false, 0, 0}};
    for (const auto& row : rows) {
        device->Clear(true, true, true, GFXColor(0x000000FF));
        device->SetViewportRotation(row.rotation);
        ASSERT_TRUE(device->Draw2DBegin(!row.turns));
        const Vector2 corner = device->AlignToPixels({-0.995f, -0.995f});
        device->Draw2DRectangle({.min = {-1, -1}, .max = corner});
        device->Draw2DEnd();
        EXPECT_EQ(ReadPixels().At(row.x, row.y), 0xFFFFFFFF) << row.rotation;
        EXPECT_TRUE(IsColor(ReadPixels(2, 2, kWidth - 4, kHeight - 4), 0x000000FF));
    }
    device->SetViewportRotation(0);
}

TEST_F(GFXDevice_2DTest, FadesTheScreen) {
    const struct {
        uint32_t color;
        float opacity;
        uint32_t result;
    } rows[] = {{0xFFFFFF00, 2, 0xFEFEFEFF}, {0xFF000000, 0.5f, 0x8F2030FF}, {0xFF0000FF, -1, 0x204060FF}};
    for (const auto& row : rows) {
        device->Clear(true, true, true, GFXColor(0x204060FF));
        device->BlendColor(GFXColor(row.color), row.opacity);
        EXPECT_TRUE(IsColor(ReadPixels(), row.result)) << row.opacity;
    }
}

TEST_F(GFXDevice_2DTest, StereoTakesEveryOtherLine) {
    if (!device->GetCapabilities().stencil) GTEST_SKIP() << "no stencil buffer";
    for (bool horizontal : {true, false}) {
        device->Clear(true, true, true, GFXColor(0x000000FF));
        ASSERT_TRUE(device->PrepareStencilForStereoRendering(horizontal));
        EXPECT_TRUE(IsColor(ReadPixels(), 0x000000FF));
        ASSERT_TRUE(device->Draw2DBegin());
        GetContext().SetRenderState(GFXDeviceContext::kStencilTest, 1);
        GetContext().SetRenderState(GFXDeviceContext::kStencilFunction, GFXDeviceContext::kNotEqual);
        device->Draw2DRectangle({.min = {-1, -1}, .max = {1, 1}});
        device->Draw2DEnd();
        const Picture picture = ReadPixels();
        for (int i = 0; i < kWidth * kHeight; ++i) {
            const int x = i % kWidth, y = i / kWidth;
            ASSERT_EQ(picture.At(x, y) >> 8, (horizontal ? y : x) % 2 ? 0 : 0xFFFFFF) << x << " " << y;
        }
    }
}

TEST_F(GFXDevice_2DTest, ManyPartsTakeFewCalls) {
    const auto drawMenu = [this] {
        const int before = Testing::GetGLCallCount();
        Begin(0x101820FF);
        for (int i = 0; i < 100; ++i) {
            const Vector2 min = At(float(i % 5) * 64 + 2, float(i / 5) * 12 + 1),
                          max = min + Vector2(0.37f, 0.08f);
            device->Draw2DRoundRectangle(
                {.min = min, .max = max, .color = GFXColor(0x304050FF), .cornerRadius = 0.02f});
            device->Draw2DRectangle({.min = min, .max = max, .filled = false, .color = GFXColor(0x80808040)});
            device->Draw2DText({.text = "Button", .font = font, .min = min, .max = max});
        }
        device->Draw2DEnd();
        return Testing::GetGLCallCount() - before;
    };
    drawMenu();
    const Picture picture = ReadPixels();
    EXPECT_LT(drawMenu(), 80);
    EXPECT_TRUE(IsSame(ReadPixels(), picture));

    // All of it was in the memory of a GL that is gone. The new one keeps the vertices itself.
    device->EditCapabilities().dynamicHardwareBuffers = true;
    device->HandleGraphicContextLoss();
    drawMenu();
    EXPECT_TRUE(IsSame(ReadPixels(), picture));
}

TEST_F(GFXDevice_2DTest, TakesWhatNobodyExpects) {
    device->Draw2DRectangle({.max = {1, 1}});
    device->Draw2DEnd();
    EXPECT_FALSE(device->Draw2DText({.text = "too early", .font = font, .max = {1, 1}}));
    Begin();
    const float infinity = std::numeric_limits<float>::infinity(), nan = std::nanf("");
    const float numbers[] = {0, -1, 1e-30f, 1e30f, infinity, -infinity, nan};
    for (float a : numbers) {
        for (float b : numbers) {
            const GFX2DShape shape = {.min = {a, -0.5f},
                                      .max = {0.5f, b},
                                      .rotation = b,
                                      .cropTop = a,
                                      .textureOffset = {b, a},
                                      .cornerRadius = b};
            device->Draw2DRectangle(shape);
            device->Draw2DEllipsoid(shape);
            device->Draw2DRoundRectangle(shape);
            device->Draw2DLine(shape.min, shape.max, GFXColor());
            device->AlignToPixels(shape.min);
            const GFXFont::TextStyle style = {.height = b, .letterSpacing = a, .lineSpacing = b};
            device->Draw2DText({.text = "odd text\nin lines",
                                .font = font,
                                .style = style,
                                .min = {a, -1},
                                .max = {1, b},
                                .alignmentH = GFX2DText::kJustify,
                                .cursor = 4,
                                .cropTop = a});
            device->Draw2DText({.text = "odd text\nin lines",
                                .font = font,
                                .style = {.letterSpacing = a, .lineSpacing = b},
                                .min = {-1, -1},
                                .max = {1, 1},
                                .rotation = a,
                                .cropBottom = b});
        }
    }
    // More than fits into one draw.
    for (int i = 0; i < 5000; ++i)
        device->Draw2DRectangle(
            {.min = {-1, -1}, .max = {1, 1}, .color = GFXColor(0x00800000u | uint32_t(i == 4999) * 255)});
    device->Draw2DEnd();
    EXPECT_TRUE(IsColor(ReadPixels(), 0x00FF00FF));
}

}  // namespace
}  // namespace Corvane::EngineCore
