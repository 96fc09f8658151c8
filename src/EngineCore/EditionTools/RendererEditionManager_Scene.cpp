#include "EngineCore/EditionTools/RendererEditionManager.h"

#include "EngineCore/HighLevel/Navigation/NAVController.h"
#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Terrain/Terrain.h"

namespace Corvane::EngineCore {

bool RendererEditionManager::DrawGrid(const Scene& scene) {
    const SceneEditionManager* edition = SceneEditionManager::Get(&scene);
    if (!edition || !edition->TestDisplayFilter(SceneEditionManager::kDisplayFilterGrid)) return false;
    // Light on a dark background, and dark on a light one.
    const GFXColor background = scene.GetSettings().background.color;
    const float brightness =
        (0.299f * background.GetRed() + 0.587f * background.GetGreen() + 0.114f * background.GetBlue()) / 255;
    const float gray = std::clamp(0.65f - brightness, 0.3f, 0.7f);
    m_device.SetModelMatrix({});
    m_device.SetDepthBufferAccess(true, true);
    return m_device.DrawGrid(edition->grid.cellSize, edition->grid.cellCount,
                             GFXColor(gray, gray, gray, 0.3f), GFXColor(gray, gray, gray, 0.7f),
                             edition->TestDisplayFilter(SceneEditionManager::kDisplayFilterGridAxes));
}

void RendererEditionManager::DrawNavMesh() {
    const SceneNavigationManager* mesh = m_scene->GetNavigationManager();
    if (!mesh || !m_edition->TestDisplayFilter(SceneEditionManager::kDisplayFilterNavigation)) return;
    using Node = SceneNavigationManager::Node;
    /// The first one that fits counts.
    constexpr struct {
        uint16_t flag;
        uint32_t color;
        float size;  ///< as a share of the screen
    } kMarks[] = {{Node::kSelected, 0xFF0000FF, 0.01f},
                  {Node::kOccupied, 0xFF00FFFF, 0.014f},
                  {Node::kDisabled, 0x404040FF, 0.006f},
                  {Node::kBorder, 0x00FF00FF, 0.01f},
                  {0, 0xFFFF00FF, 0.006f}};
    // Crosses that face the viewer.
    const Transform& eye = m_camera->GetTransform();
    const Vector3 right = eye.GetXAxis(Space::kGlobal), up = eye.GetYAxis(Space::kGlobal);
    std::vector<GFXLine> lines;
    for (uint32_t i = 0; i < mesh->GetNodeCount(); ++i) {
        const Node& node = *mesh->GetNode(i);
        const auto* mark = kMarks;
        while (mark->flag && !(node.flags & mark->flag)) ++mark;
        const float reach = ComputeGlobalSize(*m_camera, node.position, mark->size);
        for (const Vector3& arm : {right * reach, up * reach})
            lines.push_back({node.position - arm, node.position + arm, GFXColor(mark->color)});
    }
    m_device.SetModelMatrix({});
    m_device.DrawLines(lines, true);
    for (const Object* object : m_scene->GetControllerObjectList(Object::kStatusNAVController))
        DrawObjectNavPath(*object);
}

void RendererEditionManager::DrawObjectNavPath(const Object& object) {
    const SceneNavigationManager& mesh = *m_scene->GetNavigationManager();
    const Array<uint32_t>& path = object.GetNAVController()->GetPath();
    // The mesh may be another one since the path was found.
    for (const uint32_t node : path) {
        if (!mesh.GetNode(node)) return;
    }
    const auto getPoint = [&](uint32_t i) { return mesh.GetNode(path[i])->position; };
    for (uint32_t i = 1; i < path.GetCount(); ++i) {
        const Vector3 from = getPoint(i - 1), to = getPoint(i);
        const Vector3 before = i > 1 ? getPoint(i - 2) : from;
        const Vector3 after = i + 1 < path.GetCount() ? getPoint(i + 1) : to;
        constexpr int kStepCount = 5;
        const auto getPlace = [&](int step) {
            return NAVController::GetPlaceOnWay(before, from, to, after, float(step) / kStepCount);
        };
        for (int k = 0; k < kStepCount; ++k)
            QueryDraw3DLine(getPlace(k), getPlace(k + 1), GFXColor(0xFF00FFFF));
    }
}

void RendererEditionManager::DrawSectors() {
    const SceneSectorManager* manager = m_scene->GetSectorManager();
    if (!manager || !m_edition->TestDisplayFilter(SceneEditionManager::kDisplayFilterSectors)) return;
    SetupOverlayState();
    const auto drawBox = [this](const Box& box, Material material) {
        constexpr uint8_t kOpacity = 51;
        // It is seen from inside, too.
        m_materials[material]->SetOption(GFXMaterial::kDoubleSided, true);
        DrawMesh(kBoxMesh, material, kOpacity, GetPlacement(box.GetCenter(), {}, box.max - box.min));
        m_materials[material]->SetOption(GFXMaterial::kDoubleSided, false);
    };

    // Those of what is selected, or else all.
    const SceneSectorManager::Sectors& sectors = manager->GetSectors();
    std::vector<bool> isShown(sectors.GetCount());
    const auto show = [&](int sector) {
        if (uint32_t(sector) < isShown.size()) isShown[uint32_t(sector)] = true;
    };
    const Terrain* terrain = m_scene->GetTerrain();
    if (terrain && m_edition->terrainChunks.GetCount() > 0) {
        for (const uint32_t chunk : m_edition->terrainChunks.GetAll()) {
            if (chunk < terrain->GetChunks().GetCount() && terrain->GetChunks()[chunk].object)
                show(terrain->GetChunks()[chunk].object->GetSector());
        }
    } else if (Object* object = m_edition->GetFirstSelectedObject(Object::kTypeAny, false)) {
        for (; object; object = m_edition->GetNextSelectedObject(object, Object::kTypeAny, false))
            show(object->GetSector());
    } else {
        for (uint32_t i = 0; i < sectors.GetCount(); ++i) isShown[i] = sectors[i].IsLeaf();
    }
    for (uint32_t i = 0; i < sectors.GetCount(); ++i) {
        if (isShown[i]) drawBox(sectors[i].box, Flat(kGreen));
    }
    drawBox(manager->GetPVSComputationArea(), Flat(kCyan));
}

void RendererEditionManager::DrawTerrainGizmos() {
    const Terrain* terrain = m_scene->GetTerrain();
    if (!terrain) return;
    for (const uint32_t chunk : m_edition->terrainChunks.GetAll()) {
        if (chunk >= terrain->GetChunks().GetCount()) continue;
        const Box& box = terrain->GetChunks()[chunk].boundingBox;
        QueryDraw3DAABoxCorners(box.min, box.max, GFXColor(0x218851FF));
    }
    if (m_edition->paintBrush.mode == SceneEditionManager::kPaintMaterialMask) DrawMaterialMasks(*terrain);
    if (m_edition->terrainRoadLayers.GetCount() == 0) return;

    for (const uint32_t layer : m_edition->terrainRoadLayers.GetAll()) {
        if (layer >= terrain->GetRoadLayers().GetCount()) continue;
        const TerrainRoadLayer& roads = terrain->GetRoadLayers()[layer];
        for (const Curve3& road : roads.curves) DrawRoad(road, roads.innerWidth);
    }
    for (uint32_t i = 0; i < m_edition->terrainRoadPoints.GetCount(); ++i) {
        QueryDraw3DSphere(m_edition->GetSelectedTerrainRoadPointPositionAt(i), 0.2f, GFXColor(0x800000FF));
    }
}

/// Shows where the selected materials are on the selected chunks, from black to white.
void RendererEditionManager::DrawMaterialMasks(const Terrain& terrain) {
    SetupOverlayState();
    for (const uint32_t layer : m_edition->terrainMaterialLayers.GetAll()) {
        if (layer >= terrain.GetMaterialLayers().GetCount()) continue;
        for (const uint32_t chunk : m_edition->terrainChunks.GetAll()) {
            const TerrainMaskMap* mask = terrain.GetMaterialLayers()[layer].masks.Get(chunk);
            if (mask && chunk < terrain.GetChunks().GetCount())
                DrawMaterialMask(terrain.GetChunks()[chunk], *mask);
        }
    }
}

void RendererEditionManager::DrawMaterialMask(const TerrainChunk& chunk, const TerrainMaskMap& mask) {
    using VB = GFXVertexBuffer;
    const ObjectShapeAttributes* shape = chunk.object ? chunk.object->GetShapeAttributes() : nullptr;
    const GFXMeshInstance* instance = shape ? shape->GetMeshInstance() : nullptr;
    const GFXMeshSubset* subset =
        instance && instance->GetMesh() ? instance->GetMesh()->GetSubset(0) : nullptr;
    const VB* vertices = subset ? subset->GetVB() : nullptr;
    if (!vertices) return;
    if (!m_maskColors || m_maskColors->GetCount() < vertices->GetCount())
        m_maskColors = VB::Create(VB::kC, GFXBuffer::kDynamic, vertices->GetCount());
    if (!m_maskColors || !m_maskColors->Lock(GFXBuffer::kWrite, 0, 0, GFXBuffer::kDiscard)) return;

    const Vector3 origin = chunk.object->GetTransform().ComputeGlobalTranslation() - chunk.boundingBox.min;
    const Vector3 size = chunk.boundingBox.max - chunk.boundingBox.min;
    for (uint32_t i = 0; i < vertices->GetCount(); ++i) {
        const Vector3 place = origin + vertices->Get<Vector3>(VB::kPosition, i);
        // What is white is drawn twice as bright as it is.
        const uint8_t value = uint8_t(mask.GetInterpolatedValue(place.z / size.z, place.x / size.x) * 127.5f);
        std::memset(&m_maskColors->GetLocked<uint32_t>(VB::kColor, i), value, sizeof(uint32_t));
    }
    m_maskColors->Unlock();
    DrawShapeObjectGeometry(*m_camera, *chunk.object,
                            {.color = GFXColor(0x000000C0),
                             .hasVertexColors = true,
                             .depthBias = 1,
                             .vertexColors = m_maskColors});
}

void RendererEditionManager::DrawRoad(const Curve3& road, float width) {
    constexpr GFXColor kRungColor(0x8080807F), kEdgeColor(0x808022FF), kMiddleColor(0x228080FF),
        kPolygonColor(0x802280FF), kPointColor(0x8022807F);
    const Array<Vector3>& points = road.GetPoints();
    constexpr uint32_t kStepsPerSpan = 8;
    const uint32_t stepCount = points.GetCount() > 1 ? kStepsPerSpan * (points.GetCount() - 1) : 0;
    Vector3 middle = road.Evaluate(0), side, last, lastSide;
    for (uint32_t i = 0; i <= stepCount; ++i) {
        Vector3 next;
        // At its end, a road is as wide as just before.
        if (i < stepCount) {
            next = road.Evaluate(float(i + 1) / float(stepCount));
            const Vector3 way = (next - middle).Normalize();
            side = Vector3(way.z, 0, -way.x) * width;
            QueryDraw3DLine(middle - side, middle + side, kRungColor);
        }
        if (i > 0) {
            QueryDraw3DLine(last - lastSide, middle - side, kEdgeColor);
            QueryDraw3DLine(last + lastSide, middle + side, kEdgeColor);
            QueryDraw3DLine(last, middle, kMiddleColor);
        }
        last = middle, lastSide = side, middle = next;
    }
    for (uint32_t i = 0; i < points.GetCount(); ++i) {
        if (i > 0) QueryDraw3DLine(points[i - 1], points[i], kPolygonColor);
        QueryDraw3DSphere(points[i], 0.05f, kPointColor);
    }
}

void RendererEditionManager::DrawObjectTags() {
    if (!m_edition->TestDisplayFilter(SceneEditionManager::kDisplayFilterTags)) return;
    const StringHashTable<Ref<Object>>& tags = m_scene->GetObjectTags();
    for (uint32_t i = 0; i < tags.GetCount(); ++i) {
        const Object* object = tags.GetValueAt(i);
        if (m_edition->TestObjectVisibility(object))
            QueryLabel(tags.GetKeyAt(i), object->GetBoundingBox().GetCenter());
    }
}

/// Shows which ways the axes of the world go.
void RendererEditionManager::DrawBottomLeftAxis() {
    if (!m_edition->TestDisplayFilter(SceneEditionManager::kDisplayFilterBottomLeftAxis) ||
        !m_device.Draw2DBegin())
        return;
    const Transform& eye = m_camera->GetTransform();
    constexpr float kDistance = 35;
    const Vector3 origin = eye.ComputeGlobalTranslation() + eye.GetDirection(Space::kGlobal) * kDistance;
    const float scale = 1.5f * m_camera->GetCameraAttributes()->GetViewExtent();
    const auto project = [&](const Vector3& way) {
        return Project(origin + way) * scale - Vector2(0.9f, 0.9f);
    };
    for (int i = 0; i < 3; ++i) {
        Vector3 axis;
        axis[i] = 1;
        m_device.Draw2DLine(project({}), project(axis), kAxisColors[i]);
        const Vector2 label = project(axis * 1.5f), reach = {0.025f, 0.025f};
        constexpr const char* kNames[] = {"X", "Y", "Z"};
        m_device.Draw2DText({.text = kNames[i],
                             .style = {.lineSpacing = 0.05f},
                             .min = label - reach,
                             .max = label + reach,
                             .color = kAxisColors[i]});
    }
    m_device.Draw2DEnd();
}

}  // namespace Corvane::EngineCore
