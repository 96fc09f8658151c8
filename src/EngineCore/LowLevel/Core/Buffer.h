#pragma once

#include <cstdint>

namespace Corvane::EngineCore {

/// A byte buffer that grows to exactly the size needed.
class Buffer {
public:
    static constexpr uint32_t kNotFound = 0xFFFFFFFF;

    Buffer() = default;
    Buffer(const Buffer& other) { AddData(other.m_size, other.m_data); }
    Buffer(Buffer&& other) noexcept { Swap(other); }
    ~Buffer() { Empty(true); }
    Buffer& operator=(const Buffer& other);
    Buffer& operator=(Buffer&& other) noexcept;
    void Swap(Buffer& other) noexcept;

    uint32_t GetSize() const { return m_size; }
    uint32_t GetCapacity() const { return m_capacity; }
    bool IsEmpty() const { return m_size == 0; }
    uint8_t* GetData() { return m_data; }
    const uint8_t* GetData() const { return m_data; }

    /// Makes the capacity at least `capacity`. False without memory.
    bool Reserve(uint32_t capacity);
    /// Sets the count of valid bytes, without touching them; growing makes room first.
    bool SetDataSize(uint32_t size);
    void Empty(bool freeStorage);

    /// Appends bytes, or room for them when `bytes` is null.
    bool AddData(uint32_t count, const void* bytes);
    bool InsertDataAt(uint32_t count, const void* bytes, uint32_t offset);
    /// Overwrites bytes that are there; false when the range is not.
    bool WriteDataAt(uint32_t count, const void* bytes, uint32_t offset);
    void RemoveLeft(uint32_t count) { RemoveMid(0, count); }
    /// Removes the bytes of [from, to).
    void RemoveMid(uint32_t from, uint32_t to);
    /// The position of the first such bytes at or behind `start`, or `kNotFound`.
    uint32_t FindData(uint32_t size, const void* bytes, uint32_t start = 0) const;

    /// XORs the bytes of [from, to) with a repeating key that begins at its byte `phase`.
    void ApplyKey(const uint8_t* key, uint32_t keySize, uint32_t from, uint32_t to, uint32_t phase = 0);

    /// Replaces the content with `size` bytes of a file on disk; 0 reads to the file's end, and fails
    /// when nothing is there.
    bool LoadFromFile(const char* path, uint32_t offset = 0, uint32_t size = 0);
    bool DumpToFile(const char* path) const;

private:
    uint8_t* m_data = nullptr;
    uint32_t m_size = 0;
    uint32_t m_capacity = 0;
};

}  // namespace Corvane::EngineCore
