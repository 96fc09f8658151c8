#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include <cfloat>

#include "EngineCore/HighLevel/Animation/AnimController.h"
#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Model/ObjectModel.h"
#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/ScriptAPI/AIModelFunctions.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/HighLevel/Sound/SoundController.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

/// Functions may ask for the placement of an object in its place.
static Transform* ReadArgument(ArgumentType<Transform&>, const ScriptCall& call, uint32_t& position) {
    Object* object = ReadArgument(ArgumentType<Object*>(), call, position);
    return object ? &object->GetTransform() : nullptr;
}

namespace {

// Two more ways in which scripts tell a rotation; angles are in degrees.

struct Rotation {
    static constexpr const char* kLetters = "nnn";
    static constexpr const char* kUnit = DegreeUnit::kName;
    Quaternion value;

    operator const Quaternion&() const { return value; }
};
struct YawPitchRoll : Rotation {};
struct AxisAngle : Rotation {
    static constexpr const char* kLetters = "nnnn";
};

YawPitchRoll ReadArgument(ArgumentType<YawPitchRoll>, const ScriptCall& call, uint32_t& position) {
    const Vector3 angles = ReadArgument(ArgumentType<Vector3>(), call, position) * Math::kDegreesToRadians;
    YawPitchRoll rotation;
    rotation.value.SetYawPitchRoll(angles.x, angles.y, angles.z);
    return rotation;
}
AxisAngle ReadArgument(ArgumentType<AxisAngle>, const ScriptCall& call, uint32_t& position) {
    const Vector3 axis = ReadArgument(ArgumentType<Vector3>(), call, position);
    AxisAngle rotation;
    rotation.value.SetAxisAngle(axis * -1, ReadArgument(ArgumentType<Degrees>(), call, position));
    return rotation;
}

// Identity and hierarchy.

String GetHashCode(const Object* object) {
    return String().Format("%08x", object ? object->GetID() : 0);
}

bool IsKindOf(const Object& object, uint32_t types) {
    return types ? object.HasType(types) : object.GetTypes() == 0;
}

bool HasController(const Object& object, uint32_t type) {
    constexpr uint32_t kControllers[] = {
        Object::kStatusControllers,   Object::kStatusAIController,  Object::kStatusAnimController,
        Object::kStatusDYNController, Object::kStatusNAVController, Object::kStatusSoundController,
    };
    return type < std::size(kControllers) && object.GetStatus() & kControllers[type];
}

void SetParent(Object& object, Object* parent, bool keepGlobal) {
    const Ref<Object> hold(&object);
    object.LeaveParent(keepGlobal);
    if (!parent || parent == &object) return;
    parent->CreateAttributes(Object::kTypeGroup);
    if (ObjectGroupAttributes* group = parent->GetGroupAttributes()) group->AddSubObject(&object, keepGlobal);
}

String GetModelName(const Object& object) {
    return object.GetModel() ? object.GetModel()->GetName() : String();
}

template <Object::Status kStatus, bool kValue = true>
void SetStatus(Object& object, bool value) {
    object.SetStatus(kStatus, value == kValue);
}

void SetClippingDistances(Object& object, float nearDistance, float farDistance) {
    object.GetDistances().clippingNear = nearDistance;
    object.GetDistances().clippingFar = farDistance;
}

// Bounds.

const Object& Updated(Object& object) {
    if (!object.IsUpToDate(true)) object.Update(false);
    return object;
}

Vector3 GetBoxMin(Object& object) {
    return Updated(object).GetBoundingBox().min;
}
Vector3 GetBoxMax(Object& object) {
    return Updated(object).GetBoundingBox().max;
}
Vector3 GetSphereCenter(Object& object) {
    return Updated(object).GetBoundingSphere().center;
}
/// Half of it, which games count on.
float GetSphereRadius(Object& object) {
    return Updated(object).GetBoundingSphere().radius * 0.5f;
}

// Placement.

constexpr struct {
    uint32_t flag;
    uint32_t neededToEnable;
    uint32_t keepsItEnabled;
} kTransformOptions[] = {
    {Transform::kInheritsTranslation, 0, Transform::kInheritsRotation | Transform::kInheritsScale},
    {Transform::kInheritsRotation, Transform::kInheritsTranslation, Transform::kInheritsScale},
    {Transform::kInheritsScale, Transform::kInheritsTranslation | Transform::kInheritsRotation, 0},
    {Transform::kTranslationAffectedByParentRotation, 0, 0},
    {Transform::kTranslationAffectedByParentScale, 0, 0},
};

bool SetTransformOption(Transform& transform, uint32_t index, bool enable) {
    if (index >= std::size(kTransformOptions)) return false;
    const auto& option = kTransformOptions[index];
    if (enable && !transform.HasFlags(option.neededToEnable)) return false;
    if (!enable && option.keepsItEnabled && transform.HasFlags(option.keepsItEnabled)) return false;
    transform.SetOption(option.flag, enable);
    return true;
}

bool GetTransformOption(const Transform& transform, uint32_t index) {
    return index < std::size(kTransformOptions) && transform.HasFlags(kTransformOptions[index].flag);
}

void ResetTranslation(Transform& transform, Space space) {
    transform.SetTranslation({}, space);
}
void MatchTranslation(Transform& transform, const Transform& other, Space space) {
    transform.SetTranslation(other.GetTranslation(space), space);
}
void TranslateTo(Transform& transform, const Vector3& target, Space space, float factor) {
    transform.InterpolateTranslation(transform.GetTranslation(space), target, space, factor);
}

void ResetRotation(Transform& transform, Space space) {
    transform.SetRotation({}, space);
}
void MatchRotation(Transform& transform, const Transform& other, Space space) {
    transform.SetRotation(other.GetRotation(space), space);
}
template <typename Angles>
void SetRotation(Transform& transform, const Angles& rotation, Space space) {
    transform.SetRotation(rotation, space);
}
template <typename Angles>
void Rotate(Transform& transform, const Angles& rotation, Space space) {
    transform.Rotate(rotation, space);
}
template <typename Angles>
void RotateTo(Transform& transform, const Angles& target, Space space, float factor) {
    transform.InterpolateRotation(transform.GetRotation(space), target, space, factor);
}
void RotateAround(Transform& transform, const Vector3& point, const EulerAngles& rotation, Space space) {
    transform.RotateAround(point, rotation, space);
}

void LookAt(Transform& transform, const Vector3& point, Space space, float factor) {
    transform.Target(point, {0, 1, 0}, factor, space);
}
void LookAtWithUp(Transform& transform, const Vector3& point, const Vector3& up, Space space, float factor) {
    transform.Target(point, up, factor, space);
}

void SetUniformScale(Transform& transform, float scale) {
    transform.SetScale({scale, scale, scale});
}

float GetDistance(const Transform& transform, const Transform& other) {
    return (transform.ComputeGlobalTranslation() - other.ComputeGlobalTranslation()).Length();
}

/// As a point, or as a direction, which is neither moved nor scaled.
template <bool kIsPoint>
Vector3 Convert(const Object* object, Vector3 v, uint32_t from, uint32_t to) {
    using Conversion = void (Transform::*)(Vector3&, bool, bool, bool, bool) const;
    constexpr Conversion kConversions[3][3] = {
        {nullptr, &Transform::GlobalToParent, &Transform::GlobalToLocal},
        {&Transform::ParentToGlobal, nullptr, &Transform::ParentToLocal},
        {&Transform::LocalToGlobal, &Transform::LocalToParent, nullptr},
    };
    const Conversion conversion = from <= 2 && to <= 2 ? kConversions[from][to] : nullptr;
    if (object && conversion) (object->GetTransform().*conversion)(v, kIsPoint, true, kIsPoint, true);
    return v;
}

// AI models.

void SendEvent(Game& game, Object& object, const char* model, const char* event, MoreArguments arguments) {
    BeginEvent(game, event, arguments, Log::Error, "object.sendEvent ( ) : ")
        .SendAIMessage(&object, model, MessageManager::kObjectEvent);
}
void PostEvent(Game& game, Object& object, float delay, const char* model, const char* event,
               MoreArguments arguments) {
    BeginEvent(game, event, arguments, Log::Error)
        .PostAIMessage(&object, model, MessageManager::kObjectEvent, delay);
}

bool AddAIModel(Object& object, const NamedResource<AIModel, Resource::kAIModel>& model) {
    if (!object.CreateAIController() || !model.resource) return false;
    object.GetAIController()->AddAIInstance(model.resource);
    return true;
}

void RemoveAIModel(Object& object, const String& name) {
    AIController* controller = object.GetAIController();
    if (!controller) return;
    for (const Ref<AIInstance>& instance : controller->GetAIInstances()) {
        if (instance->GetModel()->GetName() == name)
            return controller->RemoveAIInstance(instance->GetModel());
    }
}

/// A controller of the object goes with its bank, and comes with one.
template <auto kCreate, auto kDestroy, auto kGet, auto kSetBank, typename Bank, Resource::Type kType>
bool SetBank(Object& object, const NamedResource<Bank, kType>& bank) {
    if (bank.found && !bank.resource) return (object.*kDestroy)(), true;
    if (!(object.*kCreate)() || !bank.resource) return false;
    ((object.*kGet)()->*kSetBank)(bank.resource);
    return true;
}
constexpr auto SetAnimBank =
    SetBank<&Object::CreateAnimController, &Object::DestroyAnimController, &Object::GetAnimController,
            &AnimController::SetAnimBank, AnimBank, Resource::kAnimBank>;

constexpr auto SetSoundBank =
    SetBank<&Object::CreateSoundController, &Object::DestroySoundController, &Object::GetSoundController,
            &SoundController::SetSoundBank, SoundBank, Resource::kSoundBank>;

constexpr ScriptFunction kFunctions[] = {
    {"getHashCode", "sHashCode", "hObject", Call<GetHashCode>},
    {"isEqualTo", "bYes", "hObject, hOtherObject", [](Object* a, Object* b) { return a == b; }},
    {"isKindOf", "bYes", "hObject, kType", Call<IsKindOf>},
    {"hasController", "bYes", "hObject, kControllerType", Call<HasController>},
    {"getScene", "hScene", "hObject", Call<&Object::GetScene>},
    {"getParent", "hObject", "hObject", Call<&Object::GetParent>},
    {"setParent", "", "hObject, hParent, bKeepGlobalTransform", Call<SetParent>},
    {"getModelName", "sName", "hObject", Call<GetModelName>},
    {"enableDistanceClipping", "", "hObject, bEnable", Call<SetStatus<Object::kStatusDistanceClipping>>},
    {"setDistanceClippingThresholds", "", "hObject, nInDistance, nOutDistance", Call<SetClippingDistances>},
    {"setDistanceClippingFadeTime", "", "hObject, nTime",
     [](Object& object, float seconds) { object.GetDistances().fadeTime = seconds; }},
    {"setCanBeReflected", "", "hObject, bCan", Call<SetStatus<Object::kStatusNotReflectable, false>>},
    {"setCanBeRefracted", "", "hObject, bCan", Call<SetStatus<Object::kStatusNotRefractable, false>>},
    {"canBeReflected", "bCan", "hObject", Call<&Object::IsReflectable>},
    {"canBeRefracted", "bCan", "hObject", Call<&Object::IsRefractable>},
    {"sendEvent", "", "hObject, sAIModelName, sEventName, ...", Call<SendEvent>},
    {"postEvent", "", "hObject, nDelay, sAIModelName, sEventName, ...", Call<PostEvent>},

    {"setTransformOption", "bOK", "hObject, kTransformOption, bEnable", Call<SetTransformOption>},
    {"getTransformOption", "bEnabled", "hObject, kTransformOption", Call<GetTransformOption>},
    {"getTranslation", "x, y, z", "hObject, kSpace", Call<&Transform::GetTranslation>},
    {"getRotation", "x, y, z", "hObject, kSpace",
     CallAs<&Transform::GetRotation, EulerAngles(const Transform&, Space)>},
    {"getScale", "x, y, z", "hObject", Call<&Transform::GetScale>, Else<1, 1, 1>},
    {"getDirection", "x, y, z", "hObject, kSpace", Call<&Transform::GetDirection>},
    {"getXAxis", "x, y, z", "hObject, kSpace", Call<&Transform::GetXAxis>},
    {"getYAxis", "x, y, z", "hObject, kSpace", Call<&Transform::GetYAxis>},
    {"getZAxis", "x, y, z", "hObject, kSpace", Call<&Transform::GetZAxis>},
    {"resetTranslation", "", "hObject, kSpace", Call<ResetTranslation>},
    {"matchTranslation", "", "hObject, hOtherObject, kSpace", Call<MatchTranslation>},
    {"setTranslation", "", "hObject, nTx, nTy, nTz, kSpace", Call<&Transform::SetTranslation>,
     "moves by it in kLocalSpace"},
    {"translate", "", "hObject, nTx, nTy, nTz, kSpace", Call<&Transform::Translate>},
    {"translateTo", "", "hObject, nTx, nTy, nTz, kSpace, nFactor", Call<TranslateTo>},
    {"resetRotation", "", "hObject, kSpace", Call<ResetRotation>},
    {"matchRotation", "", "hObject, hOtherObject, kSpace", Call<MatchRotation>},
    {"setRotation", "", "hObject, nRx, nRy, nRz, kSpace", Call<SetRotation<EulerAngles>>,
     "turns by it in kLocalSpace"},
    {"setRotationYPR", "", "hObject, nYaw, nPitch, nRoll, kSpace", Call<SetRotation<YawPitchRoll>>,
     "turns by it in kLocalSpace"},
    {"setRotationAxisAngle", "", "hObject, nAxisX, nAxisY, nAxisZ, nAngle, kSpace",
     Call<SetRotation<AxisAngle>>, "turns by it in kLocalSpace"},
    {"rotate", "", "hObject, nRx, nRy, nRz, kSpace", Call<Rotate<EulerAngles>>},
    {"rotateYPR", "", "hObject, nYaw, nPitch, nRoll, kSpace", Call<Rotate<YawPitchRoll>>},
    {"rotateAxisAngle", "", "hObject, nAxisX, nAxisY, nAxisZ, nAngle, kSpace", Call<Rotate<AxisAngle>>},
    {"rotateTo", "", "hObject, nRx, nRy, nRz, kSpace, nFactor", Call<RotateTo<EulerAngles>>},
    {"rotateToYPR", "", "hObject, nYaw, nPitch, nRoll, kSpace, nFactor", Call<RotateTo<YawPitchRoll>>},
    {"rotateToAxisAngle", "", "hObject, nAxisX, nAxisY, nAxisZ, nAngle, kSpace, nFactor",
     Call<RotateTo<AxisAngle>>},
    {"rotateAround", "", "hObject, nPx, nPy, nPz, nRx, nRy, nRz, kSpace", Call<RotateAround>},
    // The factor has never counted.
    {"rotateAroundTo", "", "hObject, nPx, nPy, nPz, nRx, nRy, nRz, kSpace, nFactor",
     [](Transform& transform, const Vector3& point, const EulerAngles& rotation, Space space, float) {
         transform.RotateAround(point, rotation, space);
     },
     kInternal},
    {"lookAt", "", "hObject, nPx, nPy, nPz, kSpace, nFactor", Call<LookAt>},
    {"lookAtWithUp", "", "hObject, nPx, nPy, nPz, nUx, nUy, nUz, kSpace, nFactor", Call<LookAtWithUp>},
    {"setUniformScale", "", "hObject, nScale", Call<SetUniformScale>},
    {"setScale", "", "hObject, nSx, nSy, nSz", Call<&Transform::SetScale>,
     "a billboard with a parent is scaled evenly, by the mean"},

    {"isActive", "bActive", "hObject",
     [](const Object& object) { return object.HasRuntime(Object::kRuntimeActive); }},
    {"setVisible", "", "hObject, bVisible", Call<SetStatus<Object::kStatusVisible>>},
    {"isVisible", "bVisible", "hObject", Call<&Object::IsVisible>},
    {"getDistanceToObject", "nDistance", "hObject, hOtherObject", Call<GetDistance>, Else<nullptr>},
    {"getBoundingSphereRadius", "nRadius", "hObject", Call<GetSphereRadius>, "half of the sphere's radius"},
    {"getBoundingSphereCenter", "x, y, z", "hObject", Call<GetSphereCenter>, Else<FLT_MAX, FLT_MAX, FLT_MAX>},
    {"getBoundingBoxMin", "x, y, z", "hObject", Call<GetBoxMin>, Else<FLT_MAX, FLT_MAX, FLT_MAX>},
    {"getBoundingBoxMax", "x, y, z", "hObject", Call<GetBoxMax>, Else<FLT_MIN, FLT_MIN, FLT_MIN>},

    {"addAIModel", "bOK", "hObject, sAIModel", Call<AddAIModel>},
    {"removeAIModel", "", "hObject, sAIModel", Call<RemoveAIModel>},
    {"getAIModelCount", "nCount", "hObject", Call<GetAIModelCount>},
    {"getAIModelNameAt", "sName", "hObject, nIndex", Call<GetAIModelNameAt>},
    {"hasAIModel", "bYes", "hObject, sAIModel", Call<HasAIModel>},
    {"hasAIEventHandler", "bYes", "hObject, sAIModel, sHandler", Call<HasAIEventHandler>},
    {"getAIVariable", "vValue", "hObject, sAIModel, sVariable", Call<GetAIVariable>},
    {"setAIVariable", "bOK", "hObject, sAIModel, sVariable, vValue", Call<SetAIVariable>},
    {"getAIState", "sState", "hObject, sAIModel", Call<GetAIState>},
    {"setSoundBank", "bOK", "hObject, sSoundBank", Call<SetSoundBank>},
    {"setAnimBank", "bOK", "hObject, sAnimBank", Call<SetAnimBank>},
    {"transformVector", "x, y, z", "hObject, nVx, nVy, nVz, kSrcSpace, kDstSpace", Call<Convert<false>>},
    {"transformPoint", "x, y, z", "hObject, nPx, nPy, nPz, kSrcSpace, kDstSpace", Call<Convert<true>>},

    {"interpolateTranslation", "", "",
     [](Transform& transform, const Vector3& from, float, const Vector3& to, Space space, float factor) {
         transform.InterpolateTranslation(from, to, space, factor);
     },
     kInternal, "Deprecated : do not use"},
    {"interpolateRotation", "", "",
     [](Transform& transform, const EulerAngles& from, float, const EulerAngles& to, Space space,
        float factor) { transform.InterpolateRotation(from, to, space, factor); },
     kInternal, "Deprecated : do not use"},
};

constexpr ScriptConstant kConstants[] = {
    {"kGlobalSpace", 0},
    {"kParentSpace", 1},
    {"kLocalSpace", 2},
    {"kTypeDummy", Object::kTypeDummy},
    {"kTypeCamera", Object::kTypeCamera},
    {"kTypeGroup", Object::kTypeGroup},
    {"kTypeLight", Object::kTypeLight},
    {"kTypeSfx", Object::kTypeSfx},
    {"kTypeShape", Object::kTypeShape},
    {"kTypeSensor", Object::kTypeSensor},
    {"kTypeOccluder", Object::kTypeOccluder, kInternal},
    {"kTypeCollider", Object::kTypeCollider},
    {"kTypeReflector", Object::kTypeReflector},
    {"kTypeProjector", Object::kTypeProjector},
    {"kControllerTypeAny", 0},
    {"kControllerTypeAI", 1},
    {"kControllerTypeAnimation", 2},
    {"kControllerTypeDynamics", 3},
    {"kControllerTypeNavigation", 4},
    {"kControllerTypeSound", 5},
    {"kTransformOptionInheritsParentTranslation", 0},
    {"kTransformOptionInheritsParentRotation", 1},
    {"kTransformOptionInheritsParentScale", 2},
    {"kTransformOptionTranslationAffectedByParentRotation", 3},
    {"kTransformOptionTranslationAffectedByParentScale", 4},
};
constexpr PublicConstants kPublicConstants(kConstants);

}  // namespace

constinit ScriptPackage AIScriptAPI_Object("object", kFunctions, kConstants);

}  // namespace Corvane::EngineCore

constinit const VRNX::AIConstants VRNX::object = Corvane::EngineCore::kPublicConstants;
