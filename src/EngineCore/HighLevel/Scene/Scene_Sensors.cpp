#include "EngineCore/HighLevel/Scene/Scene.h"

#include <algorithm>
#include <cmath>

#include "EngineCore/HighLevel/AI/AIController.h"
#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/LowLevel/Core/BoxGrid.h"

namespace Corvane::EngineCore {

struct Scene::SensorObject {
    const Object* object;
    const Array<ObjectSensorAttributes::Sensor>& sensors;
    /// Those sensors in the world. For boxes, they mean nothing.
    const Sphere* spheres;
};

namespace {

/// A sensor's box in the world.
struct OrientedBox {
    Vector3 center;
    Vector3 halfSizes;
    Vector3 axes[3];

    OrientedBox(const Object& object, uint32_t index) {
        const Box box = object.GetSensorAttributes()->GetSensorLocalBoxScaledAt(index);
        const Transform& transform = object.GetTransform();
        center = box.GetCenter();
        transform.LocalToGlobal(center, true, true, false, true);
        halfSizes = (box.max - box.min) * 0.5f;
        axes[0] = transform.GetXAxis(Space::kGlobal);
        axes[1] = transform.GetYAxis(Space::kGlobal);
        axes[2] = transform.GetZAxis(Space::kGlobal);
    }
};

bool DoesSphereMeetBox(const Sphere& sphere, const Object& object, uint32_t index) {
    const Box box = object.GetSensorAttributes()->GetSensorLocalBoxScaledAt(index);
    const Transform& transform = object.GetTransform();
    const Vector3 center = transform.ComputeGlobalRotation().TransformVector(
        sphere.center - transform.ComputeGlobalTranslation());
    const Vector3 nearest = Vector3::Max(box.min, Vector3::Min(box.max, center));
    return (center - nearest).SquaredLength() <= sphere.radius * sphere.radius;
}

bool IsWatching(const ObjectSensorAttributes::Sensor& sensor) {
    if (!sensor.isActive || sensor.type != kSensorTypeScene) return false;
    switch (sensor.shape) {
        case kSensorShapeSphere:
        case kSensorShapeBox:
            return true;
        case kSensorShapeCylinder:
            break;
    }
    return false;
}

}  // namespace

void Scene::UpdateSensors() {
    Game* game = EngineServices::GetInstance()->GetCurrentGame();
    if (!game) return;
    m_sensorPairs.Swap(m_lastSensorPairs);
    m_sensorPairs.RemoveAll(false);
    SearchSensorPairs();

    // Both lists are sorted. Whoever is in the new one only has just met.
    const auto &last = m_lastSensorPairs, &now = m_sensorPairs;
    for (uint32_t i = 0, j = 0; i < last.GetCount() || j < now.GetCount();) {
        const bool didMeet = i < last.GetCount() && (j == now.GetCount() || last[i] <= now[j]);
        const bool doMeet = j < now.GetCount() && (i == last.GetCount() || now[j] <= last[i]);
        SendSensorEvents(*game->GetMessageManager(), didMeet ? last[i] : now[j], didMeet, doMeet);
        i += didMeet;
        j += doMeet;
    }
}

void Scene::SearchSensorPairs() {
    // Without a script, nobody would hear of it.
    const auto hasScript = [](const Object* object) { return object->GetAIController() != nullptr; };
    if (std::none_of(m_activeSensors.begin(), m_activeSensors.end(), hasScript)) return;

    Array<Box> bounds;
    Array<SensorObject> objects;
    Array<Sphere> spheres;
    uint32_t sensorCount = 0;
    for (const Object* object : m_activeSensors) {
        // Scripts may have taken the sensors from it since its frame.
        if (!object->HasType(Object::kTypeSensor)) continue;
        objects.Add({object, object->GetSensorAttributes()->GetSensors(), nullptr});
        sensorCount += objects.GetLast().sensors.GetCount();
    }
    // From now on they stay where they are.
    if (!spheres.Reserve(sensorCount)) return;
    for (SensorObject& object : objects) {
        // Not the box of the last picture, which the object may have left.
        Box box;
        object.object->GetSensorAttributes()->ComputeBoundingBox(box);
        // Scripts and damaged files put objects nowhere.
        if (!std::isfinite(box.min.SquaredLength() + box.max.SquaredLength())) box = {};
        bounds.Add(box);
        object.spheres = spheres.end();
        for (uint32_t i = 0; i < object.sensors.GetCount(); ++i)
            spheres.Add(object.object->GetSensorAttributes()->GetSensorSphereAt(i));
    }
    BoxGrid(bounds).ForEachPair([&](uint32_t i, uint32_t j) {
        const SensorObject &a = objects[i], &b = objects[j];
        if (!CanSensorsMeet(*a.object, *b.object)) return;
        if (a.object->GetID() < b.object->GetID())
            SearchSensorPairs(a, b);
        else
            SearchSensorPairs(b, a);
    });
    // The order in which they were found depends on where the objects are.
    std::sort(m_sensorPairs.begin(), m_sensorPairs.end());
    const SensorPair* end = std::unique(m_sensorPairs.begin(), m_sensorPairs.end());
    m_sensorPairs.RemoveAt(uint32_t(end - m_sensorPairs.begin()), uint32_t(m_sensorPairs.end() - end));
}

bool Scene::CanSensorsMeet(const Object& a, const Object& b) const {
    // Without a script on one side, nobody would hear of it.
    if (!a.GetAIController() && !b.GetAIController()) return false;
    return !GetSectorManager() || GetSectorManager()->AreSectorsOverlapping(a.GetSector(), b.GetSector());
}

void Scene::SearchSensorPairs(const SensorObject& a, const SensorObject& b) {
    const auto getID = [](const SensorObject& object, uint32_t index) {
        const uint32_t id = object.object->GetID();
        return SensorID{(id & Object::kRuntimeIDBit) != 0, object.sensors[index].id, id};
    };
    for (uint32_t i = 0; i < a.sensors.GetCount(); ++i) {
        for (uint32_t j = 0; IsWatching(a.sensors[i]) && j < b.sensors.GetCount(); ++j) {
            if (IsWatching(b.sensors[j]) && DoSensorsMeet(a, i, b, j))
                m_sensorPairs.Add({getID(a, i), getID(b, j)});
        }
    }
}

bool Scene::DoSensorsMeet(const SensorObject& a, uint32_t i, const SensorObject& b, uint32_t j) {
    const bool isBBox = b.sensors[j].shape == kSensorShapeBox;
    switch (a.sensors[i].shape) {
        case kSensorShapeSphere:
            if (isBBox) return DoesSphereMeetBox(a.spheres[i], *b.object, j);
            return a.spheres[i].Intersect(b.spheres[j]);
        case kSensorShapeBox: {
            if (!isBBox) return DoesSphereMeetBox(b.spheres[j], *a.object, i);
            const OrientedBox first(*a.object, i), second(*b.object, j);
            return Math::TestOBBIntersection(first.halfSizes, first.center, first.axes, second.halfSizes,
                                             second.center, second.axes);
        }
        case kSensorShapeCylinder:
            break;
    }
    return false;
}

void Scene::SendSensorEvents(MessageManager& messages, const SensorPair& pair, bool didMeet,
                             bool doMeet) const {
    for (const auto& [self, other] :
         {std::pair(&pair.first, &pair.second), std::pair(&pair.second, &pair.first)}) {
        const Object* object = GetObjectWithID(self->objectID);
        if (!object || !object->GetAIController()) continue;
        for (const AIInstance* instance : object->GetAIController()->GetAIInstances()) {
            if (!instance->GetModel() || !instance->IsEnabled()) continue;
            const auto send = [&](AIEventName<3> name) {
                messages.SendBuiltInEvent(*instance, name.text, float(self->id),
                                          GetObjectWithID(other->objectID), float(other->id));
            };
            if (!didMeet) send("onSensorCollisionBegin");
            if (doMeet)
                send("onSensorCollision");
            else
                send("onSensorCollisionEnd");
        }
    }
}

}  // namespace Corvane::EngineCore
