#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"

#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Ray3.h"

namespace Corvane::EngineCore {

uint32_t ObjectSensorAttributes::CreateSensor(const Object& source, uint32_t sourceIndex,
                                              const Matrix44* matrix) {
    const ObjectSensorAttributes* other = source.GetSensorAttributes();
    if (!other || sourceIndex >= other->m_sensors.GetCount()) return m_sensors.kNone;
    Sensor sensor = other->m_sensors[sourceIndex];
    if (!matrix) return m_sensors.Add(sensor);
    switch (sensor.shape) {
        case kSensorShapeSphere:
        case kSensorShapeCylinder:
            sensor.box.min = matrix->TransformVector34(sensor.box.min);
            break;
        case kSensorShapeBox:
            // It stays parallel to the axes, and holds all that it held.
            sensor.box = sensor.box.GetTransformed(*matrix);
            break;
    }
    return m_sensors.Add(sensor);
}

void ObjectSensorAttributes::DestroySensorAt(uint32_t index) {
    m_sensors.RemoveAt(index);
    GetObject()->Update(true);
}

void ObjectSensorAttributes::DestroyAllSensors() {
    m_sensors.RemoveAll(false);
    GetObject()->Update(true);
}

void ObjectSensorAttributes::SetSensorShapeTypeAt(uint32_t index, ObjectSensorShapeType shape) {
    m_sensors[index].shape = shape;
    GetObject()->Update(true);
}

void ObjectSensorAttributes::SetSensorLocalBoxAt(uint32_t index, const Box& box) {
    m_sensors[index].box = box;
    GetObject()->Update(true);
}

void ObjectSensorAttributes::SetSensorLocalSphereAt(uint32_t index, const Sphere& sphere) {
    m_sensors[index].box.min = sphere.center;
    m_sensors[index].radius = sphere.radius;
    GetObject()->Update(true);
}

Sphere ObjectSensorAttributes::GetSensorLocalSphereAt(uint32_t index) const {
    return {m_sensors[index].box.min, m_sensors[index].radius};
}

Box ObjectSensorAttributes::GetSensorLocalBoxScaledAt(uint32_t index) const {
    const Vector3& scale = GetObject()->GetTransform().GetScale();
    const Vector3 a = m_sensors[index].box.min * scale, b = m_sensors[index].box.max * scale;
    // A negative scale or size swaps corners.
    return {Vector3::Min(a, b), Vector3::Max(a, b)};
}

Sphere ObjectSensorAttributes::GetSensorSphereAt(uint32_t index) const {
    const Transform& transform = GetObject()->GetTransform();
    const Vector3& scale = transform.GetScale();
    Vector3 center = m_sensors[index].box.min * scale;
    transform.LocalToGlobal(center, true, true, false, false);
    return {center, std::abs(m_sensors[index].radius * (scale.x + scale.y + scale.z) / 3)};
}

bool ObjectSensorAttributes::Intersect(uint32_t index, const Ray3& ray, float& squaredDistance) const {
    switch (m_sensors[index].shape) {
        case kSensorShapeSphere:
            return ray.Intersect(GetSensorSphereAt(index), squaredDistance);
        case kSensorShapeBox: {
            const Vector3 position = GetObject()->GetTransform().ComputeGlobalTranslation();
            const Quaternion rotation = GetObject()->GetTransform().ComputeGlobalRotation();
            const Ray3 localRay(rotation.TransformVector(ray.origin - position),
                                rotation.TransformVector(ray.end - position));
            return localRay.Intersect(GetSensorLocalBoxScaledAt(index), squaredDistance);
        }
        case kSensorShapeCylinder:
            break;
    }
    return false;
}

Cylinder ObjectSensorAttributes::GetSensorCylinder() const {
    const Transform& transform = GetObject()->GetTransform();
    const Vector3 center = transform.GetTranslation(Space::kGlobal);
    const Vector3 half = transform.GetZAxis(Space::kGlobal).Normalize() * (transform.GetScale().z / 2);
    return {center - half, center + half, transform.GetScale().x};
}

bool ObjectSensorAttributes::ComputeBoundingBox(Box& box) const {
    Box bounds = Box::Nothing();
    for (uint32_t i = 0; i < m_sensors.GetCount(); ++i) {
        switch (m_sensors[i].shape) {
            case kSensorShapeSphere: {
                const Sphere sphere = GetSensorSphereAt(i);
                bounds.Extend(Box::Around(sphere.center, sphere.radius));
                break;
            }
            case kSensorShapeBox: {
                const Box scaled = GetSensorLocalBoxScaledAt(i);
                for (int corner = 0; corner < 8; ++corner) {
                    Vector3 point = scaled.GetCorner(corner);
                    GetObject()->GetTransform().LocalToGlobal(point, true, true, false, true);
                    bounds.Extend(point);
                }
                break;
            }
            case kSensorShapeCylinder:
                break;
        }
    }
    if (bounds.min.x > bounds.max.x) return false;
    box = bounds;
    return true;
}

bool ObjectSensorAttributes::LoadContent(File& file, uint8_t version) {
    uint32_t count;
    file >> count;
    constexpr uint32_t kStoredSize = 4 + 7 * sizeof(float);
    if (!file.CanHold(count, kStoredSize)) {
        Log::Warning(Log::kLoadSave, "Skipping sensors that are not all there");
        return false;
    }
    for (uint32_t i = 0; i < count; ++i) {
        Sensor sensor;
        uint8_t unusedFlags;
        file >> unusedFlags >> sensor.id >> sensor.type >> sensor.shape >> sensor.box.min >> sensor.box.max >>
            sensor.radius;
        m_sensors.Add(sensor);
        // Older sensors have a text, and those of one version two.
        String unusedText;
        if (version <= 15) file >> unusedText;
        if (version == 12) file >> unusedText;
    }
    return true;
}

bool ObjectSensorAttributes::SaveContent(File& file) {
    file << m_sensors.GetCount();
    for (const Sensor& sensor : m_sensors) {
        file << uint8_t(0) << sensor.id << sensor.type << sensor.shape << sensor.box.min << sensor.box.max
             << sensor.radius;
    }
    return true;
}

bool ObjectSensorAttributes::Copy(const Object* source) {
    const ObjectSensorAttributes* other = source->GetSensorAttributes();
    m_sensors = other ? other->m_sensors : Array<Sensor>();
    return true;
}

}  // namespace Corvane::EngineCore
