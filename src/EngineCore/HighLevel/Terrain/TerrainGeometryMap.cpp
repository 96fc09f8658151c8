#include "EngineCore/HighLevel/Terrain/TerrainGeometryMap.h"

#include "EngineCore/HighLevel/Terrain/TerrainLimits.h"
#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

namespace {

/// Format 0 has three bytes for each normal.
constexpr uint8_t kFormat = 1;
/// Heights are stored in hundredths, from the lowest one on.
constexpr float kStepsPerMetre = 100;
constexpr float kMetresPerStep = 0.01f;

template <typename T>
T Take(const uint8_t*& data) {
    T value;
    std::memcpy(&value, data, sizeof(T));
    data += sizeof(T);
    return value;
}

}  // namespace

bool TerrainGeometryMap::SetSize(uint8_t size) {
    if (size == m_size) return true;
    m_size = ResizeGrid(m_elements, uint32_t(size) * size) ? size : 0;
    return m_size == size;
}

void TerrainGeometryMap::SetStoresBorderNormalsOnly(bool value) {
    m_formatFlags = value ? m_formatFlags | kBorderNormalsOnly : m_formatFlags & ~kBorderNormalsOnly;
}

void TerrainGeometryMap::Encode(const Vector3& normal, Element& element) {
    for (int axis = 0; axis < 3; ++axis)
        element.normal[axis] = int8_t(std::clamp(normal[axis], -1.f, 1.f) * 127);
}

void TerrainGeometryMap::SetHeight(uint32_t i, uint32_t j, float height) {
    if (i < m_size && j < m_size) m_elements[i + m_size * j].height = height;
}

void TerrainGeometryMap::SetNormal(uint32_t i, uint32_t j, const Vector3& normal) {
    if (i < m_size && j < m_size) Encode(normal, m_elements[i + m_size * j]);
}

void TerrainGeometryMap::Clear(float height, const Vector3& normal) {
    for (Element& element : m_elements) {
        element.height = height;
        Encode(normal, element);
    }
}

TerrainGridCell TerrainGeometryMap::FindCell(float u, float v) const {
    const float last = float(m_size - 1);
    return {m_size, m_size, Math::Saturate(u) * last, Math::Saturate(v) * last};
}

float TerrainGeometryMap::GetInterpolatedHeight(float u, float v) const {
    if (m_size == 0) return 0;
    return FindCell(u, v).Blend([&](uint32_t index) { return m_elements[index].height; });
}

Vector3 TerrainGeometryMap::GetInterpolatedNormal(float u, float v) const {
    if (m_size == 0) return {0, 1, 0};
    return FindCell(u, v).Blend([&](uint32_t index) { return Decode(m_elements[index]); }).Normalize();
}

float TerrainGeometryMap::ComputeMinHeight() const {
    float lowest = Math::kLargest;
    for (const Element& element : m_elements) lowest = std::min(lowest, element.height);
    return lowest;
}

float TerrainGeometryMap::ComputeMaxHeight() const {
    float highest = -Math::kLargest;
    for (const Element& element : m_elements) highest = std::max(highest, element.height);
    return highest;
}

void TerrainGeometryMap::ComputeNormals(float cellWidth, bool skipBorder) {
    // A single sample has no slope.
    if (m_size < 2) return;
    // Three rows of heights, with a column more at both ends. What lies outside the map doesn't count.
    constexpr uint32_t kMaxSize = 255 + 2;
    float heights[3][kMaxSize], presences[3][kMaxSize] = {};
    const auto fillRow = [&](uint32_t row, uint32_t j) {
        const bool isThere = j < m_size;
        for (uint32_t i = 0; i < m_size; ++i) {
            heights[row][i + 1] = isThere ? Get(i, j).height : 0;
            presences[row][i + 1] = isThere;
        }
        heights[row][0] = heights[row][m_size + 1] = 0;
    };
    const uint32_t margin = skipBorder;
    float normals[3][kMaxSize];
    for (uint32_t j = margin; j + margin < m_size; ++j) {
        // Before the first row, the number wraps around to one that is not there either.
        for (uint32_t row = 0; row < 3; ++row) fillRow(row, j + row - 1);
        for (uint32_t i = 1; i <= m_size; ++i) {
            // The ways to the neighbours, around the sample, and the planes between each two of them.
            constexpr int kAround[9][2] = {{-1, 0}, {-1, 1}, {0, 1},   {1, 1}, {1, 0},
                                           {1, -1}, {0, -1}, {-1, -1}, {-1, 0}};
            const float height = heights[1][i];
            float x[9], y[9], z[9];
            for (int k = 0; k < 9; ++k) {
                const int di = kAround[k][0], dj = kAround[k][1];
                const float rise = heights[dj + 1][int(i) + di] - height;
                const float run = float(di * di + dj * dj) * cellWidth * cellWidth;
                const float scale = presences[dj + 1][int(i) + di] / std::sqrt(run + rise * rise);
                x[k] = float(di) * cellWidth * scale;
                y[k] = rise * scale;
                z[k] = float(dj) * cellWidth * scale;
            }
            float sum[3] = {};
            for (int k = 0; k < 8; ++k) {
                sum[0] += y[k] * z[k + 1] - z[k] * y[k + 1];
                sum[1] += z[k] * x[k + 1] - x[k] * z[k + 1];
                sum[2] += x[k] * y[k + 1] - y[k] * x[k + 1];
            }
            const float length = std::sqrt(sum[0] * sum[0] + sum[1] * sum[1] + sum[2] * sum[2]);
            for (int axis = 0; axis < 3; ++axis) normals[axis][i] = sum[axis] / length;
        }
        // The first index goes along Z.
        for (uint32_t i = margin; i + margin < m_size; ++i)
            Encode({normals[2][i + 1], normals[1][i + 1], normals[0][i + 1]}, m_elements[i + m_size * j]);
    }
}

void TerrainGeometryMap::ComputeRelaxedUVs(uint32_t iterations) {
    const uint32_t n = m_size;
    m_relaxedUVs.RemoveAll(false);
    if (n == 0) return;
    /// How far along its row and its column a sample is, and how steep it is there.
    using Place = Vector3;
    Array<Place> places, last;
    places.AddEmpty(n * n);
    for (int axis = 0; axis < 2; ++axis) {
        const uint32_t step = axis == 0 ? 1 : n, lineStep = axis == 0 ? n : 1;
        for (uint32_t line = 0; line < n; ++line) {
            const uint32_t begin = line * lineStep;
            for (uint32_t k = 1; k < n; ++k) {
                const uint32_t index = begin + k * step;
                const float rise = (m_elements[index].height - m_elements[index - step].height) /
                                   float(std::max<uint32_t>(m_unitSize, 1));
                places[index][axis] = places[index - step][axis] + std::sqrt(1 + rise * rise);
            }
            const float scale = Math::InvIfNotNull(places[begin + (n - 1) * step][axis]);
            for (uint32_t k = 0; k < n; ++k) places[begin + k * step][axis] *= scale;
        }
    }
    for (uint32_t k = 0; k < n * n; ++k) places[k].z = 1 - Decode(m_elements[k]).y;

    for (uint32_t iteration = 0; iteration < iterations; ++iteration) {
        last = places;
        for (uint32_t j = 1; j + 1 < n; ++j) {
            for (uint32_t i = 1; i + 1 < n; ++i) {
                const uint32_t k = i + n * j;
                const Place &before = last[k - 1], &behind = last[k + 1], &above = last[k - n],
                            &below = last[k + n];
                // Steeper neighbours pull more.
                const float d = behind.z - before.z, e = below.z - above.z;
                const float a = d * std::abs(d), b = e * std::abs(e);
                Place& place = places[k];
                place.x = (2 * place.x + ((1 + a) * behind.x + (1 - a) * before.x) / 2) / 3;
                place.y = (2 * place.y + ((1 + b) * below.y + (1 - b) * above.y) / 2) / 3;
                place.z =
                    (2 * place.z +
                     ((1 + a) * behind.z + (1 - a) * before.z + (1 - b) * above.z + (1 + b) * below.z) / 4) /
                    3;
            }
        }
    }
    m_relaxedUVs.Reserve(n * n);
    for (const Place& place : places) m_relaxedUVs.Add({Math::Saturate(place.x), Math::Saturate(place.y)});
}

void TerrainGeometryMap::SetRelaxedUV(uint32_t i, uint32_t j, const Vector2& uv) {
    const uint32_t index = i + m_size * j;
    if (i < m_size && index < m_relaxedUVs.GetCount()) m_relaxedUVs[index] = uv;
}

Vector2 TerrainGeometryMap::GetInterpolatedRelaxedUV(float u, float v) const {
    if (m_relaxedUVs.GetCount() != m_elements.GetCount() || m_size == 0) return {};
    return FindCell(u, v).Blend([&](uint32_t index) { return m_relaxedUVs[index]; });
}

void TerrainGeometryMap::Copy(const TerrainGeometryMap& other) {
    m_elements = other.m_elements;
    m_size = m_elements.GetCount() == other.m_elements.GetCount() ? other.m_size : 0;
    m_unitSize = other.m_unitSize;
    m_formatFlags = other.m_formatFlags;
    m_reserved = other.m_reserved;
}

bool TerrainGeometryMap::IsOnBorder(uint32_t index) const {
    const uint32_t i = index % m_size, j = index / m_size;
    return i == 0 || j == 0 || i + 1u == m_size || j + 1u == m_size;
}

bool TerrainGeometryMap::Load(File& file, float chunkWidth) {
    uint8_t format, size;
    uint16_t count;
    file >> format >> size >> m_unitSize >> m_formatFlags >> m_reserved;
    float lowest = 0;
    const uint32_t heightSize = m_formatFlags & kHeightsIn8Bits    ? 1
                                : m_formatFlags & kHeightsIn16Bits ? 2
                                                                   : 4;
    if (heightSize < 4) file >> lowest;
    file >> count;
    if (count != uint32_t(size) * size || !TerrainLimits::IsInReach(lowest) || !SetSize(size)) return false;

    const uint32_t normalSize = format == 0 ? 3 : 2;
    const uint32_t normalCount = StoresBorderNormalsOnly() && size > 1 ? 4 * (size - 1u) : count;
    Buffer stored;
    const uint32_t storedSize = heightSize * count + normalSize * normalCount;
    if (!file.CanHold(storedSize, 1) || !stored.SetDataSize(storedSize) ||
        !file.ReadBuffer(stored.GetData(), 1, storedSize))
        return false;

    const uint8_t* data = stored.GetData();
    for (uint32_t k = 0; k < count; ++k) {
        Element& element = m_elements[k];
        if (heightSize == 1)
            element.height = lowest + float(Take<uint8_t>(data)) * kMetresPerStep;
        else if (heightSize == 2)
            element.height = lowest + float(Take<uint16_t>(data)) * kMetresPerStep;
        else
            element.height = Take<float>(data);
        if (!TerrainLimits::IsInReach(element.height)) return false;
        if (StoresBorderNormalsOnly() && !IsOnBorder(k)) continue;
        const int x = element.normal[0] = Take<int8_t>(data);
        if (format == 0) element.normal[1] = Take<int8_t>(data);
        const int z = element.normal[2] = Take<int8_t>(data);
        if (format != 0) element.normal[1] = int8_t(std::sqrt(float(std::max(127 * 127 - x * x - z * z, 0))));
    }
    if (StoresBorderNormalsOnly() && size > 1) ComputeNormals(chunkWidth / float(size - 1), true);
    return true;
}

void TerrainGeometryMap::RoundHeights() {
    for (Element& element : m_elements)
        element.height = Math::GetNearestInteger(element.height * kStepsPerMetre) / kStepsPerMetre;
}

void TerrainGeometryMap::Save(File& file) {
    RoundHeights();
    const float lowest = m_elements.IsEmpty() ? 0 : ComputeMinHeight();
    const auto getStep = [=](float height) { return std::round((height - lowest) * kStepsPerMetre); };
    const float steps = m_elements.IsEmpty() ? 0 : getStep(ComputeMaxHeight());
    m_formatFlags &= ~(kHeightsIn8Bits | kHeightsIn16Bits);
    if (steps <= 254)
        m_formatFlags |= kHeightsIn8Bits;
    else if (steps <= 65534)
        m_formatFlags |= kHeightsIn16Bits;

    file << kFormat << m_size << m_unitSize << m_formatFlags << m_reserved;
    if (m_formatFlags & (kHeightsIn8Bits | kHeightsIn16Bits)) file << lowest;
    file << uint16_t(m_elements.GetCount());
    for (uint32_t k = 0; k < m_elements.GetCount(); ++k) {
        const Element& element = m_elements[k];
        if (m_formatFlags & kHeightsIn8Bits)
            file << uint8_t(getStep(element.height));
        else if (m_formatFlags & kHeightsIn16Bits)
            file << uint16_t(getStep(element.height));
        else
            file << element.height;
        if (!StoresBorderNormalsOnly() || IsOnBorder(k)) file << element.normal[0] << element.normal[2];
    }
}

}  // namespace Corvane::EngineCore
