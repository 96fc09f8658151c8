#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"

namespace Corvane::EngineCore {

namespace {

/// One of an object's sensors, which scripts give by the object and an index.
struct Sensor {
    static constexpr const char* kLetters = "hi";
    ObjectSensorAttributes& all;
    uint32_t index;

    const ObjectSensorAttributes::Sensor& Get() const { return all.GetSensors()[index]; }
    const Transform& GetTransform() const { return all.GetObject()->GetTransform(); }
};
std::optional<Sensor> ReadArgument(ArgumentType<Sensor>, const ScriptCall& call, uint32_t& position) {
    auto* all = ReadArgument(ArgumentType<ObjectSensorAttributes&>(), call, position);
    const uint32_t index = ReadArgument(ArgumentType<uint32_t>(), call, position);
    if (!all || index >= all->GetSensors().GetCount()) return {};
    return Sensor{*all, index};
}

Vector3 FromLocal(const Sensor& sensor, Vector3 point, Space space) {
    if (space == Space::kGlobal) sensor.GetTransform().LocalToGlobal(point, true, true, true, true);
    if (space == Space::kParent) sensor.GetTransform().LocalToParent(point, true, true, true, true);
    return point;
}

bool Add(Object& object, ObjectSensorShapeType shape) {
    object.CreateAttributes(Object::kTypeSensor);
    ObjectSensorAttributes* sensors = object.GetSensorAttributes();
    const uint32_t index = sensors ? sensors->CreateSensor() : Array<Sensor>::kNone;
    if (index == Array<Sensor>::kNone) return false;
    sensors->SetSensorShapeTypeAt(index, shape);
    return true;
}

void RemoveAt(ObjectSensorAttributes& sensors, uint32_t index) {
    sensors.DestroySensorAt(index);
    if (sensors.GetSensors().IsEmpty()) sensors.GetObject()->DestroyAttributes(Object::kTypeSensor);
}

void SetAllActive(ObjectSensorAttributes& sensors, bool active) {
    for (uint32_t i = 0; i < sensors.GetSensors().GetCount(); ++i) sensors.SetSensorActiveAt(i, active);
}

void SetSphereCenter(Sensor sensor, const Vector3& center, Space space) {
    sensor.all.SetSensorLocalSphereAt(sensor.index,
                                      {ToLocal(sensor.GetTransform(), center, space), sensor.Get().radius});
}

void SetSphereRadius(Sensor sensor, float radius) {
    const Vector3 center = sensor.all.GetSensorLocalSphereAt(sensor.index).center;
    sensor.all.SetSensorLocalSphereAt(sensor.index, {center, radius});
}

Vector3 GetSphereCenter(Sensor sensor, Space space) {
    return FromLocal(sensor, sensor.all.GetSensorLocalSphereAt(sensor.index).center, space);
}

void SetBoxCenter(Sensor sensor, const Vector3& center, Space space) {
    const Box& box = sensor.Get().box;
    const Vector3 step = ToLocal(sensor.GetTransform(), center, space) - box.GetCenter();
    sensor.all.SetSensorLocalBoxAt(sensor.index, {box.min + step, box.max + step});
}

void SetBoxSize(Sensor sensor, const Vector3& size) {
    const Vector3 center = sensor.Get().box.GetCenter();
    sensor.all.SetSensorLocalBoxAt(sensor.index, {center - size * 0.5f, center + size * 0.5f});
}

Vector3 GetBoxCenter(Sensor sensor, Space space) {
    return FromLocal(sensor, sensor.Get().box.GetCenter(), space);
}

Vector3 GetBoxSize(Sensor sensor) {
    const Box& box = sensor.Get().box;
    return Vector3::Max(box.min, box.max) - Vector3::Min(box.min, box.max);
}

constexpr auto kNoPoint = Else<nullptr, nullptr, nullptr>;

constexpr ScriptFunction kFunctions[] = {
    {"getCount", "nCount", "hObject",
     [](const ObjectSensorAttributes& sensors) { return sensors.GetSensors().GetCount(); }},
    {"setActiveAt", "", "hObject, nIndex, bActive",
     [](Sensor sensor, bool active) { sensor.all.SetSensorActiveAt(sensor.index, active); }},
    {"isActiveAt", "bActive", "hObject, nIndex", [](Sensor sensor) { return sensor.Get().isActive; }},
    {"setAllActive", "", "hObject, bActive", Call<SetAllActive>},
    {"removeAll", "", "hObject", [](Object& object) { object.DestroyAttributes(Object::kTypeSensor); }},
    {"removeAt", "", "hObject, nIndex", Call<RemoveAt>},
    {"add", "bOK", "hObject, kShapeType", Call<Add>},
    {"getIDAt", "nID", "hObject, nIndex", [](Sensor sensor) { return sensor.Get().id; }, Else<nullptr>},
    {"setIDAt", "", "hObject, nIndex, nID",
     [](Sensor sensor, uint8_t id) { sensor.all.SetSensorIDAt(sensor.index, id); }},
    {"getShapeTypeAt", "kShapeType", "hObject, nIndex", [](Sensor sensor) { return sensor.Get().shape; },
     Else<nullptr>},
    {"setSphereCenterAt", "", "hObject, nIndex, x, y, z, kSpace", Call<SetSphereCenter>},
    {"setSphereRadiusAt", "", "hObject, nIndex, nRadius", Call<SetSphereRadius>},
    {"getSphereCenterAt", "x, y, z", "hObject, nIndex, kSpace", Call<GetSphereCenter>, kNoPoint},
    {"getSphereRadiusAt", "nRadius", "hObject, nIndex", [](Sensor sensor) { return sensor.Get().radius; },
     Else<nullptr>},
    {"setBoxCenterAt", "", "hObject, nIndex, x, y, z, kSpace", Call<SetBoxCenter>},
    {"setBoxSizeAt", "", "hObject, nIndex, sx, sy, sz", Call<SetBoxSize>},
    {"getBoxCenterAt", "x, y, z", "hObject, nIndex, kSpace", Call<GetBoxCenter>, kNoPoint},
    {"getBoxSizeAt", "sx, sy, sz", "hObject, nIndex", Call<GetBoxSize>, kNoPoint},
};

constexpr ScriptConstant kConstants[] = {
    {"kShapeTypeBox", kSensorShapeBox},
    {"kShapeTypeSphere", kSensorShapeSphere},
};
constexpr PublicConstants kPublicConstants(kConstants);

}  // namespace

constinit ScriptPackage AIScriptAPI_Sensor("sensor", kFunctions, kConstants);

}  // namespace Corvane::EngineCore

constinit const VRNX::AIConstants VRNX::sensor = Corvane::EngineCore::kPublicConstants;
