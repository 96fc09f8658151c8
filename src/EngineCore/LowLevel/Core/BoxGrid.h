#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Box.h"

namespace Corvane::EngineCore {

/// Boxes in the cells of a grid, so that only neighbours need to be compared.
class BoxGrid {
public:
    /// The boxes must outlive the grid. Their numbers must be finite.
    explicit BoxGrid(const Array<Box>& boxes);

    /// Calls `meet(i, j)` once for each two boxes that overlap, in no order that means anything.
    template <typename Meet>
    void ForEachPair(Meet meet) const;

private:
    /// The cells that a box touches, both corners included.
    struct Area {
        uint32_t minX, minY, maxX, maxY;
    };

    const Array<Box>& m_boxes;
    Array<Area> m_areas;
    uint32_t m_rows = 0;
    uint32_t m_columns = 0;
    Array<uint32_t> m_cellEnds;   ///< in the following list, row by row
    Array<uint32_t> m_cellBoxes;  ///< the boxes of one cell after the other
};

template <typename Meet>
void BoxGrid::ForEachPair(Meet meet) const {
    uint32_t start = 0;
    for (uint32_t cell = 0; cell < m_cellEnds.GetCount(); ++cell) {
        const uint32_t x = cell % m_columns, y = cell / m_columns, end = m_cellEnds[cell];
        for (uint32_t i = start; i < end; ++i) {
            const uint32_t first = m_cellBoxes[i];
            for (uint32_t j = i + 1; j < end; ++j) {
                const uint32_t second = m_cellBoxes[j];
                // Two that share several cells meet in the first one.
                const Area &a = m_areas[first], &b = m_areas[second];
                const bool isFirstCell = std::max(a.minX, b.minX) == x && std::max(a.minY, b.minY) == y;
                if (isFirstCell && m_boxes[first].Intersect(m_boxes[second])) meet(first, second);
            }
        }
        start = end;
    }
}

}  // namespace Corvane::EngineCore
