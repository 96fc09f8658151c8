#pragma once

#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderMap.h"

namespace Corvane::EngineCore {

/// Lets everything be drawn into a render map for as long as it lives. Where the device can't draw into
/// textures, it goes into a corner of the screen and is copied from there at the end.
class RenderMapTarget {
public:
    /// The map gets its desired size, or what of it fits the screen.
    enum Size : uint8_t { kDesiredSize, kScreenSize };

    RenderMapTarget(GFXDevice& device, GFXRenderMap& map, Size size);
    RenderMapTarget(const RenderMapTarget&) = delete;
    RenderMapTarget& operator=(const RenderMapTarget&) = delete;
    ~RenderMapTarget();

    /// False without a texture to draw into.
    bool IsReady() const { return m_target != nullptr; }

private:
    GFXDevice& m_device;
    GFXTexture* m_texture = nullptr;
    GFXRenderTarget* m_target = nullptr;
    bool m_isDirect = false;
    Vector2 m_viewportOffset;
    Vector2 m_viewportScale;
};

}  // namespace Corvane::EngineCore
