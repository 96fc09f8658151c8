#pragma once

#include <algorithm>
#include <cstdint>

namespace Corvane::EngineCore {

/// Four samples around a place in a grid, and how much each of them counts there.
struct TerrainGridCell {
    uint32_t indices[4];
    float weights[4];

    /// The place is told in samples, and isn't negative. Beyond the last column or row, that one counts.
    TerrainGridCell(uint32_t columns, uint32_t rows, float column, float row) {
        const uint32_t left = std::min(uint32_t(column), columns - 1),
                       top = std::min(uint32_t(row), rows - 1);
        const uint32_t right = std::min(left + 1, columns - 1), bottom = std::min(top + 1, rows - 1);
        const float u = left == right ? 1 : column - float(left), v = top == bottom ? 1 : row - float(top);
        indices[0] = left + columns * top, weights[0] = (1 - u) * (1 - v);
        indices[1] = right + columns * top, weights[1] = u * (1 - v);
        indices[2] = left + columns * bottom, weights[2] = (1 - u) * v;
        indices[3] = right + columns * bottom, weights[3] = u * v;
    }

    /// The function gives the value of a sample by its index.
    template <typename GetValue>
    auto Blend(GetValue getValue) const {
        return getValue(indices[0]) * weights[0] + getValue(indices[1]) * weights[1] +
               getValue(indices[2]) * weights[2] + getValue(indices[3]) * weights[3];
    }
};

/// Gives a grid new values in place of the old ones. False without memory.
template <typename Values>
bool ResizeGrid(Values& values, uint32_t count) {
    values.RemoveAll(true);
    return values.Reserve(count) && values.AddEmpty(count) != Values::kNone;
}

}  // namespace Corvane::EngineCore
