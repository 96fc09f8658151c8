#include "EngineCore/HighLevel/Terrain/Terrain.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "EngineCore/LowLevel/Core/Ray3.h"

namespace Corvane::EngineCore {

namespace {

/// A grid of squares, and a way across it, both seen from above. The distances count along the way in space.
struct Grid {
    float cornerX, cornerZ;
    float cellWidth, cellDepth;
    uint32_t columnCount, rowCount;

    /// Calls a function for the cells that lie on the way between two distances: with the column, the row and
    /// where the way enters and leaves it, until it answers true.
    template <typename Visit>
    bool Cross(const Vector3& origin, const Vector3& direction, float begin, float end, Visit visit) const {
        constexpr float kNever = std::numeric_limits<float>::infinity();
        const float x = (origin.x + direction.x * begin - cornerX) / cellWidth;
        const float z = (origin.z + direction.z * begin - cornerZ) / cellDepth;
        auto column = int(std::clamp(x, 0.f, float(columnCount - 1)));
        auto row = int(std::clamp(z, 0.f, float(rowCount - 1)));
        const int stepX = direction.x > 0 ? 1 : -1, stepZ = direction.z > 0 ? 1 : -1;
        // Where the next column and the next row begin.
        const auto getBorderX = [&] {
            const float border = cornerX + float(column + (stepX > 0)) * cellWidth;
            return direction.x != 0 ? (border - origin.x) / direction.x : kNever;
        };
        const auto getBorderZ = [&] {
            const float border = cornerZ + float(row + (stepZ > 0)) * cellDepth;
            return direction.z != 0 ? (border - origin.z) / direction.z : kNever;
        };
        float borderX = getBorderX(), borderZ = getBorderZ();
        for (float place = begin;;) {
            const float next = std::clamp(std::min(borderX, borderZ), place, end);
            if (visit(uint32_t(column), uint32_t(row), place, next)) return true;
            if (next >= end) return false;
            place = next;
            if (borderX <= borderZ) {
                column += stepX;
                borderX = getBorderX();
            } else {
                row += stepZ;
                borderZ = getBorderZ();
            }
            if (column < 0 || row < 0 || column >= int(columnCount) || row >= int(rowCount)) return false;
        }
    }
};

/// The two triangles of a cell, whose diagonal leads from its lowest X and Z to its highest.
struct Cell {
    float heights[2][2];  ///< by steps along Z, then X

    float GetSlopeX(bool isBehindDiagonal) const {
        return isBehindDiagonal ? heights[1][1] - heights[1][0] : heights[0][1] - heights[0][0];
    }
    float GetSlopeZ(bool isBehindDiagonal) const {
        return isBehindDiagonal ? heights[1][0] - heights[0][0] : heights[1][1] - heights[0][1];
    }
    float GetHeight(float x, float z) const {
        return heights[0][0] + x * GetSlopeX(z > x) + z * GetSlopeZ(z > x);
    }
};

/// Follows a ray and finds where it comes to be below the ground. As each piece of the way begins where the
/// one before it ended, nothing slips through between them.
class Descent {
public:
    Descent(const Vector3& origin, const Vector3& direction) : m_origin(origin), m_direction(direction) {}

    /// Passes over a part that is wholly above or below the ground.
    void Skip(bool isAbove) { m_isAbove = isAbove; }
    bool Cross(const TerrainChunk& chunk, float begin, float end);
    float GetDistance() const { return m_distance; }
    const Vector3& GetNormal() const { return m_normal; }

private:
    const Vector3& m_origin;
    const Vector3& m_direction;
    bool m_isAbove = false;
    float m_distance = 0;
    Vector3 m_normal;
};

bool Descent::Cross(const TerrainChunk& chunk, float begin, float end) {
    const TerrainGeometryMap& map = chunk.geometryMap;
    const uint32_t cellCount = map.GetSize() - 1;
    const Box& box = chunk.boundingBox;
    const Grid grid = {box.min.x,
                       box.min.z,
                       (box.max.x - box.min.x) / float(cellCount),
                       (box.max.z - box.min.z) / float(cellCount),
                       cellCount,
                       cellCount};
    bool isFirst = true;
    float lastHeight = 0;
    return grid.Cross(
        m_origin, m_direction, begin, end, [&](uint32_t column, uint32_t row, float from, float to) {
            const Cell cell = {{{map.GetHeight(row, column), map.GetHeight(row, column + 1)},
                                {map.GetHeight(row + 1, column), map.GetHeight(row + 1, column + 1)}}};
            const auto getPlace = [&](float distance) {
                const Vector3 point = m_origin + m_direction * distance;
                return Vector3(Math::Saturate((point.x - grid.cornerX) / grid.cellWidth - float(column)),
                               point.y,
                               Math::Saturate((point.z - grid.cornerZ) / grid.cellDepth - float(row)));
            };
            const auto getHeightAbove = [&](const Vector3& place) {
                return place.y - cell.GetHeight(place.x, place.z);
            };
            const Vector3 start = getPlace(from), stop = getPlace(to);
            if (isFirst) lastHeight = getHeightAbove(start);
            if (isFirst && m_isAbove) lastHeight = std::max(lastHeight, 0.f);
            isFirst = false;

            const auto goTo = [&](float distance, const Vector3& place, bool isBehindDiagonal) {
                const float height = getHeightAbove(place);
                m_isAbove = height >= 0;
                if (lastHeight >= 0 && height < 0) {
                    m_distance = from + (distance - from) * (lastHeight / (lastHeight - height));
                    m_normal = Vector3(-cell.GetSlopeX(isBehindDiagonal) / grid.cellWidth, 1,
                                       -cell.GetSlopeZ(isBehindDiagonal) / grid.cellDepth)
                                   .Normalize();
                    return true;
                }
                lastHeight = height;
                from = distance;
                return false;
            };
            // On which side of the diagonal the way begins and ends.
            const float first = start.x - start.z, last = stop.x - stop.z;
            if (first * last >= 0) return goTo(to, stop, first + last < 0);
            const float middle = from + (to - from) * (first / (first - last));
            return goTo(middle, getPlace(middle), first < 0) || goTo(to, stop, last < 0);
        });
}

/// Cuts a way down to what lies between two planes across an axis.
void Clip(float origin, float direction, float min, float max, float& begin, float& end) {
    if (direction == 0) {
        if (origin < min || origin > max) end = -1;
        return;
    }
    const float a = (min - origin) / direction, b = (max - origin) / direction;
    begin = std::max(begin, std::min(a, b));
    end = std::min(end, std::max(a, b));
}

}  // namespace

bool Terrain::LaunchRay(const Ray3& ray, uint32_t& chunk, Vector3& point, Vector3& normal,
                        float& distance) const {
    const float length = ray.GetLength();
    if (m_chunks.IsEmpty() || !(length > Math::kEpsilon) || !std::isfinite(length)) return false;
    const Vector3 direction = (ray.end - ray.origin) / length;
    const Box& box = m_boundingBox;
    float begin = 0, end = length;
    Clip(ray.origin.x, direction.x, box.min.x, box.max.x, begin, end);
    Clip(ray.origin.z, direction.z, box.min.z, box.max.z, begin, end);
    if (begin > end) return false;

    const Grid grid = {box.min.x,
                       box.min.z,
                       (box.max.x - box.min.x) / float(m_columnCount),
                       (box.max.z - box.min.z) / float(m_rowCount),
                       m_columnCount,
                       m_rowCount};
    Descent descent(ray.origin, direction);
    const bool isHit = grid.Cross(
        ray.origin, direction, begin, end, [&](uint32_t column, uint32_t row, float from, float to) {
            const uint32_t index = row * m_columnCount + column;
            if (index >= m_chunks.GetCount()) return false;
            const TerrainChunk& ground = m_chunks[index];
            const float start = ray.origin.y + direction.y * from, stop = ray.origin.y + direction.y * to;
            const bool isAbove = std::min(start, stop) > ground.boundingBox.max.y;
            if (isAbove || std::max(start, stop) < ground.boundingBox.min.y ||
                ground.geometryMap.GetSize() < 2) {
                descent.Skip(isAbove);
                return false;
            }
            if (!descent.Cross(ground, from, to)) return false;
            chunk = index;
            return true;
        });
    if (!isHit) return false;
    distance = descent.GetDistance();
    point = ray.origin + direction * distance;
    normal = descent.GetNormal();
    return true;
}

}  // namespace Corvane::EngineCore
