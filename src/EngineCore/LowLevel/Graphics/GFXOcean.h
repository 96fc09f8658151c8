#pragma once

#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

namespace Corvane::EngineCore {

/// What the surface of a sea looks like, beside what it shows of its surroundings.
struct GFXOcean {
    /// The water's own colour. Its alpha is the share that it has in what is reflected, up close.
    GFXColor surfaceColor = GFXColor(0xFFFFFF7F);
    float surfaceColorMaxDistance = 1000;  ///< from there on, the water has no colour of its own
    /// Crests carry foam that is as strong as the map is opaque. There is none without a map.
    Ref<GFXTexture> foamMap;
    float foamMapTiling = 0.25f;  ///< how often a map repeats itself in a unit of length
    float normalMapTiling = 0.05f;
    float wavesAmplitude = 2;  ///< from the deepest trough to the highest crest
    /// How much is reflected where one looks straight down, and how quickly that grows to the sides.
    float fresnelBias = 0.1f;
    float fresnelPower = 8;
    // How much the ripples bend what is seen.
    float reflectionNoiseScale = 0.1f;
    float refractionNoiseScale = 0.1f;
};

}  // namespace Corvane::EngineCore
