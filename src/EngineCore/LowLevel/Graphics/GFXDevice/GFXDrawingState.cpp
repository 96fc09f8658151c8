#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDrawingState.h"

namespace Corvane::EngineCore {

void GFXDrawingState::ReleaseSources() {
    SetVertexSource(nullptr);
    SetColorSource(nullptr);
    SetTangentSource(nullptr);
    SetLightMapSource(nullptr);
    SetIndexSource(nullptr);
}

}  // namespace Corvane::EngineCore
