#include "EngineCore/HighLevel/Scene/SceneFactory.h"

#include <gmock/gmock.h>

#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/Kernel/Kernel.h"
#include "EngineCore/LowLevel/Core/Crc32.h"
#include "tests/Support/LogCapture.h"

namespace Corvane::EngineCore {

namespace {

class SceneFactoryTest : public testing::Test {
protected:
    SceneFactoryTest() { Kernel::GetInstance()->Init(Kernel::Mode::kRuntime); }
    ~SceneFactoryTest() override { Kernel::GetInstance()->Shutdown(); }

    static SceneFactory& GetFactory() { return *Scene::GetFactory(); }
};

TEST_F(SceneFactoryTest, SharesScenesByName) {
    const auto scene = Ref<Scene>::Adopt(GetFactory().GetScene("Level1"));
    EXPECT_EQ(scene->GetID(), Crc32::Compute("Level1"));
    const auto again = Ref<Scene>::Adopt(GetFactory().GetScene("Level1"));
    EXPECT_EQ(again, scene);
    EXPECT_EQ(scene->GetRefCount(), 2u);
    EXPECT_EQ(GetFactory().CreatePersistantScene("Level1"), nullptr);
    auto other = Ref<Scene>::Adopt(GetFactory().GetScene("level1"));
    EXPECT_NE(other, scene);
    EXPECT_EQ(GetFactory().GetScenes().GetCount(), 2u);
    EXPECT_FALSE(other->SetPersistant("Level1"));
    EXPECT_TRUE(other->SetPersistant("Level2"));
    EXPECT_EQ(other->GetID(), Crc32::Compute("Level2"));

    const auto temporary = Ref<Scene>::Adopt(GetFactory().CreateTemporaryScene("Draft"));
    EXPECT_EQ(temporary->GetID(), 0u);
    Testing::LogCapture log;
    GetFactory().DumpContent();
    std::string text;
    for (const auto& [category, line] : log.Take()) text += line + "\n";
    EXPECT_EQ(text,
              "========================\nDumping Scene Factory :\n========================\nScenes (2) :\n"
              "    -> 'Level1' (2)\n    -> 'Level2' (1)\n========================\n");
    other = nullptr;
    EXPECT_EQ(GetFactory().GetScenes().GetCount(), 1u);
}

TEST_F(SceneFactoryTest, TellsTheHost) {
    std::string told;
    GetFactory().SetSceneUnloadedCallback([&](const String& name) { told += name.GetText(); });
    const auto scene = Ref<Scene>::Adopt(GetFactory().GetScene("Level"));
    scene->Clear();
    EXPECT_EQ(told, "Level");
    GetFactory().SetSceneUnloadedCallback(nullptr);
}

TEST_F(SceneFactoryTest, NobodyFindsASceneThatIsGoing) {
    auto scene = Ref<Scene>::Adopt(GetFactory().GetScene("Level"));
    const Scene* old = scene;
    Ref<Scene> found;
    GetFactory().SetSceneUnloadedCallback([&](const String& name) {
        if (!found) found = Ref<Scene>::Adopt(GetFactory().GetScene(name));
    });
    scene = nullptr;
    GetFactory().SetSceneUnloadedCallback(nullptr);
    ASSERT_TRUE(found);
    EXPECT_NE(found, old);
}

}  // namespace

}  // namespace Corvane::EngineCore
