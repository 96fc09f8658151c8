#pragma once

#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/Matrix44.h"

namespace Corvane::EngineCore {

class GFXSurface;

/// A light, in the world.
struct GFXLight {
    enum Type : uint32_t { kPoint = 1, kDirectional = 2 };

    Type type = kPoint;
    /// Where a point light is, or where a directional light shines to.
    Vector3 vector;
    float inverseRange = 0;  ///< of a point light
    GFXColor color;

    bool operator==(const GFXLight&) const = default;
};

/// What a directional light can't reach in a view.
struct GFXShadow {
    /// One half of the map, a square.
    struct Tile {
        Vector2 min;  ///< its corner in the light's space
        Vector2 texelSize = {1, 1};
    };

    /// The depths of what casts the shadow, as the light sees it: on the left for what is near to the viewer,
    /// on the right for the rest.
    const GFXSurface* map = nullptr;
    Tile tiles[2];
    /// From the camera's space to the light's. There, z goes from 0 to 1 on the way from the light.
    Matrix44 matrix;
    float depth = 1;  ///< the length of that way

    // Distances from the viewer: between the halves of the map, where the shadow begins to fade, and where it
    // ends.
    float middleDistance = 0;
    float fadeDistance = 0;
    float maxDistance = 0;

    GFXColor color;  ///< what is in the shadow is multiplied by it
    /// From 1 to 3: the more texels each pixel reads on a side, the softer are the edges.
    uint8_t samples = 1;
    /// The more a surface turns away from the light, the weaker is the shadow on it.
    bool isAttenuated = false;
};

}  // namespace Corvane::EngineCore
