#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"

#include <GLES2/gl2.h>

#include <algorithm>

namespace Corvane::EngineCore {

namespace {

/// Makes a target the current one for as long as it lives.
class CurrentTarget {
public:
    CurrentTarget(GFXDevice& device, GFXRenderTarget* target)
        : m_device(device), m_previous(device.GetRenderTarget()) {
        m_device.SetRenderTarget(target);
    }
    CurrentTarget(const CurrentTarget&) = delete;
    ~CurrentTarget() { m_device.SetRenderTarget(m_previous); }

private:
    GFXDevice& m_device;
    const Ref<GFXRenderTarget> m_previous;
};

}  // namespace

GFXRenderTarget::GFXRenderTarget(GFXDevice& device, const GFXDevice::Window& window)
    : m_context(device, window.width, window.height),
      m_device(device),
      m_x(window.x),
      m_y(window.y),
      m_fullScreen(window.fullScreen) {
    UpdatePlace();
}

void GFXRenderTarget::UpdatePlace() {
    m_place = {m_x, 0, GetWidth(), GetHeight()};
    GFXDevice::DisplayMode window;
    if (!GFXDevice::DetectCurrentDisplayMode(window)) return;
    m_place.y = uint16_t(std::max(window.height - m_y - GetHeight(), 0));
    m_isPartOfWindow = m_x > 0 || m_y > 0 || GetWidth() < window.width || GetHeight() < window.height;
}

void GFXRenderTarget::Reposition(uint16_t x, uint16_t y) {
    m_x = x;
    m_y = y;
    UpdatePlace();
}

bool GFXRenderTarget::Resize(uint16_t width, uint16_t height) {
    if (width == GetWidth() && height == GetHeight()) return false;
    m_context.width = width;
    m_context.height = height;
    UpdatePlace();
    return true;
}

GFXDeviceContext::Viewport GFXRenderTarget::GetViewport(uint16_t width, uint16_t height) const {
    // Shares that stand for whole pixels may be a trace too small.
    const auto getPixels = [](uint16_t size, float share) { return int(float(size) * share + 0.01f); };
    return {getPixels(width, viewportOffset.x), getPixels(height, viewportOffset.y),
            getPixels(width, viewportScale.x), getPixels(height, viewportScale.y)};
}

bool GFXRenderTarget::CopyToTexture(GFXTexture* texture) {
    if (!texture || !texture->GetDeviceTexture()) return false;
    const uint16_t width = texture->GetWidth(), height = texture->GetHeight();
    // Surfaces have no alpha, or one that is never drawn, and the GL refuses to copy what is not there.
    const bool isReady = texture->GetFormat() == ImageUtils::kRGB ||
                         (texture->GetFormat() == ImageUtils::kRGBA &&
                          texture->CreateColor24(width, height, texture->GetUsage()));
    if (!isReady) return false;
    const CurrentTarget current(m_device, this);
    const GFXDeviceContext::Viewport drawn = GetViewport(GetWidth(), GetHeight());
    const GLint columns = std::min<GLint>(drawn.width, width - drawn.x);
    const GLint rows = std::min<GLint>(drawn.height, height - drawn.y);
    if (columns <= 0 || rows <= 0) return false;
    m_device.BindTexture2D(texture->GetDeviceTexture());
    glCopyTexSubImage2D(GL_TEXTURE_2D, 0, drawn.x, drawn.y, m_place.x + drawn.x, m_place.y + drawn.y, columns,
                        rows);
    return true;
}

bool GFXRenderTarget::CopyToPixelBuffer(GFXPixelBuffer* buffer, uint16_t x, uint16_t y, uint16_t width,
                                        uint16_t height) {
    if (!buffer || buffer->GetFormat() > GFXPixelBuffer::kRGBA || x >= GetWidth() || y >= GetHeight())
        return false;
    const uint32_t columns = std::min<uint32_t>(width, GetWidth() - x);
    const uint32_t rows = std::min<uint32_t>(height, GetHeight() - y);
    if (columns == 0 || rows == 0 || !buffer->Lock(GFXBuffer::kWrite, 0, columns * rows)) return false;

    const CurrentTarget current(m_device, this);
    // RGBA is the one format that every driver reads.
    Buffer pixels;
    const bool isRGBA = buffer->GetFormat() == GFXPixelBuffer::kRGBA;
    const bool hasRoom = isRGBA || pixels.SetDataSize(columns * rows * 4);
    if (hasRoom) {
        glPixelStorei(GL_PACK_ALIGNMENT, 1);
        glReadPixels(m_place.x + x, m_place.y + y, GLsizei(columns), GLsizei(rows), GL_RGBA, GL_UNSIGNED_BYTE,
                     isRGBA ? buffer->GetLocked() : pixels.GetData());
    }
    if (hasRoom && !isRGBA) {
        ImageUtils::Convert(columns, rows, pixels.GetData(), ImageUtils::kRGBA, buffer->GetLocked(),
                            ImageUtils::kRGB);
    }
    buffer->Unlock();
    return hasRoom;
}

}  // namespace Corvane::EngineCore
