#include "EngineCore/HighLevel/Rendering/RendererShadowMap.h"

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"

namespace Corvane::EngineCore {

bool RendererShadowMap::Resize(uint32_t tileSide, uint32_t columnCount, uint32_t rowCount) {
    // What failed once isn't tried again in each frame.
    if (tileSide == m_tileSide && columnCount == m_columnCount && rowCount == m_rowCount)
        return m_renderToTextureObject != 0;
    m_tileSide = tileSide;
    m_columnCount = columnCount;
    m_rowCount = rowCount;
    m_device.DestroyRenderToTextureObject(&m_renderToTextureObject);
    const auto width = uint16_t(tileSide * columnCount), height = uint16_t(tileSide * rowCount);
    m_texture = GFXTexture::CreateTemporary();
    if (!m_texture || !m_texture->CreateDepth16(width, height, GFXTexture::kRenderTarget) ||
        !m_device.CreateRenderToTextureObject(nullptr, m_texture, &m_renderToTextureObject)) {
        m_texture = nullptr;
        return false;
    }
    Log::MessageF(Log::kRendering, "Created Depth Shadow Texture : %dx%d", width, height);
    return true;
}

void RendererShadowMap::FitTile(uint32_t index, const Vector2& min, const Vector2& max,
                                GFXShadow::Tile& tile) {
    FitAxis(m_sizeSteps[index].x, min.x, max.x, tile.min.x, tile.texelSize.x);
    FitAxis(m_sizeSteps[index].y, min.y, max.y, tile.min.y, tile.texelSize.y);
}

void RendererShadowMap::FitAxis(int& step, float min, float max, float& tileMin, float& texelSize) const {
    // Soft edges reach into the texels around, and what lies beyond the tile is lit as its last texels are.
    constexpr int kMargin = 4;
    // Some objects have no end.
    const float extent = std::max(std::min(1e6f, max - min), 1e-2f);
    const float needed = extent * float(m_tileSide) / float(m_tileSide - 2 * kMargin - 1);

    // The edges of shadows would crawl if the texels moved in the world. So the tile moves by whole texels,
    // and its size changes in steps, of which one too many is kept.
    constexpr float kStepsPerDoubling = 4;
    const int neededStep = int(std::ceil(std::log2(needed) * kStepsPerDoubling));
    if (step != neededStep + 1) step = neededStep;
    texelSize = std::exp2(float(step) / kStepsPerDoubling) / float(m_tileSide);
    tileMin = (std::floor(min / texelSize) - kMargin) * texelSize;
}

bool RendererShadowMap::BeginDrawing() {
    GFXRenderTarget* target = m_device.GetRenderTarget();
    if (!target || !m_device.EnableRenderToTexture(m_renderToTextureObject)) return false;
    m_viewportOffset = std::exchange(target->viewportOffset, {0, 0});
    m_viewportScale = std::exchange(target->viewportScale, {1, 1});
    m_device.Clear(false, true, false);
    m_device.SetDepthBufferAccess(true, true);
    m_device.SetShadowDrawing(true);
    return true;
}

void RendererShadowMap::BeginTile(uint32_t index, const Matrix44& view, const Matrix44& projection) {
    GFXRenderTarget& target = *m_device.GetRenderTarget();
    target.viewportScale = {1 / float(m_columnCount), 1 / float(m_rowCount)};
    target.viewportOffset =
        target.viewportScale * Vector2(float(index % m_columnCount), float(index / m_columnCount));
    m_device.SetViewMatrix(view);
    m_device.SetProjMatrix(projection);
}

void RendererShadowMap::EndDrawing() {
    m_device.SetShadowDrawing(false);
    m_device.DisableRenderToTexture();
    m_device.GetRenderTarget()->viewportOffset = m_viewportOffset;
    m_device.GetRenderTarget()->viewportScale = m_viewportScale;
}

}  // namespace Corvane::EngineCore
