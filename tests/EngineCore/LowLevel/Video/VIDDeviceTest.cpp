#include "EngineCore/LowLevel/Video/VIDDevice.h"

#include <gmock/gmock.h>

#include <chrono>
#include <functional>

#include "tests/Support/FakeCamera.h"
#include "tests/Support/TextureTest.h"

namespace Corvane::EngineCore {
namespace {

using testing::ElementsAre;
using Testing::FakeCamera;
using Bytes = std::vector<uint8_t>;

TEST(VIDDeviceThreadTest, ConvertsPixelsInEveryDirection) {
    using Thread = VIDDeviceThread;
    struct Row {
        Bytes picture;
        Thread::Converter* toRGB24;
        Thread::Converter* toRGB32;
        Bytes pixels;
    };
    // Two rows of two pixels.
    const Row kRows[] = {
        {{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12},
         Thread::RGB24ToRGB24,
         Thread::RGB24ToRGB32,
         {3, 2, 1, 6, 5, 4, 9, 8, 7, 12, 11, 10}},
        {{0x00, 0xF8, 0x1F, 0x00, 0xE0, 0x07, 0x21, 0x08},
         Thread::RGB16ToRGB24,
         Thread::RGB16ToRGBA32,
         {248, 0, 0, 0, 0, 248, 0, 252, 0, 8, 4, 8}},
        // White and black, then two reds, of which one is dark.
        {{235, 128, 16, 128, 81, 90, 40, 240},
         Thread::YUY2ToRGB24,
         Thread::YUY2ToRGBA32,
         {254, 254, 254, 0, 0, 0, 254, 0, 0, 206, 0, 0}},
    };
    for (const Row& row : kRows) {
        for (int flips = 0; flips < 4; ++flips) {
            Bytes expected24, expected32;
            for (int i = 0; i < 4; ++i) {
                const auto pixel = row.pixels.begin() + 3 * (i ^ flips);
                expected24.insert(expected24.end(), pixel, pixel + 3);
                expected32.insert(expected32.end(), pixel, pixel + 3);
                expected32.push_back(77);
            }
            Bytes pixels24(12), pixels32(16, 77);
            const auto size = uint32_t(row.picture.size());
            row.toRGB24(row.picture.data(), size, pixels24.data(), flips & 1, flips & 2, 2);
            row.toRGB32(row.picture.data(), size, pixels32.data(), flips & 1, flips & 2, 2);
            EXPECT_EQ(pixels24, expected24) << flips;
            EXPECT_EQ(pixels32, expected32) << flips;
        }
    }
}

class VIDDeviceTest : public Testing::TextureTest {
protected:
    static constexpr uint16_t kSide = 32;

    void SetUp() override {
        TextureTest::SetUp();
        if (!device) GTEST_SKIP();
        m_map = GFXPixelMap::Create();
        m_video.wishes.rate = 60;
        ASSERT_TRUE(m_map->Resize(kSide + 8, kSide + 8));
    }
    void TearDown() override {
        m_video.Shutdown();
        m_map = nullptr;
        TextureTest::TearDown();
    }

    /// The top is red and blue, what is below it green.
    static Bytes GetColor(uint32_t x, uint32_t y) {
        if (y >= kSide / 2) return {0, 255, 0};
        return x < kSide / 2 ? Bytes{255, 0, 0} : Bytes{0, 0, 255};
    }
    template <typename Write>
    static std::string MakePicture(Write write, size_t padding = 0) {
        std::string picture;
        for (uint32_t y = 0; y < kSide; ++y) {
            for (uint32_t x = 0; x < kSide; ++x) write(picture, GetColor(x, y), x);
            picture.append(padding, '?');
        }
        return picture;
    }
    /// Like those of many cameras, it relies on tables that everybody knows.
    static std::string MakeJPEG() {
        Bytes pixels;
        for (uint32_t y = kSide; y-- > 0;) {
            for (uint32_t x = 0; x < kSide; ++x) {
                for (const uint8_t part : GetColor(x, y)) pixels.push_back(part);
            }
        }
        Buffer file;
        EXPECT_TRUE(ImageUtils::CompressJPG(kSide, kSide, 3, pixels.data(), file, 100));
        std::string picture(reinterpret_cast<const char*>(file.GetData()), file.GetSize());
        for (size_t table; (table = picture.find("\xFF\xC4")) != std::string::npos;)
            picture.erase(table, 2 + uint8_t(picture[table + 2]) * 256 + uint8_t(picture[table + 3]));
        return picture;
    }

    /// Runs frames until something is so.
    bool RunUntil(const std::function<bool()>& isSo) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
        while (!isSo() && std::chrono::steady_clock::now() < end) {
            Thread::Sleep(1);
            m_video.Update();
        }
        return isSo();
    }
    /// Whether a pixel of the map is about that colour.
    bool HasColor(uint32_t x, uint32_t y, const Bytes& color) const {
        const GFXPixelMap::Pixel& pixel = m_map->GetPixels()[y * m_map->GetWidth() + x];
        const auto isNear = [](int a, int b) { return std::abs(a - b) < 16; };
        return isNear(pixel.red, color[0]) && isNear(pixel.green, color[1]) && isNear(pixel.blue, color[2]) &&
               pixel.alpha == 255;
    }

    VIDDevice m_video;
    Ref<GFXPixelMap> m_map;
};

TEST_F(VIDDeviceTest, ShowsWhatEachKindOfCameraSends) {
    struct Row {
        uint32_t code;
        std::string picture;
        uint32_t rowSize;
    };
    const Row kRows[] = {
        {V4L2_PIX_FMT_YUYV, MakePicture([](std::string& picture, const Bytes& color, uint32_t x) {
             const Bytes light = color[0]   ? Bytes{81, 90, 240}
                                 : color[1] ? Bytes{145, 54, 34}
                                            : Bytes{41, 240, 110};
             picture += char(light[0]);
             picture += char(light[1 + x % 2]);
         }),
         2 * kSide},
        {V4L2_PIX_FMT_BGR24,
         MakePicture(
             [](std::string& picture, const Bytes& color, uint32_t) {
                 picture.append({char(color[2]), char(color[1]), char(color[0])});
             },
             10),
         3 * kSide + 10},
        {V4L2_PIX_FMT_RGB565, MakePicture([](std::string& picture, const Bytes& color, uint32_t) {
             picture += char((color[1] & 0x1C) << 3 | color[2] >> 3);
             picture += char((color[0] & 0xF8) | color[1] >> 5);
         }),
         2 * kSide},
        {V4L2_PIX_FMT_MJPEG, MakeJPEG(), 0},
    };
    for (const Row& row : kRows) {
        FakeCamera camera(row.code, kSide, kSide, row.rowSize);
        camera.Show(row.picture);
        EXPECT_THAT(m_video.GetCaps(), ElementsAre("Test camera"));
        ASSERT_TRUE(m_video.CaptureToPixelMapStart(m_map)) << row.code;
        EXPECT_EQ(camera.GetRate(), 60);
        for (const bool flips : {true, false}) {
            m_video.CaptureSetHorizontalFlip(flips);
            const int left = flips ? kSide - 4 : 4;
            EXPECT_TRUE(RunUntil([&] { return HasColor(left, kSide - 4, {255, 0, 0}); })) << row.code;
            EXPECT_TRUE(HasColor(kSide - left, kSide - 4, {0, 0, 255})) << row.code;
            EXPECT_TRUE(HasColor(4, 4, {0, 255, 0})) << row.code;
        }
        m_video.CaptureToPixelMapStop();
        EXPECT_FALSE(camera.IsFilming());
    }
    EXPECT_EQ(m_map->GetPixels()[kSide].alpha, 0);
}

TEST_F(VIDDeviceTest, FilmsWhileSomebodyWatches) {
    uint16_t width, height;
    EXPECT_FALSE(m_video.CaptureToTextureAddRef());
    FakeCamera camera(V4L2_PIX_FMT_MJPEG, 640, 360);
    EXPECT_TRUE(m_video.CaptureToTextureAddRef());
    EXPECT_TRUE(m_video.CaptureToTextureAddRef());
    // It has no smaller pictures.
    ASSERT_TRUE(m_video.CaptureGetTexture());
    EXPECT_EQ(m_video.CaptureGetTexture()->GetWidth(), 320);
    EXPECT_EQ(m_video.CaptureGetTexture()->GetHeight(), 180);
    m_video.Pause(true);
    EXPECT_FALSE(camera.IsFilming());
    EXPECT_TRUE(m_video.CaptureGetTexture());
    m_video.Pause(false);
    m_video.CaptureToTextureRelease();
    EXPECT_TRUE(m_video.CaptureToPixelMapStart(m_map));
    m_video.CaptureToTextureRelease();
    EXPECT_TRUE(camera.IsFilming());
    EXPECT_FALSE(m_video.CaptureGetTexture());
    m_video.CaptureSetHorizontalFlip(false);
    m_video.Reset();
    EXPECT_FALSE(camera.IsFilming());
    EXPECT_TRUE(m_video.CaptureGetHorizontalFlip());
    EXPECT_FALSE(m_video.CaptureGetImageSize(width, height));
    EXPECT_EQ(width, 0);
    EXPECT_THAT(log.Take(), testing::IsEmpty());
}

TEST_F(VIDDeviceTest, SaysOnceThatACameraIsBusyOrGone) {
    const auto isSaid = [](const char* reason) {
        return ElementsAre(testing::Pair(Log::kGeneral, std::string("The camera can't be used: ") + reason));
    };
    FakeCamera camera(V4L2_PIX_FMT_RGB565, kSide, kSide);
    camera.Show(std::string(2 * kSide * kSide, '\xFF'));
    camera.Fail(EBUSY);
    for (int i = 0; i < 3; ++i) EXPECT_FALSE(m_video.CaptureToPixelMapStart(m_map));
    EXPECT_THAT(log.Take(), isSaid("Device or resource busy"));

    camera.Fail(0);
    EXPECT_TRUE(m_video.CaptureToTextureAddRef());
    EXPECT_TRUE(m_video.CaptureToPixelMapStart(m_map));
    EXPECT_TRUE(RunUntil([&] { return HasColor(0, 0, {255, 255, 255}); }));
    camera.Fail(ENODEV);
    EXPECT_TRUE(RunUntil([&] { return !m_video.CaptureGetPixelMap(); }));
    EXPECT_FALSE(m_video.CaptureGetTexture());
    EXPECT_THAT(log.Take(), isSaid("No such device"));

    // Whoever was watching sees it when it is back.
    camera.Fail(0);
    EXPECT_TRUE(m_video.CaptureToTextureAddRef());
    m_video.CaptureToTextureRelease();
    EXPECT_TRUE(m_video.CaptureGetTexture());
    m_video.CaptureToTextureRelease();
    EXPECT_FALSE(camera.IsFilming());
}

}  // namespace
}  // namespace Corvane::EngineCore
