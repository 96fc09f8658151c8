#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

#include <SDL.h>
#include <gmock/gmock.h>

#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"
#include "tests/EngineCore/LowLevel/Graphics/GFXDevice/TestProgram.h"
#include "tests/Support/Clock.h"
#include "tests/Support/DeviceTest.h"
#include "tests/Support/GLCalls.h"

namespace Corvane::EngineCore {
namespace {

using testing::ElementsAre;
using testing::Pair;

TEST(GFXCapabilitiesTest, VendorsAndExtensions) {
    struct Row {
        const char* text;
        uint32_t vendor;
        bool dynamicBuffers;
    };
    const Row rows[] = {{"NVIDIA Corporation", 7, true},
                        {"ATI Technologies Inc.", 2, false},
                        {"Qualcomm", 2, false},
                        {"Imagination Technologies", 10, false},
                        {"Samsung Electronics", 12, false},
                        {"Broadcom", 13, true},
                        {"Mesa/X.org", 0, false},
                        {nullptr, 0, false}};
    for (const Row& row : rows) {
        GFXCapabilities can;
        can.SetVendor(row.text);
        EXPECT_EQ(can.vendor, row.vendor) << row.text;
        EXPECT_EQ(can.dynamicHardwareBuffers, row.dynamicBuffers) << row.text;
    }
    GFXCapabilities can;
    can.SetExtensions("GL_OES_depth_texture_cube_map GL_IMG_texture_compression_pvrtc");
    EXPECT_TRUE(can.depthTextures) << "a longer name begins with it";
    EXPECT_TRUE(can.pvrtcTextures);
    EXPECT_FALSE(can.s3tcTextures);
    can.SetExtensions(nullptr);
    EXPECT_FALSE(can.depthTextures);
}

TEST(GFXDeviceWithoutGLTest, NothingCrashes) {
    GFXDevice device;
    EXPECT_FALSE(device.Init({0, 0, 100, 100, false, nullptr}));
    EXPECT_FALSE(device.IsInitialized());
    EXPECT_FALSE(device.BeginScene(true));
    EXPECT_FALSE(device.EndScene());
    device.Clear(true, true, true);
    device.DrawPrimitives();
    device.Swap();
    device.HandleGraphicContextLoss();
    uint32_t name = 5;
    const uint32_t texel = 0;
    EXPECT_FALSE(device.CreateHardwareTexture2D(name, ImageUtils::kRGBA, 1, 1, 1, &texel, 4));
    EXPECT_EQ(name, 0u);
    EXPECT_FALSE(device.EnableRenderToTexture(1));
    const Ref<GFXVertexBuffer> buffer = GFXVertexBuffer::Create(GFXVertexBuffer::kPC, GFXBuffer::kStatic, 3);
    EXPECT_TRUE(buffer->Lock(GFXBuffer::kWrite));
    buffer->Unlock();
    EXPECT_EQ(buffer->GetDeviceBuffer(), 0u);
}

class GFXDeviceTest : public Testing::DeviceTest {
protected:
    /// Draws in the unit square of the lower left, in units of the window.
    void Use(const TestProgram& program, GFXColor color = GFXColor(0xFF0000FF)) {
        GFXDeviceContext& context = GetContext();
        context.linkedProgram = &program;
        context.projectionMatrix.CreateOrtho({0, 0}, {1, 1}, -1, 1);
        context.material.emissive = color;
        for (int i = 0; i < 2; ++i) context.stages[i].texture = CreateTexture(1, 1, {0xFFFFFFFF});
    }
    uint32_t CreateTexture(uint32_t width, uint32_t height, std::vector<uint32_t> texels) {
        uint32_t name;
        EXPECT_TRUE(device->CreateHardwareTexture2D(name, ImageUtils::kRGBA, width, height, 1, texels.data(),
                                                    texels.size() * 4));
        return name;
    }
    /// Positions at (x, y), with the same texture coordinates.
    static Ref<GFXVertexBuffer> MakeVertices(GFXBuffer::Usage usage, std::initializer_list<Vector2> places) {
        Ref<GFXVertexBuffer> buffer =
            GFXVertexBuffer::Create(GFXVertexBuffer::kPT, usage, uint32_t(places.size()));
        buffer->Lock(GFXBuffer::kWrite);
        uint32_t i = 0;
        for (const Vector2& place : places) {
            buffer->GetLocked<Vector3>(GFXVertexBuffer::kPosition, i) = {place.x, place.y, 0};
            buffer->GetLocked<Vector2>(GFXVertexBuffer::kTexCoord0, i++) = place;
        }
        buffer->Unlock();
        return buffer;
    }
    void Draw(GFXVertexBuffer* vertices, GFXIndexBuffer* indices, GFXDevice::PrimitiveType type) {
        const auto stream = [vertices](GFXVertexBuffer::Component component) {
            return GFXDeviceContext::Stream{vertices->GetDeviceBuffer() ? nullptr : vertices->GetData(),
                                            vertices->GetDeviceBuffer(), vertices->GetStride(),
                                            size_t(vertices->GetOffset(component))};
        };
        GetContext().streams[GFXDeviceContext::kPositionStream] = stream(GFXVertexBuffer::kPosition);
        GetContext().streams[GFXDeviceContext::kTexCoord0Stream] = stream(GFXVertexBuffer::kTexCoord0);
        device->SetVertexSource(vertices);
        device->SetIndexSource(indices);
        device->SetPrimitiveType(type);
        device->DrawPrimitives();
    }
    /// Which quarters of the window are red, from the lower left counter-clockwise.
    std::string GetRedQuarters() {
        const Testing::Picture picture = ReadPixels();
        std::string quarters;
        for (const auto& [x, y] : {std::pair{1, 1}, {3, 1}, {3, 3}, {1, 3}}) {
            const uint32_t color = picture.At(x * kWidth / 4, y * kHeight / 4);
            quarters += color == 0xFF0000FF ? 'x' : color == 0x000000FF ? '.' : '?';
        }
        return quarters;
    }
};

TEST_F(GFXDeviceTest, DrawsFromDeviceAndClientMemory) {
    const TestProgram program;
    for (const bool dynamicBuffers : {true, false}) {
        device->EditCapabilities().dynamicHardwareBuffers = dynamicBuffers;
        for (const GFXBuffer::Usage usage : {GFXBuffer::kStatic, GFXBuffer::kDynamic}) {
            device->Clear(true, true, true);
            Use(program);
            // The fan covers the lower half; the indices show its right quarter only.
            const Ref<GFXVertexBuffer> fan = MakeVertices(usage, {{0, 0}, {1, 0}, {1, 0.5f}, {0, 0.5f}});
            EXPECT_EQ(fan->GetDeviceBuffer() != 0, usage == GFXBuffer::kStatic || dynamicBuffers);
            Draw(fan, nullptr, GFXDevice::kTriangleFan);
            EXPECT_EQ(GetRedQuarters(), "xx..");

            device->Clear(true, true, true);
            const Ref<GFXVertexBuffer> grid =
                MakeVertices(usage, {{0, 0}, {0.5f, 0}, {1, 0}, {1, 0.5f}, {0.5f, 0.5f}, {1, 1}, {0.5f, 1}});
            const Ref<GFXIndexBuffer> indices = GFXIndexBuffer::Create(2, usage, 12);
            const uint16_t numbers[] = {1, 2, 3, 1, 3, 4, 4, 3, 5, 4, 5, 6};
            indices->Lock(GFXBuffer::kWrite);
            std::memcpy(indices->GetLocked(), numbers, sizeof numbers);
            indices->Unlock();
            Draw(grid, indices, GFXDevice::kTriangleList);
            EXPECT_EQ(GetRedQuarters(), ".xx.");
            device->Clear(true, true, true);
            indices->SetDrawCount(6);
            Draw(grid, indices, GFXDevice::kTriangleList);
            EXPECT_EQ(GetRedQuarters(), ".x..");
        }
    }
}

TEST_F(GFXDeviceTest, RefusesWhatTheGLCantDraw) {
    const TestProgram program;
    Use(program);
    device->Clear(true, true, true);
    const Ref<GFXVertexBuffer> fan = MakeVertices(GFXBuffer::kStatic, {{0, 0}, {1, 0}, {1, 1}, {0, 1}});
    Draw(fan, GFXIndexBuffer::Create(4, GFXBuffer::kStatic, 3), GFXDevice::kTriangleList);
    Draw(fan, nullptr, GFXDevice::PrimitiveType(5));
    EXPECT_THAT(log.Take(), ElementsAre(Pair(Log::kRendering, "Bad Index Size"),
                                        Pair(Log::kRendering, "Unknown Primitive Type")));
    EXPECT_EQ(GetRedQuarters(), "....");
}

TEST_F(GFXDeviceTest, LaterWritesReachTheDevice) {
    const TestProgram program;
    Use(program);
    device->EditCapabilities().dynamicHardwareBuffers = true;
    const Ref<GFXVertexBuffer> fan =
        MakeVertices(GFXBuffer::kStatic, {{0, 0}, {0.5f, 0}, {0.5f, 0.5f}, {0, 0.5f}});
    // Each of these must leave the device with the whole content.
    const std::function<void()> changes[] = {
        [&] {
            fan->Lock(GFXBuffer::kWrite, 1, 2);
            fan->GetLocked<Vector3>(GFXVertexBuffer::kPosition, 0).x = 1;
            fan->GetLocked<Vector3>(GFXVertexBuffer::kPosition, 1).x = 1;
            fan->Unlock();
        },
        [&] { fan->ChangeUsage(GFXBuffer::kDynamic); },
        [&] { fan->Resize(5), fan->Resize(4); },
        [&] { device->HandleGraphicContextLoss(), Use(program); },
    };
    for (const auto& change : changes) {
        change();
        device->Clear(true, true, true);
        Draw(fan, nullptr, GFXDevice::kTriangleFan);
        EXPECT_EQ(GetRedQuarters(), "xx..");
    }
}

TEST_F(GFXDeviceTest, UploadsTexturesWithoutGaps) {
    const TestProgram program;
    Use(program, GFXColor(0xFFFFFFFF));
    // Rows of 9 bytes: the GL would look for the next row at the 12th.
    const uint8_t texels[] = {255, 0, 0, 0, 255, 0, 0, 0, 255, 255, 255, 0, 0, 255, 255, 255, 0, 255};
    uint32_t name;
    ASSERT_TRUE(device->CreateHardwareTexture2D(name, ImageUtils::kRGB, 3, 2, 1, texels, sizeof texels));
    GetContext().stages[0].texture = name;
    const Ref<GFXVertexBuffer> fan = MakeVertices(GFXBuffer::kStatic, {{0, 0}, {1, 0}, {1, 1}, {0, 1}});
    Draw(fan, nullptr, GFXDevice::kTriangleFan);
    const auto read = [&] {
        std::vector<uint32_t> colors;
        const Testing::Picture picture = ReadPixels();
        for (int y = 1; y < 4; y += 2) {
            for (int x = 1; x < 6; x += 2) colors.push_back(picture.At(x * kWidth / 6, y * kHeight / 4) >> 8);
        }
        return colors;
    };
    EXPECT_THAT(read(), ElementsAre(0xFF0000, 0x00FF00, 0x0000FF, 0xFFFF00, 0x00FFFF, 0xFF00FF));

    const uint8_t gray[] = {128, 128, 128};
    EXPECT_TRUE(device->UpdateHardwareTexture2D(name, 0, 1, 1, 1, 1, gray, ImageUtils::kRGB));
    EXPECT_FALSE(device->UpdateHardwareTexture2D(name, 0, 1, 1, 1, 1, gray, ImageUtils::kBGR));
    Draw(fan, nullptr, GFXDevice::kTriangleFan);
    EXPECT_THAT(read(), ElementsAre(0xFF0000, 0x00FF00, 0x0000FF, 0xFFFF00, 0x808080, 0xFF00FF));
}

TEST_F(GFXDeviceTest, RefusesTexturesThatDontFit) {
    GFXCapabilities& can = device->EditCapabilities();
    can.maxTextureSize = 64;
    can.s3tcTextures = false;
    const std::vector<uint8_t> data(64 * 64 * 4);
    struct Row {
        const char* what;
        ImageUtils::Format format;
        uint32_t width, height, levels;
        size_t size;
        bool fits;
    };
    const Row rows[] = {
        {"as large as can be", ImageUtils::kRGBA, 64, 64, 1, data.size(), true},
        {"too large", ImageUtils::kRGB, 65, 1, 1, data.size(), false},
        {"no size", ImageUtils::kRGB, 0, 1, 1, data.size(), false},
        {"a byte too few", ImageUtils::kRGB, 2, 2, 1, 11, false},
        {"too few for the last level", ImageUtils::kRGB, 2, 2, 2, 14, false},
        {"no levels for a side that is no power of two", ImageUtils::kRGB, 3, 2, 2, 18, true},
        {"an order that the GL doesn't know", ImageUtils::kBGRA, 2, 2, 1, 16, false},
        {"compressed in a way that the GPU doesn't know", ImageUtils::kDXT1, 4, 4, 1, 8, false},
        {"a depth format that the GL doesn't know", ImageUtils::kDepth24, 4, 4, 1, data.size(), false},
    };
    for (const Row& row : rows) {
        uint32_t name = 1;
        EXPECT_EQ(device->CreateHardwareTexture2D(name, row.format, row.width, row.height, row.levels,
                                                  data.data(), row.size),
                  row.fits)
            << row.what;
        EXPECT_EQ(name != 0, row.fits) << row.what;
    }
    can.nonPowerOfTwoTextures = false;
    uint32_t name;
    EXPECT_FALSE(device->CreateHardwareTexture2D(name, ImageUtils::kRGB, 3, 2, 1, data.data(), data.size()));
}

TEST_F(GFXDeviceTest, LevelSizes) {
    struct Row {
        ImageUtils::Format format;
        uint32_t width, height;
        size_t size;
    };
    const Row rows[] = {{ImageUtils::kRGB, 3, 5, 45},        {ImageUtils::kDXT1, 5, 4, 16},
                        {ImageUtils::kDXT5, 1, 1, 16},       {ImageUtils::kPVRTC4, 8, 8, 32},
                        {ImageUtils::kPVRTCA4, 16, 16, 128}, {ImageUtils::kPVRTC2, 16, 16, 64},
                        {ImageUtils::kETC1, 9, 1, 24},       {ImageUtils::kBGR, 4, 4, 0}};
    for (const Row& row : rows) {
        EXPECT_EQ(GFXDevice::GetTextureLevelSize(row.format, row.width, row.height), row.size)
            << int(row.format);
    }
}

TEST_F(GFXDeviceTest, ShowsEachPictureOnce) {
    const int count = Testing::GetSwapCount();
    device->Clear(true, true, true);
    device->Swap();
    EXPECT_EQ(Testing::GetSwapCount(), count + 1);
    device->Swap();
    EXPECT_EQ(Testing::GetSwapCount(), count + 1) << "the one before would come back";
    device->Clear(true, true, true);
    device->Swap();
    EXPECT_EQ(Testing::GetSwapCount(), count + 2);
}

TEST_F(GFXDeviceTest, ScenesDontNest) {
    device->SetClearColor(GFXColor(0x0000FFFF));
    ASSERT_TRUE(device->BeginScene(true));
    EXPECT_TRUE(IsColor(ReadPixels(), 0x0000FFFF));
    EXPECT_FALSE(device->BeginScene(true));
    EXPECT_TRUE(device->IsInScene());
    const Ref<GFXVertexBuffer> buffer = GFXVertexBuffer::Create(GFXVertexBuffer::kPC, GFXBuffer::kStatic, 3);
    device->SetVertexSource(buffer);
    EXPECT_EQ(buffer->GetRefCount(), 2u);
    EXPECT_TRUE(device->EndScene());
    EXPECT_EQ(buffer->GetRefCount(), 1u);
    EXPECT_FALSE(device->EndScene());
}

TEST_F(GFXDeviceTest, TimeRunsFromTheConstruction) {
    EXPECT_EQ(device->GetTime(), 0);
    constexpr double kHundredDays = 100 * 24 * 3600, kFrame = 0.02;
    const Testing::TimeLeap days(kHundredDays);
    device->Swap();
    const double first = device->GetTime();
    EXPECT_GE(first, kHundredDays);
    const Testing::TimeLeap frame(kFrame);
    EXPECT_EQ(device->GetTime(), first);
    device->Swap();
    EXPECT_GE(device->GetTime(), first + kFrame);
    EXPECT_LT(device->GetTime(), first + 0.5) << "it moves on in small steps";
}

TEST_F(GFXDeviceTest, ViewportIsThePartOfTheRenderTarget) {
    GFXRenderTarget* target = device->GetRenderTarget();
    target->viewportOffset = {0.5f, 0.25f};
    target->viewportScale = {0.25f, 0.5f};
    device->SetupViewport(2);
    EXPECT_EQ(GetContext().viewport, (GFXDeviceContext::Viewport{160, 60, 80, 120}));
    EXPECT_FLOAT_EQ(device->GetAspectRatio(), 3);
    device->SetViewportRotation(-90);
    device->SetupViewport(2);
    EXPECT_FLOAT_EQ(device->GetAspectRatio(), 1 / 3.f);
    target->viewportScale = {0, 0};
    device->SetupViewport(1);
    EXPECT_EQ(device->GetAspectRatio(), 1);
}

class FrameBufferTest : public GFXDeviceTest {
protected:
    void SetUp() override {
        GFXDeviceTest::SetUp();
        if (!device) return;
        ASSERT_TRUE(
            color.CreateDeviceData(ImageUtils::kRGBA, GFXSurface::kRenderTarget, 64, 32, 1, nullptr, 0));
        ASSERT_TRUE(
            depth.CreateDeviceData(ImageUtils::kDepth24, GFXSurface::kRenderBuffer, 64, 32, 1, nullptr, 0));
    }
    void TearDown() override {
        color.DestroyDeviceData();
        depth.DestroyDeviceData();
        GFXDeviceTest::TearDown();
    }
    static GLuint GetBound() {
        GLint name;
        glGetIntegerv(GL_FRAMEBUFFER_BINDING, &name);
        return GLuint(name);
    }

    GFXSurface color;
    GFXSurface depth;
};

TEST_F(FrameBufferTest, DrawsIntoATextureAndWithIt) {
    uint32_t object;
    ASSERT_TRUE(device->CreateRenderToTextureObject(&color, &depth, &object));
    const TestProgram program;
    for (const char* what : {"at first", "after the context was lost"}) {
        SCOPED_TRACE(what);
        ASSERT_TRUE(device->EnableRenderToTexture(object));
        device->Clear(true, true, false);
        EXPECT_EQ(GetContext().viewport.width, 64);
        EXPECT_EQ(GetContext().viewport.height, 32);
        Use(program);
        GetContext().SetRenderState(GFXDeviceContext::kDepthTest, 1);
        Draw(MakeVertices(GFXBuffer::kStatic, {{0, 0}, {0.5f, 0}, {0.5f, 1}, {0, 1}}), nullptr,
             GFXDevice::kTriangleFan);
        device->DisableRenderToTexture();
        EXPECT_EQ(GetBound(), 0u);

        device->Clear(true, true, true);
        EXPECT_EQ(GetContext().viewport.width, kWidth);
        Use(program, GFXColor(0xFFFFFFFF));
        GetContext().stages[0].texture = color.GetDeviceTexture();
        Draw(MakeVertices(GFXBuffer::kStatic, {{0, 0}, {1, 0}, {1, 1}, {0, 1}}), nullptr,
             GFXDevice::kTriangleFan);
        EXPECT_EQ(GetRedQuarters(), "x..x");

        device->HandleGraphicContextLoss();
    }
    device->DestroyRenderToTextureObject(&object);
    EXPECT_EQ(object, 0u);
}

TEST_F(FrameBufferTest, RefusesWhatItCantDrawInto) {
    GFXSurface empty;
    uint32_t object = 7;
    EXPECT_FALSE(device->CreateRenderToTextureObject(&color, nullptr, &object));
    EXPECT_EQ(object, 0u);
    EXPECT_FALSE(device->CreateRenderToTextureObject(nullptr, &depth, &object)) << "nobody could read it";
    EXPECT_FALSE(device->CreateRenderToTextureObject(&empty, &depth, &object));
    EXPECT_FALSE(device->CreateRenderToFramebufferObject(nullptr, &depth, &object));
    EXPECT_TRUE(log.Take().empty());

    GFXSurface gray;
    if (!gray.CreateDeviceData(ImageUtils::kDepth16, GFXSurface::kRenderTarget, 64, 32, 1, nullptr, 0)) {
        GTEST_SKIP() << "no depth textures";
    }
    EXPECT_FALSE(device->CreateRenderToTextureObject(&gray, &depth, &object)) << "depth is no colour";
    EXPECT_THAT(log.Take(), ElementsAre(Pair(Log::kRendering, "GL_FRAMEBUFFER_INCOMPLETE_ATTACHMENT")));
    EXPECT_EQ(object, 0u);
    EXPECT_FALSE(device->EnableRenderToTexture(object));
    EXPECT_EQ(GetBound(), 0u);
    EXPECT_TRUE(device->CreateRenderToTextureObject(nullptr, &gray, &object)) << "but it can be sampled";
    device->DestroyRenderToTextureObject(&object);
}

TEST_F(FrameBufferTest, AFrameDoesNotGoIntoATextureUnderWay) {
    uint32_t texture, frame;
    ASSERT_TRUE(device->CreateRenderToTextureObject(&color, &depth, &texture));
    ASSERT_TRUE(device->CreateRenderToFramebufferObject(&color, &depth, &frame));
    ASSERT_TRUE(device->EnableRenderToTexture(texture));
    GLuint bound = GetBound();
    EXPECT_FALSE(device->EnableRenderToFramebuffer(frame));
    EXPECT_EQ(GetBound(), bound);
    device->DisableRenderToTexture();

    // The other way round, the frame comes back.
    ASSERT_TRUE(device->EnableRenderToFramebuffer(frame));
    bound = GetBound();
    ASSERT_TRUE(device->EnableRenderToTexture(texture));
    device->DisableRenderToTexture();
    EXPECT_EQ(GetBound(), bound);
    device->DisableRenderToFramebuffer();
    EXPECT_EQ(GetBound(), 0u);
    device->DestroyRenderToTextureObject(&texture);
    device->DestroyRenderToFramebufferObject(&frame);
}

}  // namespace
}  // namespace Corvane::EngineCore
