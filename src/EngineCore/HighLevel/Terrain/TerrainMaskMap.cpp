#include "EngineCore/HighLevel/Terrain/TerrainMaskMap.h"

#include "EngineCore/HighLevel/Terrain/TerrainGridCell.h"
#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

bool TerrainMaskMap::SetSize(uint8_t size) {
    if (size == m_size) return true;
    m_size = ResizeGrid(m_values, uint32_t(size) * size) ? size : 0;
    return m_size == size;
}

float TerrainMaskMap::GetInterpolatedValue(float u, float v) const {
    if (m_size == 0) return 1;
    const TerrainGridCell cell(m_size, m_size, Math::Saturate(u) * m_size, Math::Saturate(v) * m_size);
    return std::min(cell.Blend([&](uint32_t index) { return float(m_values[index]); }) / 255, 1.f);
}

bool TerrainMaskMap::Load(File& file) {
    uint8_t size;
    file >> size;
    return file.CanHold(uint32_t(size) * size, 1) && SetSize(size) &&
           file.ReadBuffer(m_values.GetData(), 1, m_values.GetCount());
}

void TerrainMaskMap::Save(File& file) {
    if (std::all_of(m_values.begin(), m_values.end(), [](uint8_t value) { return value == 255; })) SetSize(0);
    file << m_size;
    file.WriteBuffer(m_values.GetData(), 1, m_values.GetCount());
}

bool TerrainMasks::Load(File& file, bool hasMasks) {
    uint16_t count;
    file >> count;
    if (!file.CanHold(count, sizeof(uint16_t))) return false;
    for (uint32_t i = 0; i < count; ++i) {
        uint16_t chunk;
        file >> chunk;
        if (AddEmpty(chunk) && hasMasks && !Get(chunk)->Load(file)) return false;
    }
    return true;
}

void TerrainMasks::Save(File& file) {
    file << uint16_t(GetCount());
    for (uint32_t i = 0; i < GetCount(); ++i) {
        file << uint16_t(GetKeyAt(i));
        GetValueAt(i).Save(file);
    }
}

}  // namespace Corvane::EngineCore
