#include "EngineCore/EditionTools/RendererEditionManager.h"

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"

namespace Corvane::EngineCore {

namespace {

constexpr GFXColor kToolColor(0x808022FF);
constexpr GFXColor kFrameColor(0xCCCCCCFF);

}  // namespace

float RendererEditionManager::ComputeGlobalSize(const Object& camera, const Vector3& point, float size) {
    const float distance = camera.GetTransform().ComputeGlobalTranslation().DistTo(point);
    return size * camera.GetCameraAttributes()->GetViewExtent() * distance;
}

void RendererEditionManager::QueryOutline(std::span<const Vector3> points, GFXColor color) {
    for (size_t i = 0; i < points.size(); ++i)
        QueryDraw3DLine(points[i], points[(i + 1) % points.size()], color);
}

void RendererEditionManager::QueryBoxEdges(const Vector3 (&corners)[8], GFXColor color) {
    for (int i = 0; i < 8; ++i) {
        for (const int axis : {1, 2, 4}) {
            if (!(i & axis)) QueryDraw3DLine(corners[i], corners[i | axis], color);
        }
    }
}

bool RendererEditionManager::QueryLabel(const String& text, const Vector3& point) {
    const ObjectCameraAttributes& lens = *m_camera->GetCameraAttributes();
    for (const Plane& plane : lens.GetFrustum().planes) {
        if (plane.GetDistanceTo(point) < 0) return false;
    }
    Vector3 place;
    lens.ProjectPoint(place, point);
    QueryDraw2DText(text, {place.x, place.y}, 0.025f, GFXColor(0xFFFFFFFF));
    return true;
}

void RendererEditionManager::DrawMeasureDistance() {
    const SceneEditionManager::Measure& measure = m_edition->measure;
    if (measure.mode != SceneEditionManager::kMeasureDistance) return;
    QueryDraw3DLine(measure.start, measure.end, kToolColor);
    // Never behind the information box.
    const float height = m_edition->infoBoxText.IsEmpty() ? -0.75f : -0.5f;
    QueryDraw2DValueFloat(measure.start.DistTo(measure.end), {0, height}, 0.05f, kToolColor);
}

void RendererEditionManager::DrawPaintTool() {
    const SceneEditionManager::PaintBrush& brush = m_edition->paintBrush;
    switch (brush.mode) {
        case SceneEditionManager::kNoPaint:
            break;
        case SceneEditionManager::kPaintSphere:
            QueryDraw3DSphere(brush.position, brush.size, GFXColor(0x80802244));
            QueryDraw3DCircle(brush.position, brush.normal, brush.size, kToolColor);
            break;
        default:
            for (const Array<Vector3>* circle : {&brush.innerCircle, &brush.outerCircle}) {
                if (circle->GetCount() > 2) QueryOutline({circle->begin(), circle->end()}, kToolColor);
            }
    }
}

void RendererEditionManager::DrawSelectionRectangle() {
    if (m_edition->selectionMode != SceneEditionManager::kSelectInRectangle || !m_device.Draw2DBegin())
        return;
    const auto& [start, end] = m_edition->rectangle;
    // It may be drawn from any corner.
    GFX2DShape shape = {.min = {std::min(start.x, end.x), std::min(start.y, end.y)},
                        .max = {std::max(start.x, end.x), std::max(start.y, end.y)},
                        .color = GFXColor(0x22222244)};
    m_device.Draw2DRectangle(shape);
    shape.filled = false;
    shape.color = kFrameColor;
    m_device.Draw2DRectangle(shape);
    m_device.Draw2DEnd();
}

void RendererEditionManager::DrawInfoBox() {
    const String& text = m_edition->infoBoxText;
    if (text.IsEmpty() || !m_device.Draw2DBegin()) return;
    GFX2DShape shape = {
        .min = {-0.75f, -0.8f}, .max = {0.75f, -0.6f}, .color = GFXColor(0x00000080), .cornerRadius = 0.05f};
    m_device.Draw2DRoundRectangle(shape);
    shape.filled = false;
    shape.color = kFrameColor;
    m_device.Draw2DRoundRectangle(shape);
    m_device.Draw2DText(
        {.text = text.GetText(),
         .style = {.utf8 = true, .height = 0.45f, .letterSpacing = 0.05f, .lineSpacing = 0.05f},
         .min = {-0.6f, -0.8f},
         .max = {0.6f, -0.6f}});
    m_device.Draw2DEnd();
}

}  // namespace Corvane::EngineCore
