#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

#include <algorithm>

#include "EngineCore/LowLevel/Graphics/GFXCurve.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint32_t kStepsPerPoint = 8;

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
    return m_programs.SetupSpecialLinkedProgram(SpecialProgram::kColoredVertices,
                                                SpecialProgram::kPlainColor);
}

GFXDevice::LineVertex* GFXDevice::BeginLines(uint32_t vertexCount) {
    constexpr uint32_t kMinCount = 512;
    // A batch never fills all of its ring.
    const bool hasRoom = m_lineVertices.Reserve(GFXVertexBuffer::kPC, std::max(kMinCount, vertexCount + 1));
    return reinterpret_cast<LineVertex*>(hasRoom ? m_lineVertices.BeginBatch(vertexCount) : nullptr);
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
    LineVertex* vertex = BeginLines(last + 1);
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

}  // namespace Corvane::EngineCore
