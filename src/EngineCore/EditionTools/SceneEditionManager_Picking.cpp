#include "EngineCore/EditionTools/SceneEditionManager.h"

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectProjectorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"

namespace Corvane::EngineCore {

namespace {

using Manager = SceneEditionManager;

/// Looks for what a ray meets first. What lies as good as in the eye doesn't count.
class NearestHit {
public:
    explicit NearestHit(const Ray3& ray) : m_ray(ray) {}

    const Ray3& GetRay() const { return m_ray; }
    bool IsFound() const { return m_squaredDistance < Math::kLargest; }
    Vector3 GetPoint() const { return m_ray.origin + m_ray.GetDirection() * std::sqrt(m_squaredDistance); }

    /// True when nothing before was as near.
    bool Add(float squaredDistance) {
        if (!(squaredDistance > 0.0025f) || squaredDistance >= m_squaredDistance) return false;
        m_squaredDistance = squaredDistance;
        return true;
    }
    template <typename Volume>
    bool Add(const Volume& volume) {
        float squaredDistance;
        return m_ray.Intersect(volume, squaredDistance) && Add(squaredDistance);
    }

private:
    const Ray3& m_ray;
    float m_squaredDistance = Math::kLargest;
};

bool AddShape(const Object& object, NearestHit& nearest) {
    ObjectShapeAttributes::Hit hit;
    return nearest.GetRay().Intersect(object.GetBoundingSphere()) &&
           object.GetShapeAttributes()->SearchNearestIntersectingMeshSubset(nearest.GetRay(), hit) &&
           nearest.Add(hit.squaredDistance);
}

bool AddLight(const Object& object, NearestHit& nearest) {
    constexpr float kRadius = 0.2f;
    const Vector3 position = object.GetTransform().ComputeGlobalTranslation();
    switch (object.GetLightAttributes()->type) {
        case ObjectLightAttributes::kPoint:
            return nearest.Add(Sphere{position, kRadius});
        case ObjectLightAttributes::kDirectional:
            return nearest.Add(
                Cylinder{position, position + object.GetTransform().GetDirection(Space::kGlobal), kRadius});
        case ObjectLightAttributes::kNone:
            break;
    }
    return false;
}

bool AddSensors(const Object& object, NearestHit& nearest) {
    const ObjectSensorAttributes& sensors = *object.GetSensorAttributes();
    bool isHit = false;
    for (uint32_t i = 0; i < sensors.GetSensors().GetCount(); ++i) {
        float squaredDistance;
        if (sensors.GetSensors()[i].shape == kSensorShapeCylinder)
            isHit |= nearest.Add(sensors.GetSensorCylinder());
        else if (sensors.Intersect(i, nearest.GetRay(), squaredDistance))
            isHit |= nearest.Add(squaredDistance);
    }
    return isHit;
}

/// By the edges of what it reaches.
bool AddProjector(const Object& object, NearestHit& nearest) {
    Vector3 corners[8];
    if (!object.GetProjectorAttributes()->GetFrustum().GetCorners(corners)) return false;
    // The bits of a corner's number tell on which of two sides it lies.
    bool isHit = false;
    for (int i = 0; i < 8; ++i) {
        for (const int bit : {1, 2, 4}) {
            if (!(i & bit)) isHit |= nearest.Add(Cylinder{corners[i], corners[i | bit], 0.1f});
        }
    }
    return isHit;
}

/// The types of objects that a filter lets be picked.
uint32_t GetPickedTypes(Manager::SelectionFilter filter) {
    if (filter == Manager::kSelectAll) return Object::kTypeAny;
    if (filter <= Manager::kSelectSensors) return 1u << (filter - Manager::kSelectCameras);
    if (filter > Manager::kSelectFaces) return Object::kTypeProjector;
    const bool isForPartsOfShapes =
        filter == Manager::kSelectNavigationNodes || filter == Manager::kSelectTerrainChunks ||
        filter == Manager::kSelectTerrainRoadPoints || filter == Manager::kSelectFaces;
    return isForPartsOfShapes ? Object::kTypeShape : Object::kTypeDummy;
}

/// Whether the ray meets the object before everything else. What has no shape is met where its handle is
/// drawn, which may lie outside of the object's bounds.
bool AddObject(const Object& object, uint32_t pickedTypes, const Object& camera, NearestHit& nearest) {
    const uint32_t types = object.GetTypes() & pickedTypes;
    const Vector3 position = object.GetTransform().ComputeGlobalTranslation();
    // Looks equally large from everywhere.
    const auto addHandle = [&](float size) {
        const float radius = std::max(camera.DistTo(position) * size, 0.001f);
        return nearest.Add(Sphere{object.GetBoundingBox().GetCenter(), radius});
    };

    // Each may be nearer than the one before.
    bool isNearest = false;
    if (types & Object::kTypeShape) isNearest |= AddShape(object, nearest);
    if (types & Object::kTypeLight) isNearest |= AddLight(object, nearest);
    if (types & Object::kTypeSensor) isNearest |= AddSensors(object, nearest);
    if (types & Object::kTypeGroup) isNearest |= nearest.Add(Sphere{position, 0.1f});
    if (!object.GetTypes() && pickedTypes == Object::kTypeAny)
        isNearest |= addHandle(0.015f * camera.GetCameraAttributes()->GetViewExtent());
    if (types & Object::kTypeSfx) isNearest |= addHandle(0.025f);
    if (types & Object::kTypeCamera) isNearest |= nearest.Add(Sphere{position, 0.5f});
    if (types & Object::kTypeProjector) isNearest |= AddProjector(object, nearest);
    return isNearest;
}

}  // namespace

void SceneEditionManager::ComputePickedObject() {
    picked.object = nullptr;
    picked.material = nullptr;
    picked.terrainChunk = picked.meshSubset = kNone;
    const Object* camera = GetScene() ? GetScene()->GetActiveCamera() : nullptr;
    // Without a camera, there is nothing to be seen.
    if (!camera || !camera->GetCameraAttributes()) return;

    NearestHit nearest(m_mouseRay);
    for (Object* object : GetScene()->GetObjectList(Object::kTypeAny)) {
        if (object != camera && TestObjectVisibility(object) && !IsObjectFrozen(object) &&
            AddObject(*object, GetPickedTypes(m_selectionFilter), *camera, nearest)) {
            picked.object = object;
        }
    }
    const Terrain* terrain = GetScene()->GetTerrain();
    uint32_t chunk;
    Vector3 point, normal;
    float distance;
    if (terrain && terrain->LaunchRay(m_mouseRay, chunk, point, normal, distance) &&
        nearest.Add(distance * distance)) {
        picked.object = nullptr;
        picked.terrainChunk = chunk;
    }

    if (nearest.IsFound()) {
        picked.point = nearest.GetPoint();
    } else {
        // On the grid, or else somewhere before the camera.
        const float reach = float(grid.cellCount) * grid.cellSize;
        float squaredDistance;
        const bool isOnGround = m_mouseRay.Intersect(Plane({0, 1, 0}, 0), squaredDistance, false);
        picked.point = m_mouseRay.origin + m_mouseRay.GetDirection() * std::sqrt(squaredDistance);
        picked.point.y = 0;
        if (!isOnGround || std::abs(picked.point.x) > reach || std::abs(picked.point.z) > reach)
            picked.point = m_mouseRay.origin + m_mouseRay.GetDirection() * 20;
    }

    ObjectShapeAttributes::Hit hit;
    const ObjectShapeAttributes* shape = picked.object ? picked.object->GetShapeAttributes() : nullptr;
    if (!shape || !shape->SearchNearestIntersectingMeshSubset(m_mouseRay, hit)) return;
    picked.meshSubset = hit.subset;
    picked.meshFace = hit.triangle;
    picked.material = shape->GetMeshInstance()->GetMaterial(hit.subset);
}

bool SceneEditionManager::SearchCollidingObjectsInFrustum(Object::Type type, const Ray3& ray,
                                                          Array<Object*>& objects) const {
    return GetScene() && GetScene()->SearchCollidingObjects(type, ray, objects);
}

}  // namespace Corvane::EngineCore
