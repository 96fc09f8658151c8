#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <initializer_list>

#include "EngineCore/LowLevel/Core/Memory.h"

namespace Corvane::EngineCore {

/// A growable array. Elements are moved bit for bit, so they must not point into themselves.
template <typename T, uint8_t Category = Memory::kGeneral>
class Array {
public:
    /// The index of nothing: what `Add` gives without memory, and `Search` for an absent value.
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    Array() = default;
    Array(std::initializer_list<T> values) {
        for (const T& value : values) Add(value);
    }
    Array(const Array& other) { *this = other; }
    Array(Array&& other) noexcept { Swap(other); }
    ~Array() { RemoveAll(true); }

    Array& operator=(const Array& other) {
        if (this == &other) return *this;
        RemoveAll(false);
        if (!Reserve(other.m_count)) return *this;
        for (const T& value : other) Add(value);
        return *this;
    }
    Array& operator=(Array&& other) noexcept {
        Swap(other);
        return *this;
    }

    uint32_t GetCount() const { return m_count; }
    uint32_t GetCapacity() const { return m_capacity; }
    bool IsEmpty() const { return m_count == 0; }
    T* GetData() { return m_data; }
    const T* GetData() const { return m_data; }
    T& operator[](uint32_t index) { return m_data[index]; }
    const T& operator[](uint32_t index) const { return m_data[index]; }
    T& GetLast() { return m_data[m_count - 1]; }
    const T& GetLast() const { return m_data[m_count - 1]; }
    T* begin() { return m_data; }
    T* end() { return m_data + m_count; }
    const T* begin() const { return m_data; }
    const T* end() const { return m_data + m_count; }

    /// Appends and gives the new index.
    uint32_t Add(const T& value) { return Place(m_count, T(value)) ? m_count - 1 : kNone; }
    uint32_t Add(T&& value) { return Place(m_count, std::move(value)) ? m_count - 1 : kNone; }
    /// Appends default elements and gives the index of the first.
    uint32_t AddEmpty(uint32_t count = 1) {
        if (count > kNone - m_count) return kNone;
        const uint32_t needed = m_count + count;
        if (needed > m_capacity && !Grow(std::max(needed - m_capacity, GetGrowth()))) return kNone;
        for (uint32_t i = 0; i < count; ++i) new (m_data + m_count + i) T();
        m_count += count;
        return m_count - count;
    }
    /// False when an equal element is there already.
    bool AddIfNotPresent(const T& value) { return Search(value) == kNone && Add(value) != kNone; }
    bool InsertAt(uint32_t index, const T& value) { return index <= m_count && Place(index, T(value)); }

    /// Removes `count` elements from `index` on; does nothing when they are not all there.
    void RemoveAt(uint32_t index, uint32_t count = 1) {
        if (index > m_count || count > m_count - index) return;
        for (uint32_t i = 0; i < count; ++i) m_data[index + i].~T();
        MoveBytes(index, index + count, m_count - index - count);
        m_count -= count;
    }
    /// Removes the first element that equals the value.
    bool Remove(const T& value) {
        const uint32_t index = Search(value);
        if (index == kNone) return false;
        RemoveAt(index);
        return true;
    }
    void RemoveAll(bool freeStorage) {
        for (uint32_t i = m_count; i-- > 0;) m_data[i].~T();
        m_count = 0;
        if (!freeStorage || !m_data) return;
        Memory::OptimizedFree(m_data, size_t(m_capacity) * sizeof(T));
        m_data = nullptr;
        m_capacity = 0;
    }

    uint32_t Search(const T& value) const {
        const T* found = std::find(begin(), end(), value);
        return found == end() ? kNone : uint32_t(found - m_data);
    }
    void Swap(uint32_t i, uint32_t j) { std::swap(m_data[i], m_data[j]); }
    void Swap(Array& other) noexcept {
        std::swap(m_data, other.m_data);
        std::swap(m_count, other.m_count);
        std::swap(m_capacity, other.m_capacity);
    }

    /// Raises the capacity by `amount`, or by the usual step. False without memory.
    bool Grow(uint32_t amount = 0) {
        if (amount == 0) amount = GetGrowth();
        if (amount > kNone - m_capacity) return false;
        const uint32_t capacity = m_capacity + amount;
        void* data = Memory::OptimizedRealloc(m_data, size_t(m_capacity) * sizeof(T),
                                              size_t(capacity) * sizeof(T), Category, __FILE__, __LINE__);
        if (!data) return false;
        m_data = static_cast<T*>(data);
        m_capacity = capacity;
        return true;
    }
    bool Reserve(uint32_t capacity) { return capacity <= m_capacity || Grow(capacity - m_capacity); }

private:
    /// The usual step.
    uint32_t GetGrowth() const { return m_capacity == 0 ? 4 : std::min<uint32_t>(m_capacity, 1024); }
    bool Place(uint32_t index, T&& value) {
        if (m_count == m_capacity && !Grow()) return false;
        MoveBytes(index + 1, index, m_count - index);
        new (m_data + index) T(std::move(value));
        ++m_count;
        return true;
    }
    void MoveBytes(uint32_t to, uint32_t from, uint32_t count) {
        if (count) std::memmove(static_cast<void*>(m_data + to), m_data + from, size_t(count) * sizeof(T));
    }

    T* m_data = nullptr;
    uint32_t m_count = 0;
    uint32_t m_capacity = 0;
};

}  // namespace Corvane::EngineCore
