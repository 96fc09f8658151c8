#include "EngineCore/EditionTools/RendererEditionManager.h"

namespace Corvane::EngineCore {

void RendererEditionManager::DrawTool() {
    using Edition = SceneEditionManager;
    m_edition->ComputeToolScale();
    Handles handles;
    const Object* object = nullptr;
    const Edition::SelectionFilter filter = m_edition->GetSelectionFilter();
    if (filter == Edition::kSelectTerrainRoadPoints) {
        if (!m_scene->GetTerrain() || m_edition->terrainRoadPoints.GetCount() == 0) return;
        handles.position = m_edition->GetLastSelectedTerrainRoadPointPosition();
    } else if (filter < Edition::kSelectNavigationNodes) {
        object = m_edition->GetLastSelectedObject(Object::kTypeAny, false);
        if (!object || object == m_scene->GetActiveCamera()) return;
        handles.position = object->GetTransform().ComputeGlobalTranslation();
        for (uint8_t axis = 0; axis < 3; ++axis)
            handles.isEnabled[axis] = m_edition->IsAxisEnabled(Edition::kAxisX + axis);
    } else {
        return;
    }
    handles.scale = m_edition->GetToolScale();
    handles.selectedAxis = m_edition->GetToolSelectedAxis();

    const Edition::ToolMode mode = m_edition->GetToolMode();
    if (mode == Edition::kNoTool || (!object && mode != Edition::kTranslation)) return;
    // Nothing of the scene hides the handles, but they hide each other. The stencil stays: it may tell the
    // pictures of two eyes apart.
    m_device.Clear(false, true, false);
    m_device.SetColorBufferAccess(true);
    m_device.SetDepthBufferAccess(true, true);
    SetupDefaultLight();
    const bool isGravityTool = object && m_edition->GetToolOption() == Edition::kGravityTool;
    const bool isTurned = mode != Edition::kTranslation ||
                          (!isGravityTool && m_edition->translationToolAxisMode != Edition::kWorldAxes);
    if (object && isTurned) handles.rotation = object->GetTransform().ComputeGlobalRotation();
    if (mode == Edition::kRotation)
        DrawRotationTool(handles);
    else if (mode == Edition::kScale)
        DrawScaleTool(handles);
    else if (isGravityTool)
        DrawGravityTool(handles);
    else
        DrawTranslationTool(handles);
}

void RendererEditionManager::DrawTranslationTool(const Handles& handles) {
    for (int axis = 0; axis < 3; ++axis) DrawHandle(handles, axis, kArrowMesh, 0.1f);
}

void RendererEditionManager::DrawScaleTool(const Handles& handles) {
    for (int axis = 0; axis < 3; ++axis) DrawHandle(handles, axis, kScaleHandleMesh, 0.1f);
    const float size = 0.15f * handles.scale;
    DrawMesh(kBoxMesh, kDarkGray, 255, GetPlacement(handles.position, handles.rotation, {size, size, size}));
}

void RendererEditionManager::DrawRotationTool(const Handles& handles) {
    for (int axis = 0; axis < 3; ++axis) DrawHandle(handles, axis, kRotationHandleMesh, 1);
}

void RendererEditionManager::DrawGravityTool(const Handles& handles) {
    for (const int axis : {0, 2}) DrawHandle(handles, axis, kArrowMesh, 0.1f);
}

void RendererEditionManager::DrawHandle(const Handles& handles, int axis, Mesh mesh, float thickness) {
    // From the z axis, along which the meshes lie.
    Quaternion turn;
    if (axis == 0) turn.SetAxisAngle({0, -1, 0}, Math::kPi / 2);
    if (axis == 1) turn.SetAxisAngle({1, 0, 0}, Math::kPi / 2);
    const float width = thickness * handles.scale;
    Matrix44 placement =
        GetPlacement(handles.position, handles.rotation * turn, {width, width, handles.scale});

    constexpr Material kTipColors[] = {kRed, kGreen, kBlue};
    const bool isSelected = handles.selectedAxis == SceneEditionManager::kAxisX + axis ||
                            handles.selectedAxis == SceneEditionManager::kAllAxes;
    const Material color = !handles.isEnabled[axis] ? kDarkGray : isSelected ? kYellow : kTipColors[axis];
    DrawMesh(mesh, Flat(kDarkGray), 255, placement);
    DrawMesh(mesh, color, 255, placement, 1);
    // From afar, the shaft is thinner than a pixel.
    placement.Scale(0, 0, 0.7f);
    DrawMesh(kLineMesh, Flat(kDarkGray), 255, placement);
}

}  // namespace Corvane::EngineCore
