#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

#include <algorithm>

#include "EngineCore/LowLevel/Graphics/GFXCurve.h"

namespace Corvane::EngineCore {

namespace {

// Special programs.
constexpr uint32_t kColoredVertices = 4;
constexpr uint32_t kPlainColor = 59;

constexpr uint32_t kStepsPerPoint = 8;

/// As in the format `GFXVertexBuffer::kPC`.
struct Vertex {
    Vector3 position;
    uint32_t color;
};

}  // namespace

bool GFXDevice::DrawCurveBegin() {
    GFXDeviceContext* context = GFXDeviceContext::GetCurrent();
    if (!context) return false;
    context->Reset();
    ReleaseSources();
    SetupViewport(1);
    SetPrimitiveType(kLineStrip);
    context->projectionMatrix = m_projMatrix;
    context->viewMatrix = m_viewMatrix;
    context->SetRenderState(GFXDeviceContext::kDepthTest, 1);
    context->SetRenderState(GFXDeviceContext::kBlending, 1);
    return SetupSpecialLinkedProgram(kColoredVertices, kPlainColor);
}

uint8_t* GFXDevice::BeginLines(uint32_t vertexCount) {
    constexpr uint32_t kMinCount = 512;
    // A batch never fills all of its ring.
    const bool hasRoom = m_lineVertices.Reserve(GFXVertexBuffer::kPC, std::max(kMinCount, vertexCount + 1));
    return hasRoom ? m_lineVertices.BeginBatch(vertexCount) : nullptr;
}

void GFXDevice::EndLines(GFXDeviceContext& context) {
    m_lineVertices.EndBatch();
    context.modelMatrix = m_modelMatrix;
    GFXVertexBuffer* buffer = m_lineVertices.GetBuffer();
    context.SetStream(GFXDeviceContext::kPositionStream, buffer, GFXVertexBuffer::kPosition);
    context.SetStream(GFXDeviceContext::kColorStream, buffer, GFXVertexBuffer::kColor);
    SetVertexSource(buffer);
    DrawPrimitives();
}

void GFXDevice::DrawCurveEnd() {
    ReleaseSources();
    if (GFXDeviceContext* context = GFXDeviceContext::GetCurrent()) context->Reset();
}

void GFXDevice::DrawCurve(const GFXCurve& curve, bool additive, float opacity) {
    GFXDeviceContext* context = GFXDeviceContext::GetCurrent();
    const Array<Vector3>& points = curve.curve.GetPoints();
    if (!context || points.GetCount() < 2 ||
        (curve.startColor.GetAlpha() == 0 && curve.endColor.GetAlpha() == 0))
        return;
    const bool isLinear = curve.curve.GetType() == Curve3::kPolyLine;
    const uint32_t last = (points.GetCount() - 1) * (isLinear ? 1 : kStepsPerPoint);
    auto* vertex = reinterpret_cast<Vertex*>(BeginLines(last + 1));
    if (!vertex) return;
    for (uint32_t i = 0; i <= last; ++i) {
        const float t = float(i) / float(last);
        GFXColor color = curve.startColor;
        color.FadeToColor(curve.endColor, t);
        color.ScaleAF(opacity);
        *vertex++ = {isLinear ? points[i] : curve.curve.Evaluate(t), GFX2DCanvas::PackColor(color)};
    }
    context->SetRenderState(GFXDeviceContext::kDestinationBlend,
                            additive ? GFXDeviceContext::kOne : GFXDeviceContext::kOneMinusSourceAlpha);
    EndLines(*context);
}

bool GFXDevice::DrawGrid(float cellSize, uint32_t cellCount, GFXColor minorColor, GFXColor majorColor,
                         bool showAxes) {
    constexpr uint32_t kMaxCells = 0xFFFF;
    cellCount = std::min(cellCount, kMaxCells);
    const bool isBegun = DrawCurveBegin();
    auto* vertex = isBegun ? reinterpret_cast<Vertex*>(BeginLines(8 * cellCount + 10)) : nullptr;
    if (!vertex) return false;
    const float end = cellSize * float(cellCount);
    const auto addLine = [&](const Vector3& from, const Vector3& to, GFXColor color) {
        *vertex++ = {from, GFX2DCanvas::PackColor(color)};
        *vertex++ = {to, GFX2DCanvas::PackColor(color)};
    };
    // The major lines lie over the others.
    for (const bool isMajor : {false, true}) {
        for (uint32_t i = 1; i <= cellCount; ++i) {
            if ((i % 10 == 0) != isMajor) continue;
            for (const float place : {cellSize * float(i), -cellSize * float(i)}) {
                addLine({-end, 0, place}, {end, 0, place}, isMajor ? majorColor : minorColor);
                addLine({place, 0, -end}, {place, 0, end}, isMajor ? majorColor : minorColor);
            }
        }
    }
    addLine({}, {-end, 0, 0}, majorColor);
    addLine({}, {0, 0, -end}, majorColor);
    addLine({}, {end, 0, 0}, showAxes ? GFXColor(0xFF0000FF) : majorColor);
    addLine({}, {0, 0, end}, showAxes ? GFXColor(0x0000FFFF) : majorColor);
    addLine({}, {0, showAxes ? end : 0, 0}, showAxes ? GFXColor(0x00FF00FF) : GFXColor());
    SetPrimitiveType(kLineList);
    EndLines(*GFXDeviceContext::GetCurrent());
    DrawCurveEnd();
    return true;
}

}  // namespace Corvane::EngineCore
