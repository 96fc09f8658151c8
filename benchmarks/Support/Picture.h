#pragma once

#include <cstdint>
#include <vector>

namespace Corvane::EngineCore {

using Bytes = std::vector<uint8_t>;

constexpr uint32_t kSide = 1024;

/// Soft waves, somewhat like a photograph.
inline Bytes MakePicture(uint32_t bytesPerPixel) {
    Bytes pixels(kSide * kSide * bytesPerPixel);
    for (uint32_t i = 0; i < pixels.size(); ++i) {
        const uint32_t pixel = i / bytesPerPixel, x = pixel % kSide, y = pixel / kSide;
        pixels[i] = uint8_t((x * y >> 9) + (x ^ y) % 16 + 50 * (i % bytesPerPixel));
    }
    return pixels;
}

}  // namespace Corvane::EngineCore
