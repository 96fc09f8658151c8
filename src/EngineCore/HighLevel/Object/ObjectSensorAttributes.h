#pragma once

#include "EngineCore/HighLevel/Object/ObjectAttributes.h"
#include "EngineCore/LowLevel/Core/Cylinder.h"
#include "EngineCore/LowLevel/Core/Sphere.h"

namespace Corvane::EngineCore {

struct Matrix44;
struct Ray3;

enum ObjectSensorType : uint8_t { kSensorTypeScene = 2 };
/// Cylinders are for the editor's mouse only.
enum ObjectSensorShapeType : uint8_t {
    kSensorShapeSphere = 1,
    kSensorShapeBox = 2,
    kSensorShapeCylinder = 3
};

/// Volumes that move with the object. The scene tells when they meet those of other objects, and finds the
/// one that a ray hits first.
class ObjectSensorAttributes : public ObjectAttributes {
public:
    /// The volume lies in the object's own space, before its scale.
    struct Sensor {
        bool isActive = true;
        uint8_t id = 0;
        ObjectSensorType type = kSensorTypeScene;  ///< the scene asks no others
        ObjectSensorShapeType shape = kSensorShapeSphere;
        Box box;  ///< its first corner is also the sphere's centre
        float radius = 1;
    };

    const Array<Sensor>& GetSensors() const { return m_sensors; }
    /// Gives the index of a new sensor, or `Array::kNone`.
    uint32_t CreateSensor() { return m_sensors.Add({}); }
    /// The same for a copy of another object's sensor, which a matrix may take from that object's space to
    /// this one's.
    uint32_t CreateSensor(const Object& source, uint32_t sourceIndex, const Matrix44* matrix = nullptr);
    void DestroySensorAt(uint32_t index);
    void DestroyAllSensors();

    // From here on, the index is that of a sensor that is there. The object's bounds follow its volume.

    void SetSensorActiveAt(uint32_t index, bool active) { m_sensors[index].isActive = active; }
    void SetSensorIDAt(uint32_t index, uint8_t id) { m_sensors[index].id = id; }
    void SetSensorTypeAt(uint32_t index, ObjectSensorType type) { m_sensors[index].type = type; }
    void SetSensorShapeTypeAt(uint32_t index, ObjectSensorShapeType shape);
    void SetSensorLocalBoxAt(uint32_t index, const Box& box);
    void SetSensorLocalSphereAt(uint32_t index, const Sphere& sphere);

    Sphere GetSensorLocalSphereAt(uint32_t index) const;
    /// As large as in the world, but without the object's place and rotation.
    Box GetSensorLocalBoxScaledAt(uint32_t index) const;
    /// In the world.
    Sphere GetSensorSphereAt(uint32_t index) const;
    /// Whether a ray hits a sphere or a box, as the tests of `Ray3` tell it.
    bool Intersect(uint32_t index, const Ray3& ray, float& squaredDistance) const;
    /// By which the editor picks any of the sensors.
    Cylinder GetSensorCylinder() const;

    bool Copy(const Object* source) override;
    bool ComputeBoundingBox(Box& box) const override;

private:
    bool LoadContent(File& file, uint8_t version) override;
    bool SaveContent(File& file) override;

    Array<Sensor> m_sensors;
};

}  // namespace Corvane::EngineCore
