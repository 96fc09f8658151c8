#include "EngineCore/LowLevel/Core/ImageUtils.h"

#define STB_DXT_STATIC
#define STB_DXT_IMPLEMENTATION
#include <stb/stb_dxt.h>

#include "EngineCore/LowLevel/Core/ImageCodec.h"

namespace Corvane::EngineCore {

using ImageCodec::Read;

namespace {

constexpr uint32_t kDataOffset = 128;
constexpr uint32_t kDDS = 0x20534444;  // "DDS "
constexpr uint32_t kDDZ = 0x205A4444;  // "DDZ "
/// No zlib stream grows more than this when it is inflated.
constexpr uint64_t kMostInflation = 1032;

enum PixelFlags : uint32_t { kAlphaPixels = 0x1, kFourCharacterCode = 0x4, kPlainRGB = 0x40 };

ImageUtils::Format ReadFormat(const uint8_t* data) {
    const uint32_t flags = Read<uint32_t>(data + 80), code = Read<uint32_t>(data + 84),
                   depth = Read<uint32_t>(data + 88);
    if (flags & kPlainRGB) {
        if (flags & kAlphaPixels) return depth == 32 ? ImageUtils::kARGB : ImageUtils::kNoFormat;
        return depth == 24 ? ImageUtils::kRGB : ImageUtils::kNoFormat;
    }
    if (!(flags & kFourCharacterCode)) return ImageUtils::kNoFormat;
    switch (code) {
        case 0x31545844:
            return ImageUtils::kDXT1;
        case 0x33545844:
            return ImageUtils::kDXT3;
        case 0x35545844:
            return ImageUtils::kDXT5;
        default:
            return ImageUtils::kNoFormat;
    }
}

/// The four colours of a block. With `threeColors`, blocks may say that their last colour is black.
void ReadPalette(const uint8_t* block, bool threeColors, uint32_t palette[4]) {
    const uint16_t first = Read<uint16_t>(block), second = Read<uint16_t>(block + 2);
    const uint32_t a = ImageCodec::ExpandR5G6B5(first), b = ImageCodec::ExpandR5G6B5(second);
    palette[0] = a;
    palette[1] = b;
    palette[2] = palette[3] = 0;
    const bool hasBlack = threeColors && first <= second;
    for (uint32_t shift = 0; shift < 24; shift += 8) {
        const uint32_t channelA = a >> shift & 255, channelB = b >> shift & 255;
        if (hasBlack) {
            palette[2] |= (channelA + channelB) / 2 << shift;
        } else {
            palette[2] |= (2 * channelA + channelB) / 3 << shift;
            palette[3] |= (channelA + 2 * channelB) / 3 << shift;
        }
    }
}

void DecodeDXT1Block(const uint8_t* block, uint32_t texels[16]) {
    uint32_t palette[4];
    ReadPalette(block, true, palette);
    const uint32_t indices = Read<uint32_t>(block + 4);
    for (uint32_t i = 0; i < 16; ++i) texels[i] = palette[indices >> 2 * i & 3];
}

void DecodeDXT3Block(const uint8_t* block, uint32_t texels[16]) {
    uint32_t palette[4];
    ReadPalette(block + 8, false, palette);
    const uint64_t alphas = Read<uint64_t>(block);
    const uint32_t indices = Read<uint32_t>(block + 12);
    for (uint32_t i = 0; i < 16; ++i)
        texels[i] = palette[indices >> 2 * i & 3] | uint32_t(alphas >> 4 * i & 15) * 17 << 24;
}

void DecodeDXT5Block(const uint8_t* block, uint32_t texels[16]) {
    const uint32_t first = block[0], second = block[1];
    uint32_t alphas[8] = {first, second, 0, 0, 0, 0, 0, 255};
    const uint32_t steps = first > second ? 7 : 5;
    for (uint32_t i = 1; i < steps; ++i) alphas[i + 1] = ((steps - i) * first + i * second) / steps;

    uint32_t palette[4];
    ReadPalette(block + 8, false, palette);
    const uint64_t alphaIndices = Read<uint64_t>(block) >> 16;
    const uint32_t indices = Read<uint32_t>(block + 12);
    for (uint32_t i = 0; i < 16; ++i)
        texels[i] = palette[indices >> 2 * i & 3] | alphas[alphaIndices >> 3 * i & 7] << 24;
}

}  // namespace

bool ImageUtils::ReadHeaderInfosDDS(const uint8_t* data, uint32_t size, Header& header) {
    if (!data || size < kDataOffset) return false;
    const uint32_t magic = Read<uint32_t>(data);
    if (magic != kDDS && magic != kDDZ) return false;

    header = {};
    header.format = ReadFormat(data);
    if (header.format == kNoFormat) return false;
    header.height = Read<uint32_t>(data + 12);
    header.width = Read<uint32_t>(data + 16);
    header.mipCount = Read<uint32_t>(data + 28);
    header.bytesPerPixel = header.format == kRGB || header.format == kDXT1 ? 3 : 4;
    header.dataOffset = kDataOffset;
    return ImageCodec::CheckLevels(header, (size - kDataOffset) * (magic == kDDZ ? kMostInflation : 1));
}

bool ImageUtils::DecompressDDS(const uint8_t* data, uint32_t size, const Header& header, uint8_t* pixels) {
    Header own;
    if (!pixels || !ReadHeaderInfosDDS(data, size, own) || own != header || Read<uint32_t>(data) != kDDS)
        return false;
    const uint8_t* source = data + own.dataOffset;
    switch (own.format) {
        case kRGB:
            return Convert(own.width, own.height, source, kBGR, pixels, kRGB);
        case kARGB:
            return Convert(own.width, own.height, source, kBGRA, pixels, kRGBA);
        default:
            return DecompressLevel(own.format, own.width, own.height, source, size - own.dataOffset, pixels);
    }
}

bool ImageUtils::CompressLevel(Format format, uint32_t width, uint32_t height, const uint8_t* source,
                               uint8_t* destination) {
    const bool isDXT = format == kDXT1 || format == kDXT3 || format == kDXT5;
    if (!source || !destination || !isDXT || !ImageCodec::IsValidSize(width, height)) return false;
    const uint32_t bytesPerPixel = format == kDXT1 ? 3 : 4;
    for (uint32_t y = 0; y < height; y += 4) {
        for (uint32_t x = 0; x < width; x += 4) {
            // Blocks at the edges of small pictures repeat their last pixels.
            uint8_t texels[16][4];
            for (uint32_t i = 0; i < 16; ++i) {
                const uint32_t column = std::min(x + i % 4, width - 1), row = std::min(y + i / 4, height - 1);
                texels[i][3] = 255;
                std::memcpy(texels[i], source + (size_t(row) * width + column) * bytesPerPixel,
                            bytesPerPixel);
            }
            if (format == kDXT3) {
                for (uint32_t i = 0; i < 16; i += 2)
                    *destination++ = uint8_t((texels[i][3] + 8) / 17 | (texels[i + 1][3] + 8) / 17 << 4);
            }
            stb_compress_dxt_block(destination, texels[0], format == kDXT5, STB_DXT_NORMAL);
            destination += format == kDXT5 ? 16 : 8;
        }
    }
    return true;
}

void ImageCodec::DecodeDXT(ImageUtils::Format format, uint32_t width, uint32_t height, const uint8_t* source,
                           uint8_t* destination) {
    if (format == ImageUtils::kDXT1) DecodeBlocks<3, 8, DecodeDXT1Block>(width, height, source, destination);
    if (format == ImageUtils::kDXT3) DecodeBlocks<4, 16, DecodeDXT3Block>(width, height, source, destination);
    if (format == ImageUtils::kDXT5) DecodeBlocks<4, 16, DecodeDXT5Block>(width, height, source, destination);
}

}  // namespace Corvane::EngineCore
