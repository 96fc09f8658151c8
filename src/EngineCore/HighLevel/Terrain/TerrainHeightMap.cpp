#include "EngineCore/HighLevel/Terrain/TerrainHeightMap.h"

#include "EngineCore/HighLevel/Terrain/TerrainGridCell.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint8_t kVersion = 0;

}  // namespace

Ref<TerrainHeightMap> TerrainHeightMap::Create() {
    return TakeNew(new TerrainHeightMap, "height map.");
}

bool TerrainHeightMap::SetSize(uint16_t width, uint16_t height) {
    if (width == m_width && height == m_height) return true;
    m_width = m_height = 0;
    if (!ResizeGrid(m_values, uint32_t(width) * height)) return false;
    m_width = width;
    m_height = height;
    return true;
}

void TerrainHeightMap::SetValue(uint32_t column, uint32_t row, float value) {
    if (column < m_width && row < m_height) m_values[column + m_width * row] = value;
}

void TerrainHeightMap::Clear(float value) {
    for (float& each : m_values) each = value;
}

void TerrainHeightMap::FindValueRange(float& min, float& max) const {
    min = Math::kLargest;
    max = -Math::kLargest;
    for (const float value : m_values) {
        min = std::min(min, value);
        max = std::max(max, value);
    }
}

float TerrainHeightMap::GetInterpolatedValue(float u, float v) const {
    if (m_values.IsEmpty()) return 1;
    const TerrainGridCell cell(m_width, m_height, Math::Saturate(u) * m_width, Math::Saturate(v) * m_height);
    return cell.Blend([&](uint32_t index) { return m_values[index]; });
}

bool TerrainHeightMap::Load() {
    File file;
    uint8_t version;
    if (!OpenForLoadAndCheckHeader(file, version, kVersion)) return false;
    uint16_t width, height;
    uint32_t count;
    file >> width >> height >> m_unitSize >> m_reserved[0] >> m_reserved[1] >> count;
    const bool isComplete = count == uint32_t(width) * height && file.CanHold(count, sizeof(float)) &&
                            SetSize(width, height) &&
                            file.ReadBuffer(m_values.GetData(), sizeof(float), count);
    if (!isComplete) {
        SetSize(0, 0);
        Log::WarningF(Log::kLoadSave, "Height map '%s' is damaged", GetName().GetText());
    }
    SetFlag(kModified, false);
    return isComplete;
}

bool TerrainHeightMap::Save() {
    File file;
    if (!OpenForSaveAndSaveHeader(file, kVersion)) return false;
    file << m_width << m_height << m_unitSize << m_reserved[0] << m_reserved[1] << m_values.GetCount();
    file.WriteBuffer(m_values.GetData(), sizeof(float), m_values.GetCount());
    if (!file.Close()) return false;
    SetFlag(kModified, false);
    return true;
}

}  // namespace Corvane::EngineCore
