#pragma once

#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/Vector3.h"

namespace Corvane::EngineCore {

/// A straight line, one pixel wide.
struct GFXLine {
    Vector3 from;
    Vector3 to;
    GFXColor color;
};

}  // namespace Corvane::EngineCore
