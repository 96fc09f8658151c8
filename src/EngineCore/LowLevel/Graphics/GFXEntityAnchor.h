#pragma once

#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/Matrix44.h"

namespace Corvane::EngineCore {

/// Where one of many like things stands, such as a card of grass, and the colour that is its own.
struct GFXEntityAnchor {
    Matrix44 placement;
    GFXColor color;
};

}  // namespace Corvane::EngineCore
