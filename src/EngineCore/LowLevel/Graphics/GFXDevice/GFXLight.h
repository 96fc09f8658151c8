#pragma once

#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/Math.h"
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

/// What a light can't reach in a view.
struct GFXShadow {
    /// A square of the map.
    struct Tile {
        Vector2 min;  ///< its corner in the light's space
        Vector2 texelSize = {1, 1};
        /// How far from the viewer the next tile begins.
        float end = Math::kLargest;
    };
    static constexpr uint32_t kMaxTileCount = 4;

    /// Of another light.
    const GFXShadow* next = nullptr;
    /// The point light that casts it. The shadow falls where that shines. Null for a directional light, whose
    /// shadow falls everywhere.
    const GFXLight* lamp = nullptr;

    /// The depths of what casts the shadow, as the light sees it. Of a directional light there are two tiles
    /// in each row, the first ones for what is near to the viewer. A lamp has one for each of the six ways
    /// along the axes of its space: x, y and z, and above them the opposite ways.
    const GFXSurface* map = nullptr;
    uint32_t tileSide = 1;
    Tile tiles[kMaxTileCount];
    /// From the camera's space to the light's. There, z goes from 0 to 1 on the way from a directional light.
    Matrix44 matrix;
    float depth = 1;  ///< the length of that way

    // Of a lamp's tiles.

    float near = 0;
    float range = 0;
    /// Texels of a tile for what is as far from its middle as from the lamp.
    float scale = 0;

    // Distances from the viewer: where the shadow begins to fade, and where it ends.
    float fadeDistance = 0;
    float maxDistance = 0;

    GFXColor color;  ///< what is in the shadow is multiplied by it
    /// From 1 to 5: the more texels each pixel reads on a side, the softer are the edges.
    uint8_t samples = 1;
    /// The more a surface turns away from the light, the weaker is the shadow on it.
    bool isAttenuated = false;
};

}  // namespace Corvane::EngineCore
