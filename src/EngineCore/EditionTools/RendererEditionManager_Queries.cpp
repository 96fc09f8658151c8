#include "EngineCore/EditionTools/RendererEditionManager.h"

namespace Corvane::EngineCore {

namespace {

/// Leads the z axis along a direction.
Quaternion GetRotationTowards(const Vector3& direction) {
    constexpr float kAlmost = 0.01f;
    Vector3 up = {0, 1, 0};
    if (direction.IsEqualTo({0, 1, 0}, kAlmost)) up = {0, 0, 1};
    if (direction.IsEqualTo({0, -1, 0}, kAlmost)) up = {0, 0, -1};
    Matrix44 matrix;
    matrix.CreateLookAt({}, direction, up);
    Quaternion rotation;
    rotation.SetAxis(matrix.GetColumn(0), matrix.GetColumn(1), matrix.GetColumn(2));
    return rotation;
}

template <typename Query>
uint32_t Add(std::vector<Query>& queries, Query query) {
    queries.push_back(std::move(query));
    return uint32_t(queries.size() - 1);
}

template <typename... Values>
String Format(const char* format, Values... values) {
    String text;
    text.Format(format, values...);
    return text;
}

}  // namespace

Vector3 RendererEditionManager::Place::Get() const {
    return object ? object->GetTransform().ComputeGlobalTranslation() : point;
}

void RendererEditionManager::RegisterPrepareDrawCallback(PrepareDrawCallback callback, void* userData,
                                                         uint8_t priority) {
    const auto isSame = [&](const PrepareDrawCallbackInfo& info) {
        return info.callback == callback && info.userData == userData;
    };
    if (std::any_of(m_prepareDrawCallbacks.begin(), m_prepareDrawCallbacks.end(), isSame)) return;
    const auto isLess = [&](const PrepareDrawCallbackInfo& info) { return info.priority < priority; };
    m_prepareDrawCallbacks.insert(
        std::find_if(m_prepareDrawCallbacks.begin(), m_prepareDrawCallbacks.end(), isLess),
        {callback, userData, priority});
}

void RendererEditionManager::UnregisterPrepareDrawCallback(PrepareDrawCallback callback, void* userData) {
    std::erase_if(m_prepareDrawCallbacks, [&](const PrepareDrawCallbackInfo& info) {
        return info.callback == callback && info.userData == userData;
    });
}

uint32_t RendererEditionManager::QueryDraw3DLine(const Place& from, const Place& to, GFXColor color) {
    return Add(m_queries3D, {kLineMesh, color, from, to});
}

uint32_t RendererEditionManager::QueryDraw3DFace(const Vector3&, const Vector3&, const Vector3&, GFXColor) {
    return Add(m_queries3D, {kMeshCount, {}, Vector3()});
}

uint32_t RendererEditionManager::QueryDraw3DCircle(const Place& center, const Vector3& normal, float radius,
                                                   GFXColor color) {
    return Add(m_queries3D, {.mesh = kCircleMesh,
                             .color = color,
                             .place = center,
                             .size = {radius, radius, radius},
                             .rotation = GetRotationTowards(Vector3(normal).Normalize())});
}

uint32_t RendererEditionManager::QueryDraw3DSphere(const Place& center, float radius, GFXColor color) {
    return Add(m_queries3D,
               {.mesh = kSphereMesh, .color = color, .place = center, .size = {radius, radius, radius}});
}

uint32_t RendererEditionManager::QueryDraw3DCylinder(const Place& from, const Place& to, float radius,
                                                     GFXColor color) {
    return Add(m_queries3D, {kCylinderMesh, color, from, to, {radius, radius, radius}});
}

uint32_t RendererEditionManager::QueryDraw3DBox(const Vector3& center, const Quaternion& rotation,
                                                const Vector3& size, GFXColor color) {
    return Add(m_queries3D,
               {.mesh = kBoxMesh, .color = color, .place = center, .size = size, .rotation = rotation});
}

uint32_t RendererEditionManager::QueryDraw3DBoxCorners(const Vector3& center, const Quaternion& rotation,
                                                       const Vector3& size, GFXColor color) {
    return Add(
        m_queries3D,
        {.mesh = kBoxCornersMesh, .color = color, .place = center, .size = size, .rotation = rotation});
}

uint32_t RendererEditionManager::QueryDraw3DAABox(const Vector3& min, const Vector3& max, GFXColor color) {
    return QueryDraw3DBox((min + max) * 0.5f, {}, max - min, color);
}

uint32_t RendererEditionManager::QueryDraw3DAABoxCorners(const Vector3& min, const Vector3& max,
                                                         GFXColor color) {
    return QueryDraw3DBoxCorners((min + max) * 0.5f, {}, max - min, color);
}

uint32_t RendererEditionManager::QueryDraw2DRectangle(const Vector2& start, const Vector2& end,
                                                      GFXColor color) {
    return Add(m_queries2D, {color, start, end});
}

uint32_t RendererEditionManager::QueryDraw2DText(const String& text, const Vector2& position, float size,
                                                 GFXColor color) {
    const Vector2 reach = {1, size};
    return Add(m_queries2D, {color, position - reach, position + reach, true, text});
}

uint32_t RendererEditionManager::QueryDraw2DValueFloat(float value, const Vector2& position, float size,
                                                       GFXColor color) {
    return QueryDraw2DText(Format("%.2f", value), position, size, color);
}

uint32_t RendererEditionManager::QueryDraw2DValueU32(uint32_t value, const Vector2& position, float size,
                                                     GFXColor color) {
    return QueryDraw2DText(Format("%u", value), position, size, color);
}

uint32_t RendererEditionManager::QueryDraw2DValueS32(int32_t value, const Vector2& position, float size,
                                                     GFXColor color) {
    return QueryDraw2DText(Format("%d", value), position, size, color);
}

uint32_t RendererEditionManager::QueryDraw2DValueVector2(const Vector2& value, const Vector2& position,
                                                         float size, GFXColor color) {
    return QueryDraw2DText(Format("[%.2f,%.2f]", value.x, value.y), position, size, color);
}

uint32_t RendererEditionManager::QueryDraw2DValueVector3(const Vector3& value, const Vector2& position,
                                                         float size, GFXColor color) {
    return QueryDraw2DText(Format("[%.2f,%.2f,%.2f]", value.x, value.y, value.z), position, size, color);
}

void RendererEditionManager::EmptyQueries() {
    m_queries3D.clear();
    m_queries2D.clear();
    std::erase_if(m_edges, [](const auto& entry) {
        const Edges& edges = entry.second;
        const auto isOrphan = [](const GFXBuffer* buffer) { return buffer && buffer->GetRefCount() == 1; };
        return !edges.vertices || isOrphan(edges.vertices) || isOrphan(edges.triangles);
    });
}

void RendererEditionManager::DrawQueries3D() {
    for (const DrawQuery& query : m_queries3D) {
        if (query.mesh == kLineMesh) {
            // As bright as what is drawn with a material.
            const GFXColor color = query.color + GFXColor(query.color.value & 0xFFFFFF00);
            m_lines.push_back({query.place.Get(), query.end.Get(), color});
        } else {
            DrawLines();
            ProcessDrawQuery(query);
        }
    }
    DrawLines();
}

/// As long as nothing comes between them, they are one draw.
void RendererEditionManager::DrawLines() {
    if (m_lines.empty()) return;
    m_device.SetModelMatrix({});
    m_device.DrawLines(m_lines, false);
    m_lines.clear();
}

void RendererEditionManager::ProcessDrawQuery(const DrawQuery& query) {
    if (query.mesh == kMeshCount) return;
    Vector3 place = query.place.Get(), size = query.size;
    Quaternion rotation = query.rotation;
    if (query.mesh == kCylinderMesh) {
        const Vector3 way = query.end.Get() - place;
        if (way == Vector3()) return;
        rotation = GetRotationTowards(Vector3(way).Normalize());
        size.z = way.Length();
    }
    SetupOverlayState();
    m_materials[kQueryMaterial]->emissive = query.color;
    DrawMesh(query.mesh, kQueryMaterial, query.color.GetAlpha(), GetPlacement(place, rotation, size));
}

void RendererEditionManager::DrawQueries2D() {
    if (m_queries2D.empty() || !m_device.Draw2DBegin()) return;
    for (const DrawQuery2D& query : m_queries2D) {
        if (query.isText) {
            m_device.Draw2DText({.text = query.text.GetText(),
                                 .style = {.utf8 = true, .lineSpacing = 0.05f},
                                 .min = query.min,
                                 .max = query.max,
                                 .color = query.color});
        } else {
            m_device.Draw2DRectangle({.min = query.min, .max = query.max, .color = query.color});
        }
    }
    m_device.Draw2DEnd();
}

}  // namespace Corvane::EngineCore
