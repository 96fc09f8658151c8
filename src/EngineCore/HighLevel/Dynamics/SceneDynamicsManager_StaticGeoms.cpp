#include "EngineCore/HighLevel/Dynamics/SceneDynamicsManager.h"

#include <algorithm>

#include "EngineCore/HighLevel/Dynamics/DYNController.h"
#include "EngineCore/HighLevel/Dynamics/ODE.h"
#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/HighLevel/Object/ObjectColliderAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Terrain/Terrain.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

using VB = GFXVertexBuffer;

/// The object's scale and shear, and what the rotations and scales of its parents leave of them: all that the
/// placement of a shape can't express.
Vector3 GetShapeVertex(const Transform& transform, const Quaternion& rotation, const Vector3& vertex) {
    return rotation.TransformVector(transform.GetGlobalMatrix().TransformVector33(vertex));
}

}  // namespace

void SceneDynamicsManager::CreateObjectStaticGeom(Object* object) {
    constexpr uint32_t kNeeded = Object::kTypeShape | Object::kTypeCollider;
    if (!object || (object->GetTypes() & kNeeded) != kNeeded) return;
    RemoveObjectStaticGeom(object);
    const GFXMeshInstance* instance = object->GetShapeAttributes()->GetMeshInstance();
    const GFXMesh* mesh = instance ? instance->GetMesh() : nullptr;
    if (!mesh) return;

    const Transform& transform = object->GetTransform();
    const Quaternion rotation = transform.GetRotation(Space::kGlobal);
    const auto getColumn = [&](int axis) { return transform.GetGlobalMatrix().GetColumn(axis); };
    // In a mirror, triangles show their backs.
    const bool isMirrored = getColumn(0).Cross(getColumn(1)).Dot(getColumn(2)) < 0;
    for (uint32_t i = 0; i < mesh->GetSubsetCount(); ++i) {
        const GFXMeshSubset& subset = *mesh->GetSubset(i);
        if (subset.primitiveType != GFXDrawingState::kTriangleList) {
            Log::Warning(Log::kDebug, "Cannot build collision mesh from non triangle mesh primitives");
            continue;
        }
        Array<uint32_t> corners;
        if (!subset.GetTriangles(corners)) continue;
        StaticGeom::Vertices vertices;
        vertices.Reserve(subset.GetVB()->GetCount());
        for (uint32_t k = 0; k < subset.GetVB()->GetCount(); ++k)
            vertices.Add(GetShapeVertex(transform, rotation, subset.GetVB()->Get<Vector3>(VB::kPosition, k)));

        StaticGeom::Indices indices;
        indices.Reserve(corners.GetCount());
        for (uint32_t k = 0; k < corners.GetCount(); k += 3) {
            const uint32_t triangle[3] = {corners[k], corners[k + 1 + isMirrored],
                                          corners[k + 2 - isMirrored]};
            const Vector3 points[3] = {vertices[triangle[0]], vertices[triangle[1]], vertices[triangle[2]]};
            constexpr float kNoArea = 1e-6f;
            // Broken numbers have no area either.
            if (!(Math::Calculate3DPolygonArea(points, 3) >= kNoArea)) continue;
            for (uint32_t index : triangle) indices.Add(index);
        }
        const uint32_t ignoredCount = (corners.GetCount() - indices.GetCount()) / 3;
        if (ignoredCount > 0) {
            Log::WarningF(Log::kGeneral, "%u null area polygon(s) detected in collision mesh '%s' : ignored.",
                          ignoredCount, mesh->GetNameForSave().GetText());
        }
        if (indices.IsEmpty()) continue;
        auto geom = std::make_unique<StaticGeom>(object, i, std::move(vertices), std::move(indices));
        geom->Place(transform.GetTranslation(Space::kGlobal), rotation);
        object->GetColliderAttributes()->AddSceneStaticGeomID(m_staticGeoms.Add(std::move(geom)));
    }
}

void SceneDynamicsManager::RemoveObjectStaticGeom(Object* object) {
    ObjectColliderAttributes* collider = object ? object->GetColliderAttributes() : nullptr;
    while (collider && !collider->GetSceneStaticGeomIDs().IsEmpty()) {
        const uint32_t id = collider->GetSceneStaticGeomIDs()[0];
        if (m_staticGeoms.Get(id)) WakeBodies(m_staticGeoms.GetBox(id));
        m_staticGeoms.Remove(id);
        collider->RemoveSceneStaticGeomID(id);
    }
}

void SceneDynamicsManager::UpdateStaticGeom(uint32_t id) {
    StaticGeom* geom = m_staticGeoms.Get(id);
    if (!geom) return;
    const Transform& transform = geom->GetObject()->GetTransform();
    const Vector3 oldPlace = geom->GetTranslation();
    const Quaternion oldRotation = geom->GetRotation(), rotation = transform.GetRotation(Space::kGlobal);
    if (!geom->Place(transform.GetTranslation(Space::kGlobal), rotation)) return;
    Box region = m_staticGeoms.GetBox(id);
    m_staticGeoms.UpdateBox(id);
    // A body trembles a little where it lies, and must not keep itself and its neighbours awake.
    const DYNController* own = geom->GetObject()->GetDYNController();
    if (own && own->IsAtRest()) return;
    // Lifts take sleepers along, and leave others without a floor.
    WakeBodies(region);
    WakeBodies(m_staticGeoms.GetBox(id));

    // What is farther away at once was placed there, and has passed by nobody.
    constexpr float kLongestStep = 0.5f;
    const Vector3 place = geom->GetTranslation();
    if (place.DistTo(oldPlace) > kLongestStep) return;
    // Bodies push each other anyway.
    if (own && own->IsAwake() && own->IsEnabled(DYNController::kCollisions)) return;
    region.Extend(m_staticGeoms.GetBox(id));
    if (m_bodiesAlongX.IsEmpty()) SortBodies();
    // Other shapes may have taken them along since.
    const float begin = region.min.x - kLongestStep, end = region.max.x + kLongestStep;
    auto body = std::lower_bound(m_bodiesAlongX.begin(), m_bodiesAlongX.end(), std::pair(begin, 0u));
    for (; body != m_bodiesAlongX.end() && body->first <= end; ++body) {
        const Object* object = GetScene()->GetObjectWithID(body->second);
        DYNController* controller = object ? object->GetDYNController() : nullptr;
        if (!controller || !controller->CanWakeUp() || !region.Contains(controller->m_next.position))
            continue;
        const DYNController::Place& next = controller->m_next;
        // As the ground sees it, the body has come from here.
        const Vector3 start = place + rotation.GetConjugate().TransformVector(
                                          oldRotation.TransformVector(next.position - oldPlace));
        RayHit hit;
        const bool isMet = m_staticGeoms.LaunchRay({start, next.position}, {.body = object}, hit);
        if (!isMet || hit.object != geom->GetObject()) continue;
        const DYNController::Place previous = std::exchange(controller->m_previous, {start, next.rotation});
        StopAtStaticGeoms(controller, true);
        controller->m_previous = previous;
    }
}

void SceneDynamicsManager::SortBodies() {
    for (const Object* object : GetScene()->GetControllerObjectList(Object::kStatusDYNController)) {
        const Vector3& place = object->GetDYNController()->m_next.position;
        if (ODE::IsInWorld(place)) m_bodiesAlongX.Add({place.x, object->GetID()});
    }
    std::sort(m_bodiesAlongX.begin(), m_bodiesAlongX.end());
}

void SceneDynamicsManager::EnableStaticGeom(uint32_t id, bool enable) {
    const StaticGeom* geom = m_staticGeoms.Get(id);
    // This wakes nobody: what sleeps on a distant ground is still there when the player comes back.
    if (geom) enable ? dGeomEnable(geom->GetGeom()) : dGeomDisable(geom->GetGeom());
}

bool SceneDynamicsManager::LaunchRayOnObjectStaticGeom(const Ray3& ray, RayHit& hit) const {
    return m_staticGeoms.LaunchRay(ray, {}, hit);
}

bool SceneDynamicsManager::LaunchRayOnObjectStaticGeomWithSurfaceID(const Ray3& ray, uint8_t surfaceID,
                                                                    RayHit& hit) const {
    return m_staticGeoms.LaunchRay(ray, {.surfaceID = surfaceID}, hit);
}

bool SceneDynamicsManager::LaunchRayOnTerrainStaticGeom(const Ray3& ray, RayHit& hit) const {
    const Terrain* terrain = GetCollidingTerrain();
    RayHit found;
    if (!terrain || !terrain->LaunchRay(ray, found.index, found.point, found.normal, found.distance))
        return false;
    hit = found;
    return true;
}

bool SceneDynamicsManager::LaunchRayOnObjectStaticGeomFast(const Vector3& origin, const Vector3& direction,
                                                           float length, Vector3& normal) const {
    RayHit hit;
    if (!m_staticGeoms.LaunchRay({origin, direction, length}, {.nearest = false}, hit)) return false;
    normal = hit.normal;
    return true;
}

}  // namespace Corvane::EngineCore
