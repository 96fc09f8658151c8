#include "EngineCore/LowLevel/Video/VIDDevice.h"

#include "EngineCore/LowLevel/Core/CapturePermission.h"

namespace Corvane::EngineCore {

bool VIDDevice::Init() {
    m_caps.clear();
    return true;
}

void VIDDevice::Reset() {
    CaptureToPixelMapStop();
    CaptureSetHorizontalFlip(true);
    wishes = {};
}

void VIDDevice::Pause(bool paused) {
    if (!m_isCapturing) return;
    // Nobody expects a game that stands still to watch.
    if (paused)
        m_thread.CaptureStop();
    else
        m_thread.CaptureStart(wishes.device, wishes.width, wishes.height, wishes.rate);
}

const std::vector<std::string>& VIDDevice::GetCaps() {
    if (m_caps.empty()) m_caps = Host::Camera::GetNames();
    return m_caps;
}

void VIDDevice::CaptureSetDesiredDevice(uint8_t device) {
    if (!m_isCapturing) wishes.device = device;
}

bool VIDDevice::CaptureStart() {
    if (m_thread.IsCapturing()) return true;
    if (GetCaps().empty() || !CapturePermission::Get()) return false;
    m_isCapturing = m_thread.CaptureStart(wishes.device, wishes.width, wishes.height, wishes.rate);
    // It may be another one by now.
    if (!m_isCapturing) m_caps.clear();
    return m_isCapturing;
}

void VIDDevice::CaptureStop() {
    m_thread.CaptureStop();
    m_isCapturing = false;
    m_texture = nullptr;
    m_pixelMap = nullptr;
    m_image.Empty(true);
}

bool VIDDevice::CaptureToTextureAddRef() {
    if (!CaptureStart()) return false;
    ++m_textureUsers;
    return true;
}

void VIDDevice::CaptureToTextureRelease() {
    if (m_textureUsers > 0) --m_textureUsers;
    if (m_textureUsers == 0 && !m_pixelMap) CaptureStop();
}

GFXTexture* VIDDevice::CaptureGetTexture() {
    uint16_t width, height;
    if (m_textureUsers == 0) return nullptr;
    // The last picture stays while the game stands still.
    if (!ReadImage(width, height)) return m_texture;
    if (!m_texture || m_texture->GetWidth() != width || m_texture->GetHeight() != height) {
        m_texture = GFXTexture::CreateTemporary();
        if (!m_texture || !m_texture->CreateColor32(width, height, GFXTexture::kDynamic)) return nullptr;
    }
    m_texture->UpdateData(m_image.GetData());
    return m_texture;
}

bool VIDDevice::CaptureToPixelMapStart(GFXPixelMap* pixelMap) {
    if (!pixelMap || !CaptureStart()) return false;
    m_pixelMap = pixelMap;
    return true;
}

void VIDDevice::CaptureToPixelMapStop() {
    m_pixelMap = nullptr;
    if (m_textureUsers == 0) CaptureStop();
}

bool VIDDevice::ReadImage(uint16_t& width, uint16_t& height) {
    return CaptureGetImageSize(width, height) && m_image.SetDataSize(uint32_t(width) * height * 4) &&
           CaptureGetImageData({m_image.GetData(), m_image.GetSize()});
}

void VIDDevice::Update() {
    if (!m_isCapturing) return;
    // Nobody is to see the last picture of a camera that is gone.
    if (!m_thread.IsCapturing()) {
        m_caps.clear();
        return CaptureStop();
    }
    m_timer.Update();
    if (!m_pixelMap || m_timer.GetElapsed() * wishes.rate < 1) return;
    m_timer.Reset();

    uint16_t width, height;
    if (!ReadImage(width, height) || width > m_pixelMap->GetWidth() || height > m_pixelMap->GetHeight())
        return;
    if (!m_pixelMap->Lock()) return;
    m_pixelMap->SetPixels(reinterpret_cast<const GFXPixelMap::Pixel*>(m_image.GetData()), width, height);
    m_pixelMap->Unlock();
}

}  // namespace Corvane::EngineCore
