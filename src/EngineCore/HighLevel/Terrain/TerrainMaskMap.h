#pragma once

#include "EngineCore/LowLevel/Core/HashTable.h"

namespace Corvane::EngineCore {

class File;

/// How much something counts at the places of one chunk of a terrain, in a square grid.
class TerrainMaskMap {
public:
    /// How many values there are in a row. Without any, everything counts in full.
    uint32_t GetSize() const { return m_size; }
    /// Another size makes all values 0. False without memory.
    bool SetSize(uint8_t size);

    /// From 0 to 255, row after row.
    const Array<uint8_t, Memory::kTerrain>& GetValues() const { return m_values; }
    Array<uint8_t, Memory::kTerrain>& GetValues() { return m_values; }
    /// From 0 to 1, as are the coordinates.
    float GetInterpolatedValue(float u, float v) const;

    bool Load(File& file);
    /// A mask that is full everywhere loses its values.
    void Save(File& file);

private:
    uint8_t m_size = 0;
    Array<uint8_t, Memory::kTerrain> m_values;
};

/// What chunks something is on, and where on them. The keys are the chunks' indices.
class TerrainMasks : public IntegerHashTable<TerrainMaskMap, Memory::kTerrain> {
public:
    /// Old files have no masks, only the indices. False for damaged data.
    bool Load(File& file, bool hasMasks);
    void Save(File& file);
};

}  // namespace Corvane::EngineCore
