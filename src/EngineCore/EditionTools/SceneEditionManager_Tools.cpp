#include "EngineCore/EditionTools/SceneEditionManager.h"

#include <optional>

#include "EngineCore/HighLevel/Navigation/SceneNavigationManager.h"
#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/LowLevel/Core/Cylinder.h"

namespace Corvane::EngineCore {

namespace {

using Manager = SceneEditionManager;

/// Where the tool stands: at the object that was selected last, or else at such a point of a road.
std::optional<Vector3> FindToolPosition(const Manager& edition) {
    if (const Object* object = edition.GetLastSelectedObject(Object::kTypeAny, false))
        return object->GetTransform().ComputeGlobalTranslation();
    if (edition.terrainRoadPoints.GetLast() != Manager::kNone)
        return edition.GetLastSelectedTerrainRoadPointPosition();
    return {};
}

/// The direction of one of three axes: those of an object, or of the world for null.
Vector3 GetDirection(const Object* object, uint32_t axis) {
    Vector3 direction;
    direction[int(axis) - Manager::kAxisX] = 1;
    if (object) object->GetTransform().LocalToGlobal(direction, false, true, false, false);
    return direction;
}

/// Before the mouse is over the scene, there is no ray.
bool IsRay(const Ray3& ray) {
    return std::isfinite(ray.GetLength()) && ray.GetDirection() != Vector3();
}

/// Where on an axis through `position` the mouse is, measured from there: the point that it is over in the
/// plane of the axis that faces the eye.
float FindPlaceOnAxis(const Ray3& ray, const Vector3& position, const Vector3& axis) {
    const float foot = axis.Dot(ray.origin - position);
    const Vector3 toAxis = position + axis * foot - ray.origin, direction = ray.GetDirection();
    // An axis that leads away has an end on the screen. Nothing goes further there, nor beyond it.
    const float depth = std::max(toAxis.Dot(direction), toAxis.Length() * 0.1f);
    return depth > 0 ? foot + toAxis.SquaredLength() * axis.Dot(direction) / depth : foot;
}

/// The step along an axis that keeps something under the mouse.
Vector3 FollowMouse(const Ray3& from, const Ray3& to, const Vector3& position, const Vector3& axis) {
    if (!IsRay(from) || !IsRay(to)) return {};
    return axis * (FindPlaceOnAxis(to, position, axis) - FindPlaceOnAxis(from, position, axis));
}

/// How far the mouse goes in a direction, 5 units before the eye. What it goes across doesn't count.
float MeasureDrag(const Ray3& from, const Ray3& to, const Vector3& direction) {
    if (!IsRay(from) || !IsRay(to)) return 0;
    const Vector3 start = from.origin + from.GetDirection() * 5, stop = to.origin + to.GetDirection() * 5;
    const Vector3 seen = direction - from.GetDirection() * from.GetDirection().Dot(direction);
    return start.DistTo(stop) * Vector3(to.end - from.end).Normalize().Dot(Vector3(seen).Normalize());
}

/// Calls a function for the bounds of everything that is selected.
template <typename Call>
void ForEachSelectedBox(const Manager& edition, Call call) {
    for (Object* object = edition.GetFirstSelectedObject(Object::kTypeAny, false); object;
         object = edition.GetNextSelectedObject(object, Object::kTypeAny, false)) {
        call(object->GetBoundingBox());
    }
    const Scene* scene = edition.GetScene();
    if (!scene) return;
    for (const uint32_t index : edition.GetSelectedNavigationNodes().GetAll()) {
        const auto* node = scene->GetNavigationManager()->GetNode(index);
        if (node) call(Box{node->position, node->position});
    }
    for (const uint32_t chunk : edition.terrainChunks.GetAll()) {
        if (scene->GetTerrain() && chunk < scene->GetTerrain()->GetChunks().GetCount())
            call(scene->GetTerrain()->GetChunks()[chunk].boundingBox);
    }
    for (uint32_t i = 0; i < edition.terrainRoadPoints.GetCount(); ++i) {
        const Vector3 point = edition.GetSelectedTerrainRoadPointPositionAt(i);
        call(Box{point, point});
    }
}

}  // namespace

void SceneEditionManager::ComputeToolScale() {
    const Object* camera = GetScene() ? GetScene()->GetActiveCamera() : nullptr;
    const std::optional<Vector3> position = FindToolPosition(*this);
    m_toolScale = 1;
    if (m_toolMode != kNoTool && position)
        m_toolScale = 0.125f * (camera ? camera->DistTo(*position) : m_mouseRay.origin.DistTo(*position));
    if (camera && camera->GetCameraAttributes())
        m_toolScale *= 1.5f * camera->GetCameraAttributes()->GetViewExtent();
}

void SceneEditionManager::ComputeToolSelectedAxis() {
    m_toolSelectedAxis = kNoAxis;
    const Object* object = GetLastSelectedObject(Object::kTypeAny, false);
    const std::optional<Vector3> position = FindToolPosition(*this);
    if (m_toolMode == kNoTool || !position || (!object && m_toolMode != kTranslation)) return;
    if (!IsRay(m_mouseRay) || !m_mouseRay.Intersect(Sphere{*position, m_toolScale})) return;

    // The handles are where they are drawn.
    const bool isGravityTool = m_toolMode == kTranslation && m_toolOption == kGravityTool;
    const bool isInWorld = m_toolMode == kTranslation && translationToolAxisMode == kWorldAxes;
    Axis axis = kNoAxis;
    if (m_toolMode == kScale && m_mouseRay.Intersect(Sphere{*position, 0.175f * m_toolScale}))
        axis = kAllAxes;
    for (const Axis candidate : {kAxisX, kAxisY, kAxisZ}) {
        if (axis != kNoAxis || (isGravityTool && candidate == kAxisY)) continue;
        const Vector3 handle = GetDirection(isGravityTool || isInWorld ? nullptr : object, candidate);
        const Cylinder reach = {*position, *position + handle * m_toolScale, 0.1f * m_toolScale};
        if (m_mouseRay.Intersect(reach)) axis = candidate;
    }
    if (axis == kNoAxis) return;
    const bool scalesAllAxes =
        m_toolMode == kScale && object->GetEditionData() &&
        object->GetEditionData()->toolConstraints & ObjectEditionData::kScaleAllAxesAtOnce;
    if (scalesAllAxes) axis = kAllAxes;

    const uint32_t permissions = GetToolPermissions() >> 3 * (m_toolMode - kTranslation);
    const uint32_t needed = axis == kAllAxes ? 0x7 : 0x1 << (axis - kAxisX);
    if ((permissions & needed) == needed) m_toolSelectedAxis = axis;
}

void SceneEditionManager::ComputeToolAxisOnMouseRay() {
    ComputeToolScale();
    ComputeToolSelectedAxis();
}

Vector3 SceneEditionManager::ComputeTranslationVector(const Ray3& from, const Ray3& to) const {
    const std::optional<Vector3> position = FindToolPosition(*this);
    if (!position || m_toolSelectedAxis == kNoAxis || m_toolSelectedAxis == kAllAxes) return {};
    const Object* object = GetLastSelectedObject(Object::kTypeAny, false);
    return FollowMouse(
        from, to, *position,
        GetDirection(translationToolAxisMode == kWorldAxes ? nullptr : object, m_toolSelectedAxis));
}

Quaternion SceneEditionManager::ComputeRotationQuaternion(const Ray3& from, const Ray3& to,
                                                          const Vector3&) const {
    const Object* object = GetLastSelectedObject(Object::kTypeAny, false);
    if (!object || m_toolSelectedAxis == kNoAxis || m_toolSelectedAxis == kAllAxes) return {};
    // The side that faces the eye goes along with the mouse.
    const Vector3 way = from.GetDirection().Cross(GetDirection(object, m_toolSelectedAxis));
    Quaternion rotation;
    rotation.SetAxisAngle(GetDirection(nullptr, m_toolSelectedAxis), -MeasureDrag(from, to, way));
    return rotation;
}

Vector3 SceneEditionManager::ComputeScaleVector(const Ray3& from, const Ray3& to,
                                                const Vector3& uniformAxis) const {
    Vector3 scale = {1, 1, 1};
    const Object* object = GetLastSelectedObject(Object::kTypeAny, false);
    if (!object || m_toolSelectedAxis == kNoAxis) return scale;
    const bool isUniform = m_toolSelectedAxis == kAllAxes;
    const Vector3 way = isUniform ? uniformAxis : GetDirection(object, m_toolSelectedAxis);
    // Nothing becomes flat or turns inside out.
    const float growth = std::max(MeasureDrag(from, to, way), -0.9f);
    return scale + (isUniform ? scale : GetDirection(nullptr, m_toolSelectedAxis)) * growth;
}

Vector3 SceneEditionManager::ComputeGravityVector(const Ray3& from, const Ray3& to) const {
    Object* object = GetLastSelectedObject(Object::kTypeAny, false);
    if (!object || !GetScene() || m_toolSelectedAxis == kNoAxis) return {};
    const Vector3 position = object->GetTransform().ComputeGlobalTranslation();
    Vector3 move;
    for (const Axis axis : {kAxisX, kAxisZ}) {
        if (m_toolSelectedAxis == axis || m_toolSelectedAxis == kAllAxes)
            move += FollowMouse(from, to, position, GetDirection(nullptr, axis));
    }

    // What lies below is looked for from the sector's ceiling down to its floor.
    const SceneSectorManager* sectors = GetScene()->GetSectorManager();
    const uint32_t sector = sectors ? sectors->FindSector(position) : SceneSectorManager::kNone;
    float top = 250, bottom = -50;
    if (sector != SceneSectorManager::kNone) {
        top = sectors->GetSectors()[sector].box.max.y;
        bottom = sectors->GetSectors()[sector].box.min.y;
    }
    const Vector3 place = position + move;
    const Ray3 fall({place.x, top, place.z}, {place.x, bottom, place.z});
    float squaredDistance = Math::kLargest;
    for (const Object* ground : GetScene()->GetObjectList(Object::kTypeShape)) {
        if (ground == object || IsObjectSelected(ground) || object->IsAncestorOf(ground)) continue;
        ObjectShapeAttributes::Hit hit;
        if (fall.Intersect(ground->GetBoundingSphere()) &&
            ground->GetShapeAttributes()->SearchNearestIntersectingMeshSubset(fall, hit)) {
            squaredDistance = std::min(squaredDistance, hit.squaredDistance);
        }
    }
    float terrainDistance;
    const Terrain* terrain = GetScene()->GetTerrain();
    if (terrain && terrain->SearchNearestActiveNodeIntersection(fall, &terrainDistance))
        squaredDistance = std::min(squaredDistance, terrainDistance);
    if (squaredDistance == Math::kLargest) return move;

    // A lamp stands on its foot, not on the end of its light.
    object->Update(false);
    Box bounds;
    const ObjectShapeAttributes* shape = object->GetShapeAttributes();
    if (!shape || !shape->ComputeBoundingBox(bounds)) bounds = object->GetBoundingBox();
    move.y = top - std::sqrt(squaredDistance) - bounds.min.y;
    return move;
}

bool SceneEditionManager::ComputeSelectionBoundingBox(Box& box) const {
    Box bounds = Box::Nothing();
    ForEachSelectedBox(*this, [&](const Box& selected) { bounds.Extend(selected); });
    if (bounds.min.x > bounds.max.x) return false;
    box = bounds;
    return bounds.min != bounds.max;
}

bool SceneEditionManager::ComputeSelectionBoundingSphere(Sphere& sphere) const {
    Vector3 sum;
    float count = 0;
    ForEachSelectedBox(*this, [&](const Box& selected) {
        sum += selected.GetCenter();
        ++count;
    });
    if (count == 0) return false;
    sphere = {sum / count, 0};
    ForEachSelectedBox(*this, [&](const Box& selected) {
        const Sphere bounds = {selected.GetCenter(), selected.GetDiagonal() / 2};
        if (bounds.radius > 0)
            sphere.Extend(bounds);
        else
            sphere.radius = std::max(sphere.radius, sphere.center.DistTo(bounds.center));
    });
    return true;
}

}  // namespace Corvane::EngineCore
