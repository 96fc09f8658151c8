#pragma once

#include <cstdint>

#include "EngineCore/LowLevel/Core/GFXColor.h"

namespace Corvane::EngineCore {

/// Turns what films store into texels, the bytes R, G, B, A.
class MOVColors {
public:
    /// One row of brightness, blue and red parts. Half-wide colours stand for two pixels each.
    static void ConvertRow(const uint8_t* luma, const uint8_t* blue, const uint8_t* red, bool isHalfWide,
                           uint8_t* texels, uint32_t width);
    /// Makes the texels of a colour transparent and all others opaque. The colour's alpha is how far each of
    /// its parts may be off.
    static void MakeTransparent(GFXColor color, uint8_t* texels, uint32_t count);
    static void MakeOpaque(uint8_t* texels, uint32_t count);
};

}  // namespace Corvane::EngineCore
