#pragma once

#include "EngineCore/LowLevel/Core/Curve3.h"
#include "EngineCore/LowLevel/Core/GFXColor.h"

namespace Corvane::EngineCore {

/// A curve that is drawn in the space of its object, in a colour that changes from one end to the other.
struct GFXCurve {
    Curve3 curve;
    GFXColor startColor = GFXColor(0xFFFFFFFF);
    GFXColor endColor = GFXColor(0xFFFFFFFF);
};

}  // namespace Corvane::EngineCore
