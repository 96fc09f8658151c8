#include "EngineCore/LowLevel/Graphics/GFXSkeleton.h"

#include "tests/Support/MeshTest.h"

namespace Corvane::EngineCore {
namespace {

using testing::Contains;
using testing::HasSubstr;
using Testing::IsNear;
using testing::Pair;

class GFXSkeletonTest : public Testing::MeshTest {
protected:
    Ref<GFXSkeleton> Load(const char* name) { return factory.Get<GFXSkeleton>(Resource::kSkeleton, name); }
    /// A joint as the versions up to the newest stored it.
    static void WriteJoint(File& file, uint8_t version, const char* name, const char* parent) {
        const auto writeKey = [&](const char* key) {
            if (version >= 2)
                file << (*key ? GFXSkeleton::GetKey(key) : GFXSkeleton::kNoKey);
            else
                file << key;
        };
        file.BeginWriteSection();
        writeKey(name);
        file << Vector3(0, 1, 0) << Quaternion() << Quaternion() << Vector3(2, 2, 2);
        writeKey(parent);
        if (version >= 3) file << name;
        file.EndWriteSection();
    }
};

TEST_F(GFXSkeletonTest, JointsStandWhereTheirParentsTakeThem) {
    Testing::RandomGeometry random;
    const auto skeleton = Create<GFXSkeleton>(Resource::kSkeleton, "Arm");
    Matrix44 expected[4];
    const char* names[] = {"Hand", "Shoulder", "Finger", "Elbow"};
    for (int i = 0; i < 4; ++i) {
        GFXSkeleton::Joint joint;
        joint.name = names[i];
        if (i > 0) joint.parentKey = GFXSkeleton::GetKey(names[i - 1]);
        joint.translation = random.Vector(-2, 2);
        joint.rotation = random.Rotation();
        joint.orientation = random.Rotation();
        ASSERT_TRUE(skeleton->AddJoint(joint));
        EXPECT_FALSE(skeleton->AddJoint(joint));
        // The rotation turns within the axes that the orientation gives.
        if (i > 0) expected[i] = expected[i - 1];
        expected[i].Translate(joint.translation);
        expected[i].Rotate(joint.orientation);
        expected[i].Rotate(joint.rotation);
    }
    uint32_t lastKey = 0;
    for (uint32_t i = 0; i < 4; ++i) {
        EXPECT_GE(skeleton->GetJoints().GetKeyAt(i), lastKey);
        lastKey = skeleton->GetJoints().GetKeyAt(i);
        const GFXSkeleton::Joint& joint = skeleton->GetJoint(skeleton->GetJointIndex(names[i]));
        Matrix44 actual;
        actual.CreateTransfo(joint.absoluteTranslation, joint.absoluteRotation, 1);
        EXPECT_TRUE(IsNear(actual, expected[i])) << names[i];
        EXPECT_EQ(joint.parent, i ? skeleton->GetJointIndex(names[i - 1]) : GFXSkeleton::kNoJoint);
    }
    EXPECT_EQ(skeleton->GetJointIndex("Toe"), GFXSkeleton::kNoJoint);
}

TEST_F(GFXSkeletonTest, LoadsEveryVersionAndSavesTheNewest) {
    for (uint8_t version : {1, 2, 3, 4}) {
        SCOPED_TRACE(int(version));
        WriteFile(Resource::kSkeleton, "Old", version, [version](File& file) {
            file << 77u << 3u;
            WriteJoint(file, version, "Spine", "Hips");
            WriteJoint(file, version, "Hips", "");
            WriteJoint(file, version, "Spine", "");
        });
        Ref<GFXSkeleton> skeleton = Load("Old");
        ASSERT_TRUE(skeleton);
        const std::string original = folder.Read(GetPath(Resource::kSkeleton, "Old"));
        // The first one with a name counts.
        ASSERT_EQ(skeleton->GetJointCount(), 2u);
        const GFXSkeleton::Joint& spine = skeleton->GetJoint(skeleton->GetJointIndex("Spine"));
        EXPECT_EQ(spine.name, version == 2 ? "" : "Spine");
        EXPECT_TRUE(IsNear(spine.absoluteTranslation, {0, 2, 0}));

        ASSERT_TRUE(skeleton->Save());
        skeleton = nullptr;
        const std::string saved = folder.Read(GetPath(Resource::kSkeleton, "Old"));
        skeleton = Load("Old");
        ASSERT_TRUE(skeleton && skeleton->Save());
        EXPECT_EQ(folder.Read(GetPath(Resource::kSkeleton, "Old")), saved);
        EXPECT_TRUE(
            IsNear(skeleton->GetJoint(skeleton->GetJointIndex("Spine")).absoluteTranslation, {0, 2, 0}));
    }
}

TEST_F(GFXSkeletonTest, BreaksCirclesOfParents) {
    WriteFile(Resource::kSkeleton, "Circle", 3, [](File& file) {
        file << 0u << 6u;
        WriteJoint(file, 3, "Self", "Self");
        WriteJoint(file, 3, "A", "C");
        WriteJoint(file, 3, "B", "A");
        WriteJoint(file, 3, "C", "B");
        WriteJoint(file, 3, "Child", "A");
        WriteJoint(file, 3, "Root", "");
    });
    const Ref<GFXSkeleton> skeleton = Load("Circle");
    ASSERT_TRUE(skeleton);
    EXPECT_THAT(log.Take(), Contains(Pair(Log::kLoadSave, HasSubstr("is its own ancestor"))).Times(2));
    uint32_t rootCount = 0;
    bool isPlaced[6] = {};
    for (uint8_t index : skeleton->GetParentsFirst()) {
        const uint8_t parent = skeleton->GetJoint(index).parent;
        rootCount += parent == GFXSkeleton::kNoJoint;
        EXPECT_TRUE(parent == GFXSkeleton::kNoJoint || isPlaced[parent]);
        EXPECT_FALSE(std::exchange(isPlaced[index], true));
    }
    EXPECT_EQ(rootCount, 3u);
    EXPECT_EQ(skeleton->GetJoint(skeleton->GetJointIndex("Child")).parent, skeleton->GetJointIndex("A"));
}

TEST_F(GFXSkeletonTest, SurvivesDamagedFiles) {
    WriteFile(Resource::kSkeleton, "Crowd", 3, [](File& file) {
        file << 0u << 300u;
        for (int i = 0; i < 300; ++i) WriteJoint(file, 3, std::to_string(i).c_str(), "0");
    });
    EXPECT_EQ(Load("Crowd")->GetJointCount(), 255u);

    CreateChain({"Hips", "Spine"})->Save();
    const std::string file = folder.Read(GetPath(Resource::kSkeleton, "Hips"));
    for (size_t size = 0; size < file.size(); ++size) {
        folder.Write(GetPath(Resource::kSkeleton, "Cut"), file.substr(0, size));
        EXPECT_FALSE(Load("Cut")) << size;
    }
}

}  // namespace
}  // namespace Corvane::EngineCore
