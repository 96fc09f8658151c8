#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"

#include <gmock/gmock.h>

#include <cstring>

#include "tests/Support/TextureTest.h"

namespace Corvane::EngineCore {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using Testing::Picture;

class GFXRenderTargetTest : public Testing::TextureTest {
protected:
    /// Red, with a green rectangle.
    void DrawRectangle(int x, int y, int width, int height) {
        glDisable(GL_SCISSOR_TEST);
        device->Clear(true, true, true, GFXColor(0xFF0000FF));
        glEnable(GL_SCISSOR_TEST);
        glScissor(x, y, width, height);
        device->Clear(true, true, true, GFXColor(0x00FF00FF));
        glDisable(GL_SCISSOR_TEST);
    }
    GFXRenderTarget& GetTarget() { return *device->GetDefaultRenderTarget(); }
};

TEST_F(GFXRenderTargetTest, CopiesToTextures) {
    for (const bool hasAlpha : {false, true}) {
        // One texture is larger than the surface in one direction, the other one has its size.
        for (const auto& [width, height] : {std::pair{64, 256}, {kWidth, kHeight}}) {
            const Ref<GFXTexture> texture = GFXTexture::CreateTemporary();
            if (hasAlpha)
                texture->CreateColor32(uint16_t(width), uint16_t(height), GFXTexture::kRenderTarget);
            else
                texture->CreateColor24(uint16_t(width), uint16_t(height), GFXTexture::kRenderTarget);
            DrawRectangle(5, 10, 20, 30);
            ASSERT_TRUE(GetTarget().CopyToTexture(texture));
            EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
            const Picture picture = Draw(texture, std::min(width, kWidth), std::min(height, kHeight));
            EXPECT_EQ(picture.At(5, 11), 0x00FF00FF);
            EXPECT_EQ(picture.At(4, 11), 0xFF0000FF);
            EXPECT_TRUE(IsColor(Draw(texture, 8, 8, kAlpha), 0xFFFFFFFF));
        }
    }
    const Ref<GFXTexture> depth = GFXTexture::CreateTemporary();
    depth->CreateDepth16(16, 16, GFXTexture::kRenderTarget);
    EXPECT_FALSE(GetTarget().CopyToTexture(depth));
    EXPECT_FALSE(GetTarget().CopyToTexture(GFXTexture::CreateTemporary()));
    EXPECT_FALSE(GetTarget().CopyToTexture(nullptr));
}

TEST_F(GFXRenderTargetTest, CopiesToPixelBuffers) {
    DrawRectangle(300, 5, 20, 1);
    for (const auto format : {GFXPixelBuffer::kRGB, GFXPixelBuffer::kRGBA}) {
        const Ref<GFXPixelBuffer> buffer = GFXPixelBuffer::Create(60, format);
        const uint32_t size = buffer->GetBytesPerPixel();
        ASSERT_TRUE(buffer->Lock(GFXBuffer::kReadWrite));
        std::memset(buffer->GetLocked(), 7, 60 * size);
        buffer->Unlock();
        // The surface has 20 columns left.
        ASSERT_TRUE(GetTarget().CopyToPixelBuffer(buffer, 300, 4, 100, 2));
        ASSERT_TRUE(buffer->Lock(GFXBuffer::kRead, 19));
        const uint8_t* pixels = buffer->GetLocked();
        EXPECT_THAT(std::vector(pixels, pixels + 3), ElementsAre(255, 0, 0));
        EXPECT_THAT(std::vector(pixels + size, pixels + size + 3), ElementsAre(0, 255, 0));
        EXPECT_EQ(pixels[21 * size], 7) << "beyond what was asked for";
        EXPECT_FALSE(GetTarget().CopyToPixelBuffer(buffer, 300, 0, 20, 4)) << "more than the buffer holds";
        EXPECT_FALSE(GetTarget().CopyToPixelBuffer(buffer, kWidth, 0, 1, 1));
        EXPECT_FALSE(buffer->Lock(GFXBuffer::kRead, 50, 11));
    }
    EXPECT_FALSE(GetTarget().CopyToPixelBuffer(nullptr, 0, 0, 1, 1));
    EXPECT_FALSE(GFXPixelBuffer::Create(10, GFXPixelBuffer::PixelFormat(5)));
    for (const auto& [format, size] :
         {std::pair(GFXPixelBuffer::kOther24, 3u), {GFXPixelBuffer::kOther32, 4u}}) {
        const Ref<GFXPixelBuffer> buffer = GFXPixelBuffer::Create(10, format);
        ASSERT_TRUE(buffer);
        EXPECT_EQ(buffer->GetBytesPerPixel(), size);
        EXPECT_TRUE(buffer->Lock(GFXBuffer::kWrite));
        EXPECT_FALSE(GetTarget().CopyToPixelBuffer(buffer, 0, 0, 2, 2)) << "the GL has no such pixels";
    }
    log.Take();
    EXPECT_FALSE(GFXPixelBuffer::Create(0, GFXPixelBuffer::kRGB)->Lock(GFXBuffer::kRead));
    EXPECT_THAT(log.Take(), ElementsAre(Pair(Log::kDebug, "Locking an empty pixel buffer")));
}

TEST_F(GFXRenderTargetTest, FollowsItsWindow) {
    EXPECT_FALSE(GetTarget().Resize(kWidth, kHeight));
    EXPECT_TRUE(GetTarget().Resize(100, 50));
    device->SetupViewport(1);
    // The GL counts from the window's lower left corner.
    EXPECT_EQ(GetContext().viewport, (GFXDeviceContext::Viewport{0, kHeight - 50, 100, 50}));
    GetTarget().Reposition(3, 4);
    EXPECT_EQ(GetTarget().GetX(), 3);
    EXPECT_EQ(GetTarget().GetY(), 4);
}

TEST_F(GFXRenderTargetTest, RenderMapsFitTheFrameBuffer) {
    const auto map = Ref<GFXRenderMap>::Adopt(
        static_cast<GFXRenderMap*>(factory.CreateTemporaryResource(Resource::kRenderMap)));
    const struct {
        uint16_t desiredWidth, desiredHeight, width, height, side;
    } rows[] = {{512, 512, 800, 480, 256}, {128, 1024, 800, 480, 128}, {300, 300, 800, 480, 256},
                {0, 300, 800, 480, 1},     {512, 512, 64, 0, 1},       {4096, 4096, 4096, 4096, 1024},
                {64, 64, 800, 480, 64}};
    device->EditCapabilities().maxTextureSize = 1024;
    for (const auto& row : rows) {
        map->SetDesiredWidth(row.desiredWidth);
        map->SetDesiredHeight(row.desiredHeight);
        EXPECT_TRUE(map->AdjustSizeToFrameBuffer(row.width, row.height));
        EXPECT_EQ(map->GetColorTexture()->GetWidth(), row.side);
        EXPECT_EQ(map->GetColorTexture()->GetHeight(), row.side);
        EXPECT_NE(map->GetRenderToTextureObject(), 0u);
    }
    log.Take();
    EXPECT_TRUE(map->AdjustSizeToDesiredSize());
    EXPECT_THAT(log.Take(), IsEmpty()) << "it has that size";
    map->SetDesiredWidth(32);
    EXPECT_TRUE(map->AdjustSizeToDesiredSize());
    EXPECT_THAT(log.Take(),
                ElementsAre(Pair(Log::kRendering, "Resized RenderMap : 32x32 (desired : 32x64)")));

    // What is drawn into it is opaque, also when the GL had to make it again.
    for (const bool isRestored : {false, true}) {
        if (isRestored) device->HandleGraphicContextLoss();
        ASSERT_TRUE(device->EnableRenderToTexture(map->GetRenderToTextureObject()));
        DrawRectangle(0, 0, 16, 32);
        device->DisableRenderToTexture();
        const Picture picture = Draw(map->GetColorTexture(), 32, 32);
        EXPECT_EQ(picture.At(15, 31), 0x00FF00FF);
        EXPECT_EQ(picture.At(16, 31), 0xFF0000FF);
        EXPECT_TRUE(IsColor(Draw(map->GetColorTexture(), 32, 32, kAlpha), 0xFFFFFFFF));
    }

    device->EditCapabilities().renderToTexture = false;
    map->SetDesiredWidth(16);
    EXPECT_TRUE(map->AdjustSizeToDesiredSize()) << "it can be copied into";
    EXPECT_EQ(map->GetRenderToTextureObject(), 0u);
}

TEST_F(GFXRenderTargetTest, RenderMapsAreNoLargerThanPixelMaps) {
    const auto map = Ref<GFXRenderMap>::Adopt(
        static_cast<GFXRenderMap*>(factory.CreateTemporaryResource(Resource::kRenderMap)));
    map->SetDesiredWidth(65535);
    map->SetDesiredHeight(65535);
    device->EditCapabilities().maxTextureSize = 16384;
    EXPECT_TRUE(map->AdjustSizeToDesiredSize());
    EXPECT_EQ(map->GetColorTexture()->GetWidth(), 4096);
}

TEST_F(GFXRenderTargetTest, RenderMapFilesKeepTheDesiredSize) {
    folder.Write("Resources/RenderMaps/x", "");
    const auto create = [this] {
        return Ref<GFXRenderMap>::Adopt(
            static_cast<GFXRenderMap*>(factory.CreatePersistantResource(Resource::kRenderMap, "Map")));
    };
    Ref<GFXRenderMap> map = create();
    map->SetDesiredWidth(1000);
    map->SetDesiredHeight(20);
    ASSERT_TRUE(map->Save());
    map = nullptr;
    map = create();
    EXPECT_TRUE(map->Load());
    EXPECT_EQ(map->GetDesiredWidth(), 1000);
    EXPECT_EQ(map->GetDesiredHeight(), 20);
    folder.Write("Resources/RenderMaps/Map.rmp", folder.Read("Resources/RenderMaps/Map.rmp").substr(0, 14));
    EXPECT_FALSE(map->Load());
}

}  // namespace
}  // namespace Corvane::EngineCore
