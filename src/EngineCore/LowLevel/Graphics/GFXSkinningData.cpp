#include "EngineCore/LowLevel/Graphics/GFXSkinningData.h"

namespace Corvane::EngineCore {

GFXSkinningData::~GFXSkinningData() {
    RemoveAllControlledInstances();
    while (!m_controllingInstances.IsEmpty())
        m_controllingInstances.GetLast()->RemoveControlledInstance(this);
}

void GFXSkinningData::SetSkeleton(GFXSkeleton* skeleton) {
    if (skeleton == m_skeleton) return;
    m_skeleton = skeleton;
    m_isOutOfDate = false;
    m_joints.RemoveAll(true);
    SetInitialPose();
}

void GFXSkinningData::SetInitialPose() {
    if (!m_skeleton) return;
    m_joints.RemoveAll(false);
    if (Lock(kWrite)) Unlock();
}

bool GFXSkinningData::MatchSkeleton() {
    if (HasAllJoints()) return true;
    m_joints.RemoveAll(false);
    m_isOutOfDate = true;
    if (m_joints.AddEmpty(m_skeleton->GetJointCount()) == m_joints.kNone) return false;
    for (uint32_t i = 0; i < m_joints.GetCount(); ++i) {
        const GFXSkeleton::Joint& bound = m_skeleton->GetJoint(uint8_t(i));
        m_joints[i].localTranslation = bound.translation;
        m_joints[i].localRotation = bound.rotation;
    }
    return true;
}

bool GFXSkinningData::Lock(LockMode mode) {
    if (!MatchSkeleton()) return false;
    m_lockMode = mode;
    return true;
}

void GFXSkinningData::Unlock() {
    const bool hasChanged = m_lockMode != kRead;
    m_lockMode = kUnlocked;
    if (!hasChanged || !m_skeleton) return;
    m_isOutOfDate = true;
    // Those that follow don't know that they would have to ask.
    if (!m_controlledInstances.IsEmpty()) Update();
}

void GFXSkinningData::Update() {
    static uint32_t s_lastRevision = 0;
    if (MatchSkeleton()) UpdateJoints();
    m_isOutOfDate = false;
    OnPoseChanged(++s_lastRevision);
}

void GFXSkinningData::UpdateJoints() {
    for (uint8_t index : m_skeleton->GetParentsFirst())
        UpdateJoint(m_joints[index], m_skeleton->GetJoint(index));
}

void GFXSkinningData::UpdateJoint(Joint& joint, const GFXSkeleton::Joint& bound) {
    joint.translation = joint.localTranslation;
    joint.rotation = bound.orientation * joint.localRotation;
    joint.scale = joint.customScale * joint.localScale;
    if (bound.parent != GFXSkeleton::kNoJoint) {
        const Joint& parent = m_joints[bound.parent];
        joint.rotation = parent.rotation * joint.rotation;
        joint.translation = parent.translation +
                            parent.rotation.GetConjugate().TransformVector(parent.scale * joint.translation) +
                            joint.rotation.GetConjugate().TransformVector(joint.runtimeTranslation);
    }
    if (joint.translationOverrideFactor > Math::kEpsilon)
        joint.translation +=
            (joint.translationOverride - joint.translation) * joint.translationOverrideFactor;
    if (joint.rotationOverrideFactor > Math::kEpsilon) {
        joint.rotation =
            Quaternion::Interpolate(joint.rotation, joint.rotationOverride, joint.rotationOverrideFactor);
    }

    const Quaternion turn = joint.rotation * bound.absoluteRotation.GetConjugate();
    joint.skinMatrix.CreateTransfo({}, turn, joint.scale);
    joint.skinMatrix.SetColumn(
        3, joint.translation - joint.skinMatrix.TransformVector33(bound.absoluteTranslation));
}

void GFXSkinningData::OnPoseChanged(uint32_t revision) {
    m_revision = revision;
    m_boundingBox = m_joints.IsEmpty() ? Box() : Box::Nothing();
    for (const Joint& joint : m_joints) m_boundingBox.Extend(joint.translation);
    for (GFXSkinningData* instance : m_controlledInstances) {
        // They may follow each other, too.
        if (instance->m_revision != revision) instance->Follow(*this);
    }
}

void GFXSkinningData::Follow(const GFXSkinningData& leader) {
    if (!m_skeleton || !MatchSkeleton()) return;
    m_isOutOfDate = false;
    const bool hasSameSkeleton = leader.m_skeleton == m_skeleton;
    for (uint32_t i = 0; i < leader.m_joints.GetCount(); ++i) {
        const uint8_t index = hasSameSkeleton
                                  ? uint8_t(i)
                                  : m_skeleton->GetJointIndex(leader.m_skeleton->GetJoints().GetKeyAt(i));
        if (index == GFXSkeleton::kNoJoint) continue;
        const Vector3 runtimeTranslation = m_joints[index].runtimeTranslation;
        m_joints[index] = leader.m_joints[i];
        m_joints[index].runtimeTranslation = runtimeTranslation;
    }
    if (!hasSameSkeleton) UpdateJoints();
    OnPoseChanged(leader.m_revision);
}

void GFXSkinningData::AddControlledInstance(GFXSkinningData* instance) {
    // It follows the changes from now on.
    GetUpdated();
    if (instance != this && m_controlledInstances.AddIfNotPresent(instance))
        instance->m_controllingInstances.Add(this);
}

void GFXSkinningData::RemoveControlledInstance(GFXSkinningData* instance) {
    if (m_controlledInstances.Remove(instance)) instance->m_controllingInstances.Remove(this);
}

void GFXSkinningData::RemoveAllControlledInstances() {
    while (!m_controlledInstances.IsEmpty()) RemoveControlledInstance(m_controlledInstances.GetLast());
}

}  // namespace Corvane::EngineCore
