#include "EngineCore/HighLevel/Scene/Scene.h"

#include <algorithm>

#include "EngineCore/HighLevel/AI/AIController.h"
#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"
#include "EngineCore/Kernel/Kernel.h"

namespace Corvane::EngineCore {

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
    return sensor.isActive && sensor.type == kSensorTypeScene;
}

bool DoSensorsMeet(const Object& a, uint32_t i, const Object& b, uint32_t j) {
    const ObjectSensorAttributes &ofA = *a.GetSensorAttributes(), &ofB = *b.GetSensorAttributes();
    const auto getShapes = [](int first, int second) { return first << 8 | second; };
    switch (getShapes(ofA.GetSensors()[i].shape, ofB.GetSensors()[j].shape)) {
        case getShapes(kSensorShapeSphere, kSensorShapeSphere):
            return ofA.GetSensorSphereAt(i).Intersect(ofB.GetSensorSphereAt(j));
        case getShapes(kSensorShapeSphere, kSensorShapeBox):
            return DoesSphereMeetBox(ofA.GetSensorSphereAt(i), b, j);
        case getShapes(kSensorShapeBox, kSensorShapeSphere):
            return DoesSphereMeetBox(ofB.GetSensorSphereAt(j), a, i);
        case getShapes(kSensorShapeBox, kSensorShapeBox): {
            const OrientedBox first(a, i), second(b, j);
            return Math::TestOBBIntersection(first.halfSizes, first.center, first.axes, second.halfSizes,
                                             second.center, second.axes);
        }
    }
    return false;
}

}  // namespace

void Scene::UpdateSensors() {
    Game* game = Kernel::GetInstance()->GetCurrentGame();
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
    // Along the axis on which the objects are scattered most, the fewest of them overlap.
    Box centers = Box::Nothing();
    for (const Object* object : m_activeSensors) centers.Extend(object->GetBoundingSphere().center);
    const Vector3 spread = centers.max - centers.min;
    const int axis = spread.x >= spread.y && spread.x >= spread.z ? 0 : spread.y >= spread.z ? 1 : 2;

    struct Candidate {
        Box bounds;
        const Object* object;
    };
    Array<Candidate> candidates;
    candidates.Reserve(m_activeSensors.GetCount());
    for (const Object* object : m_activeSensors) {
        // Scripts may have taken the sensors from it since its frame.
        if (object->HasType(Object::kTypeSensor)) candidates.Add({object->GetBoundingBox(), object});
    }
    std::sort(candidates.begin(), candidates.end(), [axis](const Candidate& a, const Candidate& b) {
        return a.bounds.min[axis] < b.bounds.min[axis];
    });
    for (const Candidate* a = candidates.begin(); a != candidates.end(); ++a) {
        const float end = a->bounds.max[axis];
        for (const Candidate* b = a + 1; b != candidates.end() && b->bounds.min[axis] <= end; ++b) {
            if (a->bounds.Intersect(b->bounds) && CanSensorsMeet(*a->object, *b->object))
                SearchSensorPairs(*a->object, *b->object);
        }
    }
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

void Scene::SearchSensorPairs(const Object& a, const Object& b) {
    if (a.GetID() > b.GetID()) return SearchSensorPairs(b, a);
    const auto getID = [](const Object& object, const ObjectSensorAttributes::Sensor& sensor) {
        return SensorID{(object.GetID() & Object::kRuntimeIDBit) != 0, sensor.id, object.GetID()};
    };
    const auto &ofA = a.GetSensorAttributes()->GetSensors(), &ofB = b.GetSensorAttributes()->GetSensors();
    for (uint32_t i = 0; i < ofA.GetCount(); ++i) {
        for (uint32_t j = 0; IsWatching(ofA[i]) && j < ofB.GetCount(); ++j) {
            if (IsWatching(ofB[j]) && DoSensorsMeet(a, i, b, j))
                m_sensorPairs.Add({getID(a, ofA[i]), getID(b, ofB[j])});
        }
    }
}

void Scene::SendSensorEvents(MessageManager& messages, const SensorPair& pair, bool didMeet,
                             bool doMeet) const {
    for (const auto& [self, other] :
         {std::pair(&pair.first, &pair.second), std::pair(&pair.second, &pair.first)}) {
        const Object* object = GetObjectWithID(self->objectID);
        if (!object || !object->GetAIController()) continue;
        for (const AIInstance* instance : object->GetAIController()->GetAIInstances()) {
            const AIModel* model = instance->GetModel();
            if (!model || !instance->IsEnabled()) continue;
            const auto send = [&](const char* name) {
                const AIHandler* handler = model->GetHandler(ConstString(name));
                if (!handler || !handler->TakesBuiltInEvents()) return;
                messages.PushMessageArgument(name);
                messages.PushMessageArgument(float(self->id));
                messages.PushMessageArgument(GetObjectWithID(other->objectID));
                messages.PushMessageArgument(float(other->id));
                messages.SendAIMessage(object, model->GetLuaName().GetText(), MessageManager::kObjectEvent);
            };
            if (!didMeet) send("onSensorCollisionBegin");
            send(doMeet ? "onSensorCollision" : "onSensorCollisionEnd");
        }
    }
}

}  // namespace Corvane::EngineCore
