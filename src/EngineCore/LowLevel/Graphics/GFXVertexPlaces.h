#pragma once

#include "EngineCore/LowLevel/Graphics/GFXIndexGroups.h"

namespace Corvane::EngineCore {

class GFXVertexBuffer;

/// Which vertices lie at the same place. A mesh has several where normals or textures meet: they look like
/// one corner, but the triangles don't share them.
class GFXVertexPlaces {
public:
    /// False without memory, and without positions.
    bool Find(const GFXVertexBuffer& vertices);

    /// Places are numbered from 0.
    uint32_t GetCount() const { return m_count; }
    uint32_t GetPlace(uint32_t vertex) const { return m_places[vertex]; }
    /// In ascending order.
    std::span<const uint32_t> GetVertices(uint32_t place) const { return m_vertices[place]; }

private:
    uint32_t m_count = 0;
    Array<uint32_t> m_places;
    GFXIndexGroups m_vertices;
};

}  // namespace Corvane::EngineCore
