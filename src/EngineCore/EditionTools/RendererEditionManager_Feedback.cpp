#include "EngineCore/EditionTools/RendererEditionManager.h"

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"

namespace Corvane::EngineCore {

namespace {

constexpr GFXColor kToolColor(0x808022FF);

void DrawPanel(GFXDevice& device, GFX2DShape shape) {
    device.Draw2DRoundRectangle(shape);
    shape.filled = false;
    shape.color = GFXColor(0xCCCCCCFF);
    device.Draw2DRoundRectangle(shape);
}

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

Vector2 RendererEditionManager::Project(const Vector3& point) const {
    Vector3 place;
    m_camera->GetCameraAttributes()->ProjectPoint(place, point);
    const Vector2 seen = m_device.GetViewportRotation().ToUser({place.x, place.y}), middle = {1, 1};
    return (seen + middle) * m_device.GetTileScale() + m_device.GetTileOffset() * 2 - middle;
}

bool RendererEditionManager::QueryLabel(const String& text, const Vector3& point) {
    const Plane* planes = m_camera->GetCameraAttributes()->GetFrustum().planes;
    const Vector2 place = Project(point);
    // The text may reach into a part of the screen where the point isn't.
    if (planes[Frustum::kNear].GetDistanceTo(point) < 0 || planes[Frustum::kFar].GetDistanceTo(point) < 0 ||
        std::abs(place.x) > 1 || std::abs(place.y) > 1)
        return false;
    QueryDraw2DText(text, place, 0.025f, GFXColor(0xFFFFFFFF));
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
    DrawPanel(m_device, {.min = {std::min(start.x, end.x), std::min(start.y, end.y)},
                         .max = {std::max(start.x, end.x), std::max(start.y, end.y)},
                         .color = GFXColor(0x22222244)});
    m_device.Draw2DEnd();
}

void RendererEditionManager::DrawInfoBox() {
    const String& text = m_edition->infoBoxText;
    if (text.IsEmpty() || !m_device.Draw2DBegin()) return;
    DrawPanel(m_device, {.min = {-0.75f, -0.8f},
                         .max = {0.75f, -0.6f},
                         .color = GFXColor(0x00000080),
                         .cornerRadius = 0.05f});
    m_device.Draw2DText(
        {.text = text.GetText(),
         .style = {.utf8 = true, .height = 0.45f, .letterSpacing = 0.05f, .lineSpacing = 0.05f},
         .min = {-0.6f, -0.8f},
         .max = {0.6f, -0.6f}});
    m_device.Draw2DEnd();
}

}  // namespace Corvane::EngineCore
