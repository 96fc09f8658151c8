#pragma once

#include <span>

#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Core/Quaternion.h"
#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

/// The joints that bend a mesh, as they stood when the mesh was bound to them. Poses are `GFXSkinningData`.
class GFXSkeleton final : public Allocated<Memory::kMeshes>, public Resource {
public:
    /// Joints are known by their index, in the order of their keys, and no joint has this one.
    static constexpr uint8_t kNoJoint = 255;
    static constexpr uint32_t kMaxJointCount = 255;
    /// The key of no joint: the parent of a root.
    static constexpr uint32_t kNoKey = 0xFFFFFFFF;

    struct Joint {
        String name;  ///< may be empty: old files have the keys only
        uint32_t parentKey = kNoKey;

        // Relative to the parent.
        Vector3 translation;
        Quaternion rotation;     ///< in a pose, the animation has another one in its place
        Quaternion orientation;  ///< of the axes in which the rotation turns; stays

        // These follow from the others.
        uint8_t parent = kNoJoint;
        Vector3 absoluteTranslation;
        Quaternion absoluteRotation;
    };
    using Joints = IntegerHashTable<Joint, Memory::kMeshes>;

    static Ref<GFXSkeleton> Create();

    /// By which files, meshes and animations know a joint.
    static uint32_t GetKey(const String& jointName);

    const Joints& GetJoints() const { return m_joints; }
    uint8_t GetJointCount() const { return uint8_t(m_joints.GetCount()); }
    const Joint& GetJoint(uint8_t index) const { return m_joints.GetValueAt(index); }
    /// Or `kNoJoint`.
    uint8_t GetJointIndex(uint32_t key) const;
    uint8_t GetJointIndex(const String& name) const { return GetJointIndex(GetKey(name)); }
    /// The indices of all joints, each behind that of its parent.
    std::span<const uint8_t> GetParentsFirst() const { return {m_parentsFirst, GetJointCount()}; }

    /// False when there is a joint of that name already, or no room.
    bool AddJoint(const Joint& joint);

    /// Replaces the joints. A joint that would be its own ancestor becomes a root.
    bool Load() override;
    bool Save() override;

private:
    GFXSkeleton() : Resource(kSkeleton) { SetFlag(kCanBeSaved, true); }
    /// Finds the parents and the order, and what follows from them.
    void LinkJoints();
    void ComputeAbsoluteValues();

    uint32_t m_word = 0;  ///< only kept for files
    Joints m_joints;
    uint8_t m_parentsFirst[kMaxJointCount] = {};
};

}  // namespace Corvane::EngineCore
