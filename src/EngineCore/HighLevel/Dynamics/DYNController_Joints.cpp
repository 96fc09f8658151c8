#include "EngineCore/HighLevel/Dynamics/DYNController.h"

#include "EngineCore/HighLevel/Dynamics/ODE.h"
#include "EngineCore/HighLevel/Dynamics/SceneDynamicsManager.h"
#include "EngineCore/HighLevel/Scene/Scene.h"

namespace Corvane::EngineCore {

namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr float kPi = Math::kPi;

// The kinds of joints that have a number.
constexpr uint32_t kHinge2s = 1u << DYNController::kHinge2;
constexpr uint32_t kUniversals = 1u << DYNController::kUniversal;
constexpr uint32_t kHinges = 1u << DYNController::kHinge | kHinge2s | kUniversals;

/// In the order of `DYNController::JointNumber`.
constexpr struct {
    uint32_t kinds;
    int parameter;  ///< the library's name for it
    float initial;
    float min;
    float max;
} kNumbers[] = {
    {kHinges, dParamLoStop, -kInfinity, -kPi, kPi},
    {kHinges, dParamHiStop, kInfinity, -kPi, kPi},
    {kHinges, dParamStopERP, 0.5f, 0, 1},
    {kHinges, dParamStopCFM, 0.01f, 0, 1},
    {kUniversals, dParamLoStop2, -kInfinity, -kPi, kPi},
    {kUniversals, dParamHiStop2, kInfinity, -kPi, kPi},
    {kUniversals, dParamStopERP2, 0.5f, 0, 1},
    {kUniversals, dParamStopCFM2, 0.01f, 0, 1},
    {kHinge2s, dParamSuspensionERP, 0.5f, 0, 1},
    {kHinge2s, dParamSuspensionCFM, 0, 0, 1},
    {kHinge2s, dParamVel2, 0, -Math::kLargest, Math::kLargest},
    {kHinge2s, dParamFMax2, 0, 0, Math::kLargest},
};
static_assert(std::size(kNumbers) == DYNController::kJointNumberCount);

}  // namespace

bool DYNController::CreateJoint(JointKind kind, uint32_t id, Object* other) {
    if (m_shape.kind == kNoBody || m_joints.Contains(id)) return false;
    Joint joint;
    joint.kind = kind;
    joint.other = other;
    joint.otherID = other ? other->GetID() : 0;
    for (uint32_t i = 0; i < kJointNumberCount; ++i) joint.numbers[i] = kNumbers[i].initial;

    const Transform& transform = GetObject()->GetTransform();
    const Vector3 place = transform.GetTranslation(Space::kGlobal);
    const Vector3 otherPlace = other ? other->GetTransform().GetTranslation(Space::kGlobal) : place;
    const bool isBetween = kind == kHinge2 || kind == kUniversal;
    Vector3& anchor = joint.vectors[kAnchor] = isBetween ? (place + otherPlace) * 0.5f : place;
    transform.GlobalToLocal(anchor, true, true, false, true);
    joint.vectors[kAxis1] = kind == kSlider && other ? (otherPlace - place).Normalize() : Vector3(0, 1, 0);
    joint.vectors[kAxis2] = {1, 0, 0};
    // A slider to the world goes along the object's own axis.
    for (JointVector axis : {kAxis1, kAxis2}) {
        if (kind != kSlider || other) transform.GlobalToLocal(joint.vectors[axis], false, true, false, true);
    }
    return m_joints.Add(id, joint);
}

bool DYNController::HasJoint(JointKind kind, uint32_t id) const {
    const Joint* joint = m_joints.Get(id);
    return joint && joint->kind == kind;
}

bool DYNController::SetJointVector(JointKind kind, uint32_t id, JointVector which, const Vector3& value) {
    if (!HasJoint(kind, id) || !ODE::IsFinite(value)) return true;
    Joint& joint = *m_joints.Get(id);
    joint.vectors[which] = value;
    return !joint.joint;
}

void DYNController::SetJointNumber(JointKind kind, uint32_t id, JointNumber which, float value) {
    if (!HasJoint(kind, id) || std::isnan(value)) return;
    Joint& joint = *m_joints.Get(id);
    const float number = std::clamp(value, kNumbers[which].min, kNumbers[which].max);
    if (std::exchange(joint.numbers[which], number) == number) return;
    joint.hasNewNumbers = true;
    // A parked car starts, and a trapdoor opens, unless a script holds them.
    if (joint.joint && m_hasFallenAsleep) Enable(kIdle, false);
}

void DYNController::RemoveJoint(uint32_t id) {
    Joint* joint = m_joints.Get(id);
    if (!joint) return;
    DestroyJoint(*joint);
    m_joints.Remove(id);
}

void DYNController::RemoveAllJoints() {
    for (Joint& joint : m_joints.GetValues()) DestroyJoint(joint);
    m_joints.RemoveAll(true);
}

const Object* DYNController::FindOther(const Joint& joint) const {
    const Scene* scene = GetObject()->GetScene();
    const Object* other = scene ? scene->GetObjectWithID(joint.otherID) : nullptr;
    return other == joint.other ? other : nullptr;
}

void DYNController::DestroyJoint(Joint& joint) const {
    if (!joint.joint) return;
    // What hung there falls.
    for (int i = 0; i < 2; ++i) {
        dBodyID body = dJointGetBody(joint.joint, i);
        if (body) m_manager->WakeBodies(static_cast<DYNController*>(dBodyGetData(body))->GetBounds());
    }
    dJointDestroy(joint.joint);
    joint.joint = nullptr;
}

void DYNController::UpdateJointsBeforeODE(dxWorld* world) {
    if (!m_body) return;
    for (Joint& joint : m_joints.GetValues()) {
        // The partner's body has gone, and taken the joint's hold of both. There may be a new one.
        if (joint.joint && !dJointGetBody(joint.joint, 0)) DestroyJoint(joint);
        if (!joint.joint) BuildJoint(joint, world);
        if (!joint.joint || !std::exchange(joint.hasNewNumbers, false)) continue;
        const auto set = joint.kind == kHinge    ? dJointSetHingeParam
                         : joint.kind == kHinge2 ? dJointSetHinge2Param
                                                 : dJointSetUniversalParam;
        for (uint32_t i = 0; i < kJointNumberCount; ++i) {
            if (kNumbers[i].kinds >> joint.kind & 1)
                set(joint.joint, kNumbers[i].parameter, joint.numbers[i]);
        }
    }
}

void DYNController::BuildJoint(Joint& joint, dxWorld* world) const {
    dBodyID partner = nullptr;
    if (joint.other) {
        const Object* other = FindOther(joint);
        const DYNController* controller = other ? other->GetDYNController() : nullptr;
        partner = controller ? controller->m_body : nullptr;
        if (!partner || partner == m_body) return;
    }
    if (joint.kind == kHinge2 && !partner) return;

    const Transform& transform = GetObject()->GetTransform();
    Vector3 anchor = joint.vectors[kAnchor], axis1 = joint.vectors[kAxis1], axis2 = joint.vectors[kAxis2];
    transform.LocalToGlobal(anchor, true, true, false, true);
    for (Vector3* axis : {&axis1, &axis2}) {
        transform.LocalToGlobal(*axis, false, true, false, true);
        axis->Normalize();
    }
    if (!ODE::IsInWorld(anchor)) return;
    // No joint turns or slides without an axis, or around two that are one.
    constexpr float kLeastAngle = 0.001f;
    const bool hasTwoAxes = joint.kind == kHinge2 || joint.kind == kUniversal;
    if (joint.kind != kBall && !(axis1.Length() > 0.5f)) return;
    if (hasTwoAxes && !(axis1.Cross(axis2).Length() > kLeastAngle)) return;

    switch (joint.kind) {
        case kBall:
            joint.joint = dJointCreateBall(world, nullptr);
            dJointAttach(joint.joint, m_body, partner);
            dJointSetBallAnchor(joint.joint, anchor.x, anchor.y, anchor.z);
            break;
        case kHinge:
            joint.joint = dJointCreateHinge(world, nullptr);
            dJointAttach(joint.joint, m_body, partner);
            dJointSetHingeAnchor(joint.joint, anchor.x, anchor.y, anchor.z);
            dJointSetHingeAxis(joint.joint, axis1.x, axis1.y, axis1.z);
            break;
        case kHinge2: {
            const dVector3 axes[2] = {{axis1.x, axis1.y, axis1.z}, {axis2.x, axis2.y, axis2.z}};
            joint.joint = dJointCreateHinge2(world, nullptr);
            // Until it gets its axes, it has one of each body, and they must not be parallel.
            dQuaternion rotation;
            std::copy_n(dBodyGetQuaternion(partner), 4, rotation);
            dBodySetQuaternion(partner, dBodyGetQuaternion(m_body));
            dJointAttach(joint.joint, m_body, partner);
            dBodySetQuaternion(partner, rotation);
            dJointSetHinge2Axes(joint.joint, axes[0], axes[1]);
            dJointSetHinge2Anchor(joint.joint, anchor.x, anchor.y, anchor.z);
            dBodySetFiniteRotationMode(partner, 1);
            break;
        }
        case kSlider:
            joint.joint = dJointCreateSlider(world, nullptr);
            dJointAttach(joint.joint, m_body, partner);
            dJointSetSliderAxis(joint.joint, axis1.x, axis1.y, axis1.z);
            break;
        case kUniversal:
            joint.joint = dJointCreateUniversal(world, nullptr);
            dJointAttach(joint.joint, m_body, partner);
            dJointSetUniversalAnchor(joint.joint, anchor.x, anchor.y, anchor.z);
            dJointSetUniversalAxis1(joint.joint, axis1.x, axis1.y, axis1.z);
            dJointSetUniversalAxis2(joint.joint, axis2.x, axis2.y, axis2.z);
            break;
        default:
            return;
    }
    joint.hasNewNumbers = true;
}

void DYNController::UpdateWheels() const {
    for (const Joint& joint : m_joints.GetValues()) {
        dBodyID wheel = joint.joint && joint.kind == kHinge2 ? dJointGetBody(joint.joint, 1) : nullptr;
        if (!wheel) continue;
        dVector3 axle;
        dJointGetHinge2Axis2(joint.joint, axle);
        dBodySetFiniteRotationAxis(wheel, axle[0], axle[1], axle[2]);
    }
}

}  // namespace Corvane::EngineCore
