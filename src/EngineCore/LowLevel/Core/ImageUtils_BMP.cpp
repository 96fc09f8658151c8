#include "EngineCore/LowLevel/Core/ImageUtils.h"

#include <cstdlib>

#include "EngineCore/LowLevel/Core/ImageCodec.h"

namespace Corvane::EngineCore {

using ImageCodec::Read;
using ImageCodec::Write;

namespace {

constexpr uint32_t kHeaderSize = 54;
/// Where the masks of the four channels stand behind the header, if the file has any.
constexpr uint32_t kMasksEnd = kHeaderSize + 4 * sizeof(uint32_t);

enum Compression : uint32_t { kUncompressed = 0, kChannelMasks = 3 };

/// Rows are filled up to whole words.
uint32_t GetPitch(uint32_t width, uint32_t bitsPerPixel) {
    return (width * bitsPerPixel + 31) / 32 * 4;
}

}  // namespace

bool ImageUtils::ReadHeaderInfosBMP(const uint8_t* data, uint32_t size, Header& header) {
    if (!data || size < kHeaderSize || data[0] != 'B' || data[1] != 'M') return false;
    const uint16_t depth = Read<uint16_t>(data + 28);
    const uint32_t compression = Read<uint32_t>(data + 30);
    if (depth != 24 && depth != 32) return false;

    header = {};
    // Without masks the fourth byte of a pixel means nothing.
    header.format = kRGB;
    if (depth == 32 && compression == kChannelMasks) {
        if (size < kMasksEnd) return false;
        const uint8_t* masks = data + kHeaderSize;
        const bool isBGRA = Read<uint32_t>(masks) == 0xFF0000 && Read<uint32_t>(masks + 4) == 0xFF00 &&
                            Read<uint32_t>(masks + 8) == 0xFF;
        if (!isBGRA) return false;
        const bool hasAlphaMask = Read<uint32_t>(data + 14) >= 56;
        if (hasAlphaMask && Read<uint32_t>(masks + 12) == 0xFF000000) header.format = kRGBA;
    } else if (compression != kUncompressed) {
        return false;
    }
    header.dataOffset = Read<uint32_t>(data + 10);
    header.width = Read<uint32_t>(data + 18);
    header.height = uint32_t(std::abs(int64_t(Read<int32_t>(data + 22))));
    header.bytesPerPixel = header.format == kRGBA ? 4 : 3;
    return header.dataOffset <= size &&
           ImageCodec::CheckSize(header, uint64_t(header.width) * header.height * depth / 8,
                                 size - header.dataOffset);
}

bool ImageUtils::DecompressBMP(const uint8_t* data, uint32_t size, const Header& header, uint8_t* pixels) {
    Header own;
    if (!pixels || !ReadHeaderInfosBMP(data, size, own) || own != header) return false;
    const uint16_t depth = Read<uint16_t>(data + 28);
    const uint32_t pitch = GetPitch(own.width, depth);
    if ((size - own.dataOffset) / pitch < own.height) return false;

    const Format storedFormat = depth == 32 ? kBGRA : kBGR;
    for (uint32_t y = 0; y < own.height; ++y) {
        Convert(own.width, 1, data + own.dataOffset + size_t(y) * pitch, storedFormat,
                pixels + size_t(y) * own.width * own.bytesPerPixel, own.format);
    }
    const bool topFirst = Read<int32_t>(data + 22) < 0;
    return !topFirst || Flip(own.width, own.height, own.bytesPerPixel, pixels, true);
}

bool ImageUtils::CompressBMP(uint32_t width, uint32_t height, uint32_t bytesPerPixel, const uint8_t* pixels,
                             Buffer& file) {
    const Format format = ImageCodec::GetPixelFormat(width, height, bytesPerPixel, pixels);
    if (format == kNoFormat) return false;

    const uint32_t pitch = GetPitch(width, 24);
    const uint32_t size = kHeaderSize + pitch * height;
    const uint32_t start = file.GetSize();
    if (!file.AddData(size, nullptr)) return false;

    uint8_t* output = file.GetData() + start;
    std::memset(output, 0, kHeaderSize);
    output[0] = 'B';
    output[1] = 'M';
    Write(output + 2, size);
    Write(output + 10, kHeaderSize);
    Write(output + 14, kHeaderSize - 14);
    Write(output + 18, width);
    Write(output + 22, height);
    Write(output + 26, 1 | 24 << 16);  // one plane of 24 bits a pixel
    Write(output + 34, pitch * height);

    for (uint32_t y = 0; y < height; ++y) {
        uint8_t* row = output + kHeaderSize + size_t(y) * pitch;
        std::memset(row + pitch - 4, 0, 4);
        Convert(width, 1, pixels + size_t(y) * width * bytesPerPixel, format, row, kBGR);
    }
    return true;
}

}  // namespace Corvane::EngineCore
