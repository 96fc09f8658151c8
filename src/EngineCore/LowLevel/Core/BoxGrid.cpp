#include "EngineCore/LowLevel/Core/BoxGrid.h"

#include <cmath>

namespace Corvane::EngineCore {

BoxGrid::BoxGrid(const Array<Box>& boxes) : m_boxes(boxes) {
    if (boxes.IsEmpty()) return;
    Box all = Box::Nothing();
    Vector3 sizes;
    for (const Box& box : boxes) {
        all.Extend(box);
        sizes += box.max - box.min;
    }
    const float count = float(boxes.GetCount());
    const Vector3 extent = all.max - all.min, size = sizes / count;

    // Cells are as large as most boxes, and on the average hold one at least. The two axes that give the most
    // cells tell the boxes apart best.
    float cells[3];
    for (int axis = 0; axis < 3; ++axis)
        cells[axis] = size[axis] > 0 ? extent[axis] / size[axis] : extent[axis] > 0 ? count : 1;
    int axes[] = {0, 1, 2};
    std::sort(axes, axes + 3, [&cells](int a, int b) { return cells[a] > cells[b]; });
    const auto [x, y, unused] = axes;
    m_rows = uint32_t(std::clamp(cells[y], 1.0f, std::sqrt(count)));
    m_columns = uint32_t(std::clamp(cells[x], 1.0f, count / float(m_rows)));

    const auto getCell = [&](float place, int axis, uint32_t cellCount) {
        const float share = extent[axis] > 0 ? (place - all.min[axis]) / extent[axis] : 0;
        return std::min(uint32_t(share * float(cellCount)), cellCount - 1);
    };
    m_areas.Reserve(boxes.GetCount());
    m_cellEnds.AddEmpty(m_rows * m_columns);
    const auto forEachCell = [this](const Area& area, auto visit) {
        for (uint32_t row = area.minY; row <= area.maxY; ++row) {
            for (uint32_t column = area.minX; column <= area.maxX; ++column) visit(row * m_columns + column);
        }
    };
    for (const Box& box : boxes) {
        m_areas.Add({getCell(box.min[x], x, m_columns), getCell(box.min[y], y, m_rows),
                     getCell(box.max[x], x, m_columns), getCell(box.max[y], y, m_rows)});
        forEachCell(m_areas.GetLast(), [this](uint32_t cell) { ++m_cellEnds[cell]; });
    }

    // From the count of each cell follows where it begins; when the boxes are in place, that is its end.
    uint32_t start = 0;
    for (uint32_t& end : m_cellEnds) start += std::exchange(end, start);
    m_cellBoxes.AddEmpty(start);
    for (uint32_t i = 0; i < boxes.GetCount(); ++i)
        forEachCell(m_areas[i], [&](uint32_t cell) { m_cellBoxes[m_cellEnds[cell]++] = i; });
}

}  // namespace Corvane::EngineCore
