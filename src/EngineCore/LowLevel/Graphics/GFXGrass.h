#pragma once

#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/Matrix44.h"
#include "EngineCore/LowLevel/Graphics/GFXEntityAnchor.h"
#include "EngineCore/LowLevel/Graphics/GFXMaterial.h"

namespace Corvane::EngineCore {

/// Many cards that show the same texture.
struct GFXGrass {
    /// Each card stands on the X axis of its anchor, from -0.5 to 0.5, and is 1 high.
    const GFXEntityAnchor* anchors = nullptr;
    uint32_t count = 0;
    GFXTexture* texture = nullptr;
    float alphaReference = 0;  ///< what is not more opaque isn't there
    float windAmplitude = 0;   ///< how far the upper corners sway
    float windSpeed = 0;
    GFXMaterial::TextureFilteringMode filteringMode = GFXMaterial::kBilinear;
};

}  // namespace Corvane::EngineCore
