#include "EngineCore/EditionTools/SceneEditionManager.h"

#include <unordered_set>

#include "EngineCore/HighLevel/Navigation/SceneNavigationManager.h"
#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"

namespace Corvane::EngineCore {

namespace {

using Manager = SceneEditionManager;

/// What the active camera shows inside the rectangle.
class View {
public:
    View(const ObjectCameraAttributes& camera, const Manager::Rectangle& rectangle)
        : m_camera(camera),
          m_min(std::min(rectangle.start.x, rectangle.end.x), std::min(rectangle.start.y, rectangle.end.y)),
          m_max(std::max(rectangle.start.x, rectangle.end.x), std::max(rectangle.start.y, rectangle.end.y)) {}

    bool Contains(const Vector3& point) const {
        for (const Plane& plane : m_camera.GetFrustum().planes) {
            if (plane.GetDistanceTo(point) < 0) return false;
        }
        Vector3 place;
        m_camera.ProjectPoint(place, point);
        return place.x > m_min.x && place.x < m_max.x && place.y > m_min.y && place.y < m_max.y;
    }

private:
    const ObjectCameraAttributes& m_camera;
    const Vector2 m_min;
    const Vector2 m_max;
};

/// The objects that are to be selected or not, each once: several may stand for the same group.
Array<Object*> FindObjects(const Manager& edition, const Scene& scene, const View& view) {
    const Manager::SelectionFilter filter = edition.GetSelectionFilter();
    const uint32_t types = filter == Manager::kSelectAll ? uint32_t(Object::kTypeAny) : 1u << (filter - 1);
    const bool findsGroups =
        edition.groupMode == Manager::kWholeGroups && edition.selectionMode == Manager::kSelectOne;
    Array<Object*> objects;
    std::unordered_set<const Object*> known;
    for (Object* object : scene.GetObjectList(types)) {
        if (object == scene.GetActiveCamera() || !edition.TestObjectVisibility(object) ||
            edition.IsObjectFrozen(object)) {
            continue;
        }
        if (!view.Contains(object->GetBoundingBox().GetCenter()) &&
            !view.Contains(object->GetTransform().ComputeGlobalTranslation())) {
            continue;
        }
        while (findsGroups && object->GetParent()) object = object->GetParent();
        if (known.insert(object).second) objects.Add(object);
    }
    return objects;
}

/// Calls a function with the code and the position of each point that has a code of its own.
template <typename Call>
void ForEachRoadPoint(const Terrain* terrain, Call call) {
    if (!terrain) return;
    const auto& layers = terrain->GetRoadLayers();
    for (uint32_t layer = 0; layer < std::min(layers.GetCount(), 0x1000u); ++layer) {
        const auto& roads = layers[layer].curves;
        for (uint32_t road = 0; road < std::min(roads.GetCount(), 0x1000u); ++road) {
            const Array<Vector3>& points = roads[road].GetPoints();
            for (uint32_t point = 0; point < std::min(points.GetCount(), 0x100u); ++point)
                call(Manager::EncodeTerrainRoadPoint(layer, road, point), points[point]);
        }
    }
}

/// Selects what lies in the rectangle, or doesn't: a function tells, given whether it is selected now.
template <typename Choose>
void SelectInRectangle(Manager& edition, Choose choose) {
    const Scene* scene = edition.GetScene();
    const Object* camera = scene ? scene->GetActiveCamera() : nullptr;
    if (!camera || !camera->GetCameraAttributes()) return;
    const View view(*camera->GetCameraAttributes(), edition.rectangle);
    const auto set = [&](Manager::Selection& selection, uint32_t index) {
        selection.Set(index, choose(selection.Contains(index)));
    };

    const Terrain* terrain = scene->GetTerrain();
    switch (edition.GetSelectionFilter()) {
        case Manager::kSelectNavigationNodes: {
            const SceneNavigationManager* mesh = scene->GetNavigationManager();
            for (uint32_t i = 0; mesh && i < mesh->GetNodeCount(); ++i) {
                if (view.Contains(mesh->GetNode(i)->position))
                    edition.SetNavigationNodeSelected(
                        i, choose(edition.GetSelectedNavigationNodes().Contains(i)));
            }
            return;
        }
        case Manager::kSelectTerrainChunks:
            for (uint32_t i = 0; terrain && i < terrain->GetChunks().GetCount(); ++i) {
                if (view.Contains(terrain->GetChunks()[i].boundingBox.GetCenter()))
                    set(edition.terrainChunks, i);
            }
            return;
        case Manager::kSelectTerrainRoadPoints:
            ForEachRoadPoint(terrain, [&](uint32_t code, const Vector3& point) {
                if (view.Contains(point)) set(edition.terrainRoadPoints, code);
            });
            return;
        default:
            if (edition.GetSelectionFilter() > Manager::kSelectOccluders) return;
            for (Object* object : FindObjects(edition, *scene, view))
                edition.SelectObject(object, choose(Manager::IsObjectSelected(object)));
    }
}

}  // namespace

void SceneEditionManager::SelectObjectInRectangle(bool select) {
    SelectInRectangle(*this, [=](bool) { return select; });
}

void SceneEditionManager::ToggleInRectangleSelection() {
    SelectInRectangle(*this, [](bool isSelected) { return !isSelected; });
}

}  // namespace Corvane::EngineCore
