#include "EngineCore/LowLevel/Core/Buffer.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>
#include <utility>

#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Memory.h"

namespace Corvane::EngineCore {

Buffer& Buffer::operator=(const Buffer& other) {
    if (this == &other) return *this;
    Empty(false);
    AddData(other.m_size, other.m_data);
    return *this;
}

Buffer& Buffer::operator=(Buffer&& other) noexcept {
    Swap(other);
    return *this;
}

void Buffer::Swap(Buffer& other) noexcept {
    std::swap(m_data, other.m_data);
    std::swap(m_size, other.m_size);
    std::swap(m_capacity, other.m_capacity);
}

bool Buffer::Reserve(uint32_t capacity) {
    if (capacity <= m_capacity) return true;
    void* data = Memory::OptimizedRealloc(m_data, m_capacity, capacity, Memory::kGeneral, __FILE__, __LINE__);
    if (!data) return false;
    m_data = static_cast<uint8_t*>(data);
    m_capacity = capacity;
    return true;
}

bool Buffer::SetDataSize(uint32_t size) {
    if (!Reserve(size)) return false;
    m_size = size;
    return true;
}

void Buffer::Empty(bool freeStorage) {
    m_size = 0;
    if (!freeStorage) return;
    Memory::OptimizedFree(m_data, m_capacity);
    m_data = nullptr;
    m_capacity = 0;
}

bool Buffer::AddData(uint32_t count, const void* bytes) {
    return InsertDataAt(count, bytes, m_size);
}

bool Buffer::InsertDataAt(uint32_t count, const void* bytes, uint32_t offset) {
    // Bytes of this buffer would move while room is made for them.
    const auto* source = static_cast<const uint8_t*>(bytes);
    if (m_size && source >= m_data && source < m_data + m_size) {
        Buffer copy;
        return copy.AddData(count, bytes) && InsertDataAt(count, copy.m_data, offset);
    }
    if (offset > m_size || count > UINT32_MAX - m_size || !Reserve(m_size + count)) return false;
    if (count == 0) return true;
    std::memmove(m_data + offset + count, m_data + offset, m_size - offset);
    if (bytes) std::memcpy(m_data + offset, bytes, count);
    m_size += count;
    return true;
}

bool Buffer::WriteDataAt(uint32_t count, const void* bytes, uint32_t offset) {
    if (offset > m_size || count > m_size - offset) return false;
    if (count) std::memcpy(m_data + offset, bytes, count);
    return true;
}

void Buffer::RemoveMid(uint32_t from, uint32_t to) {
    to = std::min(to, m_size);
    if (from >= to) return;
    std::memmove(m_data + from, m_data + to, m_size - to);
    m_size -= to - from;
}

uint32_t Buffer::FindData(uint32_t size, const void* bytes, uint32_t start) const {
    if (size == 0 || start >= m_size) return kNotFound;
    const void* found = memmem(m_data + start, m_size - start, bytes, size);
    return found ? uint32_t(static_cast<const uint8_t*>(found) - m_data) : kNotFound;
}

void Buffer::ApplyKey(const uint8_t* key, uint32_t keySize, uint32_t from, uint32_t to, uint32_t phase) {
    to = std::min(to, m_size);
    if (keySize == 0) return;
    phase %= keySize;
    while (from < to) {
        const uint32_t count = std::min(keySize - phase, to - from);
        // Plain pointers, so that the compiler may take many bytes at a time.
        uint8_t* const bytes = m_data + from;
        const uint8_t* const part = key + phase;
        for (uint32_t i = 0; i < count; ++i) bytes[i] ^= part[i];
        from += count;
        phase = 0;
    }
}

bool Buffer::LoadFromFile(const char* path, uint32_t offset, uint32_t size) {
    Empty(false);
    uint32_t fileSize = 0;
    if (!path || !FileUtils::GetFileSize(ConstString(path), fileSize)) return false;
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path, "rbe"), std::fclose);
    if (!file) return false;

    const uint32_t left = fileSize - std::min(offset, fileSize);
    const uint32_t wanted = size ? std::min(size, left) : left;
    if (std::fseek(file.get(), long(offset), SEEK_SET) != 0 || !SetDataSize(wanted)) return false;
    m_size = wanted ? uint32_t(std::fread(m_data, 1, wanted, file.get())) : 0;
    if (size) return true;
    if (m_size == left && left > 0) return true;
    Empty(false);
    return false;
}

bool Buffer::DumpToFile(const char* path) const {
    return path && FileUtils::SaveFileBuffer(ConstString(path), *this);
}

}  // namespace Corvane::EngineCore
