#pragma once

#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Graphics/GFXPixelBuffer.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

namespace Corvane::EngineCore {

/// A surface that the device draws into. Only the device makes one, over the host's window.
class GFXRenderTarget final : public Allocated<Memory::kGeneral>, public RefCounter {
public:
    GFXRenderTarget(GFXDevice& device, const GFXDevice::Window& window);

    GFXDeviceContext& GetContext() { return m_context; }
    uint16_t GetX() const { return m_x; }
    uint16_t GetY() const { return m_y; }
    uint16_t GetWidth() const { return m_context.width; }
    uint16_t GetHeight() const { return m_context.height; }
    bool IsFullScreen() const { return m_fullScreen; }
    /// The surface within the window, whose lower left corner is (0, 0) for the GL.
    const GFXDeviceContext::Viewport& GetPlace() const { return m_place; }
    /// Whether the host shows something of its own beside the surface.
    bool IsPartOfWindow() const { return m_isPartOfWindow; }

    // To be told when the host has changed its window.

    void Reposition(uint16_t x, uint16_t y);
    /// False when the size is the same.
    bool Resize(uint16_t width, uint16_t height);

    /// Copies what drawing covers, as far as both have it, to the same place in the texture. An RGBA texture
    /// is made again as an RGB one for that, so no frame buffer may hold it. Depth can't be copied.
    bool CopyToTexture(GFXTexture* texture);
    /// Copies the part of a rectangle that lies on the surface: rows without gaps, the bottom one first.
    bool CopyToPixelBuffer(GFXPixelBuffer* buffer, uint16_t x, uint16_t y, uint16_t width, uint16_t height);

    /// The part of the surface that drawing covers, in units of its size.
    Vector2 viewportOffset = {0, 0};
    Vector2 viewportScale = {1, 1};
    /// The same in pixels of a surface of any size.
    GFXDeviceContext::Viewport GetViewport(uint16_t width, uint16_t height) const;

private:
    void UpdatePlace();

    GFXDeviceContext m_context;
    GFXDevice& m_device;
    uint16_t m_x;
    uint16_t m_y;
    bool m_fullScreen;
    GFXDeviceContext::Viewport m_place;
    bool m_isPartOfWindow = false;
};

}  // namespace Corvane::EngineCore
