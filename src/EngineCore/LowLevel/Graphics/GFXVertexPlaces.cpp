#include "EngineCore/LowLevel/Graphics/GFXVertexPlaces.h"

#include <bit>

#include "EngineCore/LowLevel/Core/Vector3.h"
#include "EngineCore/LowLevel/Graphics/GFXVertexBuffer.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint32_t kNone = 0xFFFFFFFF;
/// Points whose coordinates differ by less are at the same place.
constexpr float kTolerance = 0.0001f;
/// Large enough that most places lie deep inside one cell, small enough that a cell can't hold many.
constexpr double kCellSize = 8 * kTolerance;

/// Finds places by the cell of space in which they are.
class PlaceGrid {
public:
    bool Reserve(uint32_t count) {
        if (m_heads.AddEmpty(std::bit_ceil(count)) == kNone || !m_places.Reserve(count)) return false;
        std::fill(m_heads.begin(), m_heads.end(), kNone);
        return true;
    }

    uint32_t GetCount() const { return m_places.GetCount(); }
    /// The place of a point; a new one when nothing was there yet.
    uint32_t GetPlace(const Vector3& point) {
        // What is not a number is nowhere, and shares that with nobody.
        if (!point.IsEqualTo(point, kTolerance)) return m_places.Add({point, kNone});
        const Vector3 reach = {kTolerance, kTolerance, kTolerance};
        const Cell low = GetCell(point - reach), high = GetCell(point + reach);
        for (int corner = 0; corner < 8; ++corner) {
            const bool isHighX = corner & 1, isHighY = corner & 2, isHighZ = corner & 4;
            // Mostly, low and high are the same.
            if ((isHighX && low.x == high.x) || (isHighY && low.y == high.y) || (isHighZ && low.z == high.z))
                continue;
            const uint32_t place =
                Search({isHighX ? high.x : low.x, isHighY ? high.y : low.y, isHighZ ? high.z : low.z}, point);
            if (place != kNone) return place;
        }
        uint32_t& head = GetHead(GetCell(point));
        return head = m_places.Add({point, head});
    }

private:
    /// Whole numbers, as large as any coordinate can be.
    struct Cell {
        double x, y, z;
    };
    struct Place {
        Vector3 point;
        uint32_t next;  ///< in this cell, and in others with the same head
    };

    static Cell GetCell(const Vector3& point) {
        return {std::floor(point.x / kCellSize), std::floor(point.y / kCellSize),
                std::floor(point.z / kCellSize)};
    }
    uint32_t& GetHead(const Cell& cell) {
        uint64_t hash = 0;
        for (double value : {cell.x, cell.y, cell.z}) {
            // After an addition, zero has only one sign.
            hash = (hash ^ std::bit_cast<uint64_t>(value + 0.0)) * 0x9E3779B97F4A7C15;
            hash ^= hash >> 32;
        }
        return m_heads[uint32_t(hash) & (m_heads.GetCount() - 1)];
    }
    uint32_t Search(const Cell& cell, const Vector3& point) {
        uint32_t place = GetHead(cell);
        while (place != kNone && !m_places[place].point.IsEqualTo(point, kTolerance))
            place = m_places[place].next;
        return place;
    }

    Array<uint32_t> m_heads;
    Array<Place> m_places;
};

}  // namespace

bool GFXVertexPlaces::Find(const GFXVertexBuffer& vertices) {
    const uint32_t count = vertices.GetCount();
    m_places.RemoveAll(false);
    PlaceGrid grid;
    if (count == 0 || !vertices.Has(GFXVertexBuffer::kPosition) || !grid.Reserve(count)) return false;
    if (m_places.AddEmpty(count) == kNone) return false;
    for (uint32_t i = 0; i < count; ++i)
        m_places[i] = grid.GetPlace(vertices.Get<Vector3>(GFXVertexBuffer::kPosition, i));
    m_count = grid.GetCount();
    return m_vertices.Build(m_places, m_count);
}

}  // namespace Corvane::EngineCore
