#include "EngineCore/HighLevel/Scene/Scene.h"

#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/LowLevel/Core/Ray3.h"

namespace Corvane::EngineCore {

bool Scene::GetFirstHitSensorObjectWithIDInRange(const Ray3& ray, Object*& object, float& distance,
                                                 uint8_t& sensorID, uint8_t minID, uint8_t maxID) const {
    object = nullptr;
    distance = Math::kLargest;
    sensorID = 0;
    for (Object* candidate : GetObjectList(Object::kTypeSensor)) {
        float hitDistance;
        const bool isNear = candidate->HasRuntime(Object::kRuntimeActive) &&
                            ray.Intersect(candidate->GetBoundingSphere(), hitDistance) &&
                            hitDistance < distance;
        if (!isNear) continue;
        const auto& sensors = candidate->GetSensorAttributes()->GetSensors();
        for (uint32_t i = 0; i < sensors.GetCount(); ++i) {
            const auto& sensor = sensors[i];
            if (!sensor.isActive || sensor.type != kSensorTypeScene || sensor.id < minID || sensor.id > maxID)
                continue;
            const bool isHit = candidate->GetSensorAttributes()->Intersect(i, ray, hitDistance);
            if (!isHit || hitDistance >= distance) continue;
            object = candidate;
            distance = hitDistance;
            sensorID = sensor.id;
        }
    }
    return object;
}

bool Scene::LaunchRay(uint32_t types, const Ray3& ray, Object*& object, Vector3* hitPoint,
                      Vector3* hitNormal) const {
    object = nullptr;
    float squaredDistance = (ray.end - ray.origin).SquaredLength();
    ForEachObject(types, [&](Object* candidate) {
        ObjectShapeAttributes::Hit hit;
        const bool isHit = candidate->HasType(Object::kTypeShape) &&
                           ray.Intersect(candidate->GetBoundingSphere()) &&
                           candidate->GetShapeAttributes()->SearchNearestIntersectingMeshSubset(ray, hit);
        if (!isHit || hit.squaredDistance >= squaredDistance) return;
        object = candidate;
        squaredDistance = hit.squaredDistance;
    });
    if (!object) return false;
    if (hitPoint) *hitPoint = ray.origin + ray.GetDirection() * std::sqrt(squaredDistance);
    if (hitNormal) *hitNormal = {0, 1, 0};
    return true;
}

bool Scene::SearchCollidingObjects(uint32_t types, const Ray3& ray, Array<Object*>& objects) const {
    return SearchObjectsIf(types, objects,
                           [&](const Object* object) { return ray.Intersect(object->GetBoundingSphere()); });
}

bool Scene::SearchCollidingObjects(uint32_t types, const Sphere& sphere, Array<Object*>& objects) const {
    return SearchObjectsIf(
        types, objects, [&](const Object* object) { return object->GetBoundingSphere().Intersect(sphere); });
}

bool Scene::SearchCollidingObjects(uint32_t types, const Object& object, Array<Object*>& objects) const {
    return SearchCollidingObjects(types, object.GetBoundingSphere(), objects);
}

bool Scene::SearchAllObjectsInFrustum(uint32_t types, const Frustum& frustum, Array<Object*>& objects) const {
    return SearchObjectsIf(types, objects,
                           [&](const Object* object) { return object->IsInFrustum(frustum); });
}

Sphere Scene::ComputeBoundingSphere(uint32_t types, bool excludeActiveCamera) {
    UpdateAllObjects();
    Sphere bounds;
    bool isFirst = true;
    ForEachObject(types, [&](const Object* object) {
        if (excludeActiveCamera && object == m_activeCamera) return;
        if (std::exchange(isFirst, false))
            bounds = object->GetBoundingSphere();
        else
            bounds.Extend(object->GetBoundingSphere());
    });
    return bounds;
}

}  // namespace Corvane::EngineCore
