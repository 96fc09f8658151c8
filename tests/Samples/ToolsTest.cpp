#include <gmock/gmock.h>

#include <functional>

#include "EngineCore/LowLevel/Graphics/GFXSkeleton.h"
#include "Tools/InterfaceBuilder.h"
#include "Tools/Sculpture.h"
#include "Tools/SoundWave.h"
#include "tests/Support/SceneTest.h"

namespace GameTools {
namespace {

class ToolsTest : public Corvane::Testing::SceneTest {
protected:
    ToolsTest() {
        for (const char* folder :
             {"Models", "Resources/HUD", "Resources/Materials", "Resources/Meshes", "Resources/Sounds"})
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

TEST_F(ToolsTest, InterfacesKnowTheirMembers) {
    constexpr auto kPicture = HUDProperties::kTypePicture;
    const auto save = [&](const std::function<void(InterfaceBuilder&)>& add) {
        InterfaceBuilder interface("Game");
        interface.AddComponent({.name = "Title", .type = kPicture});
        interface.AddTimer("Clock", 1000, "Show");
        Action show = interface.AddAction("Show");
        // Others come before it in the order of names.
        for (const char* name : {"A", "B", "C", "D"})
            interface.AddAction(name).Call("Show").StartTimer("Clock");
        show.SetOpacity("Title", 255);
        EXPECT_EQ(Resource::GetFactory()
                      ->Get<HUDTemplate>(Resource::kHUDTemplate, "Game")
                      ->actionDescs.Get("Show")
                      ->commands.GetCount(),
                  1u);
        add(interface);
        return interface.Save("Show");
    };
    EXPECT_TRUE(save([](InterfaceBuilder&) {}));
    const std::function<void(InterfaceBuilder&)> mistakes[] = {
        [](InterfaceBuilder& i) { i.AddComponent({.name = "Title", .type = kPicture}); },
        [](InterfaceBuilder& i) { i.AddComponent({.name = "New", .type = kPicture, .parent = "Tilte"}); },
        [](InterfaceBuilder& i) { i.AddComponent({.name = "New", .type = kPicture, .onClick = "Title"}); },
        [](InterfaceBuilder& i) { i.AddComponent({.name = "New", .font = "No such font"}); },
        [](InterfaceBuilder& i) { i.AddTimer("New", 1, "Hide"); },
        [](InterfaceBuilder& i) { i.AddAction("New").SetOpacity("Show", 0); },
        [](InterfaceBuilder& i) { i.AddAction("New").Call("Hide"); },
        [](InterfaceBuilder& i) { i.AddAction("New").StartTimer("Title"); },
    };
    for (const auto& mistake : mistakes) EXPECT_FALSE(save(mistake)) << &mistake - mistakes;
}

}  // namespace
}  // namespace GameTools
