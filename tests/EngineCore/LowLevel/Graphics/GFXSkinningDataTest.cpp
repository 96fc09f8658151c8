#include "EngineCore/LowLevel/Graphics/GFXSkinningData.h"

#include <memory>

#include "tests/Support/MeshTest.h"

namespace Corvane::EngineCore {
namespace {

using Testing::IsNear;

class GFXSkinningDataTest : public Testing::MeshTest {
protected:
    using Joint = GFXSkinningData::Joint;

    GFXSkinningDataTest() { m_pose.SetSkeleton(m_skeleton); }

    static Quaternion TurnAroundZ(float degrees) {
        Quaternion rotation;
        rotation.SetAxisAngle({0, 0, 1}, degrees * Math::kDegreesToRadians);
        return rotation;
    }
    static Joint& GetJoint(GFXSkinningData& pose, const char* name) {
        return pose.GetJoints()[pose.GetSkeleton()->GetJointIndex(name)];
    }
    /// Writes to a joint, which changes the pose.
    template <typename Change>
    static void Edit(GFXSkinningData& pose, const char* name, Change change) {
        pose.Lock(GFXSkinningData::kWrite);
        change(GetJoint(pose, name));
        pose.Unlock();
    }

    const Ref<GFXSkeleton> m_skeleton = CreateChain({"Hips", "Spine", "Head"});
    GFXSkinningData m_pose;
};

TEST_F(GFXSkinningDataTest, BeginsAsTheMeshWasBound) {
    for (const Joint& joint : m_pose.GetJoints()) EXPECT_TRUE(IsNear(joint.skinMatrix, Matrix44()));
    EXPECT_TRUE(IsNear(GetJoint(m_pose, "Head").translation, {0, 2, 0}));
    EXPECT_TRUE(IsNear(m_pose.GetJointsBoundingBox().max, {0, 2, 0}));

    const uint64_t revision = m_pose.GetRevision();
    m_pose.Lock(GFXSkinningData::kRead);
    m_pose.Unlock();
    m_pose.SetSkeleton(m_skeleton);
    EXPECT_EQ(m_pose.GetRevision(), revision);
    Edit(m_pose, "Hips", [](Joint& joint) { joint.customScale = {2, 2, 2}; });
    EXPECT_NE(m_pose.GetRevision(), revision);
    m_pose.SetInitialPose();
    EXPECT_TRUE(IsNear(GetJoint(m_pose, "Hips").skinMatrix, Matrix44()));

    m_pose.SetSkeleton(nullptr);
    m_pose.SetInitialPose();
    EXPECT_TRUE(m_pose.GetJoints().IsEmpty());
}

TEST_F(GFXSkinningDataTest, JointsGoWhereAnimationsAndScriptsPutThem) {
    const struct {
        const char* text;
        const char* joint;
        void (*change)(Joint& joint);
        Vector3 head;  ///< where it comes to stand
    } rows[] = {
        // Quaternions lead into the node: by its own measure, the spine turns clockwise.
        {"turned", "Spine", [](Joint& joint) { joint.localRotation = TurnAroundZ(90); }, {1, 1, 0}},
        {"scaled",
         "Spine",
         [](Joint& joint) {
             joint.customScale = {1, 3, 1};
         },
         {0, 4, 0}},
        {"moved",
         "Head",
         [](Joint& joint) {
             joint.runtimeTranslation = {1, 0, 0};
         },
         {1, 2, 0}},
        {"roots are not moved",
         "Hips",
         [](Joint& joint) {
             joint.runtimeTranslation = {1, 0, 0};
         },
         {0, 2, 0}},
        {"pulled halfway",
         "Head",
         [](Joint& joint) {
             joint.translationOverride = {4, 2, 0};
             joint.translationOverrideFactor = 0.5f;
         },
         {2, 2, 0}},
        {"pulled round",
         "Hips",
         [](Joint& joint) {
             joint.rotationOverride = TurnAroundZ(120);
             joint.rotationOverrideFactor = 0.75f;
         },
         {2, 0, 0}},
    };
    for (const auto& row : rows) {
        m_pose.SetInitialPose();
        Edit(m_pose, row.joint, row.change);
        EXPECT_TRUE(IsNear(GetJoint(m_pose, "Head").translation, row.head)) << row.text;
        EXPECT_TRUE(IsNear(GetJoint(m_pose, "Head").skinMatrix.TransformVector34({0, 2, 0}), row.head))
            << row.text;
        EXPECT_TRUE(m_pose.GetJointsBoundingBox().Contains(GetJoint(m_pose, "Head").translation)) << row.text;
    }
}

TEST_F(GFXSkinningDataTest, PosesFollowEachOther) {
    const Ref<GFXSkeleton> otherSkeleton = CreateChain({"Spine", "Tail"});
    GFXSkinningData twin, other, last;
    twin.SetSkeleton(m_skeleton);
    last.SetSkeleton(m_skeleton);
    other.SetSkeleton(otherSkeleton);
    // In a circle, too.
    m_pose.AddControlledInstance(&twin);
    m_pose.AddControlledInstance(&twin);
    m_pose.AddControlledInstance(&m_pose);
    twin.AddControlledInstance(&other);
    other.AddControlledInstance(&last);
    last.AddControlledInstance(&m_pose);

    const uint64_t revision = twin.GetRevision();
    Edit(twin, "Head", [](Joint& joint) { joint.runtimeTranslation = {0, 0, 5}; });
    Edit(m_pose, "Spine", [](Joint& joint) { joint.localRotation = TurnAroundZ(90); });
    EXPECT_TRUE(IsNear(GetJoint(twin, "Head").translation, {1, 1, 0}));
    EXPECT_TRUE(IsNear(twin.GetJointsBoundingBox().max, {1, 1, 0}));
    EXPECT_NE(twin.GetRevision(), revision);
    EXPECT_TRUE(IsNear(GetJoint(other, "Tail").translation, {1, 1, 0}));
    EXPECT_TRUE(IsNear(GetJoint(last, "Head").translation, {1, 1, 0}));

    m_pose.RemoveControlledInstance(&twin);
    m_pose.SetInitialPose();
    EXPECT_TRUE(IsNear(GetJoint(twin, "Head").translation, {1, 1, 0}));
}

/// There are more ways through such a crowd than anybody could go.
TEST_F(GFXSkinningDataTest, EverybodyMayFollowEverybody) {
    GFXSkinningData crowd[20];
    for (GFXSkinningData& leader : crowd) {
        leader.SetSkeleton(m_skeleton);
        for (GFXSkinningData& follower : crowd) leader.AddControlledInstance(&follower);
    }
    Edit(crowd[7], "Hips", [](Joint& joint) { joint.localTranslation = {1, 2, 3}; });
    for (GFXSkinningData& pose : crowd) EXPECT_TRUE(IsNear(GetJoint(pose, "Hips").translation, {1, 2, 3}));
}

/// As when an editor loads a file again.
TEST_F(GFXSkinningDataTest, SkeletonsMayGetMoreJoints) {
    GFXSkinningData follower;
    follower.SetSkeleton(m_skeleton);
    m_pose.AddControlledInstance(&follower);
    GFXSkeleton::Joint joint;
    for (const char* name : {"Arm", "Leg", "Tail"}) {
        joint.name = name;
        joint.translation = {1, 2, 3};
        ASSERT_TRUE(m_skeleton->AddJoint(joint));
        EXPECT_TRUE(IsNear(GetJoint(m_pose, name).translation, {1, 2, 3}));
        Edit(m_pose, name, [](Joint& joint) { joint.localTranslation = {4, 5, 6}; });
        EXPECT_TRUE(IsNear(GetJoint(follower, name).translation, {4, 5, 6}));
    }
}

TEST_F(GFXSkinningDataTest, PosesMayGoInAnyOrder) {
    auto leader = std::make_unique<GFXSkinningData>(), follower = std::make_unique<GFXSkinningData>();
    leader->AddControlledInstance(follower.get());
    follower->AddControlledInstance(&m_pose);
    leader->SetSkeleton(m_skeleton);
    follower.reset();
    leader->SetInitialPose();
    leader->AddControlledInstance(&m_pose);
    leader.reset();
    m_pose.SetInitialPose();
}

}  // namespace
}  // namespace Corvane::EngineCore
