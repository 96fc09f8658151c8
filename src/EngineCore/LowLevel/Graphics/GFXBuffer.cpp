#include "EngineCore/LowLevel/Graphics/GFXBuffer.h"

#include <algorithm>
#include <cstring>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

GFXBuffer::~GFXBuffer() {
    GFXBuffer::FreeDeviceData();
    if (m_data) Memory::OptimizedFree(m_data, GetSize());
}

bool GFXBuffer::AllocData(uint32_t count, uint32_t stride) {
    FreeData();
    m_stride = stride;
    return Reallocate(count);
}

void GFXBuffer::FreeData() {
    FreeDeviceData();
    if (m_data) Memory::OptimizedFree(m_data, GetSize());
    m_data = nullptr;
    m_locked = nullptr;
    m_lockMode = kNotLocked;
    m_count = 0;
    ++m_revision;
    OnResized();
}

void GFXBuffer::SwapData(GFXBuffer& other) {
    std::swap(m_data, other.m_data);
    std::swap(m_count, other.m_count);
    std::swap(m_stride, other.m_stride);
    std::swap(m_deviceBuffer, other.m_deviceBuffer);
    ++m_revision;
    ++other.m_revision;
}

bool GFXBuffer::Resize(uint32_t count) {
    if (count == m_count) return true;
    if (!Reallocate(count)) return false;
    // Without a device copy, it is drawn all the same.
    AllocDeviceData(true);
    return true;
}

bool GFXBuffer::Reallocate(uint32_t count) {
    uint8_t* data = nullptr;
    const size_t size = size_t(count) * m_stride;
    if (size > 0) {
        data = static_cast<uint8_t*>(Memory::OptimizedMalloc(size, Memory::kMeshes, __FILE__, __LINE__));
        if (!data) {
            Log::Error(Log::kRendering, IsIndexBuffer()
                                            ? "Not enougth memory to allocate Index buffer data"
                                            : "Not enougth memory to allocate vertex buffer data");
            return false;
        }
        const size_t kept = m_data ? std::min(size, GetSize()) : 0;
        if (kept > 0) std::memcpy(data, m_data, kept);
        std::memset(data + kept, 0, size - kept);
    }
    FreeData();
    m_data = data;
    m_count = count;
    OnResized();
    return true;
}

bool GFXBuffer::ChangeUsage(Usage usage) {
    if (usage == m_usage) return true;
    m_usage = usage;
    return AllocDeviceData(true);
}

bool GFXBuffer::Lock(LockMode mode, uint32_t first, uint32_t count, LockOption option) {
    if (m_count == 0) {
        Log::Warning(Log::kDebug,
                     IsIndexBuffer() ? "Locking an empty index buffer" : "Locking an empty vertex buffer");
    }
    if (!m_data || first >= m_count) return false;
    if (count == 0) count = m_count - first;
    if (count > m_count - first) return false;

    m_lockMode = mode;
    m_lockOption = option;
    m_locked = m_data + size_t(first) * m_stride;
    m_lockedSize = size_t(count) * m_stride;
    return true;
}

void GFXBuffer::Unlock(uint32_t count) {
    if (IsLockedForWriting()) {
        ++m_revision;
        const size_t size = std::min(m_lockedSize, size_t(count) * m_stride);
        if (size > 0 && !m_deviceBuffer) {
            AllocDeviceData(true);
        } else if (size > 0) {
            GFXDevice& device = *GFXDevice::GetInstance();
            if (m_lockOption == kDiscard)
                device.RenewHardwareBuffer(m_deviceBuffer, IsIndexBuffer(), GetSize(), m_usage == kDynamic);
            device.UpdateHardwareBuffer(m_deviceBuffer, IsIndexBuffer(), m_locked - m_data, size, m_locked);
        }
    }
    m_locked = nullptr;
    m_lockMode = kNotLocked;
}

void GFXBuffer::FreeDeviceData() {
    if (!m_deviceBuffer) return;
    if (GFXDevice* device = GFXDevice::GetInstance()) device->DestroyHardwareBuffer(m_deviceBuffer);
    m_deviceBuffer = 0;
}

bool GFXBuffer::AllocDeviceData(bool upload) {
    FreeDeviceData();
    GFXDevice* device = GFXDevice::GetInstance();
    if (!m_data || !device) return false;
    if (!device->CreateHardwareBuffer(m_deviceBuffer, IsIndexBuffer(), GetSize(), m_usage == kDynamic))
        return false;
    if (upload) device->UpdateHardwareBuffer(m_deviceBuffer, IsIndexBuffer(), 0, GetSize(), m_data);
    return true;
}

}  // namespace Corvane::EngineCore
