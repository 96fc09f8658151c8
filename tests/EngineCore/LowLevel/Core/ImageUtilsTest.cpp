#include "EngineCore/LowLevel/Core/ImageUtils.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <string>
#include <string_view>
#include <vector>

#include "EngineCore/LowLevel/Core/Crc32.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {

namespace {

using testing::Each;
using testing::ElementsAre;
using Bytes = std::vector<uint8_t>;
using Header = ImageUtils::Header;

/// The picture that all files in the data folder show: cells of 3 x 3 pixels, counted from the bottom left.
Bytes MakePicture(uint32_t width, uint32_t height, uint32_t bytesPerPixel) {
    Bytes pixels;
    for (uint32_t y = 0; y < height; ++y) {
        for (uint32_t x = 0; x < width; ++x) {
            const uint32_t column = x / 3, row = y / 3;
            const uint32_t channels[] = {column * 20, row * 45, 255 - (column + row) * 15, 255 - column * 20};
            pixels.insert(pixels.end(), channels, channels + bytesPerPixel);
        }
    }
    return pixels;
}

Bytes MakeNoise(size_t size) {
    Bytes bytes(size);
    uint32_t state = 1;
    for (uint8_t& byte : bytes) byte = (state = state * 1664525 + 1013904223) >> 24;
    return bytes;
}

Bytes ReadFile(const std::string& name) {
    std::ifstream file(CORVANE_TEST_DATA "/Images/" + name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

Bytes ToBytes(const Buffer& buffer) {
    return {buffer.GetData(), buffer.GetData() + buffer.GetSize()};
}

/// What lossy compression may do to the sharp cells. Upside down, or with red for blue, they are 60 and more
/// away.
constexpr double kLossyDifference = 15;

/// The average over all bytes.
double GetDifference(const Bytes& a, const Bytes& b) {
    if (a.size() != b.size() || a.empty()) return 256;
    double sum = 0;
    for (size_t i = 0; i < a.size(); ++i) sum += std::abs(a[i] - b[i]);
    return sum / double(a.size());
}

using Encoder = bool(uint32_t width, uint32_t height, uint32_t bytesPerPixel, const uint8_t* pixels,
                     Buffer& file);

bool EncodePlainTGA(uint32_t width, uint32_t height, uint32_t bytesPerPixel, const uint8_t* pixels,
                    Buffer& file) {
    return ImageUtils::CompressTGA(width, height, bytesPerPixel, pixels, file, false);
}
bool EncodePackedTGA(uint32_t width, uint32_t height, uint32_t bytesPerPixel, const uint8_t* pixels,
                     Buffer& file) {
    return ImageUtils::CompressTGA(width, height, bytesPerPixel, pixels, file, true);
}
bool EncodeJPG(uint32_t width, uint32_t height, uint32_t bytesPerPixel, const uint8_t* pixels, Buffer& file) {
    return ImageUtils::CompressJPG(width, height, bytesPerPixel, pixels, file, 90);
}

struct Codec {
    const char* ending;
    bool (*readHeader)(const uint8_t* data, uint32_t size, Header& header);
    bool (*decompress)(const uint8_t* data, uint32_t size, const Header& header, uint8_t* pixels);
};

constexpr Codec kCodecs[] = {
    {"tga", ImageUtils::ReadHeaderInfosTGA, ImageUtils::DecompressTGA},
    {"jpg", ImageUtils::ReadHeaderInfosJPG, ImageUtils::DecompressJPG},
    {"bmp", ImageUtils::ReadHeaderInfosBMP, ImageUtils::DecompressBMP},
    {"ppm", ImageUtils::ReadHeaderInfosPPM, ImageUtils::DecompressPPM},
    {"dds", ImageUtils::ReadHeaderInfosDDS, ImageUtils::DecompressDDS},
    {"pvr", ImageUtils::ReadHeaderInfosPVR, ImageUtils::DecompressPVR},
};

const Codec& GetCodec(std::string_view file) {
    const std::string_view ending = file.substr(file.size() - 3);
    return *std::find_if(std::begin(kCodecs), std::end(kCodecs),
                         [&](const Codec& c) { return c.ending == ending; });
}

/// Decodes into exactly the room that the header asks for. Empty for a file that can't be read.
Bytes Decode(const Codec& codec, const Bytes& file, Header& header) {
    if (!codec.readHeader(file.data(), uint32_t(file.size()), header)) return {};
    Bytes pixels(size_t(header.width) * header.height * header.bytesPerPixel);
    return codec.decompress(file.data(), uint32_t(file.size()), header, pixels.data()) ? pixels : Bytes();
}

}  // namespace

struct ImageFile {
    const char* name;
    ImageUtils::Format format;
    uint32_t bytesPerPixel;
    uint32_t mipCount;
    bool isExact;
};

class ImageFileTest : public testing::TestWithParam<ImageFile> {};

TEST_P(ImageFileTest, ShowsThePicture) {
    const ImageFile& expected = GetParam();
    Header header;
    const Bytes pixels = Decode(GetCodec(expected.name), ReadFile(expected.name), header);
    EXPECT_EQ(header.format, expected.format);
    EXPECT_EQ(header.bytesPerPixel, expected.bytesPerPixel);
    EXPECT_EQ(header.mipCount, expected.mipCount);
    EXPECT_LE(GetDifference(pixels, MakePicture(header.width, header.height, header.bytesPerPixel)),
              expected.isExact ? 0 : kLossyDifference);
}

TEST_P(ImageFileTest, IsRefusedWhenItEndsEarly) {
    Bytes file = ReadFile(GetParam().name);
    const size_t half = file.size() / 2;
    while (file.size() > 1) {
        file.pop_back();
        file.shrink_to_fit();  // so that reading past the end is noticed
        Header header;
        const bool isDecoded = !Decode(GetCodec(GetParam().name), file, header).empty();
        ASSERT_FALSE(isDecoded && file.size() <= half) << file.size();
    }
}

TEST_P(ImageFileTest, SurvivesAnyWrongByte) {
    const Codec& codec = GetCodec(GetParam().name);
    Bytes file = ReadFile(GetParam().name);
    for (uint8_t& byte : file) {
        const uint8_t right = byte;
        for (const uint8_t wrong : {0x00, 0x7F, 0x80, 0xFF, right ^ 1}) {
            byte = wrong;
            Header header;
            const Bytes pixels = Decode(codec, file, header);
            ASSERT_LE(pixels.size(), file.size() * 2048);
        }
        byte = right;
    }
}

// Made by other programs; those with bottom rows first say so in their headers, DDS and PVR files cannot.
INSTANTIATE_TEST_SUITE_P(, ImageFileTest,
                         testing::Values(ImageFile{"Top24.tga", ImageUtils::kRGB, 3, 1, true},
                                         ImageFile{"RunLength24.tga", ImageUtils::kRGB, 3, 1, true},
                                         ImageFile{"Plain32.tga", ImageUtils::kRGBA, 4, 1, true},
                                         ImageFile{"TopRunLength32.tga", ImageUtils::kRGBA, 4, 1, true},
                                         ImageFile{"Plain24.bmp", ImageUtils::kRGB, 3, 1, true},
                                         ImageFile{"Masks32.bmp", ImageUtils::kRGBA, 4, 1, true},
                                         ImageFile{"Plain.ppm", ImageUtils::kRGB, 3, 1, true},
                                         ImageFile{"Baseline.jpg", ImageUtils::kRGB, 3, 1, false},
                                         ImageFile{"Progressive.jpg", ImageUtils::kRGB, 3, 1, false},
                                         ImageFile{"Plain24.dds", ImageUtils::kRGB, 3, 1, true},
                                         ImageFile{"Plain32.dds", ImageUtils::kARGB, 4, 1, true},
                                         ImageFile{"DXT1.dds", ImageUtils::kDXT1, 3, 1, false},
                                         ImageFile{"DXT5.dds", ImageUtils::kDXT5, 4, 1, false},
                                         ImageFile{"PVRTC2.pvr", ImageUtils::kPVRTC2, 3, 1, false},
                                         ImageFile{"PVRTCA4.pvr", ImageUtils::kPVRTCA4, 4, 6, false},
                                         ImageFile{"ETC1.pvr", ImageUtils::kETC1, 3, 1, false}),
                         [](const auto& info) {
                             std::string name = info.param.name;
                             std::replace(name.begin(), name.end(), '.', '_');
                             return name;
                         });

TEST(ImageUtilsTest, DecodesEveryModeOfCompressedBlocks) {
    // Noise uses every mode of the blocks. The checksums are those of what other decoders make of it.
    struct {
        ImageUtils::Format format;
        uint32_t width, height, bytesPerPixel, checksum;
    } const cases[] = {
        {ImageUtils::kDXT1, 22, 14, 3, 0xEACE341A},    {ImageUtils::kDXT3, 22, 14, 4, 0x02FBC2BC},
        {ImageUtils::kDXT5, 22, 14, 4, 0xF3B815E6},    {ImageUtils::kPVRTC2, 32, 16, 3, 0x98898413},
        {ImageUtils::kPVRTC4, 32, 16, 3, 0xC9357904},  {ImageUtils::kPVRTCA2, 32, 16, 4, 0x5E805DB2},
        {ImageUtils::kPVRTCA4, 32, 16, 4, 0x4EB8F38C}, {ImageUtils::kPVRTCA2, 8, 8, 4, 0xDB36BB26},
        {ImageUtils::kPVRTCA4, 8, 8, 4, 0x866D274B},   {ImageUtils::kETC1, 32, 16, 3, 0xD363D3F3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "format " << int(c.format) << ", width " << c.width);
        Bytes source = MakeNoise(ImageUtils::GetCompressedSize(c.format, c.width, c.height));
        if (c.format == ImageUtils::kETC1) {
            // Differences between colours could lead out of what is defined.
            for (size_t i = 3; i < source.size(); i += 8) source[i] &= ~2;
        }
        Bytes pixels(c.width * c.height * c.bytesPerPixel);
        const auto size = uint32_t(source.size());
        ASSERT_TRUE(
            ImageUtils::DecompressLevel(c.format, c.width, c.height, source.data(), size, pixels.data()));
        EXPECT_EQ(Crc32::Compute(uint32_t(pixels.size()), pixels.data()), c.checksum);
        EXPECT_FALSE(
            ImageUtils::DecompressLevel(c.format, c.width, c.height, source.data(), size - 1, pixels.data()));
    }
}

TEST(ImageUtilsTest, CompressesDXT) {
    constexpr uint32_t kWidth = 18, kHeight = 7;
    for (const ImageUtils::Format format : {ImageUtils::kDXT1, ImageUtils::kDXT3, ImageUtils::kDXT5}) {
        const uint32_t bytesPerPixel = format == ImageUtils::kDXT1 ? 3 : 4;
        Bytes pixels;
        for (uint32_t i = 0; i < kWidth * kHeight; ++i) {
            const uint8_t channels[] = {uint8_t(i % kWidth * 14), 100, 50, uint8_t(i / kWidth * 40)};
            pixels.insert(pixels.end(), channels, channels + bytesPerPixel);
        }
        Bytes file(ImageUtils::GetCompressedSize(format, kWidth, kHeight)), decoded(pixels.size());
        ASSERT_TRUE(ImageUtils::CompressLevel(format, kWidth, kHeight, pixels.data(), file.data()));
        ASSERT_TRUE(ImageUtils::DecompressLevel(format, kWidth, kHeight, file.data(), uint32_t(file.size()),
                                                decoded.data()));
        for (size_t i = 0; i < pixels.size(); ++i)
            ASSERT_NEAR(decoded[i], pixels[i], 10) << "format " << int(format) << ", byte " << i;
    }
    EXPECT_FALSE(ImageUtils::CompressLevel(ImageUtils::kETC1, 4, 4, Bytes(64).data(), Bytes(64).data()));
}

TEST(ImageUtilsTest, DecompressesR5G6B5) {
    const uint8_t source[] = {0x00, 0xF8, 0xE0, 0x07, 0x1F, 0x00, 0x10, 0x84};
    Bytes pixels(12);
    EXPECT_TRUE(ImageUtils::DecompressR5G6B5(2, 2, source, pixels.data()));
    EXPECT_THAT(pixels, ElementsAre(255, 0, 0, 0, 255, 0, 0, 0, 255, 132, 130, 132));
}

TEST(ImageUtilsTest, RefusesWhatIsNoColorPicture) {
    const Bytes grey = ReadFile("Grey.jpg");
    ASSERT_FALSE(grey.empty());
    Header header;
    EXPECT_FALSE(ImageUtils::ReadHeaderInfosJPG(grey.data(), uint32_t(grey.size()), header));

    Bytes palette = ReadFile("Top24.tga");
    palette[1] = 1;
    EXPECT_FALSE(ImageUtils::ReadHeaderInfosTGA(palette.data(), uint32_t(palette.size()), header));
    for (const Codec& codec : kCodecs) EXPECT_FALSE(codec.readHeader(nullptr, 0, header)) << codec.ending;
}

TEST(ImageUtilsTest, RefusesPixelsOfAnotherSize) {
    const Bytes file = ReadFile("Plain32.tga");
    Header header;
    ASSERT_TRUE(ImageUtils::ReadHeaderInfosTGA(file.data(), uint32_t(file.size()), header));
    header.height = 1;
    Bytes pixels(header.width * 4);
    EXPECT_FALSE(ImageUtils::DecompressTGA(file.data(), uint32_t(file.size()), header, pixels.data()));
}

TEST(ImageUtilsTest, ReadsOnlyTheHeaderOfInflatedFiles) {
    Bytes file = ReadFile("DXT1.dds");
    file[2] = 'Z';
    file.resize(140);  // the levels are a zlib stream now, which may be shorter
    Header header;
    ASSERT_TRUE(ImageUtils::ReadHeaderInfosDDS(file.data(), uint32_t(file.size()), header));
    EXPECT_EQ(header.width, 22u);
    EXPECT_EQ(header.format, ImageUtils::kDXT1);
    Bytes pixels(22 * 14 * 3);
    EXPECT_FALSE(ImageUtils::DecompressDDS(file.data(), uint32_t(file.size()), header, pixels.data()));
}

TEST(ImageUtilsTest, CountsTheMipLevelsThatAreThere) {
    Bytes file = ReadFile("DXT1.dds");
    const uint32_t width = 8, height = 4, count = 200;
    std::copy_n(reinterpret_cast<const uint8_t*>(&height), 4, &file[12]);
    std::copy_n(reinterpret_cast<const uint8_t*>(&width), 4, &file[16]);
    std::copy_n(reinterpret_cast<const uint8_t*>(&count), 4, &file[28]);
    Header header;
    // 8 x 4 takes two blocks, each smaller level one.
    for (const auto& [blocks, levels] : {std::pair(2u, 1u), {3u, 2u}, {5u, 4u}, {9u, 4u}}) {
        ASSERT_TRUE(ImageUtils::ReadHeaderInfosDDS(file.data(), 128 + blocks * 8, header));
        EXPECT_EQ(header.mipCount, levels) << blocks;
    }
    EXPECT_FALSE(ImageUtils::ReadHeaderInfosDDS(file.data(), 128 + 8, header));
}

TEST(ImageUtilsTest, RunLengthPacketsCrossRowsAndThePicturesEnd) {
    // 3 x 2 pixels: a raw packet of two, a run of three, and a run that is longer than the rest.
    const Bytes file = {0, 0, 10, 0, 0, 0, 0, 0,    0, 0, 0, 0,    3,  0,  2, 0, 24, 0,  //
                        1, 1, 2,  3, 4, 5, 6, 0x82, 7, 8, 9, 0x85, 10, 11, 12};
    Header header;
    EXPECT_THAT(Decode(kCodecs[0], file, header),
                ElementsAre(3, 2, 1, 6, 5, 4, 9, 8, 7, 9, 8, 7, 9, 8, 7, 12, 11, 10));
}

TEST(ImageUtilsTest, ReadsBackWhatItEncodes) {
    struct {
        const char* name;
        uint32_t bytesPerPixel;
        Encoder* encode;
    } const cases[] = {
        {"plain 24 tga", 3, EncodePlainTGA},    {"plain 32 tga", 4, EncodePlainTGA},
        {"packed 24 tga", 3, EncodePackedTGA},  {"packed 32 tga", 4, EncodePackedTGA},
        {"24 bmp", 3, ImageUtils::CompressBMP}, {"24 ppm", 3, ImageUtils::CompressPPM},
    };
    constexpr uint32_t kWidth = 301, kHeight = 5;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // One row has longer runs, another longer stretches without any than a packet can hold.
        Bytes pixels = MakePicture(kWidth, kHeight, c.bytesPerPixel);
        const size_t pitch = kWidth * c.bytesPerPixel;
        std::fill_n(pixels.begin(), pitch, 77);
        const Bytes noise = MakeNoise(pitch);
        std::copy(noise.begin(), noise.end(), pixels.begin() + pitch);

        Buffer file;
        file.AddData(3, "abc");
        ASSERT_TRUE(c.encode(kWidth, kHeight, c.bytesPerPixel, pixels.data(), file));
        EXPECT_EQ(std::string(reinterpret_cast<const char*>(file.GetData()), 3), "abc");
        file.RemoveLeft(3);
        Header header;
        EXPECT_EQ(Decode(GetCodec(c.name), ToBytes(file), header), pixels);
    }
}

TEST(ImageUtilsTest, EncodesJPEG) {
    const Bytes pixels = MakePicture(30, 15, 3);
    Buffer good, poor;
    ASSERT_TRUE(ImageUtils::CompressJPG(30, 15, 3, pixels.data(), good, 95));
    ASSERT_TRUE(ImageUtils::CompressJPG(30, 15, 3, pixels.data(), poor, 20));
    EXPECT_LT(poor.GetSize(), good.GetSize());
    Header header;
    EXPECT_LE(GetDifference(Decode(GetCodec("jpg"), ToBytes(good), header), pixels), kLossyDifference);
}

TEST(ImageUtilsTest, EncodersRefuseWhatTheyCantWrite) {
    const Bytes pixels = MakePicture(4, 4, 4);
    for (Encoder* encode :
         {EncodePlainTGA, EncodePackedTGA, EncodeJPG, ImageUtils::CompressBMP, ImageUtils::CompressPPM}) {
        Buffer file;
        file.AddData(3, "abc");
        EXPECT_FALSE(encode(4, 4, 2, pixels.data(), file));
        EXPECT_FALSE(encode(4, 4, 3, nullptr, file));
        EXPECT_FALSE(encode(0, 4, 3, pixels.data(), file));
        EXPECT_FALSE(encode(4, 100000, 3, pixels.data(), file));
        EXPECT_EQ(file.GetSize(), 3u);
    }
}

TEST(ImageUtilsTest, LeavesAlphaOutOfFilesThatHaveNone) {
    const Bytes pixels = MakePicture(5, 4, 4);
    for (const auto& [ending, encode] :
         {std::pair("bmp", &ImageUtils::CompressBMP), {"ppm", &ImageUtils::CompressPPM}}) {
        Buffer file;
        ASSERT_TRUE(encode(5, 4, 4, pixels.data(), file));
        Header header;
        EXPECT_EQ(Decode(GetCodec(ending), ToBytes(file), header), MakePicture(5, 4, 3)) << ending;
    }
}

TEST(ImageUtilsTest, WritesTGAFiles) {
    const Testing::TemporaryFolder folder;
    const uint8_t pixels[] = {1, 2, 3, 1, 2, 3, 4, 5, 6};
    const std::string header("\0\0\x0A\0\0\0\0\0\0\0\0\0\3\0\1\0\x18\0", 18);
    ASSERT_TRUE(ImageUtils::WriteTGA((folder / "a.tga").c_str(), 3, 1, 3, pixels, true));
    EXPECT_EQ(folder.Read("a.tga"), header + std::string("\x81\3\2\1\0\6\5\4", 8));
    ASSERT_TRUE(ImageUtils::WriteTGA((folder / "a.tga").c_str(), 3, 1, 3, pixels, true, true));
    EXPECT_EQ(folder.Read("a.tga"), header + std::string("\x81\1\2\3\0\4\5\6", 8));
}

TEST(ImageUtilsTest, ConvertsInPlace) {
    struct {
        ImageUtils::Format from, to;
        Bytes expected;
    } const cases[] = {
        {ImageUtils::kRGB, ImageUtils::kRGBA, {1, 2, 3, 255, 4, 5, 6, 255}},
        {ImageUtils::kBGR, ImageUtils::kARGB, {255, 3, 2, 1, 255, 6, 5, 4}},
        {ImageUtils::kRGB, ImageUtils::kBGR, {3, 2, 1, 6, 5, 4, 7, 8}},
        {ImageUtils::kRGBA, ImageUtils::kRGB, {1, 2, 3, 5, 6, 7, 7, 8}},
        {ImageUtils::kRGBA4, ImageUtils::kBGRA, {3, 2, 1, 4, 7, 6, 5, 8}},
        {ImageUtils::kARGB, ImageUtils::kABGR4, {1, 4, 3, 2, 5, 8, 7, 6}},
        {ImageUtils::kABGR, ImageUtils::kBGR, {2, 3, 4, 6, 7, 8, 7, 8}},
        {ImageUtils::kBGRA, ImageUtils::kBGRA4, {1, 2, 3, 4, 5, 6, 7, 8}},
    };
    for (const auto& c : cases) {
        Bytes pixels = {1, 2, 3, 4, 5, 6, 7, 8};
        EXPECT_TRUE(ImageUtils::Convert(2, 1, pixels.data(), c.from, pixels.data(), c.to));
        EXPECT_EQ(pixels, c.expected) << int(c.from) << " to " << int(c.to);
    }
    Bytes pixels(8);
    EXPECT_FALSE(
        ImageUtils::Convert(2, 1, pixels.data(), ImageUtils::kRGB, pixels.data(), ImageUtils::kDXT1));
    EXPECT_FALSE(
        ImageUtils::Convert(0, 1, pixels.data(), ImageUtils::kRGB, pixels.data(), ImageUtils::kRGBA));
    EXPECT_FALSE(ImageUtils::Convert(2, 1, nullptr, ImageUtils::kRGB, pixels.data(), ImageUtils::kRGBA));
}

TEST(ImageUtilsTest, ResamplesByAveragesAndInterpolation) {
    const auto resample = [](const Bytes& source, uint32_t sourceWidth, uint32_t width, uint32_t height,
                             uint32_t bytesPerPixel = 1) {
        Bytes result(width * height * bytesPerPixel);
        const auto sourceHeight = uint32_t(source.size() / bytesPerPixel / sourceWidth);
        EXPECT_TRUE(ImageUtils::Resample(sourceWidth, sourceHeight, bytesPerPixel, source.data(), width,
                                         height, result.data()));
        return result;
    };
    EXPECT_THAT(resample({0, 100, 10, 20, 200, 100, 30, 40}, 4, 2, 1), ElementsAre(100, 25));
    EXPECT_THAT(resample({0, 90, 30}, 3, 2, 1), ElementsAre(30, 50));
    EXPECT_THAT(resample({0, 100}, 2, 4, 1), ElementsAre(0, 25, 75, 100));
    EXPECT_THAT(resample({0, 100}, 1, 1, 4), ElementsAre(0, 25, 75, 100));
    EXPECT_THAT(resample({0, 9, 100, 59}, 1, 1, 1, 2), ElementsAre(50, 34));
    EXPECT_THAT(resample(Bytes(33 * 21 * 3, 255), 33, 64, 7, 3), Each(255));

    Bytes pixels(16);
    EXPECT_FALSE(ImageUtils::Resample(2, 2, 4, pixels.data(), 0, 1, pixels.data()));
    EXPECT_FALSE(ImageUtils::Resample(0, 2, 4, pixels.data(), 1, 1, pixels.data()));
}

TEST(ImageUtilsTest, FlipsRowsOrPixels) {
    Bytes pixels = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
    EXPECT_TRUE(ImageUtils::Flip(2, 3, 2, pixels.data(), true));
    EXPECT_THAT(pixels, ElementsAre(9, 10, 11, 12, 5, 6, 7, 8, 1, 2, 3, 4));
    EXPECT_TRUE(ImageUtils::Flip(3, 2, 2, pixels.data(), false));
    EXPECT_THAT(pixels, ElementsAre(5, 6, 11, 12, 9, 10, 3, 4, 1, 2, 7, 8));
}

TEST(ImageUtilsTest, DecodesJPEGFilesOnAThread) {
    const Bytes file = ReadFile("Baseline.jpg");
    const auto decode = [&](size_t fileSize, uint32_t width, uint32_t height) {
        Buffer data;
        data.AddData(uint32_t(fileSize), file.data());
        ImageUtils::JPGDecompressor decompressor(std::move(data), width, height);
        EXPECT_TRUE(decompressor.Start());
        decompressor.Wait();
        const uint8_t* pixels = decompressor.GetPixels();
        return pixels ? Bytes(pixels, pixels + width * height * 3) : Bytes();
    };
    const Bytes picture = MakePicture(22, 14, 3);
    EXPECT_LE(GetDifference(decode(file.size(), 22, 14), picture), kLossyDifference);

    Bytes enlarged(32 * 16 * 3);
    ASSERT_TRUE(ImageUtils::Resample(22, 14, 3, picture.data(), 32, 16, enlarged.data()));
    EXPECT_LE(GetDifference(decode(file.size(), 32, 16), enlarged), kLossyDifference);

    EXPECT_TRUE(decode(file.size() / 2, 32, 16).empty());
}

TEST(ImageUtilsTest, JPEGFilesMayNotTakeForEver) {
    // Each scan costs the time of a whole picture, and this one is there a hundred times.
    Bytes file = ReadFile("Progressive.jpg");
    constexpr uint8_t kScan[] = {0xFF, 0xDA};
    const auto last = std::find_end(file.begin(), file.end(), kScan, kScan + 2);
    const Bytes scan(last, file.end() - 2);
    Header header;
    ASSERT_TRUE(ImageUtils::ReadHeaderInfosJPG(file.data(), uint32_t(file.size()), header));
    Bytes pixels(header.width * header.height * 3);
    const auto decodes = [&] {
        return ImageUtils::DecompressJPG(file.data(), uint32_t(file.size()), header, pixels.data());
    };
    EXPECT_TRUE(decodes());
    for (int i = 0; i < 100; ++i) file.insert(file.end() - 2, scan.begin(), scan.end());
    EXPECT_FALSE(decodes());
}

}  // namespace Corvane::EngineCore
