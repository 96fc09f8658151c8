#include "EngineCore/HighLevel/Rendering/RenderMapTarget.h"

#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"

namespace Corvane::EngineCore {

RenderMapTarget::RenderMapTarget(GFXDevice& device, GFXRenderMap& map, Size size) : m_device(device) {
    GFXRenderTarget* target = device.GetRenderTarget();
    if (!target) return;
    const uint16_t width = target->GetWidth(), height = target->GetHeight();
    if (size == kDesiredSize && device.GetCapabilities().renderToTexture)
        map.AdjustSizeToDesiredSize();
    else
        map.AdjustSizeToFrameBuffer(width, height);
    m_isDirect = device.EnableRenderToTexture(map.GetRenderToTextureObject());
    m_texture = map.GetColorTexture();
    if (!m_texture || !m_texture->GetDeviceTexture()) return;

    m_target = target;
    m_viewportOffset = std::exchange(target->viewportOffset, {0, 0});
    m_viewportScale = target->viewportScale;
    target->viewportScale = m_isDirect ? Vector2(1, 1)
                                       : Vector2(std::min(1.f, float(m_texture->GetWidth()) / width),
                                                 std::min(1.f, float(m_texture->GetHeight()) / height));
}

RenderMapTarget::~RenderMapTarget() {
    if (m_isDirect) m_device.DisableRenderToTexture();
    if (!m_target) return;
    if (!m_isDirect) m_target->CopyToTexture(m_texture);
    m_target->viewportOffset = m_viewportOffset;
    m_target->viewportScale = m_viewportScale;
}

}  // namespace Corvane::EngineCore
