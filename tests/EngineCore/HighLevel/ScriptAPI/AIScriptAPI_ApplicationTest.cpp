#include <gmock/gmock.h>

#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

class AIScriptAPI_ApplicationTest : public Testing::ScriptTest {
protected:
    AIScriptAPI_ApplicationTest() : ScriptTest(AIScriptAPI_Application) {
        m_user = m_game->CreatePlayer(m_game->GetCurrentPlayerID(), true);
        Name("me", m_user);
    }

    GamePlayer* m_user;
};
SCRIPT_TESTS(AIScriptAPI_ApplicationTest);

TEST_P(AIScriptAPI_ApplicationTest, KnowsTheGameAndItsUsers) {
    m_game->CreatePlayer(7, false);
    Expect({
        {"application.getName ( ), application.getPackDirectory ( )", "'Test', '.'"},
        {"application.getUserCount ( ), application.getUserAt ( 2 ), application.getUser ( 8 )",
         "2, nil, nil"},
        {"application.getCurrentUser ( ), application.getUserAt ( 0 )", "me, me"},
        {"application.getCurrentUserMainCamera ( ), application.getCurrentUserScene ( )", "nil, nil"},
        {"application.getCurrentUserSceneName ( ), application.getCurrentUserSceneTaggedObject ( 'x' )",
         "'', nil"},
        {"application.isOverlayMoviePlaying ( ), application.getCurrentUserScenePreloadingStatus ( )",
         "false, -1"},
    });
}

TEST_P(AIScriptAPI_ApplicationTest, KeepsOptionsAndTimes) {
    Expect({
        {"application.setOption ( application.kOptionTexturesMipmapBias, -0.5 )", ""},
        {"application.getOption ( application.kOptionTexturesMipmapBias )", "-0.5"},
        {"application.setOption ( application.kOptionStereoscopic3DSeparation, 0.25 )", ""},
        {"application.getOption ( application.kOptionStereoscopic3DSeparation )", "0.25"},
        {"application.setOption ( application.kOptionNetworkStreams, -4 )", ""},
        {"application.getOption ( application.kOptionNetworkStreams )", "-4"},
        {"application.setOption ( 64, 5 )", ""},
        {"application.getOption ( 64 )", "0"},
        {"application.setFrameTimeFactor ( -1 )", ""},
        {"application.getFrameTimeFactor ( )", "0"},
        {"application.resetTotalFrameTime ( 5 )", ""},
        {"application.getTotalFrameTime ( )", "5"},
    });
}

TEST_P(AIScriptAPI_ApplicationTest, ChangesTheScene) {
    SceneFactory* scenes = Kernel::GetInstance()->GetSceneFactory();
    m_folder.Write("Scenes/x", "");
    for (const char* name : {"Forest", "Beach"}) {
        const auto scene = Ref<Scene>::Adopt(scenes->CreatePersistantScene(name));
        scene->Save();
        m_game->AddReferencedScene(name, 0);
    }
    Testing::LogCapture log;
    Expect({
        {"application.setCurrentUserScene ( 'Forest' )", "true"},
        {"application.getCurrentUserSceneName ( )", "'Forest'"},
    });
    EXPECT_EQ(log.Take().front().second, "Changing current user scene to : 'Forest'");
    Expect({{"application.setCurrentUserScene ( 'Forest' )", "true"}});
    EXPECT_TRUE(log.Take().empty());
    Expect({
        {"application.setCurrentUserScene ( 'Beach', '' )", "true"},
        {"application.getCurrentUserSceneName ( )", "'Beach'"},
        {"application.setCurrentUserScene ( 'Desert' )", "false"},
        {"application.getCurrentUserScene ( )", "nil"},
    });
    EXPECT_EQ(log.Take().back().second,
              "The game has no scene 'Desert' : it must be one of its referenced scenes");
    m_game->AddReferencedScene("Desert", 0);
    Expect({{"application.setCurrentUserScene ( 'Desert' )", "false"}});
    EXPECT_THAT(log.Take().back().second, testing::HasSubstr("Cannot open scene file '"));
    Expect({{"application.setCurrentUserScene ( '' )", "false"}});
    EXPECT_EQ(log.Take().size(), 1u) << "no scene was asked for";
}

TEST_P(AIScriptAPI_ApplicationTest, KeepsTheUsersEnvironment) {
    Testing::LogCapture log;
    Expect({
        {"application.setCurrentUserEnvironmentVariable ( 'score', 12 )", ""},
        {"application.setCurrentUserEnvironmentVariable ( 'name', 'Ann' )", ""},
        {"application.setCurrentUserEnvironmentVariable ( 'x', true )", ""},
        {"application.getCurrentUserEnvironmentVariable ( 'score' )", "12"},
        {"application.getCurrentUserEnvironmentVariable ( 'y' )", "nil"},
        {"application.getCurrentUserEnvironmentVariableCount ( )", "3"},
        {"application.getCurrentUserEnvironmentVariableNameAt ( 0 )", "'x'"},
        {"application.getCurrentUserEnvironmentVariableNameAt ( 3 )", "''"},
        {"application.getCurrentUserEnvironmentVariableStatus ( 'score' )", "0"},
        {"application.getCurrentUserEnvironmentVariableStatus ( 'y' )", "1"},
        {"application.setCurrentUserEnvironmentVariable ( 'name', nil )", ""},
        {"application.getCurrentUserEnvironmentVariable ( 'name' )", "'Ann'"},
    });
    EXPECT_EQ(log.Take().back().second,
              "application.setCurrentUserEnvironmentVariable : invalid variable type.");
    Expect({
        {"application.unsetCurrentUserEnvironmentVariable ( 'S*' )", ""},
        {"application.getCurrentUserEnvironmentVariableCount ( )", "3"},
        {"application.unsetCurrentUserEnvironmentVariable ( 's*' )", ""},
        {"application.removeCurrentUserEnvironmentVariable ( 'x' )", ""},
        {"application.getCurrentUserEnvironmentVariableCount ( )", "1"},
        {"application.loadCurrentUserEnvironment ( 'Save' )", "false"},
        {"application.getCurrentUserEnvironmentName ( )", "'Save'"},
        {"application.clearCurrentUserEnvironment ( )", ""},
        {"application.getCurrentUserEnvironmentVariableCount ( )", "0"},
        {"application.checkCurrentUserEnvironmentLocalStorageSpace ( )", "true"},
    });
}

TEST_P(AIScriptAPI_ApplicationTest, NeedsNoUser) {
    m_game->DestroyPlayer(m_game->GetCurrentPlayerID());
    Expect({
        {"application.getCurrentUser ( ), application.getCurrentUserActiveCamera ( )", "nil, nil"},
        {"application.getCurrentUserEnvironmentVariableCount ( )", "0"},
        {"application.getCurrentUserAIState ( 'x' )", "''"},
        {"application.setCurrentUserEnvironmentVariable ( 'x', 1 )", ""},
    });
}

}  // namespace

}  // namespace Corvane::EngineCore
