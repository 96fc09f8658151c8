#include "EngineCore/HighLevel/Dynamics/StaticGeoms.h"

#include "EngineCore/HighLevel/Dynamics/ODE.h"
#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"

namespace Corvane::EngineCore {

StaticGeom::StaticGeom(Object* object, uint32_t index, Vertices&& vertices, Indices&& indices)
    : m_object(object),
      m_index(index),
      m_vertices(std::move(vertices)),
      m_indices(std::move(indices)),
      m_data(dGeomTriMeshDataCreate()) {
    static_assert(sizeof(dTriIndex) == sizeof(uint32_t));
    // The library goes on using these arrays.
    dGeomTriMeshDataBuildSingle(m_data, m_vertices.GetData(), sizeof(Vector3), int(m_vertices.GetCount()),
                                m_indices.GetData(), int(m_indices.GetCount()), 3 * sizeof(uint32_t));
    m_geom = dCreateTriMesh(nullptr, m_data, nullptr, nullptr, nullptr);
}

StaticGeom::~StaticGeom() {
    dGeomDestroy(m_geom);
    dGeomTriMeshDataDestroy(m_data);
}

bool StaticGeom::Stops(const Object* body) const {
    const bool isGoing = m_object && m_object->HasRuntime(Object::kRuntimeBeingDestroyed);
    return body != m_object && !isGoing && dGeomIsEnabled(m_geom);
}

int StaticGeom::GetSurfaceID() const {
    const ObjectShapeAttributes* shape = m_object ? m_object->GetShapeAttributes() : nullptr;
    const GFXMeshInstance* mesh = shape ? shape->GetMeshInstance() : nullptr;
    const GFXMaterial* material = mesh ? mesh->GetMaterial(m_index) : nullptr;
    return material ? material->surfaceID : -1;
}

bool StaticGeom::Place(const Vector3& translation, const Quaternion& rotation) {
    const Vector3 place = ODE::GetPlaceInWorld(translation);
    if ((place == m_translation && rotation == m_rotation) || !ODE::IsRotation(rotation)) return false;
    m_translation = place;
    m_rotation = rotation;
    dGeomSetPosition(m_geom, place.x, place.y, place.z);
    dGeomSetQuaternion(m_geom, ODE::Rotation(rotation).values);
    return true;
}

StaticGeoms::StaticGeoms() : m_ray(dCreateRay(nullptr, 1)) {}

StaticGeoms::~StaticGeoms() {
    dGeomDestroy(m_ray);
}

uint32_t StaticGeoms::Add(std::unique_ptr<StaticGeom> geom) {
    uint32_t id = m_geoms.GetCount();
    if (m_freeIDs.IsEmpty()) {
        m_geoms.AddEmpty();
        m_boxes[0].AddEmpty();
    } else {
        id = m_freeIDs.GetLast();
        m_freeIDs.RemoveAt(m_freeIDs.GetCount() - 1);
    }
    m_geoms[id] = std::move(geom);
    UpdateBox(id);
    return id;
}

void StaticGeoms::Remove(uint32_t id) {
    if (!Get(id)) return;
    m_geoms[id].reset();
    SetBox(id, Box::Nothing());
    m_freeIDs.Add(id);
}

void StaticGeoms::UpdateBox(uint32_t id) {
    SetBox(id, ODE::GetBounds(m_geoms[id]->GetGeom()));
}

void StaticGeoms::SetBox(uint32_t id, const Box& box) {
    m_boxes[0][id] = box;
    uint32_t bunch = id;
    for (uint32_t level = 1; level < kLevelCount; ++level) {
        bunch /= kBunchSize;
        if (bunch == m_boxes[level].GetCount()) m_boxes[level].AddEmpty();
        const auto& parts = m_boxes[level - 1];
        const uint32_t end = std::min((bunch + 1) * kBunchSize, parts.GetCount());
        Box& around = m_boxes[level][bunch] = Box::Nothing();
        for (uint32_t i = bunch * kBunchSize; i < end; ++i) around.Extend(parts[i]);
    }
}

bool StaticGeoms::LaunchRay(const Ray3& ray, const RayFilter& filter, RayHit& hit) const {
    float distance = ray.GetLength();
    if (!(distance > Math::kEpsilon) || !std::isfinite(distance) || !ODE::IsInWorld(ray.origin)) return false;
    const Vector3 direction = (ray.end - ray.origin) / distance;
    dGeomRaySet(m_ray, ray.origin.x, ray.origin.y, ray.origin.z, direction.x, direction.y, direction.z);
    dGeomRaySetClosestHit(m_ray, filter.nearest);
    dGeomRaySetFirstContact(m_ray, !filter.nearest);
    dGeomRaySetBackfaceCull(m_ray, filter.body != nullptr);

    const StaticGeom* found = nullptr;
    dContactGeom contact = {};
    ForEachIn({Vector3::Min(ray.origin, ray.end), Vector3::Max(ray.origin, ray.end)},
              [&](const StaticGeom& geom) {
                  if (filter.surfaceID >= 0 && geom.GetSurfaceID() != filter.surfaceID) return true;
                  if (filter.body && !geom.Stops(filter.body)) return true;
                  // What lies behind the nearest hit so far is out of reach. A ray that went on far behind
                  // a shape would slip through its small triangles.
                  const Box box = ODE::GetBounds(geom.GetGeom());
                  const float reach = ray.origin.DistTo(box.GetCenter()) + box.GetDiagonal();
                  dGeomRaySetLength(m_ray, std::min(distance, reach));
                  dContactGeom next;
                  if (dCollide(m_ray, geom.GetGeom(), 1, &next, sizeof(next)) && next.depth < distance) {
                      found = &geom;
                      contact = next;
                      distance = float(next.depth);
                  }
                  return !found || filter.nearest;
              });
    if (!found) return false;
    hit = {found->GetObject(),
           found->GetIndex(),
           ODE::ToVector3(contact.pos),
           ODE::ToVector3(contact.normal),
           distance,
           uint8_t(std::max(found->GetSurfaceID(), 0))};
    return true;
}

}  // namespace Corvane::EngineCore
