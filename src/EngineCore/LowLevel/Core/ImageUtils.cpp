#include "EngineCore/LowLevel/Core/ImageUtils.h"

#include <array>
#include <bit>
#include <cmath>
#include <utility>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/ImageCodec.h"

namespace Corvane::EngineCore {

namespace {

/// Where the channels of a pixel stand.
struct Layout {
    uint8_t size, red, green, blue, alpha;
};

/// Formats 1 to 10; each even one from 4 on shares the layout of the one before it.
constexpr Layout kLayouts[] = {{3, 0, 1, 2, 0}, {3, 2, 1, 0, 0}, {4, 0, 1, 2, 3},
                               {4, 2, 1, 0, 3}, {4, 1, 2, 3, 0}, {4, 3, 2, 1, 0}};
constexpr uint32_t kLayoutCount = std::size(kLayouts);

uint32_t GetLayoutIndex(ImageUtils::Format format) {
    return format <= 2 ? format - 1 : (format - 1) / 2 + 1;
}

template <uint32_t kFrom, uint32_t kTo>
void ConvertPixels(size_t count, const uint8_t* source, uint8_t* destination) {
    constexpr Layout from = kLayouts[kFrom], to = kLayouts[kTo];
    if constexpr (kFrom == kTo) {
        std::memmove(destination, source, count * from.size);
        return;
    }
    const auto convert = [&](size_t i) {
        const uint8_t* in = source + i * from.size;
        uint8_t* out = destination + i * to.size;
        const uint8_t red = in[from.red], green = in[from.green], blue = in[from.blue];
        const uint8_t alpha = from.size == 4 ? in[from.alpha] : 255;
        if constexpr (to.size == 4) out[to.alpha] = alpha;
        out[to.red] = red;
        out[to.green] = green;
        out[to.blue] = blue;
    };
    // Pixels that grow in place are moved from the last one on.
    if constexpr (to.size > from.size) {
        for (size_t i = count; i-- > 0;) convert(i);
    } else {
        for (size_t i = 0; i < count; ++i) convert(i);
    }
}

bool CompressSmallTGA(uint32_t width, uint32_t height, uint32_t bytesPerPixel, const uint8_t* pixels,
                      Buffer& file) {
    return ImageUtils::CompressTGA(width, height, bytesPerPixel, pixels, file, true);
}

bool CompressFineJPG(uint32_t width, uint32_t height, uint32_t bytesPerPixel, const uint8_t* pixels,
                     Buffer& file) {
    constexpr uint8_t kQuality = 90;
    if (bytesPerPixel == 3) return ImageUtils::CompressJPG(width, height, 3, pixels, file, kQuality);
    Buffer colors;
    return colors.SetDataSize(width * height * 3) &&
           ImageUtils::Convert(width, height, pixels, ImageUtils::kRGBA, colors.GetData(),
                               ImageUtils::kRGB) &&
           ImageUtils::CompressJPG(width, height, 3, colors.GetData(), file, kQuality);
}

constexpr char kDDSFormats[] = "R8G8B8, A8R8G8B8, DXT1, DXT3, or DXT5";
constexpr ImageUtils::Container kDDS = {"DDS ", 0, ImageUtils::kRGB, ImageUtils::kDXT5, kDDSFormats};
constexpr ImageUtils::Container kDDZ = {"DDZ ", 0, ImageUtils::kRGB, ImageUtils::kDXT5, kDDSFormats, true};
constexpr ImageUtils::Container kETC = {"PVR!", 44, ImageUtils::kETC1, ImageUtils::kETC1,
                                        "compressed using ETC1"};
constexpr ImageUtils::Container kPVR = {"PVR!", 44, ImageUtils::kPVRTC2, ImageUtils::kPVRTCA4,
                                        "compressed using PVRTC2 or PVRTC4"};

/// Whoever asks for the files of a texture knows them from here, and looks for them in this order or from the
/// end.
constexpr ImageUtils::FileFormat kTextureFormats[] = {
    {"tga", ImageUtils::ReadHeaderInfosTGA, ImageUtils::DecompressTGA, CompressSmallTGA},
    {"jpg", ImageUtils::ReadHeaderInfosJPG, ImageUtils::DecompressJPG, CompressFineJPG},
    {"dds", ImageUtils::ReadHeaderInfosDDS, ImageUtils::DecompressDDS, nullptr, &kDDS},
    {"ddz", ImageUtils::ReadHeaderInfosDDS, nullptr, nullptr, &kDDZ},
    {"etc", ImageUtils::ReadHeaderInfosPVR, ImageUtils::DecompressPVR, nullptr, &kETC},
    {"pvr", ImageUtils::ReadHeaderInfosPVR, ImageUtils::DecompressPVR, nullptr, &kPVR},
};
constexpr ImageUtils::FileFormat kOtherFormats[] = {
    {"bmp", ImageUtils::ReadHeaderInfosBMP, ImageUtils::DecompressBMP, ImageUtils::CompressBMP},
    {"ppm", ImageUtils::ReadHeaderInfosPPM, ImageUtils::DecompressPPM, ImageUtils::CompressPPM},
};

using PixelConverter = void (*)(size_t count, const uint8_t* source, uint8_t* destination);

template <size_t... kPair>
constexpr auto MakeConverters(std::index_sequence<kPair...>) {
    return std::array<PixelConverter, sizeof...(kPair)>{
        ConvertPixels<kPair / kLayoutCount, kPair % kLayoutCount>...};
}
constexpr auto kConverters = MakeConverters(std::make_index_sequence<kLayoutCount * kLayoutCount>());

/// For each row or column of a resampled picture, the run of source positions that it takes and their
/// weights.
struct ResampleAxis {
    uint32_t runLength;
    Array<uint32_t> starts;
    Array<float> weights;

    /// False without memory.
    bool Init(uint32_t sourceSize, uint32_t size) {
        const double step = double(sourceSize) / size;
        runLength = std::min(sourceSize, uint32_t(std::ceil(step)) + 1);
        if (starts.AddEmpty(size) == starts.kNone || weights.AddEmpty(size * runLength) == weights.kNone)
            return false;
        // A pixel covers its part of the source; where the picture grows, at least the width of a source
        // pixel.
        const double width = std::max(step, 1.0);
        for (uint32_t i = 0; i < size; ++i) {
            const double center = (i + 0.5) * step;
            const double begin = std::max(center - width / 2, 0.0);
            const double end = std::min(center + width / 2, double(sourceSize));
            starts[i] = std::min(uint32_t(begin), sourceSize - runLength);
            for (uint32_t j = 0; j < runLength; ++j) {
                const double position = starts[i] + j;
                const double covered = std::min(end, position + 1) - std::max(begin, position);
                weights[i * runLength + j] = float(std::max(covered, 0.0) / (end - begin));
            }
        }
        return true;
    }
};

template <uint32_t kBytesPerPixel>
void ResampleRow(const ResampleAxis& axis, const float* source, uint8_t* destination) {
    const float* weight = axis.weights.GetData();
    for (const uint32_t start : axis.starts) {
        const float* pixel = source + start * kBytesPerPixel;
        float sums[kBytesPerPixel] = {};
        for (uint32_t j = 0; j < axis.runLength; ++j, ++weight, pixel += kBytesPerPixel) {
            for (uint32_t i = 0; i < kBytesPerPixel; ++i) sums[i] += *weight * pixel[i];
        }
        for (const float sum : sums) *destination++ = uint8_t(sum + 0.5f);
    }
}

template <uint32_t kBytesPerPixel>
void HalveLevel(uint32_t width, uint32_t height, const uint8_t* pixels, uint8_t* next) {
    const uint32_t pitch = width * kBytesPerPixel;
    // A side of one pixel stays.
    const uint32_t right = width > 1 ? kBytesPerPixel : 0, up = height > 1 ? pitch : 0;
    for (uint32_t y = 0; y < height; y += 2, pixels += 2 * pitch) {
        for (uint32_t x = 0; x < pitch; x += 2 * kBytesPerPixel) {
            const uint8_t* pixel = pixels + x;
            for (uint32_t i = 0; i < kBytesPerPixel; ++i, ++pixel)
                *next++ = uint8_t((pixel[0] + pixel[right] + pixel[up] + pixel[up + right] + 2) / 4);
        }
    }
}

}  // namespace

bool ImageCodec::CheckSize(const ImageUtils::Header& header, uint64_t neededBytes, uint64_t availableBytes) {
    return IsValidSize(header.width, header.height) && neededBytes <= availableBytes;
}

bool ImageCodec::CheckLevels(ImageUtils::Header& header, uint64_t availableBytes) {
    if (!IsValidSize(header.width, header.height)) return false;
    const uint32_t longestChain = std::bit_width(std::max(header.width, header.height));
    const uint32_t announced = std::clamp(header.mipCount, 1u, longestChain);
    for (header.mipCount = 0; header.mipCount < announced; ++header.mipCount) {
        const uint32_t width = std::max(1u, header.width >> header.mipCount);
        const uint32_t height = std::max(1u, header.height >> header.mipCount);
        const uint32_t compressedSize = ImageUtils::GetCompressedSize(header.format, width, height);
        const uint32_t levelSize = compressedSize ? compressedSize : width * height * header.bytesPerPixel;
        if (levelSize > availableBytes) break;
        availableBytes -= levelSize;
    }
    return header.mipCount > 0;
}

uint32_t ImageUtils::GetCompressedSize(Format format, uint32_t width, uint32_t height) {
    const uint32_t blocks = ((width + 3) / 4) * ((height + 3) / 4);
    const bool suitsPVRTC = std::has_single_bit(width) && std::has_single_bit(height);
    switch (format) {
        case kDXT1:
        case kETC1:
            return blocks * 8;
        case kDXT3:
        case kDXT5:
            return blocks * 16;
        // These have at least two blocks on each side.
        case kPVRTC2:
        case kPVRTCA2:
            return suitsPVRTC ? std::max(width, 16u) * std::max(height, 8u) / 4 : 0;
        case kPVRTC4:
        case kPVRTCA4:
            return suitsPVRTC ? std::max(width, 8u) * std::max(height, 8u) / 2 : 0;
        default:
            return 0;
    }
}

const ImageUtils::FileFormat* ImageUtils::FindFileFormat(const String& name) {
    const int point = name.FindLast(".");
    const String extension = point < 0 ? String() : name.Mid(uint32_t(point) + 1);
    using Formats = std::span<const FileFormat>;
    for (const Formats formats : {Formats(kTextureFormats), Formats(kOtherFormats)}) {
        for (const FileFormat& format : formats) {
            if (extension.Compare(ConstString(format.extension), false) == 0) return &format;
        }
    }
    return nullptr;
}

std::span<const ImageUtils::FileFormat> ImageUtils::GetTextureFormats() {
    return kTextureFormats;
}

bool ImageUtils::DecompressLevel(Format format, uint32_t width, uint32_t height, const uint8_t* source,
                                 uint32_t sourceSize, uint8_t* destination) {
    if (!source || !destination || !ImageCodec::IsValidSize(width, height)) return false;
    const uint32_t neededSize = GetCompressedSize(format, width, height);
    if (neededSize == 0 || neededSize > sourceSize) return false;
    switch (format) {
        case kDXT1:
        case kDXT3:
        case kDXT5:
            return ImageCodec::DecodeDXT(format, width, height, source, destination), true;
        case kETC1:
            return ImageCodec::DecodeETC1(width, height, source, destination), true;
        default:
            return ImageCodec::DecodePVRTC(format, width, height, source, destination);
    }
}

bool ImageUtils::DecompressR5G6B5(uint32_t width, uint32_t height, const uint8_t* source,
                                  uint8_t* destination) {
    if (!source || !destination || !ImageCodec::IsValidSize(width, height)) return false;
    for (size_t i = 0; i < size_t(width) * height; ++i) {
        const uint32_t color = ImageCodec::ExpandR5G6B5(ImageCodec::Read<uint16_t>(source + 2 * i));
        std::memcpy(destination + 3 * i, &color, 3);
    }
    return true;
}

bool ImageUtils::Convert(uint32_t width, uint32_t height, const uint8_t* source, Format sourceFormat,
                         uint8_t* destination, Format destinationFormat) {
    if (!source || !destination || width == 0 || height == 0) return false;
    if (sourceFormat < kRGB || sourceFormat > kABGR4 || destinationFormat < kRGB ||
        destinationFormat > kABGR4)
        return false;
    const uint32_t pair = GetLayoutIndex(sourceFormat) * kLayoutCount + GetLayoutIndex(destinationFormat);
    kConverters[pair](size_t(width) * height, source, destination);
    return true;
}

bool ImageUtils::Resample(uint32_t sourceWidth, uint32_t sourceHeight, uint32_t bytesPerPixel,
                          const uint8_t* source, uint32_t width, uint32_t height, uint8_t* destination) {
    if (!source || !destination || bytesPerPixel == 0 || bytesPerPixel > 4) return false;
    if (!ImageCodec::IsValidSize(sourceWidth, sourceHeight) || !ImageCodec::IsValidSize(width, height))
        return false;

    ResampleAxis columns, rows;
    Array<float> blended;
    const uint32_t pitch = sourceWidth * bytesPerPixel;
    if (!columns.Init(sourceWidth, width) || !rows.Init(sourceHeight, height)) return false;
    if (blended.AddEmpty(pitch) == blended.kNone) return false;

    constexpr decltype(&ResampleRow<1>) kResampleRow[] = {ResampleRow<1>, ResampleRow<2>, ResampleRow<3>,
                                                          ResampleRow<4>};
    for (uint32_t y = 0; y < height; ++y) {
        // First the rows are blended into one, then its pixels.
        std::fill(blended.begin(), blended.end(), 0.0f);
        for (uint32_t j = 0; j < rows.runLength; ++j) {
            const float weight = rows.weights[y * rows.runLength + j];
            if (weight == 0) continue;
            const uint8_t* row = source + size_t(rows.starts[y] + j) * pitch;
            float* sums = blended.GetData();
            for (uint32_t i = 0; i < pitch; ++i) sums[i] += weight * row[i];
        }
        kResampleRow[bytesPerPixel - 1](columns, blended.GetData(), destination);
        destination += size_t(width) * bytesPerPixel;
    }
    return true;
}

uint32_t ImageUtils::GetLevelsSize(uint32_t width, uint32_t height, uint32_t bytesPerPixel,
                                   uint32_t levelCount) {
    uint32_t size = 0;
    for (uint32_t level = 0; level < levelCount; ++level)
        size += std::max(width >> level, 1u) * std::max(height >> level, 1u) * bytesPerPixel;
    return size;
}

void ImageUtils::MakeSmallerLevels(uint32_t width, uint32_t height, uint32_t bytesPerPixel,
                                   uint32_t levelCount, uint8_t* levels) {
    const auto halve = bytesPerPixel == 3 ? HalveLevel<3> : HalveLevel<4>;
    while (levelCount-- > 1) {
        uint8_t* next = levels + width * height * bytesPerPixel;
        halve(width, height, levels, next);
        levels = next;
        width = std::max(width / 2, 1u);
        height = std::max(height / 2, 1u);
    }
}

bool ImageUtils::Flip(uint32_t width, uint32_t height, uint32_t bytesPerPixel, uint8_t* pixels,
                      bool vertically) {
    if (!pixels) return false;
    const size_t pitch = size_t(width) * bytesPerPixel;
    if (vertically) {
        for (uint32_t y = 0; y < height / 2; ++y)
            std::swap_ranges(pixels + y * pitch, pixels + (y + 1) * pitch, pixels + (height - 1 - y) * pitch);
        return true;
    }
    for (uint32_t y = 0; y < height; ++y, pixels += pitch) {
        for (uint32_t x = 0; x < width / 2; ++x) {
            uint8_t* pixel = pixels + x * bytesPerPixel;
            std::swap_ranges(pixel, pixel + bytesPerPixel, pixels + (width - 1 - x) * bytesPerPixel);
        }
    }
    return true;
}

bool ImageUtils::MakeBlack(uint32_t width, uint32_t height, Buffer& pixels) {
    if (!pixels.SetDataSize(width * height * 4)) return false;
    for (uint32_t i = 0; i < pixels.GetSize(); ++i) pixels.GetData()[i] = i % 4 == 3 ? 255 : 0;
    return true;
}

}  // namespace Corvane::EngineCore
