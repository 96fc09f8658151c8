#include "EngineCore/LowLevel/Graphics/GFXSurface.h"

#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

bool GFXSurface::HasAlpha() const {
    switch (m_format) {
        case ImageUtils::kRGBA:
        case ImageUtils::kBGRA:
        case ImageUtils::kARGB:
        case ImageUtils::kABGR:
        case ImageUtils::kDXT3:
        case ImageUtils::kDXT5:
        case ImageUtils::kPVRTCA2:
        case ImageUtils::kPVRTCA4:
            return true;
        default:
            return false;
    }
}

bool GFXSurface::CreateDeviceData(ImageUtils::Format format, Usage usage, uint16_t width, uint16_t height,
                                  uint8_t mipCount, const void* texels, size_t size) {
    FreeDeviceData();
    m_format = format;
    m_usage = usage;
    m_width = width;
    m_height = height;
    m_mipCount = mipCount;
    if (Alloc(texels, size)) return true;
    DestroyDeviceData();
    return false;
}

void GFXSurface::DestroyDeviceData() {
    FreeDeviceData();
    m_format = ImageUtils::kNoFormat;
    m_usage = kStatic;
    m_width = m_height = 0;
    m_mipCount = 0;
}

void GFXSurface::FreeDeviceData() {
    GFXDevice* device = GFXDevice::GetInstance();
    if (device && m_usage == kRenderBuffer)
        device->DestroyHardwareRenderBuffer(m_deviceTexture);
    else if (device)
        device->DestroyHardwareTexture2D(m_deviceTexture);
    m_deviceTexture = 0;
}

bool GFXSurface::AllocDeviceData(bool) {
    FreeDeviceData();
    return m_format != ImageUtils::kNoFormat && Alloc(nullptr, 0);
}

bool GFXSurface::Alloc(const void* texels, size_t size) {
    GFXDevice* device = GFXDevice::GetInstance();
    if (!device) return false;
    if (m_usage == kRenderBuffer)
        return device->CreateHardwareRenderBuffer(m_deviceTexture, m_width, m_height);
    return device->CreateHardwareTexture2D(m_deviceTexture, m_format, m_width, m_height, m_mipCount, texels,
                                           size);
}

}  // namespace Corvane::EngineCore
