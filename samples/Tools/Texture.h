#pragma once

#include <functional>

#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

namespace GameTools {

using namespace Corvane::EngineCore;

/// Each part from 0 to 1.
struct Color {
    float red = 0, green = 0, blue = 0, alpha = 1;
};

/// Saves a texture, of which a function gives the colour for x and y from 0 to 1, y upwards. Null when it
/// can't be saved.
Ref<GFXTexture> PaintTexture(const char* name, uint32_t width, uint32_t height,
                             const std::function<Color(float x, float y)>& paint);

}  // namespace GameTools
