#pragma once

#include <cstdint>

#include "EngineCore/LowLevel/Core/Memory.h"
#include "EngineCore/LowLevel/Graphics/GFXDeviceObject.h"
#include "EngineCore/LowLevel/Resource/RefCounter.h"

namespace Corvane::EngineCore {

/// What vertex and index buffers share: elements in system memory that callers lock, read and write, and a
/// copy of them on the device where it grants one, from the first write on. Without that copy, draws take the
/// elements from system memory.
class GFXBuffer : public Allocated<Memory::kMeshes>, public RefCounter, public GFXDeviceObject {
public:
    enum Usage : uint8_t { kStatic = 0, kDynamic = 1 };
    enum LockMode : uint8_t { kNotLocked = 0, kRead = 1, kWrite = 2, kReadWrite = 3 };
    /// `kDiscard` tells that nothing of the old content is needed any more, not even by draws under way.
    enum LockOption : uint8_t { kKeep = 0, kDiscard = 1 };

    uint32_t GetCount() const { return m_count; }
    /// Bytes per element, and in all.
    uint32_t GetStride() const { return m_stride; }
    size_t GetSize() const { return size_t(m_count) * m_stride; }
    Usage GetUsage() const { return m_usage; }
    const uint8_t* GetData() const { return m_data; }
    /// Another number whenever the elements may have changed.
    uint32_t GetRevision() const { return m_revision; }
    /// The GL name, 0 when the device keeps no copy.
    uint32_t GetDeviceBuffer() const { return m_deviceBuffer; }

    bool ChangeUsage(Usage usage);
    /// Keeps what fits. New elements are zero.
    bool Resize(uint32_t count);

    /// A count of 0 stands for all elements from `first` on. Locks do not nest.
    bool Lock(LockMode mode, uint32_t first = 0, uint32_t count = 0, LockOption option = kKeep);
    bool IsLockedForWriting() const { return m_lockMode & kWrite; }
    /// Sends the locked range to the device unless it was only read. Who wrote less than was locked tells how
    /// many elements.
    void Unlock(uint32_t count = 0xFFFFFFFF);
    /// The first locked element, or null.
    uint8_t* GetLocked() const { return m_locked; }

    void FreeDeviceData() override;
    bool AllocDeviceData(bool upload) override;

protected:
    explicit GFXBuffer(Usage usage) : m_usage(usage) {}
    ~GFXBuffer() override;

    /// Replaces the content by zeros.
    bool AllocData(uint32_t count, uint32_t stride);
    void FreeData();
    void SwapData(GFXBuffer& other);

    virtual bool IsIndexBuffer() const = 0;
    /// The count has changed.
    virtual void OnResized() = 0;

    uint32_t m_count = 0;
    uint32_t m_stride = 0;

private:
    bool Reallocate(uint32_t count);

    uint8_t* m_data = nullptr;
    uint8_t* m_locked = nullptr;
    size_t m_lockedSize = 0;
    uint32_t m_revision = 0;
    uint32_t m_deviceBuffer = 0;
    Usage m_usage;
    LockMode m_lockMode = kNotLocked;
    LockOption m_lockOption = kKeep;
};

}  // namespace Corvane::EngineCore
