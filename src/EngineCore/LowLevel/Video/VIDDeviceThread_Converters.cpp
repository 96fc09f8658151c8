#include "EngineCore/LowLevel/Video/VIDDeviceThread.h"

#include <algorithm>

namespace Corvane::EngineCore {

namespace {

using Device = VIDDeviceThread;

/// Calls a function for each pixel, with the row where it comes from, its place in it, and where it goes.
template <uint32_t kSourceSize, uint32_t kSize, auto kWrite>
void ConvertPixels(const uint8_t* source, uint32_t size, uint8_t* pixels, bool flipsHorizontally,
                   bool flipsVertically, uint32_t width) {
    const uint32_t rowSize = width * kSourceSize;
    const uint32_t height = rowSize ? size / rowSize : 0;
    for (uint32_t y = 0; y < height; ++y) {
        const uint8_t* row = source + size_t(flipsVertically ? height - 1 - y : y) * rowSize;
        for (uint32_t x = 0; x < width; ++x, pixels += kSize)
            kWrite(row, flipsHorizontally ? width - 1 - x : x, pixels);
    }
}

void WriteRGB24(const uint8_t* row, uint32_t x, uint8_t* pixel) {
    for (int i = 0; i < 3; ++i) pixel[i] = row[x * 3 + 2 - i];
}

void WriteRGB16(const uint8_t* row, uint32_t x, uint8_t* pixel) {
    const uint32_t parts = row[x * 2] | row[x * 2 + 1] << 8;
    pixel[0] = uint8_t((parts & 0xF800) >> 8);
    pixel[1] = uint8_t((parts & 0x07E0) >> 3);
    pixel[2] = uint8_t(parts << 3);
}

/// Brightness goes from 16 to 235 and colours lie around 128. The factors have 16 bits behind the point.
void WriteYUY2(const uint8_t* row, uint32_t x, uint8_t* pixel) {
    const uint8_t* pair = row + x / 2 * 4;
    const int light = 76283 * pair[x % 2 * 2] - 1220528;
    const int u = pair[1] - 128, v = pair[3] - 128;
    const int parts[] = {light + 104595 * v, light - 53280 * v - 25624 * u, light + 132251 * u};
    for (int i = 0; i < 3; ++i) pixel[i] = uint8_t(std::clamp(parts[i] >> 16, 0, 255));
}

}  // namespace

Device::Converter* const Device::RGB24ToRGB24 = ConvertPixels<3, 3, WriteRGB24>;
Device::Converter* const Device::RGB24ToRGB32 = ConvertPixels<3, 4, WriteRGB24>;
Device::Converter* const Device::RGB16ToRGB24 = ConvertPixels<2, 3, WriteRGB16>;
Device::Converter* const Device::RGB16ToRGBA32 = ConvertPixels<2, 4, WriteRGB16>;
Device::Converter* const Device::YUY2ToRGB24 = ConvertPixels<2, 3, WriteYUY2>;
Device::Converter* const Device::YUY2ToRGBA32 = ConvertPixels<2, 4, WriteYUY2>;

}  // namespace Corvane::EngineCore
