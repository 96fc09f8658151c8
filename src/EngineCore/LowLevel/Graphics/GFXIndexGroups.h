#pragma once

#include <span>

#include "EngineCore/LowLevel/Core/Array.h"

namespace Corvane::EngineCore {

/// Numbers sorted by the group that each belongs to: the vertices of a place, the corners at a vertex.
class GFXIndexGroups {
public:
    /// Number i belongs to group `groups[i]`. False without memory.
    bool Build(const Array<uint32_t>& groups, uint32_t groupCount) {
        m_numbers.RemoveAll(false);
        m_starts.RemoveAll(false);
        if (m_numbers.AddEmpty(groups.GetCount()) == m_numbers.kNone) return false;
        if (m_starts.AddEmpty(groupCount + 2) == m_starts.kNone) return false;
        // Count the numbers of each group, and add the counts up. Each group's start stands one further on,
        // and moves to the group's end while the numbers take their seats.
        for (uint32_t group : groups) ++m_starts[group + 2];
        for (uint32_t i = 2; i < m_starts.GetCount(); ++i) m_starts[i] += m_starts[i - 1];
        for (uint32_t i = 0; i < groups.GetCount(); ++i) m_numbers[m_starts[groups[i] + 1]++] = i;
        return true;
    }

    /// In ascending order.
    std::span<const uint32_t> operator[](uint32_t group) const {
        return {m_numbers.GetData() + m_starts[group], m_numbers.GetData() + m_starts[group + 1]};
    }

private:
    Array<uint32_t> m_numbers;
    Array<uint32_t> m_starts;
};

}  // namespace Corvane::EngineCore
