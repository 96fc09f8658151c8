#pragma once

#include "EngineCore/HighLevel/Rendering/RendererView.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

/// Draws the grass of a scene's terrain. Its ground and its trees are among the shapes of the view.
class RendererTerrain {
public:
    explicit RendererTerrain(GFXDevice& device) : m_device(device) {}

    void DrawGrass(const RendererView& view);

private:
    GFXDevice& m_device;
};

}  // namespace Corvane::EngineCore
