#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "EngineCore/LowLevel/Core/ImageUtils.h"

/// What the image formats of `ImageUtils` share.
namespace Corvane::EngineCore::ImageCodec {

/// A little-endian value of a file.
template <typename T>
T Read(const uint8_t* bytes) {
    T value;
    std::memcpy(&value, bytes, sizeof(T));
    return value;
}
template <typename T>
void Write(uint8_t* bytes, T value) {
    std::memcpy(bytes, &value, sizeof(T));
}

/// Whether a picture may have these sides.
inline bool IsValidSize(uint32_t width, uint32_t height) {
    return width - 1 < ImageUtils::kMaxSide && height - 1 < ImageUtils::kMaxSide;
}
/// The format of pixels that are to be encoded, or `kNoFormat` when no file can hold them.
inline ImageUtils::Format GetPixelFormat(uint32_t width, uint32_t height, uint32_t bytesPerPixel,
                                         const uint8_t* pixels) {
    if (!pixels || !IsValidSize(width, height)) return ImageUtils::kNoFormat;
    return bytesPerPixel == 3   ? ImageUtils::kRGB
           : bytesPerPixel == 4 ? ImageUtils::kRGBA
                                : ImageUtils::kNoFormat;
}
/// Whether the sides of the picture are valid and at least `neededBytes` can follow in the file.
bool CheckSize(const ImageUtils::Header& header, uint64_t neededBytes, uint64_t availableBytes);
/// The same for the first level in the header's format; lowers the mip count to the levels that are all
/// there.
bool CheckLevels(ImageUtils::Header& header, uint64_t availableBytes);

// One level each; the source is as large as its size asks for.
void DecodeDXT(ImageUtils::Format format, uint32_t width, uint32_t height, const uint8_t* source,
               uint8_t* destination);
void DecodeETC1(uint32_t width, uint32_t height, const uint8_t* source, uint8_t* destination);
/// False without memory.
bool DecodePVRTC(ImageUtils::Format format, uint32_t width, uint32_t height, const uint8_t* source,
                 uint8_t* destination);

/// A colour as a word of the bytes R, G, B, 0.
inline uint32_t ExpandR5G6B5(uint32_t color) {
    const uint32_t red = color >> 11 & 31, green = color >> 5 & 63, blue = color & 31;
    return (red << 3 | red >> 2) | (green << 2 | green >> 4) << 8 | (blue << 3 | blue >> 2) << 16;
}

/// Decodes rows of 4 x 4 blocks. `decodeBlock` turns the bytes of one block into 16 words of the bytes R, G,
/// B, A.
template <uint32_t kBytesPerPixel, uint32_t kBlockBytes,
          void (*decodeBlock)(const uint8_t* block, uint32_t texels[16])>
void DecodeBlocks(uint32_t width, uint32_t height, const uint8_t* source, uint8_t* destination) {
    const size_t pitch = size_t(width) * kBytesPerPixel;
    for (uint32_t y = 0; y < height; y += 4, destination += 4 * pitch) {
        const uint32_t rows = std::min(4u, height - y);
        for (uint32_t x = 0; x < width; x += 4, source += kBlockBytes) {
            const uint32_t columns = std::min(4u, width - x);
            uint32_t texels[16];
            decodeBlock(source, texels);
            for (uint32_t row = 0; row < rows; ++row) {
                const uint32_t* texel = texels + 4 * row;
                uint8_t* pixel = destination + row * pitch + x * kBytesPerPixel;
                if (columns < 4) {
                    for (uint32_t i = 0; i < columns; ++i)
                        std::memcpy(pixel + i * kBytesPerPixel, texel + i, kBytesPerPixel);
                } else if constexpr (kBytesPerPixel == 4) {
                    std::memcpy(pixel, texel, 16);
                } else {
                    // Four RGB pixels are three words.
                    const uint32_t words[] = {texel[0] | texel[1] << 24, texel[1] >> 8 | texel[2] << 16,
                                              texel[2] >> 16 | texel[3] << 8};
                    std::memcpy(pixel, words, 12);
                }
            }
        }
    }
}

}  // namespace Corvane::EngineCore::ImageCodec
