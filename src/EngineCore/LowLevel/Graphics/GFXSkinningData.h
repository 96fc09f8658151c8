#pragma once

#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/Matrix44.h"
#include "EngineCore/LowLevel/Graphics/GFXSkeleton.h"

namespace Corvane::EngineCore {

/// The pose of a skeleton for one mesh instance. What is written between `Lock(kWrite)` and `Unlock` shows
/// from then on. What comes of it is computed once, when somebody asks: scripts change one joint after the
/// other.
class GFXSkinningData : public Allocated<Memory::kMeshes> {
public:
    enum LockMode : uint8_t { kUnlocked = 0, kRead = 1, kWrite = 2 };

    struct Joint {
        // Relative to the parent; written by animations.
        Vector3 localTranslation;
        Quaternion localRotation;
        Vector3 localScale = {1, 1, 1};

        // Written by scripts. Overrides pull the joint, by a factor from 0 to 1, to where they say.
        Vector3 customScale = {1, 1, 1};
        Vector3 runtimeTranslation;  ///< along the joint's own axes; without effect on roots
        float translationOverrideFactor = 0;
        Vector3 translationOverride;  ///< in the object's space, like the rotation
        float rotationOverrideFactor = 0;
        Quaternion rotationOverride;

        // What comes of it all, in the object's space.
        Vector3 translation;
        Quaternion rotation;
        Vector3 scale = {1, 1, 1};  ///< its own: scales don't add up along the skeleton
        Matrix44 skinMatrix;        ///< takes a vertex of the bound mesh to its place in this pose
    };

    GFXSkinningData() = default;
    GFXSkinningData(const GFXSkinningData&) = delete;
    GFXSkinningData& operator=(const GFXSkinningData&) = delete;
    ~GFXSkinningData();

    GFXSkeleton* GetSkeleton() const { return m_skeleton; }
    /// A new skeleton begins in its initial pose.
    void SetSkeleton(GFXSkeleton* skeleton);
    /// Back to how the mesh was bound, without anything that scripts have set.
    void SetInitialPose();

    uint32_t GetJointCount() const { return m_joints.GetCount(); }
    /// In the order of the skeleton's joints.
    const Array<Joint, Memory::kMeshes>& GetJoints() const { return GetUpdated().m_joints; }
    Array<Joint, Memory::kMeshes>& GetJoints() { return GetUpdated().m_joints; }
    /// Around the joints, in the object's space.
    const Box& GetJointsBoundingBox() const { return GetUpdated().m_boundingBox; }
    /// Another number after each change, which no earlier pose had, here or in other skinning data.
    uint32_t GetRevision() const { return GetUpdated().m_revision; }

    /// False when there is no memory for the skeleton's joints.
    bool Lock(LockMode mode);
    /// Changes the pose, and those that follow it, unless the lock was for reading.
    void Unlock();

    // Poses that follow this one, joint by joint of the same name.

    void AddControlledInstance(GFXSkinningData* instance);
    void RemoveControlledInstance(GFXSkinningData* instance);
    void RemoveAllControlledInstances();

private:
    GFXSkinningData& GetUpdated() const {
        GFXSkinningData& self = const_cast<GFXSkinningData&>(*this);
        if ((m_isOutOfDate || !HasAllJoints()) && m_lockMode != kWrite) self.Update();
        return self;
    }
    bool HasAllJoints() const {
        return m_joints.GetCount() == (m_skeleton ? m_skeleton->GetJointCount() : 0u);
    }
    /// Begins anew when the skeleton has got other joints. False without memory.
    bool MatchSkeleton();
    void Update();
    void UpdateJoints();
    void UpdateJoint(Joint& joint, const GFXSkeleton::Joint& bound);
    /// Gives the pose to those that follow it.
    void OnPoseChanged(uint32_t revision);
    void Follow(const GFXSkinningData& leader);

    LockMode m_lockMode = kUnlocked;
    bool m_isOutOfDate = false;
    Ref<GFXSkeleton> m_skeleton;
    Array<Joint, Memory::kMeshes> m_joints;
    Box m_boundingBox;
    uint32_t m_revision = 0;
    Array<GFXSkinningData*> m_controlledInstances;
    Array<GFXSkinningData*> m_controllingInstances;
};

}  // namespace Corvane::EngineCore
