#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "tests/Support/SceneTest.h"

namespace Corvane::EngineCore {

namespace {

class ScenePreloadingTest : public Testing::SceneTest {
protected:
    void WriteScene(uint8_t version, const ResourceRefs& refs) {
        m_folder.Write("Scenes/Level.scn", "");
        File file;
        file.OpenForSave((m_folder / "Scenes/Level.scn").c_str());
        file << "NcX" << version;
        file.BeginWriteSection();
        file << refs.GetCount();
        for (const ResourceRef& ref : refs) file << ref.type << ref.name;
        file.EndWriteSection();
        file.Close();
    }
    /// Steps until the status changes.
    float Step() {
        const float status = m_scene->GetPreloadingStatus();
        for (int tries = 0; tries < 500 && m_scene->StepPreloading() == status; ++tries) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            FileManager::GetInstance()->Update();
        }
        return m_scene->GetPreloadingStatus();
    }
    static Resource* Find(const char* name) {
        return Resource::GetFactory()->SearchResource(Resource::kAIModel, name);
    }
};

}  // namespace

TEST_F(ScenePreloadingTest, LoadsOneResourceAfterTheOther) {
    m_folder.Write("Resources/AIModels/x", "");
    ResourceRefs refs;
    for (const char* name : {"first", "second", "third", "last"}) {
        CreateModel(name, {}, {})->Save();
        refs.Add({Resource::kAIModel, name});
    }
    refs.Add({Resource::kAIModel, "missing"});
    refs.Add({200, "strange"});
    WriteScene(35, refs);
    ASSERT_FALSE(Find("last"));
    ASSERT_TRUE(m_scene->StartPreloading());
    EXPECT_EQ(m_scene->GetPreloadingStatus(), 0);
    // The file is read ahead first.
    EXPECT_EQ(m_scene->StepPreloading(), 0);

    EXPECT_EQ(Step(), 0.25f);
    EXPECT_TRUE(Find("last"));
    EXPECT_FALSE(Find("third"));
    EXPECT_EQ(Step(), 0.5f);
    EXPECT_EQ(Step(), 0.75f);
    EXPECT_EQ(Step(), 1);
    EXPECT_TRUE(Find("first"));
    m_scene->StopPreloading();
    EXPECT_FALSE(Find("first"));
}

TEST_F(ScenePreloadingTest, StartsForScenesThatAreNotLoaded) {
    EXPECT_FALSE(m_scene->StartPreloading());
    WriteScene(23, {});
    EXPECT_TRUE(m_scene->StartPreloading());
    EXPECT_EQ(m_scene->StepPreloading(), 1);
    ASSERT_TRUE(m_scene->Load());
    EXPECT_FALSE(m_scene->StartPreloading());
}

}  // namespace Corvane::EngineCore
