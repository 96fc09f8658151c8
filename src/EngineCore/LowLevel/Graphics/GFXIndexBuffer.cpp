#include "EngineCore/LowLevel/Graphics/GFXIndexBuffer.h"

#include <algorithm>
#include <cstring>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint32_t kRecordMarker = 0xFFFFFFFF;
constexpr uint8_t kRecordVersion = 1;

}  // namespace

Ref<GFXIndexBuffer> GFXIndexBuffer::Create(uint8_t indexSize, Usage usage, uint32_t count) {
    auto buffer = Ref<GFXIndexBuffer>::Adopt(new GFXIndexBuffer(usage));
    if (!buffer) {
        Log::Error(Log::kGeneral, "Not enougth memory to allocate index buffer");
        return {};
    }
    return buffer->AllocData(count, indexSize) ? buffer : Ref<GFXIndexBuffer>();
}

Ref<GFXIndexBuffer> GFXIndexBuffer::CreateEmpty() {
    return Create(4, kStatic, 0);
}

uint32_t GFXIndexBuffer::GetIndex(uint32_t position) const {
    const uint8_t* index = GetData() + size_t(position) * m_stride;
    if (m_stride == 2) return *reinterpret_cast<const uint16_t*>(index);
    return m_stride == 4 ? *reinterpret_cast<const uint32_t*>(index) : 0xFFFFFFFF;
}

void GFXIndexBuffer::GetIndexRange(uint32_t& smallest, uint32_t& largest) const {
    smallest = 0xFFFFFFFF;
    largest = 0;
    for (uint32_t i = 0; i < m_count; ++i) {
        const uint32_t index = GetIndex(i);
        smallest = std::min(smallest, index);
        largest = std::max(largest, index);
    }
}

bool GFXIndexBuffer::CopyRange(const GFXIndexBuffer* source, uint32_t sourceFirst, uint32_t first,
                               uint32_t count, uint32_t offset) {
    if (!source || sourceFirst > source->m_count || count > source->m_count - sourceFirst) return false;
    if (count == 0) return true;
    if (!Lock(kWrite, first, count)) return false;
    if (offset == 0 && source->m_stride == m_stride) {
        std::memmove(GetLocked(), source->GetData() + size_t(sourceFirst) * m_stride,
                     size_t(count) * m_stride);
    } else {
        for (uint32_t i = 0; i < count; ++i) {
            const uint32_t index = source->GetIndex(sourceFirst + i) + offset;
            if (m_stride == 2)
                reinterpret_cast<uint16_t*>(GetLocked())[i] = uint16_t(index);
            else if (m_stride == 4)
                reinterpret_cast<uint32_t*>(GetLocked())[i] = index;
        }
    }
    Unlock();
    return true;
}

void GFXIndexBuffer::Optimize() {
    if (m_count == 0 || m_stride != 4) return;
    uint32_t smallest, largest;
    GetIndexRange(smallest, largest);
    if (largest > 0xFFFF) return;

    const Ref<GFXIndexBuffer> narrow = Create(2, GetUsage(), m_count);
    if (narrow && narrow->CopyRange(this, 0, 0, m_count)) SwapData(*narrow);
}

bool GFXIndexBuffer::Save(File& file) {
    if (GetSize() == 0) {
        Log::Warning(Log::kLoadSave, "Could not lock index buffer data while attempting to save it");
        return false;
    }
    file << kRecordMarker << kRecordVersion << m_count << uint8_t(m_stride);
    return file.WriteBuffer(GetData(), m_stride, m_count);
}

bool GFXIndexBuffer::Load(File& file) {
    FreeData();
    uint32_t count;
    uint8_t version, indexSize;
    file >> count;
    // Older records begin with the count.
    if (count == kRecordMarker) file >> version >> count;
    file >> indexSize;
    if (file.HasOverrun() || !file.CanHold(count, indexSize)) {
        Log::Warning(Log::kLoadSave, "Corrupted index buffer");
        return false;
    }
    if (!AllocData(count, indexSize)) return false;
    if (count == 0) return true;
    if (!Lock(kWrite)) {
        Log::Warning(Log::kLoadSave, "Could not lock index buffer data while attempting to load it");
        return false;
    }
    file.ReadBuffer(GetLocked(), indexSize, count);
    Unlock();
    return true;
}

}  // namespace Corvane::EngineCore
