#include "EngineCore/LowLevel/Graphics/GFXDevice/GFX2DCanvas.h"

#include <algorithm>
#include <cmath>

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

namespace {

struct BlendFactors {
    GFXDeviceContext::BlendFactor source;
    GFXDeviceContext::BlendFactor destination;
};

/// By mode.
constexpr BlendFactors kBlendFactors[] = {
    {GFXDeviceContext::kSourceAlpha, GFXDeviceContext::kOneMinusSourceAlpha},
    {GFXDeviceContext::kZero, GFXDeviceContext::kSourceColor},
    {GFXDeviceContext::kSourceAlpha, GFXDeviceContext::kOne},
};

}  // namespace

GFX2DCanvas::Turn::Turn(const GFX2DCanvas& canvas, const Vector2& center, float angle)
    : m_center(center),
      m_isNone(!(std::abs(angle) >= Math::kEpsilon)),
      m_cosine(std::cos(angle)),
      m_sine(std::sin(angle)),
      m_stretch(canvas.m_stretch) {}

bool GFX2DCanvas::Open(GFXDevice& device) {
    m_device = &device;
    if (!m_vertices && !CreateBuffers()) return false;
    if (!m_vertices->Lock(GFXBuffer::kWrite, 0, 0, GFXBuffer::kDiscard)) return false;
    m_quads = reinterpret_cast<Vertex*>(m_vertices->GetLocked());
    m_quadCount = 0;
    m_look = {};

    GFXDeviceContext& context = *GFXDeviceContext::GetCurrent();
    context.SetStream(GFXDeviceContext::kPositionStream, m_vertices, GFXVertexBuffer::kPosition);
    context.SetStream(GFXDeviceContext::kColorStream, m_vertices, GFXVertexBuffer::kColor);
    context.SetStream(GFXDeviceContext::kTexCoord0Stream, m_vertices, GFXVertexBuffer::kTexCoord0);
    device.SetVertexSource(m_vertices);
    device.SetIndexSource(m_indices);
    device.SetPrimitiveType(GFXDevice::kTriangleList);
    return true;
}

bool GFX2DCanvas::Begin(GFXDevice& device, ScreenRotation rotation, float stretch) {
    if (!Open(device)) return false;
    GFXDeviceContext& context = *GFXDeviceContext::GetCurrent();
    m_size = {float(std::max(context.viewport.width, 1)), float(std::max(context.viewport.height, 1))};
    if (rotation.IsOnItsSide()) std::swap(m_size.x, m_size.y);
    m_stretch = rotation.IsOnItsSide() ? 1 / stretch : stretch;

    Matrix44 projection;
    projection.Scale(2 / m_size.x, 2 / m_size.y, 1);
    const Vector2 offset = device.GetTileOffset(), scale = device.GetTileScale();
    m_size = {m_size.x / scale.x, m_size.y / scale.y};
    projection.SetColumn(3, {-1 - 2 * offset.x / scale.x, -1 - 2 * offset.y / scale.y, 0});
    context.projectionMatrix = rotation.GetMatrix() * projection;
    return true;
}

bool GFX2DCanvas::CreateBuffers() {
    constexpr uint8_t kCorners[] = {0, 1, 2, 0, 2, 3};
    m_indices = GFXIndexBuffer::Create(2, GFXBuffer::kStatic, kMaxQuads * std::size(kCorners));
    if (!m_indices || !m_indices->Lock(GFXBuffer::kWrite)) return false;
    auto* index = reinterpret_cast<uint16_t*>(m_indices->GetLocked());
    for (uint32_t quad = 0; quad < kMaxQuads; ++quad) {
        for (uint8_t corner : kCorners) *index++ = uint16_t(quad * 4 + corner);
    }
    m_indices->Unlock();
    m_vertices = GFXVertexBuffer::Create(GFXVertexBuffer::kPCT, GFXBuffer::kDynamic, kMaxQuads * 4);
    return m_vertices;
}

void GFX2DCanvas::End() {
    Draw();
    m_vertices->Unlock(0);
    m_quads = nullptr;
    m_texture = nullptr;
}

bool GFX2DCanvas::Joins(const Look& look) {
    if (look.blendMode != m_look.blendMode) return false;
    if (look.texture == m_look.texture) return look.sampling == m_look.sampling || !look.texture;
    if (!look.texture) return m_look.hasWhiteCorner;
    return !m_look.texture && look.hasWhiteCorner;
}

void GFX2DCanvas::SetLook(const Look& look) {
    if (m_quadCount > 0 && Joins(look)) {
        // Opaque quads look the same when they are blended.
        m_look.isOpaque &= look.isOpaque;
        if (!look.texture || m_look.texture) return;
        const bool isOpaque = m_look.isOpaque;
        m_look = look;
        m_look.isOpaque = isOpaque;
    } else {
        Draw();
        m_look = look;
    }
    m_texture = look.texture;
}

void GFX2DCanvas::Draw() {
    if (m_quadCount == 0) return;
    GFXDeviceContext& context = *GFXDeviceContext::GetCurrent();
    context.SetRenderState(GFXDeviceContext::kBlending, !m_look.isOpaque);
    // Files may hold any mode.
    const bool isMode = m_look.blendMode < std::size(kBlendFactors);
    const BlendFactors factors = kBlendFactors[isMode ? m_look.blendMode : GFX2DShape::kBlend];
    context.SetRenderState(GFXDeviceContext::kSourceBlend, factors.source);
    context.SetRenderState(GFXDeviceContext::kDestinationBlend, factors.destination);
    GFXDeviceContext::Stage& stage = context.stages[0];
    static_cast<GFXDeviceContext::Sampling&>(stage) = m_look.sampling;
    stage.texture = (m_texture ? m_texture.Get() : &m_device->GetDummyTexture())->GetDeviceTexture();

    m_vertices->Unlock(m_quadCount * 4);
    m_indices->SetDrawCount(m_quadCount * 6);
    m_device->DrawPrimitives();
    m_vertices->Lock(GFXBuffer::kWrite, 0, 0, GFXBuffer::kDiscard);
    m_quadCount = 0;
}

}  // namespace Corvane::EngineCore
