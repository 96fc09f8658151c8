#include "EngineCore/LowLevel/Graphics/GFXSkeleton.h"

#include "EngineCore/LowLevel/Core/Crc32.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint8_t kVersion = 3;

/// Up to version 1, files had names in place of the keys.
void LoadKey(File& file, uint8_t version, uint32_t& key, String& name) {
    if (version >= 2) {
        file >> key;
    } else {
        file >> name;
        key = GFXSkeleton::GetKey(name);
    }
}

}  // namespace

Ref<GFXSkeleton> GFXSkeleton::Create() {
    return TakeNew(new GFXSkeleton, "skeleton");
}

uint32_t GFXSkeleton::GetKey(const String& jointName) {
    return Crc32::Compute(jointName.GetLength(), jointName.GetText());
}

uint8_t GFXSkeleton::GetJointIndex(uint32_t key) const {
    uint32_t index;
    return m_joints.SearchIndex(key, index) ? uint8_t(index) : kNoJoint;
}

bool GFXSkeleton::AddJoint(const Joint& joint) {
    if (m_joints.GetCount() == kMaxJointCount || !m_joints.Add(GetKey(joint.name), joint)) return false;
    SetFlag(kModified, true);
    LinkJoints();
    return true;
}

void GFXSkeleton::LinkJoints() {
    const uint8_t count = GetJointCount();
    for (Joint& joint : m_joints.GetValues()) joint.parent = GetJointIndex(joint.parentKey);

    bool isPlaced[kMaxJointCount] = {};
    for (uint8_t placedCount = 0; placedCount < count;) {
        const uint8_t oldCount = placedCount;
        for (uint8_t i = 0; i < count; ++i) {
            const uint8_t parent = GetJoint(i).parent;
            if (isPlaced[i] || (parent != kNoJoint && !isPlaced[parent])) continue;
            isPlaced[i] = true;
            m_parentsFirst[placedCount++] = i;
        }
        if (placedCount > oldCount) continue;
        // The way up from any of those that are left ends in a circle.
        uint8_t index = uint8_t(std::find(isPlaced, isPlaced + count, false) - isPlaced);
        for (uint8_t i = 0; i < count; ++i) index = GetJoint(index).parent;
        Joint& joint = m_joints.GetValueAt(index);
        Log::WarningF(Log::kLoadSave, "Joint '%s' of skeleton '%s' is its own ancestor: making it a root",
                      joint.name.GetText(), GetName().GetText());
        joint.parent = kNoJoint;
        joint.parentKey = kNoKey;
    }
    ComputeAbsoluteValues();
}

void GFXSkeleton::ComputeAbsoluteValues() {
    for (uint8_t index : GetParentsFirst()) {
        Joint& joint = m_joints.GetValueAt(index);
        joint.absoluteTranslation = joint.translation;
        joint.absoluteRotation = (joint.orientation * joint.rotation).Normalize();
        if (joint.parent == kNoJoint) continue;
        const Joint& parent = GetJoint(joint.parent);
        joint.absoluteTranslation = parent.absoluteTranslation +
                                    parent.absoluteRotation.GetConjugate().TransformVector(joint.translation);
        joint.absoluteRotation = (parent.absoluteRotation * joint.absoluteRotation).Normalize();
    }
}

bool GFXSkeleton::Load() {
    File file;
    uint8_t version;
    if (!OpenForLoadAndCheckHeader(file, version, kVersion)) return false;
    m_joints.RemoveAll(false);
    uint32_t count;
    for (file >> m_word >> count; count > 0 && !file.HasOverrun(); --count) {
        if (!file.BeginReadSection()) continue;
        uint32_t key;
        Joint joint;
        String parentName;
        Vector3 unusedScale;
        LoadKey(file, version, key, joint.name);
        file >> joint.translation >> joint.rotation >> joint.orientation >> unusedScale;
        LoadKey(file, version, joint.parentKey, parentName);
        if (version >= 3) file >> joint.name;
        file.EndReadSection();
        if (m_joints.GetCount() < kMaxJointCount) {
            m_joints.Add(key, joint);
            continue;
        }
        Log::WarningF(Log::kLoadSave, "Skeleton '%s' has more than %u joints: leaving the others out",
                      GetName().GetText(), kMaxJointCount);
        break;
    }
    LinkJoints();
    SetFlag(kModified, false);
    return !file.HasOverrun();
}

bool GFXSkeleton::Save() {
    File file;
    if (!OpenForSaveAndSaveHeader(file, kVersion)) return false;
    file << m_word << m_joints.GetCount();
    for (uint32_t i = 0; i < m_joints.GetCount(); ++i) {
        const Joint& joint = m_joints.GetValueAt(i);
        if (!file.BeginWriteSection()) return false;
        file << m_joints.GetKeyAt(i) << joint.translation << joint.rotation << joint.orientation
             << Vector3(1, 1, 1) << joint.parentKey << joint.name;
        file.EndWriteSection();
    }
    if (!file.Close()) return false;
    SetFlag(kModified, false);
    return true;
}

}  // namespace Corvane::EngineCore
