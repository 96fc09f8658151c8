#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/Dynamics/DYNController.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/LowLevel/Core/Crc32.h"

namespace Corvane::EngineCore {

namespace {

using Body = DYNController;

// Bodies.

/// The object gets a body with whatever it needs.
template <auto kCreate, typename... Arguments>
constexpr auto Create = [](Object& object, Arguments... arguments) {
    if (!object.CreateDYNController()) return false;
    (object.GetDYNController()->*kCreate)(arguments...);
    return true;
};

std::optional<Body::BodyKind> GetBodyType(const Body& body) {
    return body.GetBodyKind() == Body::kNoBody ? std::nullopt : std::optional(body.GetBodyKind());
}

template <Body::Switch kSwitch>
constexpr auto Enable = [](Body& body, bool enable) { body.Enable(kSwitch, enable); };

template <auto kSet>
constexpr auto SetAll = [](Body& body, float value) {
    (body.*kSet)({value, value, value});
};

template <float Body::AutoIdle::*kField>
constexpr auto SetAutoIdle = [](Body& body, float value) {
    Body::AutoIdle autoIdle = body.GetAutoIdle();
    autoIdle.*kField = value;
    body.SetAutoIdle(autoIdle);
};

// Directions, which turn with the space that they are told in, but keep their length.

Vector3 ToGlobal(const Transform& transform, Vector3 v, uint32_t space) {
    if (Space(space) == Space::kParent) transform.ParentToGlobal(v, false, true, false, true);
    if (Space(space) == Space::kLocal) transform.LocalToGlobal(v, false, true, false, true);
    return v;
}

template <auto kMethod>
constexpr auto Push = [](Body& body, const Vector3& v, uint32_t space) {
    (body.*kMethod)(ToGlobal(body.GetObject()->GetTransform(), v, space));
};

template <auto kGetVelocity>
constexpr auto GetVelocity = [](const Body& body, uint32_t space) {
    const Transform& transform = body.GetObject()->GetTransform();
    Vector3 velocity = (body.*kGetVelocity)();
    if (Space(space) == Space::kParent) transform.GlobalToParent(velocity, false, true, false, true);
    if (Space(space) == Space::kLocal) transform.GlobalToLocal(velocity, false, true, false, true);
    return velocity;
};

template <Vector3 Body::Contact::*kField>
constexpr auto GetContact = [](const Body& body, uint32_t index) {
    const auto& contacts = body.GetContacts();
    return index < contacts.GetCount() ? std::optional(contacts[index].*kField) : std::nullopt;
};

// Joints, which scripts know by names.

template <Body::JointKind kKind>
constexpr auto CreateJoint = [](Body& body, Object* other, const char* name) {
    const bool hasBody = other && other->GetDYNController();
    // A wheel needs something to turn on; balls hang on the world instead.
    if (kKind == Body::kHinge2 && !hasBody) return false;
    if (kKind == Body::kBall && !hasBody) other = nullptr;
    return body.CreateJoint(kKind, Crc32::Compute(name), other);
};

constexpr const char* kNoJoint = "did nothing: the object has no joint of that name and kind";

template <Body::JointKind kKind, Body::JointVector kVector>
constexpr auto SetJointVector =
    [](Body& body, const char* name, Vector3 v, Space space, const ScriptCall& call) {
        const uint32_t joint = Crc32::Compute(name);
        if (!body.HasJoint(kKind, joint)) return call.Hint(kNoJoint);
        const Transform& transform = body.GetObject()->GetTransform();
        constexpr bool kIsPoint = kVector == Body::kAnchor;
        if (space == Space::kGlobal) transform.GlobalToLocal(v, kIsPoint, true, false, true);
        if (space == Space::kParent) transform.ParentToLocal(v, kIsPoint, true, false, true);
        if (!body.SetJointVector(kKind, joint, kVector, v))
            call.Hint("comes too late: destroy the joint and create it anew");
    };

template <Body::JointKind kKind, Body::JointNumber kNumber, typename T = float>
constexpr auto SetJointNumber = [](Body& body, const char* name, T value, const ScriptCall& call) {
    const uint32_t joint = Crc32::Compute(name);
    if (!body.HasJoint(kKind, joint)) return call.Hint(kNoJoint);
    body.SetJointNumber(kKind, joint, kNumber, value);
};

constexpr const char* kWithNewJoint = "only in the frame that creates the joint";

/// It is read like an angle all the same.
struct MotorPowerUnit {
    static constexpr const char* kName = "a torque: 57.3 make 1 newton metre";
};

constexpr ScriptFunction kFunctions[] = {
    {"getBodyType", "kType", "hObject", Call<GetBodyType>, Else<nullptr>},
    {"createSphereBody", "bOK", "hObject, nRadius", Create<&Body::CreateSphereBody, float>},
    {"createBoxBody", "bOK", "hObject, nSx, nSy, nSz", Create<&Body::CreateBoxBody, Vector3>},
    {"createCapsuleBody", "bOK", "hObject, nRadius, nLength, kAxis",
     Create<&Body::CreateCapsuleBody, float, float, uint8_t>},
    {"createCompositeBody", "bOK", "hObject", Create<&Body::CreateCompositeBody>},
    {"addCompositeBodySphereGeometry", "bOK", "hObject, nRadius, nOx, nOy, nOz",
     [](Body& body, float radius, const Vector3& offset) {
         return body.AddCompositeBodySphereGeom(offset, radius);
     }},
    {"addCompositeBodyBoxGeometry", "bOK", "hObject, nSx, nSy, nSz, nOx, nOy, nOz",
     [](Body& body, const Vector3& size, const Vector3& offset) {
         return body.AddCompositeBodyBoxGeom(offset, size);
     }},
    {"addCompositeBodyCapsuleGeometry", "bOK", "hObject, nRadius, nLength, kAxis, nOx, nOy, nOz",
     [](Body& body, float radius, float length, uint8_t axis, const Vector3& offset) {
         return body.AddCompositeBodyCapsuleGeom(offset, radius, length, axis);
     }},
    {"finalizeCompositeBody", "bOK", "hObject", Call<&Body::FinalizeCompositeBody>},
    {"destroyBody", "", "hObject", Call<&Object::DestroyDYNController>},

    {"setOffset", "", "hObject, x, y, z", Call<&Body::SetOffset>},
    {"getOffset", "x, y, z", "hObject", Call<&Body::GetOffset>},
    {"setMass", "", "hObject, nMass", Call<&Body::SetMass>,
     "with math.kInfinity, only its velocity moves it, and it carries others along"},
    {"getMass", "nMass", "hObject", Call<&Body::GetMass>},
    {"setFriction", "", "hObject, nCoef", Call<&Body::SetFriction>},
    {"getFriction", "nFriction", "hObject", Call<&Body::GetFriction>},
    {"setBounce", "", "hObject, nCoef", Call<&Body::SetBounce>},
    {"getBounce", "nBounce", "hObject", Call<&Body::GetBounce>},
    {"setBounceThreshold", "", "hObject, nThreshold", Call<&Body::SetBounceThreshold>},
    {"getBounceThreshold", "nThreshold", "hObject", Call<&Body::GetBounceThreshold>},
    {"setLinearDamping", "", "hObject, nCoef", SetAll<&Body::SetLinearDamping>},
    {"setLinearDampingEx", "", "hObject, x, y, z", Call<&Body::SetLinearDamping>},
    {"getLinearDamping", "x, y, z", "hObject", Call<&Body::GetLinearDamping>},
    {"setAngularDamping", "", "hObject, nCoef", SetAll<&Body::SetAngularDamping>},
    {"setAngularDampingEx", "", "hObject, x, y, z", Call<&Body::SetAngularDamping>},
    {"getAngularDamping", "x, y, z", "hObject", Call<&Body::GetAngularDamping>},

    {"addForce", "", "hObject, x, y, z, kSpace", Push<&Body::AddForce>},
    {"addTorque", "", "hObject, x, y, z, kSpace", Push<&Body::AddTorque>},
    {"addLinearImpulse", "", "hObject, x, y, z, kSpace", Push<&Body::AddLinearImpulse>},
    {"addAngularImpulse", "", "hObject, x, y, z, kSpace", Push<&Body::AddAngularImpulse>},
    {"getAngularVelocity", "vx, vy, vz", "hObject, kSpace", GetVelocity<&Body::GetAngularVelocity>},
    {"setAngularVelocity", "", "hObject, x, y, z, kSpace", Push<&Body::SetAngularVelocity>},
    {"setAngularSpeedLimit", "", "hObject, nLimit", Call<&Body::SetAngularSpeedLimit>},
    {"getLinearVelocity", "vx, vy, vz", "hObject, kSpace", GetVelocity<&Body::GetLinearVelocity>},
    {"setLinearVelocity", "", "hObject, x, y, z, kSpace", Push<&Body::SetLinearVelocity>},
    {"getLinearSpeed", "nSpeed", "hObject",
     [](const Body& body) { return body.GetLinearVelocity().Length(); }},
    {"setLinearSpeedLimit", "", "hObject, nLimit", Call<&Body::SetLinearSpeedLimit>},
    {"setGuardBox", "", "hObject, xmin, ymin, zmin, xmax, ymax, zmax",
     [](Body& body, const Vector3& min, const Vector3& max) {
         body.SetGuardBox({min, max});
     }},
    {"enableDynamics", "", "hObject, bEnable", Enable<Body::kDynamics>, "off at first"},
    {"enableCollisions", "", "hObject, bEnable", Enable<Body::kCollisions>,
     "off at first; others push a collider only if its body is a little larger than its mesh"},
    {"enableRotations", "", "hObject, bEnable", Enable<Body::kRotations>},
    {"enableGuardBox", "", "hObject, bEnable", Enable<Body::kGuardBox>},
    {"enableGravity", "", "hObject, bEnable", Enable<Body::kGravity>},
    {"enableAutoIdle", "", "hObject, bEnable", Enable<Body::kAutoIdle>,
     "a sleeper that a script lifts hangs in the air, as does what lay on it: dynamics.setIdle wakes them"},
    {"setAutoIdleLinearThreshold", "", "hObject, nThreshold", SetAutoIdle<&Body::AutoIdle::linearThreshold>},
    {"setAutoIdleAngularThreshold", "", "hObject, nThreshold",
     SetAutoIdle<&Body::AutoIdle::angularThreshold>},
    {"setAutoIdleTime", "", "hObject, nTime", SetAutoIdle<&Body::AutoIdle::time>},
    {"setIdle", "", "hObject, bIdle", Enable<Body::kIdle>},
    {"isIdle", "bIdle", "hObject", [](const Body& body) { return body.IsEnabled(Body::kIdle); }, Else<true>},
    {"getLastCollisionTime", "nTime", "hObject", Call<&Body::GetTimeSinceLastCollision>},
    {"getLastCollisionContactCount", "nCount", "hObject",
     [](const Body& body) { return body.GetContacts().GetCount(); },
     "of the latest step: 0 soon after the impact"},
    {"getLastCollisionContactPositionAt", "x, y, z", "hObject, nContact",
     GetContact<&Body::Contact::position>},
    {"getLastCollisionContactNormalAt", "x, y, z", "hObject, nContact", GetContact<&Body::Contact::normal>},

    {"createBallJoint", "bOK", "hObject, hOtherObject, sJointName", CreateJoint<Body::kBall>},
    {"createSliderJoint", "bOK", "hObject, hOtherObject, sJointName", CreateJoint<Body::kSlider>},
    {"createHingeJoint", "bOK", "hObject, hOtherObject, sJointName", CreateJoint<Body::kHinge>},
    {"createHinge2Joint", "bOK", "hObject, hOtherObject, sJointName", CreateJoint<Body::kHinge2>},
    {"createUniversalJoint", "bOK", "hObject, hOtherObject, sJointName", CreateJoint<Body::kUniversal>},
    {"destroyJoint", "", "hObject, sJointName",
     [](Body& body, const char* name) { body.RemoveJoint(Crc32::Compute(name)); }},
    {"setBallJointAnchor", "", "hObject, sJointName, x, y, z, kSpace",
     SetJointVector<Body::kBall, Body::kAnchor>, kWithNewJoint},
    {"setSliderJointAxis", "", "hObject, sJointName, x, y, z, kSpace",
     SetJointVector<Body::kSlider, Body::kAxis1>, kWithNewJoint},
    {"setHingeJointAnchor", "", "hObject, sJointName, x, y, z, kSpace",
     SetJointVector<Body::kHinge, Body::kAnchor>, kWithNewJoint},
    {"setHingeJointAxis", "", "hObject, sJointName, x, y, z, kSpace",
     SetJointVector<Body::kHinge, Body::kAxis1>, kWithNewJoint},
    {"setHingeJointAxisAngleLimitMin", "", "hObject, sJointName, nAngle",
     SetJointNumber<Body::kHinge, Body::kAxis1AngleMin, Degrees>},
    {"setHingeJointAxisAngleLimitMax", "", "hObject, sJointName, nAngle",
     SetJointNumber<Body::kHinge, Body::kAxis1AngleMax, Degrees>},
    {"setHingeJointAxisAngleLimitERP", "", "hObject, sJointName, nAngle",
     SetJointNumber<Body::kHinge, Body::kAxis1AngleERP>},
    {"setHingeJointAxisAngleLimitCFM", "", "hObject, sJointName, nAngle",
     SetJointNumber<Body::kHinge, Body::kAxis1AngleCFM>},
    {"setHinge2JointAnchor", "", "hObject, sJointName, x, y, z, kSpace",
     SetJointVector<Body::kHinge2, Body::kAnchor>, kWithNewJoint},
    {"setHinge2JointAxis1", "", "hObject, sJointName, x, y, z, kSpace",
     SetJointVector<Body::kHinge2, Body::kAxis1>, kWithNewJoint},
    {"setHinge2JointAxis2", "", "hObject, sJointName, x, y, z, kSpace",
     SetJointVector<Body::kHinge2, Body::kAxis2>, kWithNewJoint},
    {"setHinge2JointAxis1AngleLimitMin", "", "hObject, sJointName, nAngle",
     SetJointNumber<Body::kHinge2, Body::kAxis1AngleMin, Degrees>},
    {"setHinge2JointAxis1AngleLimitMax", "", "hObject, sJointName, nAngle",
     SetJointNumber<Body::kHinge2, Body::kAxis1AngleMax, Degrees>},
    {"setHinge2JointAxis1AngleLimitERP", "", "hObject, sJointName, nAngle",
     SetJointNumber<Body::kHinge2, Body::kAxis1AngleERP>},
    {"setHinge2JointAxis1AngleLimitCFM", "", "hObject, sJointName, nAngle",
     SetJointNumber<Body::kHinge2, Body::kAxis1AngleCFM>},
    {"setHinge2JointAxis2MotorSpeedLimit", "", "hObject, sJointName, nSpeed",
     SetJointNumber<Body::kHinge2, Body::kMotorTargetSpeed, Degrees>},
    {"setHinge2JointAxis2MotorAcceleration", "", "hObject, sJointName, nPower",
     SetJointNumber<Body::kHinge2, Body::kMotorPower, Degrees>, MotorPowerUnit()},
    {"setHinge2JointAxis1SuspensionERP", "", "hObject, sJointName, nValue",
     SetJointNumber<Body::kHinge2, Body::kSuspensionERP>},
    {"setHinge2JointAxis1SuspensionCFM", "", "hObject, sJointName, nValue",
     SetJointNumber<Body::kHinge2, Body::kSuspensionCFM>},
    {"setUniversalJointAnchor", "", "hObject, sJointName, x, y, z, kSpace",
     SetJointVector<Body::kUniversal, Body::kAnchor>, kWithNewJoint},
    {"setUniversalJointAxis1", "", "hObject, sJointName, x, y, z, kSpace",
     SetJointVector<Body::kUniversal, Body::kAxis1>, kWithNewJoint},
    {"setUniversalJointAxis2", "", "hObject, sJointName, x, y, z, kSpace",
     SetJointVector<Body::kUniversal, Body::kAxis2>, kWithNewJoint},
    {"setUniversalJointAxis1AngleLimitMin", "", "hObject, sJointName, nAngle",
     SetJointNumber<Body::kUniversal, Body::kAxis1AngleMin, Degrees>},
    {"setUniversalJointAxis1AngleLimitMax", "", "hObject, sJointName, nAngle",
     SetJointNumber<Body::kUniversal, Body::kAxis1AngleMax, Degrees>},
    {"setUniversalJointAxis1AngleLimitERP", "", "hObject, sJointName, nAngle",
     SetJointNumber<Body::kUniversal, Body::kAxis1AngleERP>},
    {"setUniversalJointAxis1AngleLimitCFM", "", "hObject, sJointName, nAngle",
     SetJointNumber<Body::kUniversal, Body::kAxis1AngleCFM>},
    {"setUniversalJointAxis2AngleLimitMin", "", "hObject, sJointName, nAngle",
     SetJointNumber<Body::kUniversal, Body::kAxis2AngleMin, Degrees>},
    {"setUniversalJointAxis2AngleLimitMax", "", "hObject, sJointName, nAngle",
     SetJointNumber<Body::kUniversal, Body::kAxis2AngleMax, Degrees>},
    {"setUniversalJointAxis2AngleLimitERP", "", "hObject, sJointName, nAngle",
     SetJointNumber<Body::kUniversal, Body::kAxis2AngleERP>},
    {"setUniversalJointAxis2AngleLimitCFM", "", "hObject, sJointName, nAngle",
     SetJointNumber<Body::kUniversal, Body::kAxis2AngleCFM>},

    {"setCenterOfGravityOffset", "", "", [](Body&, const Vector3&) {}, kInternal},
    {"getCenterOfGravityOffset", "", "", [](const Body&) { return Vector3(); }, kInternal},
    {"addPonctualForce", "", "", Push<&Body::AddLinearImpulse>, kInternal},
    {"addConstantForce", "", "", Push<&Body::AddForce>, kInternal},
    {"addPonctualTorque", "", "", Push<&Body::AddAngularImpulse>, kInternal},
    {"addConstantTorque", "", "", Push<&Body::AddTorque>, kInternal},
    {"setSoftness", "", "hObject, nCoef", Call<&Body::SetSoftness>, kInternal},
    {"getSoftness", "nSoftness", "hObject", Call<&Body::GetSoftness>, kInternal},
    {"setHinge2JointAxis1AngleMin", "", "hObject, sJointName, nAngle",
     SetJointNumber<Body::kHinge2, Body::kAxis1AngleMin, Degrees>, kInternal},
    {"setHinge2JointAxis1AngleMax", "", "hObject, sJointName, nAngle",
     SetJointNumber<Body::kHinge2, Body::kAxis1AngleMax, Degrees>, kInternal},
};

constexpr ScriptConstant kConstants[] = {
    {"kTypeSphere", Body::kSphere},
    {"kTypeBox", Body::kBox},
    {"kTypeCapsule", Body::kCapsule},
    {"kAxisX", 0},
    {"kAxisY", 1},
    {"kAxisZ", 2},
};
constexpr PublicConstants kPublicConstants(kConstants);

}  // namespace

constinit ScriptPackage AIScriptAPI_Dynamics("dynamics", kFunctions, kConstants);

}  // namespace Corvane::EngineCore

constinit const VRNX::AIConstants VRNX::dynamics = Corvane::EngineCore::kPublicConstants;
