#pragma once

#include "EngineCore/LowLevel/Core/ScreenRotation.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFX2D.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDeviceContext.h"
#include "EngineCore/LowLevel/Graphics/GFXIndexBuffer.h"
#include "EngineCore/LowLevel/Graphics/GFXVertexBuffer.h"

namespace Corvane::EngineCore {

/// What 2D drawing draws on: the viewport, or the whole picture of which it shows a tile, measured in pixels
/// from the lower left corner as the viewer sees it. Everything is made of quads, and as many as look alike
/// are drawn at once.
class GFX2DCanvas {
public:
    /// As in the format `GFXVertexBuffer::kPCT`.
    struct Vertex {
        Vector3 position;
        uint32_t color;
        Vector2 texture;
    };
    static uint32_t PackColor(GFXColor color) { return __builtin_bswap32(color.value); }
    /// What the quads of one draw share.
    struct Look {
        /// Null for white.
        GFXTexture* texture = nullptr;
        /// The texture is white at (0, 0), where untextured quads have their coordinates: they may join.
        bool hasWhiteCorner = false;
        bool isOpaque = false;
        GFX2DShape::BlendMode blendMode = GFX2DShape::kBlend;
        GFXDeviceContext::Sampling sampling = {};
    };

    /// Turns points around a centre, by an angle as the viewer sees it.
    class Turn {
    public:
        Turn(const GFX2DCanvas& canvas, const Vector2& center, float angle);
        bool IsNone() const { return m_isNone; }
        Vector3 operator()(const Vector2& point) const {
            if (m_isNone) return {point.x, point.y, 0};
            const float x = (point.x - m_center.x) / m_stretch, y = point.y - m_center.y;
            return {m_center.x + (x * m_cosine - y * m_sine) * m_stretch,
                    m_center.y + x * m_sine + y * m_cosine, 0};
        }

    private:
        Vector2 m_center;
        bool m_isNone;
        float m_cosine;
        float m_sine;
        float m_stretch;
    };

    /// `stretch` is how much wider than high a square is in pixels. False without memory.
    bool Begin(GFXDevice& device, ScreenRotation rotation, float stretch);
    /// The same for quads in the world: the context's matrices stay as they are.
    bool Open(GFXDevice& device);
    void End();
    /// Between the two; nothing may be drawn otherwise.
    bool IsOpen() const { return m_quads; }

    const Vector2& GetSize() const { return m_size; }
    float GetStretch() const { return m_stretch; }
    /// From -1 to 1 to pixels, and back.
    Vector2 ToPixels(const Vector2& point) const { return (point + Vector2(1, 1)) * 0.5f * m_size; }
    Vector2 FromPixels(const Vector2& point) const {
        return {point.x / m_size.x * 2 - 1, point.y / m_size.y * 2 - 1};
    }

    /// For the quads that follow.
    void SetLook(const Look& look);
    /// The corners of one more quad, in the order around it.
    Vertex* AddQuad() {
        if (m_quadCount == kMaxQuads) Draw();
        return m_quads + 4 * m_quadCount++;
    }
    /// Draws all quads up to here, before the context changes in a way that the look doesn't know.
    void Draw();

private:
    static constexpr uint32_t kMaxQuads = 2048;

    bool CreateBuffers();
    bool Joins(const Look& look);

    GFXDevice* m_device = nullptr;
    Vector2 m_size = {1, 1};
    float m_stretch = 1;
    Look m_look;
    /// Keeps the texture until it is drawn.
    Ref<GFXTexture> m_texture;
    Vertex* m_quads = nullptr;
    uint32_t m_quadCount = 0;
    Ref<GFXVertexBuffer> m_vertices;
    Ref<GFXIndexBuffer> m_indices;
};

}  // namespace Corvane::EngineCore
