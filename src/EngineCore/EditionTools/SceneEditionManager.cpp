#include "EngineCore/EditionTools/SceneEditionManager.h"

#include <algorithm>

#include "EngineCore/HighLevel/Navigation/SceneNavigationManager.h"
#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

const Array<uint32_t>& SceneEditionManager::Selection::GetAll() const {
    if (m_indices.GetCount() == GetCount()) return m_indices;
    uint32_t count = 0;
    for (uint32_t place = 0; place < m_indices.GetCount(); ++place) {
        const auto member = m_places.find(m_indices[place]);
        if (member == m_places.end() || member->second != place) continue;
        member->second = count;
        m_indices[count++] = member->first;
    }
    m_indices.RemoveAt(count, m_indices.GetCount() - count);
    return m_indices;
}

void SceneEditionManager::Selection::Set(uint32_t index, bool selected) {
    if (!selected)
        m_places.erase(index);
    else if (m_places.emplace(index, m_indices.GetCount()).second)
        m_indices.Add(index);
}

SceneEditionManager* SceneEditionManager::Get(const Scene* scene) {
    return scene ? static_cast<SceneEditionManager*>(scene->GetPart(ScenePart::kEdition)) : nullptr;
}

SceneEditionManager::SceneEditionManager() {
    uint16_t layer;
    AddLayer(layer);
}

SceneEditionManager::~SceneEditionManager() = default;

void SceneEditionManager::Clear() {
    RemoveAllLayers();
    ClearObjectSelection(true);
    ClearNavigationNodeSelection();
    for (Selection* selection : {&terrainChunks, &terrainModifiers, &terrainVegetationLayers,
                                 &terrainMaterialLayers, &terrainRoadLayers, &terrainRoadPoints}) {
        selection->Clear();
    }
    ClearObjectSelectionBackup();
    ReleaseToBeDeletedObjects();
    SetTemporaryPreviewObject(nullptr);
    m_temporaryPreviewObject = nullptr;
    paintBrush.splatBuffer = nullptr;
    measure.mode = kNoMeasure;
    picked = {};

    m_selectionFilter = kSelectAll;
    m_displayFilter = 0x2607FF;
    groupMode = kWholeGroups;
    selectionMode = kSelectOne;
    isSelectionGrayed = false;
    m_toolMode = kNoTool;
    m_toolOption = kPlainTool;
    m_toolSelectedAxis = kNoAxis;
    m_isToolInUse = isToolDisabled = false;
    translationToolAxisMode = kWorldAxes;
    translationToolSnapMode = kNoSnap;
    ResetToolConstraints(false);
}

void SceneEditionManager::OnObjectAdded(Object* object) {
    SetObjectLayer(object, m_defaultLayer);
}

void SceneEditionManager::OnObjectRemoved(Object* object) {
    SetSelected(object, false, false);
    SetObjectLayer(object, ObjectEditionData::kNoLayer);
    if (object == picked.object) picked = {};
    if (object == m_mainObject) m_mainObject = nullptr;
    if (object == m_previewObject) SetTemporaryPreviewObject(nullptr);
}

// Tools.

void SceneEditionManager::SetToolMode(ToolMode mode) {
    m_toolMode = mode;
    ComputeToolConstraints();
    ComputeToolSelectedAxis();
}

void SceneEditionManager::SetToolOption(ToolOption option) {
    m_toolOption = option;
    ComputeToolConstraints();
    ComputeToolSelectedAxis();
}

void SceneEditionManager::SetMouseRay(const Ray3& ray) {
    m_previousMouseRay = std::exchange(m_mouseRay, ray);
}

void SceneEditionManager::ResetToolConstraints(bool value) {
    m_toolPermissions = value ? ObjectEditionData::kEveryStep : 0;
    m_arePermissionsCurrent = true;
}

void SceneEditionManager::UpdateToolConstraints(const Object* object) {
    const uint16_t permissions = GetToolPermissions();
    if (object && object->GetEditionData())
        m_toolPermissions = permissions & object->GetEditionData()->toolConstraints;
}

uint16_t SceneEditionManager::GetToolPermissions() const {
    if (m_arePermissionsCurrent) return m_toolPermissions;
    m_arePermissionsCurrent = true;
    m_toolPermissions = ObjectEditionData::kEveryStep;
    if (IsObjectSelected(m_mainObject)) {
        m_toolPermissions =
            ObjectEditionData::kScaleX | ObjectEditionData::kScaleY | ObjectEditionData::kScaleZ;
    } else if (!IsWholeGroupSelected()) {
        for (const Object* object : m_selectedObjects)
            m_toolPermissions &= object->GetEditionData()->toolConstraints;
    }
    return m_toolPermissions;
}

bool SceneEditionManager::IsAxisEnabled(uint8_t axis) const {
    if (isToolDisabled || m_toolMode < kTranslation || m_toolMode > kScale || axis < kAxisX || axis > kAxisZ)
        return false;
    // The permissions of each tool follow each other, in the order of the axes.
    const uint32_t permission = (m_toolMode - kTranslation) * 3 + axis - kAxisX;
    if (!(GetToolPermissions() >> permission & 1)) return false;
    return !m_isToolInUse || m_toolSelectedAxis == axis ||
           (m_toolMode == kScale && m_toolSelectedAxis == kAllAxes);
}

// Navigation nodes and points of roads.

void SceneEditionManager::SetNavigationNodeSelected(uint32_t node, bool select) {
    SceneNavigationManager* navigation = GetScene() ? GetScene()->GetNavigationManager() : nullptr;
    if (!navigation || !navigation->GetNode(node)) return;
    m_navigationNodes.Set(node, select);
    navigation->SelectNode(node, select);
}

void SceneEditionManager::ClearNavigationNodeSelection() {
    m_navigationNodes.Clear();
    SceneNavigationManager* navigation = GetScene() ? GetScene()->GetNavigationManager() : nullptr;
    for (uint32_t i = 0; navigation && i < navigation->GetNodeCount(); ++i) navigation->SelectNode(i, false);
}

void SceneEditionManager::DecodeTerrainRoadPoint(uint32_t code, uint32_t& layer, uint32_t& road,
                                                 uint32_t& point) {
    layer = code >> 20;
    road = code >> 8 & 0xFFF;
    point = code & 0xFF;
}

Curve3* SceneEditionManager::FindTerrainRoad(uint32_t code) const {
    uint32_t layer, road, point;
    DecodeTerrainRoadPoint(code, layer, road, point);
    Terrain* terrain = GetScene() ? GetScene()->GetTerrain() : nullptr;
    if (!terrain || layer >= terrain->GetRoadLayers().GetCount()) return nullptr;
    auto& roads = terrain->GetRoadLayers()[layer].curves;
    return road < roads.GetCount() && point < roads[road].GetPointCount() ? &roads[road] : nullptr;
}

Vector3 SceneEditionManager::GetSelectedTerrainRoadPointPositionAt(uint32_t place) const {
    const uint32_t code = terrainRoadPoints.GetAt(place);
    const Curve3* road = FindTerrainRoad(code);
    return road ? road->GetPoints()[code & 0xFF] : Vector3();
}

Vector3 SceneEditionManager::GetLastSelectedTerrainRoadPointPosition() const {
    return GetSelectedTerrainRoadPointPositionAt(terrainRoadPoints.GetCount() - 1);
}

void SceneEditionManager::DeleteSelectedTerrainRoadPoints() {
    // The last ones go first, so that the others keep their numbers.
    Array<uint32_t> codes = terrainRoadPoints.GetAll();
    std::sort(codes.begin(), codes.end(), std::greater<>());
    for (const uint32_t code : codes) {
        Curve3* road = FindTerrainRoad(code);
        if (!road) continue;
        road->RemovePointAt(code & 0xFF);
        auto& roads = GetScene()->GetTerrain()->GetRoadLayers()[code >> 20].curves;
        if (road->GetPointCount() == 0) roads.RemoveAt(uint32_t(road - roads.GetData()));
    }
    terrainRoadPoints.Clear();
}

bool SceneEditionManager::ComputePaintBrushSplatVB(const Vector2& center, const Vector2& size) {
    paintBrush.splat.RemoveAll(false);
    if (!GetScene() || !GetScene()->GetTerrain()) return false;
    Terrain::ComputeSplatVertices(center, size, paintBrush.splat);
    return true;
}

// Filters.

bool SceneEditionManager::TestObjectVisibility(const Object* object) const {
    if (!object || !object->IsVisible()) return false;
    return TestDisplayFilter(object->GetTypes() ? object->GetTypes() << 1 : kDisplayFilterHelpers);
}

void SceneEditionManager::SetSelectionFilter(SelectionFilter filter) {
    if (filter == m_selectionFilter) return;
    if (m_selectionFilter == kSelectFaces) SetTemporaryPreviewObject(nullptr);
    m_selectionFilter = filter;
    if (filter == kSelectFaces)
        SetTemporaryPreviewObject(GetFirstSelectedObject(Object::kTypeShape, false));
    else
        ClearObjectSelection(false);
    ClearNavigationNodeSelection();
}

// Faces of the preview object.

void SceneEditionManager::SetTemporaryPreviewObject(Object* object) {
    if (object && (object == m_previewObject || !object->HasType(Object::kTypeShape))) return;
    m_previewObject = object;
    StartFaceSelection(kNone);
    if (!object) return;
    m_temporaryPreviewObject = CreateCopy(*object);
    // It shows nothing until a face is selected.
    const auto mesh = Ref<GFXMesh>::Adopt(
        static_cast<GFXMesh*>(Resource::GetFactory()->CreateTemporaryResource(Resource::kMesh)));
    if (!mesh || !m_temporaryPreviewObject) return;
    mesh->CreateSubset();
    auto instance = std::make_unique<GFXMeshInstance>();
    instance->SetMesh(mesh);
    m_temporaryPreviewObject->GetShapeAttributes()->SetMeshInstance(std::move(instance));
}

}  // namespace Corvane::EngineCore
