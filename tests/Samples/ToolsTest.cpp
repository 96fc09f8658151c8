#include <gmock/gmock.h>

#include "EngineCore/LowLevel/Graphics/GFXSkeleton.h"
#include "Tools/Sculpture.h"
#include "Tools/SoundWave.h"
#include "tests/Support/SceneTest.h"

namespace GameTools {
namespace {

class ToolsTest : public Corvane::Testing::SceneTest {
protected:
    ToolsTest() {
        for (const char* folder : {"Models", "Resources/Materials", "Resources/Meshes", "Resources/Sounds"})
            m_folder.Write(std::string(folder) + "/x", "");
    }
};

TEST_F(ToolsTest, ShortSoundsFadeOut) {
    SoundWave wave(0.04f);
    wave.Play({{{1, 1}}, 0.002f, 0.01f}, 0, 69, 1);
    wave.Trim();
    EXPECT_TRUE(wave.Save(Resource::kSound, "Click", 0.2f));
}

TEST_F(ToolsTest, SculpturesKnowTheirPaintsAndJoints) {
    Sculpture coats;
    char name[] = "Coat1";
    for (; name[4] <= '3'; ++name[4]) coats.Box({name, 0x3F7C94}, {1, 1, 1}, {.joint = "Body"});
    ASSERT_TRUE(coats.Save("Coats"));
    EXPECT_EQ(Resource::GetFactory()->Get<GFXMesh>(Resource::kMesh, "Coats")->GetSubsetCount(), 3u);

    const auto skeleton = MakeResource<GFXSkeleton>(Resource::kSkeleton, "Bones");
    GFXSkeleton::Joint joint;
    joint.name = "Body";
    skeleton->AddJoint(joint);
    EXPECT_TRUE(coats.Save("Coats", {.skeleton = skeleton}));
    for (const Sculpture::Finish& finish :
         {Sculpture::Finish{}, {.joint = "Boddy"}, {.joint = "Body", .nextJoint = "Hed", .bend = 0.1f}}) {
        Sculpture body;
        body.Box({"Skin", 0xF0C8A0}, {1, 1, 1}, finish);
        EXPECT_FALSE(body.Save("Body", {.skeleton = skeleton}));
    }
}

}  // namespace
}  // namespace GameTools
