#pragma once

#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Graphics/GFXMaterial.h"

namespace Corvane::EngineCore {

/// How one surface differs from its material. Each subset of a mesh instance may have its own, which scripts
/// change. As new, they change nothing.
struct GFXMaterialOverrides {
    /// Goes from the material's value to this one, by a weight from 0 to 1.
    struct Value {
        float value = 0;
        float weight = 0;

        float Apply(float original) const { return original + (value - original) * weight; }
    };
    /// Moves a map on the surface, on top of the map's own modifier.
    struct Mapping {
        Vector2 offset = {0, 0};
        Vector2 scale = {1, 1};
        Vector2 pivot = {0, 0};  ///< what the map turns around
        float angle = 0;         ///< in radians
    };

    // The material's colours go towards these, by their alpha.
    GFXColor emissive;
    GFXColor ambient;
    GFXColor diffuse;
    GFXColor specular;

    /// An empty one leaves the material's in place.
    GFXTextureMap maps[GFXMaterial::kMapCount];
    /// Of the base and the effect map.
    Mapping mappings[2];

    Value opacity;
    Value opacityThreshold;
    Value effectIntensity;
    Value normalIntensity;  ///< the material's is 1
};

}  // namespace Corvane::EngineCore
