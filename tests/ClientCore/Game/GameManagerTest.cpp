#include "ClientCore/Game/GameManager.h"

#include "tests/Support/AITest.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

class GameManagerTest : public Testing::AITest {
protected:
    GameManagerTest() {
        m_game->GetContent().playerMainAIModels = {"Main"};
        m_manager.SetGame(m_game);
        m_game->Run();
    }

    std::string RunFrame() {
        m_manager.RunOneFrame();
        m_game->RunOneFrame();
        return TakeTrace();
    }

    const Ref<AIModel> m_model = CreateModel("Main", {}, {"onHit", "onSay"});
    GameManager m_manager;
};

}  // namespace

TEST_F(GameManagerTest, CarriesTheHostsEvents) {
    m_manager.SendEvent("Main", "onHit", {});
    EXPECT_EQ(TakeTrace(), "");
    m_game->Pause(true);
    EXPECT_EQ(RunFrame(), "");
    m_game->Pause(false);
    EXPECT_EQ(RunFrame(), "onHit");
    EXPECT_EQ(RunFrame(), "");

    // An event of its own that a hook sends waits for the next frame.
    std::string heard;
    m_manager.SetEventHook("Main", "onSay", [&](const GameManager::Arguments& arguments) {
        heard = std::string(arguments[0].GetStringValue().GetText()) +
                (arguments[1].GetBooleanValue() ? "!" : "");
        m_manager.SetEventHook("Main", "onSay", nullptr);
        m_manager.SendEvent("Main", "onHit", {});
        return true;
    });
    GameManager::Arguments arguments;
    arguments.AddEmpty(2);
    arguments[0].SetStringValue("hello");
    arguments[1].SetBooleanValue(true);
    m_manager.SendEvent("Main", "onSay", arguments);
    EXPECT_EQ(RunFrame(), "");
    EXPECT_EQ(heard, "hello!");
    EXPECT_EQ(RunFrame(), "onHit");
    m_manager.SendEvent("Main", "onSay", arguments);
    EXPECT_EQ(RunFrame(), "onSay");

    // What another user is sent is not for this host.
    heard = "";
    m_manager.SetEventHook("Main", "onHit", [&](const GameManager::Arguments&) {
        heard = "hit";
        return true;
    });
    MessageManager& messages = *m_game->GetMessageManager();
    for (const GamePlayer* user : {m_game->CreatePlayer(7, false), m_game->GetCurrentPlayer()}) {
        EXPECT_EQ(heard, "");
        messages.PushMessageArgument("onHit");
        messages.SendAIMessage(user, "Main", MessageManager::kUserEvent);
        RunFrame();
    }
    EXPECT_EQ(heard, "hit");
}

TEST_F(GameManagerTest, KeepsTheSessionsUsers) {
    m_manager.AddNewGameUser(7, 100);
    m_manager.AddNewGameUser(m_manager.GetLocalUserID(), 100);
    ASSERT_TRUE(m_game->GetPlayer(7));
    EXPECT_FALSE(m_game->GetPlayer(7)->IsLocal());
    m_manager.AddNewGameUser(7, 200);
    EXPECT_EQ(m_manager.GetGameUser(7)->sceneID, 200u);
    EXPECT_EQ(m_game->GetPlayer(7)->GetCurrentSceneID(), 200u);

    m_manager.RemoveGameUser(7);
    m_manager.RemoveGameUser(m_manager.GetLocalUserID());
    EXPECT_FALSE(m_manager.GetGameUser(7));
    EXPECT_FALSE(m_game->GetPlayer(7));
    EXPECT_TRUE(m_game->GetCurrentPlayer());
}

TEST_F(GameManagerTest, KnowsManyUsersAndNotAnyNumber) {
    for (uint32_t id = 1; id < GameManager::kMostUsers + 10; ++id) m_manager.AddNewGameUser(id, 0);
    EXPECT_EQ(m_manager.GetGameUsers().GetCount(), GameManager::kMostUsers);
    m_manager.SetLocalUserID(UINT32_MAX);
    EXPECT_TRUE(m_manager.GetGameUser(UINT32_MAX));
}

}  // namespace Corvane::ClientCore
