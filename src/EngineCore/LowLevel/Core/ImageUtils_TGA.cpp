#include "EngineCore/LowLevel/Core/ImageUtils.h"

#include <cstring>

#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/ImageCodec.h"

namespace Corvane::EngineCore {

using ImageCodec::Read;
using ImageCodec::Write;

namespace {

constexpr uint32_t kHeaderSize = 18;
constexpr uint32_t kLongestPacket = 128;

enum ImageType : uint8_t { kTrueColor = 2, kRunLengthTrueColor = 10 };

/// Copies pixels out of run-length packets, which may run on from one row into the next.
template <uint32_t kBytesPerPixel>
bool DecodePackets(const uint8_t* source, const uint8_t* sourceEnd, uint8_t* pixel,
                   const uint8_t* pixelsEnd) {
    while (pixel < pixelsEnd) {
        if (source == sourceEnd) return false;
        const uint8_t packet = *source++;
        const bool repeats = packet & 0x80;
        // Some programs let the last packet run over the picture's end.
        const size_t bytes = std::min<size_t>(((packet & 0x7F) + 1) * kBytesPerPixel, pixelsEnd - pixel);
        const size_t stored = repeats ? kBytesPerPixel : bytes;
        if (size_t(sourceEnd - source) < stored) return false;

        if (repeats) {
            for (size_t i = 0; i < bytes; i += kBytesPerPixel) std::memcpy(pixel + i, source, kBytesPerPixel);
        } else {
            std::memcpy(pixel, source, bytes);
        }
        source += stored;
        pixel += bytes;
    }
    return true;
}

/// Packs one row and gives the end of what it wrote.
template <uint32_t kBytesPerPixel>
uint8_t* EncodePackets(uint32_t width, const uint8_t* row, uint8_t* output) {
    const auto equalsNext = [&](uint32_t x) {
        return x + 1 < width &&
               std::memcmp(row + x * kBytesPerPixel, row + (x + 1) * kBytesPerPixel, kBytesPerPixel) == 0;
    };
    for (uint32_t x = 0; x < width;) {
        const bool repeats = equalsNext(x);
        uint32_t count = 1;
        while (count < kLongestPacket && x + count < width &&
               equalsNext(x + count - (repeats ? 1 : 0)) == repeats)
            ++count;
        const uint32_t bytes = (repeats ? 1 : count) * kBytesPerPixel;
        *output++ = (repeats ? 0x80 : 0) | (count - 1);
        std::memcpy(output, row + x * kBytesPerPixel, bytes);
        output += bytes;
        x += count;
    }
    return output;
}

}  // namespace

bool ImageUtils::ReadHeaderInfosTGA(const uint8_t* data, uint32_t size, Header& header) {
    if (!data || size < kHeaderSize) return false;
    const uint8_t colorMapType = data[1], imageType = data[2], depth = data[16];
    if (colorMapType != 0 || (imageType != kTrueColor && imageType != kRunLengthTrueColor)) return false;
    if (depth != 24 && depth != 32) return false;

    header = {};
    header.width = Read<uint16_t>(data + 12);
    header.height = Read<uint16_t>(data + 14);
    header.bytesPerPixel = depth / 8;
    header.format = depth == 32 ? kRGBA : kRGB;
    header.dataOffset = kHeaderSize + data[0];  // an image id follows the header
    if (size < header.dataOffset) return false;

    const uint64_t pixels = uint64_t(header.width) * header.height;
    const uint64_t needed = imageType == kTrueColor ? pixels * header.bytesPerPixel
                                                    : pixels / kLongestPacket * (1 + header.bytesPerPixel);
    return ImageCodec::CheckSize(header, needed, size - header.dataOffset);
}

bool ImageUtils::DecompressTGA(const uint8_t* data, uint32_t size, const Header& header, uint8_t* pixels) {
    Header own;
    if (!pixels || !ReadHeaderInfosTGA(data, size, own) || own != header) return false;

    const uint8_t* source = data + own.dataOffset;
    const Format storedFormat = own.bytesPerPixel == 4 ? kBGRA : kBGR;
    if (data[2] == kRunLengthTrueColor) {
        const uint8_t* pixelsEnd = pixels + size_t(own.width) * own.height * own.bytesPerPixel;
        const auto decode = own.bytesPerPixel == 4 ? DecodePackets<4> : DecodePackets<3>;
        if (!decode(source, data + size, pixels, pixelsEnd)) return false;
        source = pixels;
    }
    Convert(own.width, own.height, source, storedFormat, pixels, own.format);

    const bool topFirst = data[17] & 0x20;
    return !topFirst || Flip(own.width, own.height, own.bytesPerPixel, pixels, true);
}

bool ImageUtils::CompressTGA(uint32_t width, uint32_t height, uint32_t bytesPerPixel, const uint8_t* pixels,
                             Buffer& file, bool runLength, bool keepChannelOrder) {
    const Format format = ImageCodec::GetPixelFormat(width, height, bytesPerPixel, pixels);
    if (format == kNoFormat) return false;

    const uint32_t rowBytes = width * bytesPerPixel;
    // At worst a row is raw packets only.
    const uint32_t packetsPerRow = runLength ? (width + kLongestPacket - 1) / kLongestPacket : 0;
    const uint32_t start = file.GetSize();
    if (!file.AddData(kHeaderSize + (rowBytes + packetsPerRow) * height, nullptr)) return false;

    uint8_t* output = file.GetData() + start;
    std::memset(output, 0, kHeaderSize);
    output[2] = runLength ? kRunLengthTrueColor : kTrueColor;
    Write(output + 12, uint16_t(width));
    Write(output + 14, uint16_t(height));
    output[16] = uint8_t(8 * bytesPerPixel);
    output += kHeaderSize;

    const Format storedFormat = keepChannelOrder ? format : format == kRGBA ? kBGRA : kBGR;
    if (!runLength) return Convert(width, height, pixels, format, output, storedFormat);

    Buffer row;
    if (!row.SetDataSize(rowBytes)) return file.SetDataSize(start), false;
    const auto encode = bytesPerPixel == 4 ? EncodePackets<4> : EncodePackets<3>;
    for (uint32_t y = 0; y < height; ++y) {
        Convert(width, 1, pixels + size_t(y) * rowBytes, format, row.GetData(), storedFormat);
        output = encode(width, row.GetData(), output);
    }
    return file.SetDataSize(uint32_t(output - file.GetData()));
}

bool ImageUtils::WriteTGA(const String& path, uint32_t width, uint32_t height, uint32_t bytesPerPixel,
                          const uint8_t* pixels, bool runLength, bool keepChannelOrder) {
    Buffer file;
    return CompressTGA(width, height, bytesPerPixel, pixels, file, runLength, keepChannelOrder) &&
           FileUtils::SaveFileBuffer(path, file);
}

}  // namespace Corvane::EngineCore
