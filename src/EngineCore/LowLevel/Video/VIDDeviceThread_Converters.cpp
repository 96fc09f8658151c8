#include "EngineCore/LowLevel/Video/VIDDeviceThread.h"

#include <algorithm>

namespace Corvane::EngineCore {

namespace {

/// Calls a function for each pixel, with the row where it comes from, its place in it, and where it goes.
template <uint32_t kSourceSize, uint32_t kSize, typename Write>
void ForEachPixel(const uint8_t* source, uint32_t size, uint8_t* pixels, bool flipsHorizontally,
                  bool flipsVertically, uint32_t width, Write write) {
    const uint32_t rowSize = width * kSourceSize;
    const uint32_t height = rowSize ? size / rowSize : 0;
    for (uint32_t y = 0; y < height; ++y) {
        const uint8_t* row = source + size_t(flipsVertically ? height - 1 - y : y) * rowSize;
        for (uint32_t x = 0; x < width; ++x, pixels += kSize)
            write(row, flipsHorizontally ? width - 1 - x : x, pixels);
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

void VIDDeviceThread::RGB24ToRGB24(const uint8_t* source, uint32_t size, uint8_t* pixels,
                                   bool flipsHorizontally, bool flipsVertically, uint32_t width) {
    ForEachPixel<3, 3>(source, size, pixels, flipsHorizontally, flipsVertically, width, WriteRGB24);
}

void VIDDeviceThread::RGB24ToRGB32(const uint8_t* source, uint32_t size, uint8_t* pixels,
                                   bool flipsHorizontally, bool flipsVertically, uint32_t width) {
    ForEachPixel<3, 4>(source, size, pixels, flipsHorizontally, flipsVertically, width, WriteRGB24);
}

void VIDDeviceThread::RGB16ToRGB24(const uint8_t* source, uint32_t size, uint8_t* pixels,
                                   bool flipsHorizontally, bool flipsVertically, uint32_t width) {
    ForEachPixel<2, 3>(source, size, pixels, flipsHorizontally, flipsVertically, width, WriteRGB16);
}

void VIDDeviceThread::RGB16ToRGBA32(const uint8_t* source, uint32_t size, uint8_t* pixels,
                                    bool flipsHorizontally, bool flipsVertically, uint32_t width) {
    ForEachPixel<2, 4>(source, size, pixels, flipsHorizontally, flipsVertically, width, WriteRGB16);
}

void VIDDeviceThread::YUY2ToRGB24(const uint8_t* source, uint32_t size, uint8_t* pixels,
                                  bool flipsHorizontally, bool flipsVertically, uint32_t width) {
    ForEachPixel<2, 3>(source, size, pixels, flipsHorizontally, flipsVertically, width & ~1u, WriteYUY2);
}

void VIDDeviceThread::YUY2ToRGBA32(const uint8_t* source, uint32_t size, uint8_t* pixels,
                                   bool flipsHorizontally, bool flipsVertically, uint32_t width) {
    ForEachPixel<2, 4>(source, size, pixels, flipsHorizontally, flipsVertically, width & ~1u, WriteYUY2);
}

}  // namespace Corvane::EngineCore
