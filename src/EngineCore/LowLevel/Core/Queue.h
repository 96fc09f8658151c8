#pragma once

#include "EngineCore/LowLevel/Core/Memory.h"

namespace Corvane::EngineCore {

/// A ring buffer of fixed capacity.
template <typename T, uint8_t Category = Memory::kGeneral>
class Queue {
public:
    Queue() = default;
    Queue(const Queue&) = delete;
    Queue& operator=(const Queue&) = delete;
    ~Queue() { Memory::FreeArray(m_data); }

    /// Makes room for `capacity` elements and drops what was there. False without memory.
    bool Create(uint32_t capacity) {
        Memory::FreeArray(m_data);
        Empty();
        m_data = Memory::AllocArray<T>(capacity, Category);
        m_capacity = m_data ? capacity : 0;
        return m_data != nullptr;
    }

    uint32_t GetCount() const { return m_count; }
    uint32_t GetCapacity() const { return m_capacity; }
    bool IsFull() const { return m_count == m_capacity; }
    /// The element `index` places behind the oldest.
    T& operator[](uint32_t index) { return m_data[(m_head + index) % m_capacity]; }
    const T& operator[](uint32_t index) const { return m_data[(m_head + index) % m_capacity]; }

    bool Push(const T& value) {
        if (IsFull()) return false;
        m_data[(m_head + m_count++) % m_capacity] = value;
        return true;
    }
    /// Drops the oldest element.
    void Pop() {
        if (m_count == 0) return;
        m_head = (m_head + 1) % m_capacity;
        --m_count;
    }
    void Empty() { m_count = m_head = 0; }

private:
    T* m_data = nullptr;
    uint32_t m_count = 0;
    uint32_t m_capacity = 0;
    uint32_t m_head = 0;
};

}  // namespace Corvane::EngineCore
