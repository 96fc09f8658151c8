#pragma once

#include "EngineCore/LowLevel/Core/Memory.h"

namespace Corvane::EngineCore {

/// Blocks for objects of one type, made at once and handed out one by one. The pool constructs and destroys
/// the objects.
template <typename T, uint8_t Category = Memory::kGeneral>
class Pool {
public:
    Pool() = default;
    Pool(const Pool&) = delete;
    Pool& operator=(const Pool&) = delete;
    ~Pool() { Destroy(); }

    bool Create(uint32_t capacity) {
        Destroy();
        m_nodes = Memory::AllocArray<Node>(capacity, Category);
        if (!m_nodes) return false;
        m_capacity = capacity;
        for (uint32_t i = capacity; i-- > 0;) PushFree(m_nodes[i]);
        return true;
    }
    /// Frees the blocks. Objects still in use are destroyed.
    void Destroy() {
        for (uint32_t i = 0; i < m_capacity && m_usedCount; ++i)
            Delete(reinterpret_cast<T*>(m_nodes[i].place));
        Memory::FreeArray(m_nodes);
        m_free = nullptr;
        m_capacity = m_usedCount = 0;
    }

    uint32_t GetCapacity() const { return m_capacity; }
    uint32_t GetUsedCount() const { return m_usedCount; }

    /// A new object, or null when every block is in use.
    template <typename... Arguments>
    T* New(Arguments&&... arguments) {
        if (!m_free) return nullptr;
        Node& node = *m_free;
        m_free = node.next;
        node.used = true;
        ++m_usedCount;
        return new (node.place) T(std::forward<Arguments>(arguments)...);
    }
    /// False when the object is not one of this pool's that is in use.
    bool Delete(T* object) {
        Node* node = FindNode(object);
        if (!node || !node->used) return false;
        object->~T();
        node->used = false;
        --m_usedCount;
        PushFree(*node);
        return true;
    }

    /// Calls a function for every object in use.
    template <typename Call>
    void ForEach(Call call) const {
        for (uint32_t i = 0; i < m_capacity; ++i) {
            if (m_nodes[i].used) call(*reinterpret_cast<const T*>(m_nodes[i].place));
        }
    }

private:
    struct Node {
        alignas(T) unsigned char place[sizeof(T)];
        Node* next;
        bool used;
    };

    Node* FindNode(const T* object) const {
        const auto offset = reinterpret_cast<uintptr_t>(object) - reinterpret_cast<uintptr_t>(m_nodes);
        const bool inside =
            m_nodes && offset < size_t(m_capacity) * sizeof(Node) && offset % sizeof(Node) == 0;
        return inside ? m_nodes + offset / sizeof(Node) : nullptr;
    }
    void PushFree(Node& node) {
        node.next = m_free;
        m_free = &node;
    }

    Node* m_nodes = nullptr;
    Node* m_free = nullptr;
    uint32_t m_capacity = 0;
    uint32_t m_usedCount = 0;
};

}  // namespace Corvane::EngineCore
