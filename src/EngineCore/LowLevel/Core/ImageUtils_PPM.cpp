#include "EngineCore/LowLevel/Core/ImageUtils.h"

#include <cstdio>

#include "EngineCore/LowLevel/Core/ImageCodec.h"

namespace Corvane::EngineCore {

namespace {

bool IsSpace(uint8_t character) {
    return character == ' ' || (character >= '\t' && character <= '\r');
}

/// Reads the number behind spaces and comments, and the one character that ends it.
bool ReadNumber(const uint8_t* data, uint32_t size, uint32_t& position, uint32_t& number) {
    while (position < size && (IsSpace(data[position]) || data[position] == '#')) {
        const bool isComment = data[position] == '#';
        while (isComment && position < size && data[position] != '\n') ++position;
        ++position;
    }
    const uint32_t start = position;
    constexpr uint32_t kMostDigits = 9;
    for (number = 0; position < size && data[position] >= '0' && data[position] <= '9'; ++position)
        number = number * 10 + (data[position] - '0');
    const uint32_t digits = position - start;
    return digits > 0 && digits <= kMostDigits && position < size && IsSpace(data[position++]);
}

}  // namespace

bool ImageUtils::ReadHeaderInfosPPM(const uint8_t* data, uint32_t size, Header& header) {
    if (!data || size < 2 || data[0] != 'P' || data[1] != '6') return false;
    header = {};
    header.bytesPerPixel = 3;
    header.format = kRGB;
    header.dataOffset = 2;
    uint32_t maximum;
    return ReadNumber(data, size, header.dataOffset, header.width) &&
           ReadNumber(data, size, header.dataOffset, header.height) &&
           ReadNumber(data, size, header.dataOffset, maximum) && maximum == 255 &&
           ImageCodec::CheckSize(header, uint64_t(header.width) * header.height * 3,
                                 size - header.dataOffset);
}

bool ImageUtils::DecompressPPM(const uint8_t* data, uint32_t size, const Header& header, uint8_t* pixels) {
    Header own;
    if (!pixels || !ReadHeaderInfosPPM(data, size, own) || own != header) return false;
    std::memcpy(pixels, data + own.dataOffset, size_t(own.width) * own.height * 3);
    return Flip(own.width, own.height, 3, pixels, true);
}

bool ImageUtils::CompressPPM(uint32_t width, uint32_t height, uint32_t bytesPerPixel, const uint8_t* pixels,
                             Buffer& file) {
    const Format format = ImageCodec::GetPixelFormat(width, height, bytesPerPixel, pixels);
    if (format == kNoFormat) return false;

    char header[32];
    const int headerSize = std::snprintf(header, sizeof(header), "P6\n%u %u\n255\n", width, height);
    const uint32_t start = file.GetSize();
    if (!file.AddData(headerSize + width * height * 3, nullptr)) return false;
    uint8_t* output = file.GetData() + start;
    std::memcpy(output, header, headerSize);
    output += headerSize;
    return Convert(width, height, pixels, format, output, kRGB) && Flip(width, height, 3, output, true);
}

}  // namespace Corvane::EngineCore
