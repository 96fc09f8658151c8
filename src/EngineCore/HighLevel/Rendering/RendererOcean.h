#pragma once

#include "EngineCore/HighLevel/Rendering/RendererView.h"
#include "EngineCore/HighLevel/Scene/SceneOcean.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderMap.h"

namespace Corvane::EngineCore {

/// Draws the sea of a scene: a grid of vertices that goes along with the viewer.
class RendererOcean {
public:
    explicit RendererOcean(GFXDevice& device) : m_device(device) {}

    /// What a view must show of the surroundings before the sea is drawn in it. Null without memory.
    GFXRenderMap* GetReflectionMap() { return GetMap(m_reflection); }
    GFXRenderMap* GetRefractionMap() { return GetMap(m_refraction); }

    void Draw(const RendererView& view);

private:
    GFXRenderMap* GetMap(Ref<GFXRenderMap>& map) const;
    bool BuildGrid(uint32_t side);
    void UpdateVertices(const SceneOcean& ocean, const Vector3& eye);
    bool UpdateNormals(const OceanWaves& waves);

    GFXDevice& m_device;
    Ref<GFXRenderMap> m_reflection;
    Ref<GFXRenderMap> m_refraction;
    Array<int> m_places;  ///< of the rows and of the columns, counted from the middle
    Ref<GFXVertexBuffer> m_vertices;
    Ref<GFXIndexBuffer> m_indices;
    Ref<GFXIndexBuffer> m_edgeIndices;
    Ref<GFXTexture> m_normals;
    Array<uint8_t> m_normalTexels;
};

}  // namespace Corvane::EngineCore
