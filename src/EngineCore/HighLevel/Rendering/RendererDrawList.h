#pragma once

#include <algorithm>

#include "EngineCore/LowLevel/Core/Array.h"

namespace Corvane::EngineCore {

/// What a view draws, in the order in which it is drawn.
template <typename T>
class RendererDrawList {
public:
    void Clear() {
        m_items.RemoveAll(false);
        m_order.RemoveAll(false);
    }
    /// Those with the smaller keys come first. Equal keys keep the order in which they were added.
    void Add(const T& item, uint64_t key) {
        const uint32_t index = m_items.Add(item);
        if (index != m_items.kNone) m_order.Add({key, index});
    }
    void Sort() { std::sort(m_order.begin(), m_order.end()); }
    /// Draws some of a part of the list before the others there; both keep their order.
    template <typename IsMoved>
    void MoveForward(uint32_t first, uint32_t end, IsMoved isMoved) {
        std::stable_partition(m_order.begin() + first, m_order.begin() + end,
                              [&](const Place& place) { return isMoved(m_items[place.item]); });
    }

    uint32_t GetCount() const { return m_order.GetCount(); }
    const T& operator[](uint32_t index) const { return m_items[m_order[index].item]; }

private:
    struct Place {
        uint64_t key;
        uint32_t item;

        bool operator<(const Place& other) const {
            return key != other.key ? key < other.key : item < other.item;
        }
    };

    Array<T> m_items;
    Array<Place> m_order;
};

}  // namespace Corvane::EngineCore
