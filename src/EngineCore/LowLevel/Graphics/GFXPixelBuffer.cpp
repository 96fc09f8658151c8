#include "EngineCore/LowLevel/Graphics/GFXPixelBuffer.h"

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

Ref<GFXPixelBuffer> GFXPixelBuffer::Create(uint32_t count, PixelFormat format) {
    if (format < kRGB || format > kOther32) {
        Log::Error(Log::kGeneral, "Unknown pixel buffer pixel format");
        return {};
    }
    auto buffer = Ref<GFXPixelBuffer>::Adopt(new GFXPixelBuffer(count, format));
    if (!buffer) {
        Log::Error(Log::kGeneral, "Not enougth memory to allocate pixel buffer");
        return {};
    }
    const uint64_t size = uint64_t(count) * buffer->GetBytesPerPixel();
    if (size > UINT32_MAX || !buffer->m_pixels.SetDataSize(uint32_t(size))) {
        Log::Error(Log::kGeneral, "Not enougth memory to allocate pixel buffer data");
        return {};
    }
    return buffer;
}

bool GFXPixelBuffer::Lock(GFXBuffer::LockMode, uint32_t first, uint32_t count) {
    if (m_count == 0) Log::Warning(Log::kDebug, "Locking an empty pixel buffer");
    if (first >= m_count || count > m_count - first) return false;
    m_locked = m_pixels.GetData() + size_t(first) * GetBytesPerPixel();
    return true;
}

}  // namespace Corvane::EngineCore
