#include "EngineCore/LowLevel/Graphics/GFXIndexBuffer.h"

#include <algorithm>
#include <cstring>

#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint32_t kRecordMarker = 0xFFFFFFFF;
constexpr uint8_t kRecordVersion = 1;

template <typename T>
uint32_t FindLargest(const uint8_t* data, uint32_t count) {
    const T* indices = reinterpret_cast<const T*>(data);
    T largest = 0;
    for (uint32_t i = 0; i < count; ++i) largest = std::max(largest, indices[i]);
    return largest;
}

}  // namespace

Ref<GFXIndexBuffer> GFXIndexBuffer::Create(uint8_t indexSize, Usage usage, uint32_t count) {
    auto buffer = Ref<GFXIndexBuffer>::Adopt(new GFXIndexBuffer(usage));
    if (!buffer) {
        Log::Error(Log::kGeneral, "Not enougth memory to allocate index buffer");
        return {};
    }
    return buffer->AllocData(count, indexSize) ? buffer : Ref<GFXIndexBuffer>();
}

Ref<GFXIndexBuffer> GFXIndexBuffer::Create(const Array<uint32_t>& indices, Usage usage) {
    const uint32_t count = indices.GetCount();
    const bool isNarrow = std::all_of(indices.begin(), indices.end(), [](uint32_t i) { return i <= 0xFFFF; });
    Ref<GFXIndexBuffer> buffer = Create(isNarrow ? 2 : 4, usage, count);
    if (!buffer || count == 0 || !buffer->Lock(kWrite)) return buffer;
    if (isNarrow)
        std::copy_n(indices.begin(), count, reinterpret_cast<uint16_t*>(buffer->GetLocked()));
    else
        std::copy_n(indices.begin(), count, reinterpret_cast<uint32_t*>(buffer->GetLocked()));
    buffer->Unlock();
    return buffer;
}

Ref<GFXIndexBuffer> GFXIndexBuffer::CreateEmpty() {
    return Create(4, kStatic, 0);
}

uint32_t GFXIndexBuffer::GetIndex(uint32_t position) const {
    return m_stride == 2 ? reinterpret_cast<const uint16_t*>(GetData())[position]
                         : reinterpret_cast<const uint32_t*>(GetData())[position];
}

Array<uint32_t> GFXIndexBuffer::GetIndices() const {
    Array<uint32_t> indices;
    if (indices.AddEmpty(m_drawCount) == indices.kNone) return indices;
    for (uint32_t i = 0; i < m_drawCount; ++i) indices[i] = GetIndex(i);
    return indices;
}

uint32_t GFXIndexBuffer::GetLargestIndex() const {
    const bool isKnown = m_searchedRevision == GetRevision() && m_searchedCount == m_drawCount;
    // Between a lock and its end, indices may change at any time.
    if (isKnown && !IsLockedForWriting()) return m_largestIndex;
    m_searchedRevision = GetRevision();
    m_searchedCount = m_drawCount;
    m_largestIndex = m_stride == 2 ? FindLargest<uint16_t>(GetData(), m_drawCount)
                                   : FindLargest<uint32_t>(GetData(), m_drawCount);
    return m_largestIndex;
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
            else
                reinterpret_cast<uint32_t*>(GetLocked())[i] = index;
        }
    }
    Unlock();
    return true;
}

void GFXIndexBuffer::Optimize() {
    if (m_count == 0 || m_stride == 2 || FindLargest<uint32_t>(GetData(), m_count) > 0xFFFF) return;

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
    const bool isIndexSize = indexSize == 2 || indexSize == 4;
    if (file.HasOverrun() || (count > 0 && !isIndexSize) || !file.CanHold(count, indexSize)) {
        Log::Warning(Log::kLoadSave, "Corrupted index buffer");
        return false;
    }
    if (!AllocData(count, isIndexSize ? indexSize : 4)) return false;
    if (count == 0) return true;
    if (!Lock(kWrite)) {
        Log::Warning(Log::kLoadSave, "Could not lock index buffer data while attempting to load it");
        return false;
    }
    file.ReadBuffer(GetLocked(), indexSize, count);
    Unlock();
    Optimize();
    return true;
}

}  // namespace Corvane::EngineCore
