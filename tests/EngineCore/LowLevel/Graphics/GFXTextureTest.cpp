#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>

#include "EngineCore/LowLevel/Core/Compressor.h"
#include "tests/Support/TextureTest.h"

namespace Corvane::EngineCore {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using Testing::Picture;

std::string ReadTestFile(const std::string& name) {
    std::ifstream file(CORVANE_TEST_DATA "/Images/" + name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

std::string ToString(const Buffer& buffer) {
    return {reinterpret_cast<const char*>(buffer.GetData()), buffer.GetSize()};
}

/// A picture of one colour, given as 0xRRGGBB.
std::string MakeTGA(uint32_t width, uint32_t height, uint32_t color) {
    std::string pixels;
    for (uint32_t i = 0; i < width * height; ++i)
        pixels += {char(color >> 16), char(color >> 8), char(color)};
    Buffer file;
    ImageUtils::CompressTGA(width, height, 3, reinterpret_cast<const uint8_t*>(pixels.data()), file, true);
    return ToString(file);
}

std::string MakeJPG(uint32_t width, uint32_t height, uint32_t color) {
    std::string pixels;
    for (uint32_t i = 0; i < width * height; ++i)
        pixels += {char(color >> 16), char(color >> 8), char(color)};
    Buffer file;
    ImageUtils::CompressJPG(width, height, 3, reinterpret_cast<const uint8_t*>(pixels.data()), file, 90);
    return ToString(file);
}

/// DXT1 levels of one colour each, in 5, 6 and 5 bits.
std::string MakeDDS(uint32_t side, std::initializer_list<uint16_t> levelColors) {
    std::string file(128, '\0');
    const auto set = [&](size_t offset, uint32_t value) { std::memcpy(&file[offset], &value, 4); };
    std::memcpy(file.data(), "DDS ", 4);
    set(8, 0x80000);
    set(12, side);
    set(16, side);
    set(20, side * side / 2);
    set(28, uint32_t(levelColors.size()));
    set(80, 4);
    std::memcpy(&file[84], "DXT1", 4);
    for (const uint16_t color : levelColors) {
        const uint32_t blocks = (side + 3) / 4 * ((side + 3) / 4);
        for (uint32_t i = 0; i < blocks; ++i) {
            file += {char(color), char(color >> 8), char(color), char(color >> 8), 0, 0, 0, 0};
        }
        side = std::max(side / 2, 1u);
    }
    return file;
}

std::string MakeDDZ(std::string dds) {
    Buffer packed;
    const std::string texels = dds.substr(128);
    Compressor::CompressZLIB(reinterpret_cast<const uint8_t*>(texels.data()), uint32_t(texels.size()),
                             packed);
    dds[2] = 'Z';
    return dds.substr(0, 128) + ToString(packed);
}

/// ETC1 or, of 8 texels or more a side, PVRTC with 4 bits.
std::string MakePVR(uint8_t pixelType, uint32_t side, const std::string& block) {
    std::string file(52, '\0');
    const auto set = [&](size_t offset, uint32_t value) { std::memcpy(&file[offset], &value, 4); };
    set(4, side);
    set(8, side);
    set(16, pixelType);
    set(44, 0x21525650);
    for (uint32_t i = 0; i < side * side / 16; ++i) file += block;
    return file;
}

class GFXTextureTest : public Testing::TextureTest {
protected:
    void Write(const std::string& name, const std::string& content) {
        folder.Write("Resources/Textures/" + name, content);
    }
};

/// What all pictures in the data folder show: cells of 3 x 3 pixels, counted from the bottom left.
Picture MakePicture(int width, int height, Testing::TextureTest::Channels channels) {
    Picture picture{width, height, {}};
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            const uint32_t column = x / 3, row = y / 3, alpha = 255 - column * 20;
            picture.pixels.push_back(channels == Testing::TextureTest::kAlpha
                                         ? alpha * 0x01010100 | 0xFF
                                         : (column * 20) << 24 | (row * 45) << 16 |
                                               (255 - (column + row) * 15) << 8 | 0xFF);
        }
    }
    return picture;
}

/// The average over all channels but alpha.
double GetDifference(const Picture& a, const Picture& b) {
    double sum = 0;
    for (size_t i = 0; i < a.pixels.size(); ++i) {
        for (int shift = 8; shift < 32; shift += 8)
            sum += std::abs(int(a.pixels[i] >> shift & 255) - int(b.pixels[i] >> shift & 255));
    }
    return sum / double(a.pixels.size() * 3);
}

TEST_F(GFXTextureTest, FilesOfEveryFormatShowTheirPicture) {
    struct Row {
        const char* file;
        const char* extension;
        int width;
        int height;
        bool hasAlpha;
        /// On average. Lossy formats, and pictures that are stretched to powers of two, lose some sharpness.
        double difference;
        ImageUtils::Format format;
    };
    const Row rows[] = {
        {"Plain24.dds", "dds", 22, 14, false, 0, ImageUtils::kRGB},
        {"Plain32.dds", "dds", 22, 14, true, 0, ImageUtils::kRGBA},
        {"DXT1.dds", "dds", 22, 14, false, 15, ImageUtils::kDXT1},
        {"DXT5.dds", "dds", 22, 14, true, 15, ImageUtils::kDXT5},
        {"ETC1.pvr", "etc", 32, 16, false, 15, ImageUtils::kETC1},
        {"PVRTC2.pvr", "pvr", 32, 16, false, 25, ImageUtils::kPVRTC2},
        {"PVRTCA4.pvr", "pvr", 32, 16, true, 15, ImageUtils::kPVRTCA4},
        {"Top24.tga", "tga", 22, 14, false, 10, ImageUtils::kRGB},
        {"RunLength24.tga", "tga", 22, 14, false, 10, ImageUtils::kRGB},
        {"Plain32.tga", "tga", 22, 14, true, 10, ImageUtils::kRGBA},
        {"TopRunLength32.tga", "tga", 22, 14, true, 10, ImageUtils::kRGBA},
        {"Baseline.jpg", "jpg", 22, 14, false, 15, ImageUtils::kRGB},
        {"Progressive.jpg", "jpg", 22, 14, false, 15, ImageUtils::kRGB},
    };
    const GFXCapabilities can = device->GetCapabilities();
    for (const bool unpack : {false, true}) {
        if (unpack) {
            device->EditCapabilities().s3tcTextures = device->EditCapabilities().etc1Textures = false;
            device->EditCapabilities().pvrtcTextures = false;
        }
        for (const Row& row : rows) {
            SCOPED_TRACE(row.file + std::string(unpack ? ", unpacked" : ""));
            const std::string name = row.file + std::string(unpack ? "Unpacked" : "");
            Write(name + "." + row.extension, ReadTestFile(row.file));
            const Ref<GFXTexture> texture = LoadTexture(name.c_str());
            ASSERT_TRUE(texture);
            const bool isPVRTC = row.format >= ImageUtils::kPVRTC2 && row.format <= ImageUtils::kPVRTCA4;
            const bool isNative = row.format < ImageUtils::kDXT1 ||
                                  (!unpack && (row.format == ImageUtils::kETC1 ? can.etc1Textures
                                               : isPVRTC                       ? can.pvrtcTextures
                                                                               : can.s3tcTextures));
            EXPECT_EQ(texture->GetFormat(), isNative       ? row.format
                                            : row.hasAlpha ? ImageUtils::kRGBA
                                                           : ImageUtils::kRGB);
            const Picture colors = Draw(texture, row.width, row.height);
            Save(colors, std::string("-") + row.file + (unpack ? "-unpacked" : ""));
            EXPECT_LE(GetDifference(colors, MakePicture(row.width, row.height, kColors)), row.difference);
            if (!row.hasAlpha) continue;
            const Picture alpha = Draw(texture, row.width, row.height, kAlpha);
            EXPECT_LE(GetDifference(alpha, MakePicture(row.width, row.height, kAlpha)), row.difference);
        }
    }
}

TEST_F(GFXTextureTest, TriesTheFilesInAnOrder) {
    const std::string red = MakeDDS(8, {0xF800}), green = MakeDDS(8, {0x07E0});
    // In ETC1, a block of one colour has the same steps everywhere; these are the smallest ones.
    const std::string blue = MakePVR(0x36, 8, std::string("\x00\x00\xFF\x00\x00\x00\x00\x00", 8));
    const struct {
        const char* extension;
        std::string content;
        uint32_t color;
    } files[] = {
        {"etc", blue, 0x0202FFFF},
        {"ddz", MakeDDZ(red), 0xFF0000FF},
        {"dds", green, 0x00FF00FF},
        {"jpg", MakeJPG(8, 8, 0xFFFF00), 0xFFFF00FF},
        {"tga", MakeTGA(8, 8, 0xFF00FF), 0xFF00FFFF},
    };
    device->EditCapabilities().pvrtcTextures = false;
    const auto loadedColor = [&] {
        const Ref<GFXTexture> texture = LoadTexture("Any");
        return texture ? Draw(texture, 1, 1).At(0, 0) : 0;
    };
    const auto writeAll = [&] {
        for (const auto& file : files) Write(std::string("Any.") + file.extension, file.content);
    };

    writeAll();
    for (const auto& file : files) {
        EXPECT_EQ(loadedColor(), file.color) << file.extension;
        std::filesystem::remove(folder / ("Resources/Textures/Any." + std::string(file.extension)));
    }
    log.Take();
    EXPECT_EQ(loadedColor(), 0u);
    EXPECT_THAT(log.Take(), ElementsAre(Pair(Log::kLoadSave, "Could not load texture 'Any'"),
                                        Pair(Log::kLoadSave, "Cannot load Resource 'Any'")));

    // Without ETC1 in the device, such a file is the last choice.
    writeAll();
    device->EditCapabilities().etc1Textures = false;
    for (const int i : {1, 2, 3, 4, 0}) {
        EXPECT_EQ(loadedColor(), files[i].color) << files[i].extension;
        std::filesystem::remove(folder / ("Resources/Textures/Any." + std::string(files[i].extension)));
    }

    // The override folder comes first, file by file.
    writeAll();
    const Testing::TemporaryFolder other;
    EngineEnvironment::Edit().overridePath = other.GetPath().c_str();
    other.Write("Resources/Textures/Any.ddz", MakeDDZ(green));
    other.Write("Resources/Textures/Any.tga", MakeTGA(8, 8, 0xFFFFFF));
    EXPECT_EQ(loadedColor(), 0x00FF00FFu);
    EngineEnvironment::Edit().overridePath = "";

    // The editor takes the source, unless a newer DDS file was made from it.
    EngineEnvironment::Edit().mode = EngineEnvironment::Mode::kEditor;
    const std::string dds = folder / "Resources/Textures/Any.dds";
    const auto sourceTime = std::filesystem::last_write_time(folder / "Resources/Textures/Any.tga");
    std::filesystem::last_write_time(dds, sourceTime - std::chrono::seconds(1));
    EXPECT_EQ(loadedColor(), 0xFF00FFFFu);
    std::filesystem::last_write_time(dds, sourceTime + std::chrono::seconds(1));
    EXPECT_EQ(loadedColor(), 0x00FF00FFu);
    // Whatever games can show, the editor shows, too.
    std::filesystem::remove(folder / "Resources/Textures/Any.tga");
    for (const int i : {3, 2, 1, 0}) {
        EXPECT_EQ(loadedColor(), files[i].color) << files[i].extension;
        std::filesystem::remove(folder / ("Resources/Textures/Any." + std::string(files[i].extension)));
    }
}

TEST_F(GFXTextureTest, HasItsMipLevels) {
    GFXDeviceContext::Stage& stage = GetContext().stages[0];
    stage.minFilter = GFXDeviceContext::kMinNearestNearestMipmap;

    // Red, green, blue, white: the file's own levels.
    Write("Whole.dds", MakeDDS(8, {0xF800, 0x07E0, 0x001F, 0xFFFF}));
    Ref<GFXTexture> texture = LoadTexture("Whole");
    ASSERT_TRUE(texture);
    EXPECT_EQ(texture->GetMipCount(), 4);
    EXPECT_EQ(Draw(texture, 8, 8).At(0, 0), 0xFF0000FF);
    EXPECT_EQ(Draw(texture, 4, 4).At(0, 0), 0x00FF00FF);
    EXPECT_EQ(Draw(texture, 1, 1).At(0, 0), 0xFFFFFFFF);
    // The GL would draw black without the last ones, which follow from what is there.
    Write("Cut.dds", MakeDDS(8, {0xF800, 0x07E0}));
    texture = LoadTexture("Cut");
    EXPECT_EQ(texture->GetFormat(), ImageUtils::kDXT1);
    EXPECT_EQ(Draw(texture, 8, 8).At(0, 0), 0xFF0000FF);
    EXPECT_EQ(Draw(texture, 2, 2).At(0, 0), 0x00FF00FF);
    EXPECT_EQ(Draw(texture, 1, 1).At(0, 0), 0x00FF00FF);

    // Half black and half white makes grey.
    uint8_t texels[16][8][4];
    std::memset(texels, 0, sizeof texels / 2);
    std::memset(texels[8], 255, sizeof texels / 2);
    ASSERT_TRUE(texture->CreateFromMemory(ImageUtils::kRGBA, GFXTexture::kStatic, 8, 16, texels[0][0],
                                          sizeof texels, true));
    EXPECT_EQ(texture->GetMipCount(), 5);
    EXPECT_TRUE(IsColor(Draw(texture, 1, 1), 0x808080FF));
    EXPECT_EQ(texture->ComputeDeviceMemoryUsed(), 4 * (128 + 32 + 8 + 2 + 1));
    ASSERT_TRUE(texture->CreateFromMemory(ImageUtils::kRGBA, GFXTexture::kStatic, 8, 12, texels[0][0],
                                          sizeof texels, true));
    EXPECT_EQ(texture->GetMipCount(), 1) << "no power of two";
    EXPECT_FALSE(texture->CreateFromMemory(ImageUtils::kRGBA, GFXTexture::kStatic, 8, 32, texels[0][0],
                                           sizeof texels, true))
        << "there are not so many texels";
    EXPECT_EQ(texture->GetWidth(), 0);
}

TEST_F(GFXTextureTest, FilesThatCannotBeUsedAreRefused) {
    const auto change = [](std::string file, size_t offset, uint8_t value) {
        file[offset] = char(value);
        return file;
    };
    const std::string dds = ReadTestFile("Plain32.dds"), tga = MakeTGA(8, 8, 0),
                      etc = ReadTestFile("ETC1.pvr");
    const std::string huge = change(change(dds, 13, 0x40), 17, 0x40);
    const std::string path = folder / "Resources/Textures/";
    const struct {
        const char* file;
        std::string content;
        std::string message;
    } rows[] = {
        {"1.dds", change(dds, 0, 'X'),
         "The file \"" + path + "1.dds\" doesn't appear to be a valid .dds file !"},
        {"2.ddz", dds, "The file \"" + path + "2.ddz\" doesn't appear to be a valid .ddz file !"},
        {"3.dds", change(dds, 88, 16),
         "The file \"" + path + "3.dds\" doesn't appear to be R8G8B8, A8R8G8B8, DXT1, DXT3, or DXT5 !"},
        {"4.dds", dds.substr(0, 200), "The file \"" + path + "4.dds\" is damaged !"},
        {"5.ddz", MakeDDZ(dds).substr(0, 180), "The file \"" + path + "5.ddz\" is damaged !"},
        {"6.dds", huge, "The file \"" + path + "6.dds\" is damaged !"},
        {"7.pvr", etc,
         "The file \"" + path + "7.pvr\" doesn't appear to be compressed using PVRTC2 or PVRTC4 !"},
        {"8.etc", change(etc, 16, 0x18),
         "The file \"" + path + "8.etc\" doesn't appear to be compressed using ETC1 !"},
        {"9.tga", tga.substr(0, 17), "Invalid size image file : '" + path + "9.tga'"},
        {"10.tga", tga.substr(0, 20), "Invalid size image file : '" + path + "10.tga'"},
        {"11.tga", change(tga, 2, 3), "Unknown TGA image format (3) : '" + path + "11.tga'"},
        {"12.tga", change(tga, 16, 16), "Unknown TGA image format (0/16) : '" + path + "12.tga'"},
        {"13.bmp", tga, "Unknown texture file format"},
        {"14.jpg", ReadTestFile("Grey.jpg"), ""},
        {"15.jpg", "\xFF", ""},
        {"16.dds", "", ""},
        {"17.tga", MakeTGA(1, 4096, 0), "Graphic device does not support textures of 1x4096"},
    };
    device->EditCapabilities().maxTextureSize = 2048;
    const Ref<GFXTexture> texture = GFXTexture::CreateTemporary();
    for (const auto& row : rows) {
        SCOPED_TRACE(row.file);
        texture->CreateColor24(4, 4, GFXTexture::kStatic);
        Write(row.file, row.content);
        log.Take();
        EXPECT_FALSE(texture->CreateFromFile((path + row.file).c_str()));
        EXPECT_EQ(texture->GetDeviceTexture(), 0u);
        EXPECT_EQ(texture->GetFormat(), ImageUtils::kNoFormat);
        const auto lines = log.Take();
        if (row.message.empty())
            EXPECT_THAT(lines, IsEmpty());
        else
            EXPECT_THAT(lines, ElementsAre(Pair(testing::_, row.message)));
    }
}

TEST_F(GFXTextureTest, PicturesAreStretchedToPowersOfTwo) {
    Write("Odd.tga", MakeTGA(30, 20, 0x336699));
    log.Take();
    const Ref<GFXTexture> texture = LoadTexture("Odd");
    EXPECT_EQ(texture->GetWidth(), 32);
    EXPECT_EQ(texture->GetHeight(), 32);
    EXPECT_TRUE(IsColor(Draw(texture, 32, 32), 0x336699FF));
    const std::string path = folder / "Resources/Textures/Odd.tga";
    EXPECT_THAT(log.Take(), ElementsAre(Pair(Log::kLoadSave, "Bad texture size (30x20) : '" + path + "'")));
}

TEST_F(GFXTextureTest, DecodesPhotographsInTheBackground) {
    Write("Photo.jpg", MakeJPG(300, 200, 0x4080C0));
    {
        // It can be given back at once, and be loaded again, while it is being decoded.
        factory.Get<GFXTexture>(Resource::kTexture, "Photo");
        const auto texture = factory.Get<GFXTexture>(Resource::kTexture, "Photo");
        ASSERT_TRUE(texture);
        EXPECT_EQ(texture->GetDeviceTexture(), 0u);
        EXPECT_TRUE(texture->Reload());
        while (!texture->FinishLoading()) Thread::Sleep(1);
        EXPECT_EQ(texture->GetWidth(), 512);
        EXPECT_EQ(texture->GetHeight(), 256);
        EXPECT_EQ(texture->GetMipCount(), 10);
        EXPECT_TRUE(IsColor(Draw(texture, 8, 8), 0x4080C0FF, 4));

        // The old picture is shown until there is another one.
        Write("Photo.jpg", MakeJPG(8, 8, 0xC08040));
        EXPECT_TRUE(texture->Reload());
        EXPECT_TRUE(IsColor(Draw(texture, 8, 8), 0x4080C0FF, 4));
        while (!texture->FinishLoading()) Thread::Sleep(1);
        EXPECT_TRUE(IsColor(Draw(texture, 8, 8), 0xC08040FF, 4));
        std::filesystem::remove(folder / "Resources/Textures/Photo.jpg");
        EXPECT_FALSE(texture->Reload());
        EXPECT_EQ(texture->GetDeviceTexture(), 0u);
    }
    while (factory.HasPendingResources()) factory.UpdatePendingResources();

    // The header is whole, the picture is not.
    Write("Cut.jpg", ReadTestFile("Progressive.jpg").substr(0, 500));
    log.Take();
    EXPECT_EQ(LoadTexture("Cut")->GetDeviceTexture(), 0u);
    EXPECT_THAT(log.Take(), ElementsAre(Pair(Log::kLoadSave, "Could not load texture 'Cut'")));
}

TEST_F(GFXTextureTest, UpdatesRectangles) {
    const Ref<GFXTexture> texture = GFXTexture::CreateTemporary();
    ASSERT_TRUE(texture->CreateColor24(4, 4, GFXTexture::kDynamic));
    EXPECT_TRUE(IsColor(Draw(texture, 4, 4), 0xFFFFFFFF));
    const uint8_t red[6 * 3] = {255, 0, 0, 255, 0, 0, 255, 0, 0, 255, 0, 0, 255, 0, 0, 255, 0, 0};
    EXPECT_TRUE(texture->UpdateData(red, 1, 0, 3, 2));
    const Picture picture = Draw(texture, 4, 4);
    EXPECT_EQ(picture.At(0, 0), 0xFFFFFFFF);
    EXPECT_EQ(picture.At(3, 1), 0xFF0000FF);
    EXPECT_EQ(picture.At(3, 2), 0xFFFFFFFF);
    EXPECT_FALSE(texture->UpdateData(red, 2, 0, 3, 2)) << "reaches out of the texture";
    EXPECT_FALSE(texture->UpdateData(red, 0, 3, 3, 2));
}

TEST_F(GFXTextureTest, ComesBackAfterAContextLoss) {
    Write("File.tga", MakeTGA(8, 8, 0x00FF00));
    const Ref<GFXTexture> fromFile = LoadTexture("File");
    const Ref<GFXTexture> made = GFXTexture::CreateTemporary();
    const uint8_t texel[] = {1, 2, 3, 4};
    made->CreateColor32(1, 1, GFXTexture::kStatic, texel);
    device->HandleGraphicContextLoss();
    EXPECT_TRUE(IsColor(Draw(fromFile, 8, 8), 0x00FF00FF));
    EXPECT_TRUE(IsColor(Draw(made, 1, 1), 0xFFFFFFFF)) << "white until its owner fills it again";
}

TEST_F(GFXTextureTest, NothingLoadsWithoutADevice) {
    Write("Any.tga", MakeTGA(8, 8, 0));
    Write("Photo.jpg", MakeJPG(8, 8, 0));
    device->Shutdown();
    log.Take();
    EXPECT_FALSE(LoadTexture("Any"));
    EXPECT_FALSE(LoadTexture("Photo"));
    const auto notInitialized = Pair(Log::kGeneral, "Graphic device not initialized");
    EXPECT_THAT(log.Take(),
                ElementsAre(notInitialized, Pair(Log::kLoadSave, "Cannot load Resource 'Any'"),
                            notInitialized, Pair(Log::kLoadSave, "Cannot load Resource 'Photo'")));
    const Ref<GFXTexture> texture = GFXTexture::CreateTemporary();
    EXPECT_FALSE(texture->CreateColor32(4, 4, GFXTexture::kRenderTarget));
    EXPECT_FALSE(texture->CreateDepth24(4, 4, GFXTexture::kRenderBuffer));
    EXPECT_FALSE(texture->UpdateData(nullptr));
}

}  // namespace
}  // namespace Corvane::EngineCore
