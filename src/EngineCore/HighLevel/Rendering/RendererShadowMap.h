#pragma once

#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

namespace Corvane::EngineCore {

/// The depths that a light sees, in the tiles of one texture.
class RendererShadowMap {
public:
    explicit RendererShadowMap(GFXDevice& device) : m_device(device) {}
    RendererShadowMap(const RendererShadowMap&) = delete;
    RendererShadowMap& operator=(const RendererShadowMap&) = delete;
    ~RendererShadowMap() { m_device.DestroyRenderToTextureObject(&m_renderToTextureObject); }

    /// False when the device can't draw into such a map.
    bool Resize(uint32_t tileSide, uint32_t columnCount, uint32_t rowCount);
    const GFXTexture* GetTexture() const { return m_texture; }
    uint32_t GetTileSide() const { return m_tileSide; }

    /// Chooses what a tile of a directional light shows: all between two corners in the light's space.
    void FitTile(uint32_t index, const Vector2& min, const Vector2& max, GFXShadow::Tile& tile);

    /// Between these two, the device draws into the tile that was begun last.
    bool BeginDrawing();
    void BeginTile(uint32_t index, const Matrix44& view, const Matrix44& projection);
    void EndDrawing();

private:
    void FitAxis(int& step, float min, float max, float& tileMin, float& texelSize) const;

    GFXDevice& m_device;
    Ref<GFXTexture> m_texture;
    uint32_t m_renderToTextureObject = 0;
    uint32_t m_tileSide = 0;
    uint32_t m_columnCount = 0;
    uint32_t m_rowCount = 0;
    struct Steps {
        int x = 0, y = 0;
    };
    Steps m_sizeSteps[GFXShadow::kMaxTileCount];
    // Of the render target, while the map is drawn.
    Vector2 m_viewportOffset;
    Vector2 m_viewportScale;
};

}  // namespace Corvane::EngineCore
