#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderMap.h"

namespace Corvane::EngineCore {

class HUDElement;

/// Components that are drawn into a render map in place of the screen.
struct HUDOutput {
    Ref<GFXRenderMap> renderMap;
    /// In the order in which they came.
    Array<HUDElement*> topLevelElements;
};

}  // namespace Corvane::EngineCore
