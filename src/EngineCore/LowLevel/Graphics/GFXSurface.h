#pragma once

#include <cstdint>

#include "EngineCore/LowLevel/Core/ImageUtils.h"
#include "EngineCore/LowLevel/Graphics/GFXDeviceObject.h"

namespace Corvane::EngineCore {

/// Texels on the device: a texture, or depth storage that is only drawn into. Base of the texture resource,
/// which knows where its texels come from.
class GFXSurface : public GFXDeviceObject {
public:
    enum Usage : uint8_t {
        kStatic = 0,
        kDynamic = 1,  ///< updated by the processor
        kRenderTarget = 2,
        kRenderBuffer = 3,  ///< drawn into, but not sampled
    };

    GFXSurface() = default;
    ~GFXSurface() override { GFXSurface::FreeDeviceData(); }

    ImageUtils::Format GetFormat() const { return m_format; }
    Usage GetUsage() const { return m_usage; }
    uint16_t GetWidth() const { return m_width; }
    uint16_t GetHeight() const { return m_height; }
    uint8_t GetMipCount() const { return m_mipCount; }
    /// The GL name of the texture or render buffer, 0 for none.
    uint32_t GetDeviceTexture() const { return m_deviceTexture; }
    bool HasAlpha() const;

    /// Replaces what was there. The levels lie one after the other in the texels; without texels, they are
    /// undefined. False, with an empty surface, when the device refuses.
    bool CreateDeviceData(ImageUtils::Format format, Usage usage, uint16_t width, uint16_t height,
                          uint8_t mipCount, const void* texels, size_t size);
    /// Empty again.
    void DestroyDeviceData();

    void FreeDeviceData() override;
    /// The texels are not kept in memory: their owner fills the surface again.
    bool AllocDeviceData(bool upload) override;

private:
    bool Alloc(const void* texels, size_t size);

    ImageUtils::Format m_format = ImageUtils::kNoFormat;
    Usage m_usage = kStatic;
    uint8_t m_mipCount = 0;
    uint16_t m_width = 0;
    uint16_t m_height = 0;
    uint32_t m_deviceTexture = 0;
};

}  // namespace Corvane::EngineCore
