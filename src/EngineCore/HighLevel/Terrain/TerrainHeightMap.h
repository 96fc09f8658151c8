#pragma once

#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

/// A picture of heights, from which the authoring tool shapes terrains.
class TerrainHeightMap final : public Allocated<Memory::kTerrain>, public Resource {
public:
    static Ref<TerrainHeightMap> Create();

    uint32_t GetWidth() const { return m_width; }
    uint32_t GetHeight() const { return m_height; }
    /// Another size makes all values 0. False without memory.
    bool SetSize(uint16_t width, uint16_t height);
    uint16_t GetUnitSize() const { return m_unitSize; }
    void SetUnitSize(uint16_t size) { m_unitSize = size; }

    void SetValue(uint32_t column, uint32_t row, float value);
    void Clear(float value);
    void FindValueRange(float& min, float& max) const;
    /// The coordinates go from 0 to 1. An empty map is 1 everywhere.
    float GetInterpolatedValue(float u, float v) const;

    bool Load() override;
    bool Save() override;

private:
    TerrainHeightMap() : Resource(kHeightMap) { SetFlag(kCanBeSaved, true); }

    uint16_t m_unitSize = 1;
    uint16_t m_width = 0;
    uint16_t m_height = 0;
    uint8_t m_reserved[2] = {};  ///< kept for files
    Array<float, Memory::kTerrain> m_values;
};

}  // namespace Corvane::EngineCore
