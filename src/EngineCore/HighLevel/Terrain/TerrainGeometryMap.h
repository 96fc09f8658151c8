#pragma once

#include <cmath>

#include "EngineCore/HighLevel/Terrain/TerrainGridCell.h"
#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Core/Vector3.h"

namespace Corvane::EngineCore {

class File;

/// The heights and normals of one chunk of a terrain, in a square grid. Its first index goes along Z, the
/// second one along X.
class TerrainGeometryMap {
public:
    struct Element {
        float height = 0;  ///< in the world
        int8_t normal[3] = {0, 127, 0};
    };
    using Elements = Array<Element, Memory::kTerrain>;

    /// How many samples there are in a row; 0 for an empty map.
    uint32_t GetSize() const { return m_size; }
    /// Another size makes all samples flat and 0 high. False without memory.
    bool SetSize(uint8_t size);
    /// Whole metres between samples, as the authoring tool knows them. The true distance follows from the
    /// chunk's box.
    uint8_t GetUnitSize() const { return m_unitSize; }
    void SetUnitSize(uint8_t size) { m_unitSize = size; }
    /// Whether files hold only the normals along the border, and the others are computed.
    bool StoresBorderNormalsOnly() const { return m_formatFlags & kBorderNormalsOnly; }
    void SetStoresBorderNormalsOnly(bool value);

    /// The samples with the same Z follow with their distance, those with the same X follow each other.
    const Elements& GetElements() const { return m_elements; }

    // A map without samples has neither heights nor normals, and nothing changes it.

    float GetHeight(uint32_t i, uint32_t j) const { return m_size ? Get(i, j).height : 0; }
    void SetHeight(uint32_t i, uint32_t j, float height);
    Vector3 GetNormal(uint32_t i, uint32_t j) const { return m_size ? Decode(Get(i, j)) : Vector3(); }
    void SetNormal(uint32_t i, uint32_t j, const Vector3& normal);
    void Clear(float height, const Vector3& normal);

    // Between the samples: u and v go from 0 to 1, along the first and the second index.

    float GetInterpolatedHeight(float u, float v) const;
    /// Has length 1.
    Vector3 GetInterpolatedNormal(float u, float v) const;

    float ComputeMinHeight() const;
    float ComputeMaxHeight() const;
    /// From the heights, and how far the samples lie apart. The border may keep its normals, which depend on
    /// the neighbours, too.
    void ComputeNormals(float cellWidth, bool skipBorder);

    /// Texture coordinates that give steep slopes more room. The map has them from here on.
    void ComputeRelaxedUVs(uint32_t iterations);
    bool HasRelaxedUVs() const { return !m_relaxedUVs.IsEmpty(); }
    void SetRelaxedUV(uint32_t i, uint32_t j, const Vector2& uv);
    Vector2 GetInterpolatedRelaxedUV(float u, float v) const;

    /// Everything but the relaxed texture coordinates.
    void Copy(const TerrainGeometryMap& other);

    /// False for damaged data. The chunk's width is for the normals that are not stored.
    bool Load(File& file, float chunkWidth);
    /// To hundredths, as files have them.
    void RoundHeights();
    /// Rounds the heights of the map itself.
    void Save(File& file);

private:
    enum FormatFlags : uint8_t { kHeightsIn8Bits = 0x01, kHeightsIn16Bits = 0x02, kBorderNormalsOnly = 0x08 };

    const Element& Get(uint32_t i, uint32_t j) const { return m_elements[i + m_size * j]; }
    static Vector3 Decode(const Element& element) {
        return Vector3(element.normal[0], element.normal[1], element.normal[2]) * (1 / 127.f);
    }
    static void Encode(const Vector3& normal, Element& element);
    bool IsOnBorder(uint32_t index) const;
    TerrainGridCell FindCell(float u, float v) const;

    uint8_t m_size = 0;
    uint8_t m_unitSize = 1;
    uint8_t m_formatFlags = 0;
    uint8_t m_reserved = 0;  ///< kept for files
    Elements m_elements;
    Array<Vector2, Memory::kTerrain> m_relaxedUVs;
};

}  // namespace Corvane::EngineCore
