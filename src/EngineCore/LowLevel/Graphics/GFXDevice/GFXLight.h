#pragma once

#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/Vector3.h"

namespace Corvane::EngineCore {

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

}  // namespace Corvane::EngineCore
