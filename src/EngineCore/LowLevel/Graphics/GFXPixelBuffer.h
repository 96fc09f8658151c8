#pragma once

#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Core/Memory.h"
#include "EngineCore/LowLevel/Graphics/GFXBuffer.h"

namespace Corvane::EngineCore {

/// Pixels in system memory, into which pictures are read back from the device.
class GFXPixelBuffer final : public Allocated<Memory::kGeneral>, public RefCounter {
public:
    /// Hosts keep pixels of their own in the last two, with 3 and 4 bytes. The device has none such.
    enum PixelFormat : uint32_t { kRGB = 1, kRGBA = 2, kOther24 = 3, kOther32 = 4 };

    static Ref<GFXPixelBuffer> Create(uint32_t count, PixelFormat format);

    uint32_t GetCount() const { return m_count; }
    PixelFormat GetFormat() const { return m_format; }
    uint32_t GetBytesPerPixel() const { return m_format == kRGB || m_format == kOther24 ? 3 : 4; }

    /// A count of 0 stands for all pixels from `first` on.
    bool Lock(GFXBuffer::LockMode mode, uint32_t first = 0, uint32_t count = 0);
    void Unlock() { m_locked = nullptr; }
    uint8_t* GetLocked() const { return m_locked; }

private:
    GFXPixelBuffer(uint32_t count, PixelFormat format) : m_count(count), m_format(format) {}

    uint32_t m_count;
    PixelFormat m_format;
    Buffer m_pixels;
    uint8_t* m_locked = nullptr;
};

}  // namespace Corvane::EngineCore
