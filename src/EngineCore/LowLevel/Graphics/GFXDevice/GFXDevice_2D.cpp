#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

#include <algorithm>
#include <cmath>

#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

namespace {

using Vertex = GFX2DCanvas::Vertex;

/// A box whose corners are more or less round, as every shape is.
class RoundBox {
public:
    static constexpr uint32_t kMaxPoints = 4 * 33;

    RoundBox(const GFX2DCanvas& canvas, const GFX2DShape& shape, const Vector2& radius)
        : m_shape(shape),
          m_min(canvas.ToPixels(shape.min)),
          m_size(canvas.ToPixels(shape.max) - m_min),
          m_radius(radius),
          m_turn(canvas, m_min + m_size * 0.5f, shape.rotation) {
        const float largest = std::max(radius.x, radius.y);
        if (!(largest > 0)) return;
        // A chord then leaves its arc by a quarter of a pixel.
        float steps = std::min(std::ceil(1.11f * std::sqrt(largest)), float(kMaxPoints / 4 - 1));
        // A crop goes to the next point of the edge.
        if (IsCropped()) steps = kMaxPoints / 4 - 1;
        for (m_arcCount = 0; float(m_arcCount) <= steps; ++m_arcCount) {
            const float angle = float(m_arcCount) / steps * Math::kPi / 2;
            m_arc[m_arcCount] = {std::cos(angle), std::sin(angle)};
        }
    }

    uint32_t GetPointCount() const { return 4 * m_arcCount; }
    bool HasSlantedEdges() const { return m_arcCount > 1 || !m_turn.IsNone(); }
    bool IsCropped() const {
        return m_shape.cropLeft != 0 || m_shape.cropRight != 0 || m_shape.cropTop != 0 ||
               m_shape.cropBottom != 0;
    }

    /// Goes around the shape's edge, some pixels further in.
    void MakeContour(float inset, float opacity, Vertex* vertices) const {
        GFXColor color = m_shape.color;
        if (opacity != 1) color.ScaleAF(opacity);
        const uint32_t packedColor = GFX2DCanvas::PackColor(color);
        // A box of negative size is one that shows its texture mirrored.
        const Vector2 half = {std::abs(m_size.x) / 2, std::abs(m_size.y) / 2};
        const Vector2 arc = {std::max(m_radius.x - inset, 0.f), std::max(m_radius.y - inset, 0.f)};
        const Vector2 corner = {std::max(half.x - inset - arc.x, 0.f), std::max(half.y - inset - arc.y, 0.f)};
        for (const Vector2& quarter : {Vector2(1, 0), Vector2(0, 1), Vector2(-1, 0), Vector2(0, -1)}) {
            const auto turn = [&](const Vector2& v) {
                return Vector2(v.x * quarter.x - v.y * quarter.y, v.x * quarter.y + v.y * quarter.x);
            };
            for (uint32_t i = 0; i < m_arcCount; ++i) {
                const Vector2 fromCenter = turn({1, 1}) * corner + turn(m_arc[i]) * arc;
                *vertices++ = MakeVertex(m_min + m_size * 0.5f + fromCenter, packedColor);
            }
        }
    }

    Vertex MakeCenter() const {
        return MakeVertex(m_min + m_size * 0.5f, GFX2DCanvas::PackColor(m_shape.color));
    }

private:
    Vertex MakeVertex(const Vector2& point, uint32_t color) const {
        // Where the point lies in the box, from 0 to 1.
        Vector2 share = {(point.x - m_min.x) * Math::InvIfNotNull(m_size.x),
                         (point.y - m_min.y) * Math::InvIfNotNull(m_size.y)};
        if (!IsCropped()) return {m_turn(point), color, GetTextureCoordinates(share)};
        share = {std::clamp(share.x, m_shape.cropLeft, 1 - m_shape.cropRight),
                 std::clamp(share.y, m_shape.cropBottom, 1 - m_shape.cropTop)};
        return {m_turn(m_min + m_size * share), color, GetTextureCoordinates(share)};
    }
    Vector2 GetTextureCoordinates(const Vector2& share) const {
        if (!m_shape.texture) return {0, 0};
        Vector2 offset = m_shape.textureOffset;
        // What scrolls for hours would lose its precision.
        if (!m_shape.clampU) offset.x = std::fmod(offset.x, 2.f);
        if (!m_shape.clampV) offset.y = std::fmod(offset.y, 2.f);
        return offset + m_shape.textureScale * Vector2(Math::Saturate(share.x), Math::Saturate(share.y));
    }

    const GFX2DShape& m_shape;
    Vector2 m_min;
    Vector2 m_size;
    Vector2 m_radius;
    GFX2DCanvas::Turn m_turn;
    /// A quarter of a circle; without a radius, the corner alone.
    Vector2 m_arc[kMaxPoints / 4] = {{1, 1}};
    uint32_t m_arcCount = 1;
};

/// Draws what lies between lines that follow the edge, and what is inside of them.
void DrawContours(GFX2DCanvas& canvas, const RoundBox& box, bool isSmooth, bool isFilled) {
    struct Contour {
        float inset;
        float opacity;
    };
    constexpr Contour kSmooth[] = {{-0.5f, 0}, {0.5f, 1}, {1.5f, 0}}, kSharp[] = {{0, 1}, {1, 1}};
    const Contour* contours = isSmooth ? kSmooth : kSharp;
    const uint32_t contourCount = 1 + isSmooth + !isFilled, pointCount = box.GetPointCount();
    Vertex outer[RoundBox::kMaxPoints], inner[RoundBox::kMaxPoints];
    for (uint32_t i = 0; i < contourCount; ++i) {
        std::copy_n(inner, i ? pointCount : 0, outer);
        box.MakeContour(contours[i].inset, contours[i].opacity, inner);
        for (uint32_t from = pointCount - 1, to = 0; i > 0 && to < pointCount; from = to++) {
            Vertex* corner = canvas.AddQuad();
            for (const Vertex* vertex : {&outer[from], &outer[to], &inner[to], &inner[from]})
                *corner++ = *vertex;
        }
    }
    // The inside is a fan, two triangles at a time. Around the middle, points that a crop has moved to its
    // line add nothing.
    for (uint32_t i = 0; isFilled && i < pointCount; i += 2) {
        Vertex* corner = canvas.AddQuad();
        *corner++ = box.MakeCenter();
        for (uint32_t j = i; j < i + 3; ++j) *corner++ = inner[j % pointCount];
    }
}

}  // namespace

bool GFXDevice::Draw2DBegin(bool noScreenRotation, float aspectFactor) {
    GFXDeviceContext* context = GFXDeviceContext::GetCurrent();
    if (!context) return false;
    context->Reset();
    ReleaseSources();
    SetupViewport(aspectFactor);
    return m_programs.SetupSpecialLinkedProgram(SpecialProgram::kColoredVertices,
                                                SpecialProgram::kDoubledTexture) &&
           m_canvas.Begin(*this, noScreenRotation ? ScreenRotation() : m_viewportRotation, aspectFactor);
}

void GFXDevice::Draw2DEnd() {
    if (!m_canvas.IsOpen()) return;
    m_canvas.End();
    ReleaseSources();
    GFXDeviceContext::GetCurrent()->Reset();
}

Vector2 GFXDevice::AlignToPixels(const Vector2& point) const {
    const Vector2 pixels = m_canvas.ToPixels(point);
    return m_canvas.FromPixels({std::floor(pixels.x + 0.5f), std::floor(pixels.y + 0.5f)});
}

void GFXDevice::Draw2DLine(const Vector2& from, const Vector2& to, GFXColor color,
                           GFX2DShape::BlendMode blendMode) {
    if (!m_canvas.IsOpen()) return;
    const Vector2 start = m_canvas.ToPixels(from), end = m_canvas.ToPixels(to);
    const Vector2 way = end - start;
    const Vector2 side = Vector2(-way.y, way.x) * (0.5f * Math::InvIfNotNull(way.Length()));
    m_canvas.SetLook({.blendMode = blendMode});
    Vertex* corner = m_canvas.AddQuad();
    for (const Vector2& point : {start - side, end - side, end + side, start + side})
        *corner++ = {{point.x, point.y, 0}, GFX2DCanvas::PackColor(color), {0, 0}};
}

void GFXDevice::Draw2DRectangle(const GFX2DShape& shape) {
    Draw2DBox(shape, {0, 0});
}

void GFXDevice::Draw2DEllipsoid(const GFX2DShape& shape) {
    const Vector2 size = m_canvas.ToPixels(shape.max) - m_canvas.ToPixels(shape.min);
    Draw2DBox(shape, {std::abs(size.x) / 2, std::abs(size.y) / 2});
}

void GFXDevice::Draw2DRoundRectangle(const GFX2DShape& shape) {
    const Vector2 size = m_canvas.ToPixels(shape.max) - m_canvas.ToPixels(shape.min);
    const float stretch = m_canvas.GetStretch();
    const float largest = std::min(size.x / stretch, size.y) / 2;
    if (!(largest > 0)) return;
    const float radius = std::clamp(shape.cornerRadius * m_canvas.GetSize().y / 2, 0.f, largest);
    Draw2DBox(shape, {radius * stretch, radius});
}

void GFXDevice::Draw2DBox(const GFX2DShape& shape, const Vector2& radius) {
    if (!m_canvas.IsOpen()) return;
    // A texture that is still being loaded, or could not be, is not there.
    if (shape.texture && !shape.texture->GetDeviceTexture()) return;
    if (shape.cropLeft + shape.cropRight >= 1 || shape.cropTop + shape.cropBottom >= 1) return;

    const RoundBox box(m_canvas, shape, radius);
    // Multiplied colours know no opacity.
    const bool isSmooth = box.HasSlantedEdges() && shape.blendMode != GFX2DShape::kModulate;
    const bool hasAlpha = shape.color.GetAlpha() != 255 || (shape.texture && shape.texture->HasAlpha());
    GFX2DCanvas::Look look = {.texture = shape.texture, .blendMode = shape.blendMode};
    look.isOpaque = shape.filled && !isSmooth && !hasAlpha && shape.blendMode == GFX2DShape::kBlend;
    look.sampling.wrapU = shape.clampU ? GFXDeviceContext::kClampToEdge : GFXDeviceContext::kRepeat;
    look.sampling.wrapV = shape.clampV ? GFXDeviceContext::kClampToEdge : GFXDeviceContext::kRepeat;
    if (shape.filtered) {
        look.sampling.minFilter = GFXDeviceContext::kMinLinearNearestMipmap;
        look.sampling.magFilter = GFXDeviceContext::kMagLinear;
    }
    m_canvas.SetLook(look);

    // Most shapes are one quad.
    if (!isSmooth && shape.filled && box.GetPointCount() == 4)
        box.MakeContour(0, 1, m_canvas.AddQuad());
    else
        DrawContours(m_canvas, box, isSmooth, shape.filled);
}

void GFXDevice::BlendColor(GFXColor color, float opacity) {
    if (!Draw2DBegin()) return;
    // 2D drawing doubles the colours.
    const auto half = [](uint8_t channel) { return uint8_t(channel / 2); };
    Draw2DRectangle(
        {.min = {-1, -1},
         .max = {1, 1},
         .color = GFXColor::FromBytes(half(color.GetRed()), half(color.GetGreen()), half(color.GetBlue()),
                                      uint8_t(Math::Saturate(opacity) * 255))});
    Draw2DEnd();
}

bool GFXDevice::PrepareStencilForStereoRendering(bool horizontal) {
    if (!Draw2DBegin(true)) return false;
    GFXDeviceContext& context = *GFXDeviceContext::GetCurrent();
    const bool isReady =
        m_programs.SetupSpecialLinkedProgram(SpecialProgram::kPositionsOnly, SpecialProgram::kBlack);
    if (isReady) {
        // No pixel passes the test, and so each one inverts what is there.
        context.SetRenderState(GFXDeviceContext::kColorWrites, 0);
        context.SetRenderState(GFXDeviceContext::kStencilTest, 1);
        context.SetRenderState(GFXDeviceContext::kStencilFunction, GFXDeviceContext::kNever);
        context.SetRenderState(GFXDeviceContext::kStencilFail, GFXDeviceContext::kStencilInvert);
        const Vector2 size = m_canvas.GetSize();
        const float end = horizontal ? size.y : size.x;
        for (float line = 0; line < end; line += 2) {
            const Vector2 min = horizontal ? Vector2(0, line) : Vector2(line, 0);
            const Vector2 max = horizontal ? Vector2(size.x, line + 1) : Vector2(line + 1, size.y);
            Vertex* corner = m_canvas.AddQuad();
            for (const Vector2& point : {min, {max.x, min.y}, max, {min.x, max.y}})
                *corner++ = {{point.x, point.y, 0}, 0, {0, 0}};
        }
        m_canvas.Draw();
        context.SetRenderState(GFXDeviceContext::kStencilTest, 0);
    }
    Draw2DEnd();
    return isReady;
}

}  // namespace Corvane::EngineCore
