#include "EngineCore/HighLevel/Game/GamePlayer.h"

#include "tests/Support/AITest.h"

namespace Corvane::EngineCore {

namespace {

class GamePlayerTest : public Testing::AITest {
protected:
    GamePlayerTest() : m_user(m_game->CreatePlayer(0, true)) {}

    GamePlayer* m_user;
};

}  // namespace

TEST_F(GamePlayerTest, KeepsItsEnvironment) {
    AIVariable value;
    value.SetNumberValue(3);
    m_user->SetEnvironmentVariable("score", value);
    EXPECT_EQ(m_user->AddEnvironmentVariable("score")->GetNumberValue(), 3);
    EXPECT_EQ(m_user->AddEnvironmentVariable("name")->GetType(), AIVariable::kNil);
    m_user->RemoveEnvironmentVariableAt(5);
    m_user->RemoveEnvironmentVariableAt(0);
    EXPECT_TRUE(m_user->GetEnvironment().Contains("score"));
    EXPECT_FALSE(m_user->GetEnvironment().Contains("name"));
}

TEST_F(GamePlayerTest, TellsOnceThatItsListenersChanged) {
    EXPECT_TRUE(m_user->AddUserToSoundDiffusionList(5));
    EXPECT_TRUE(m_user->TakeSoundDiffusionListChange());
    EXPECT_TRUE(m_user->AddUserToSoundDiffusionList(5));
    m_user->RemoveUserFromSoundDiffusionList(6);
    EXPECT_FALSE(m_user->TakeSoundDiffusionListChange());
    m_user->EmptySoundDiffusionList();
    EXPECT_TRUE(m_user->TakeSoundDiffusionListChange());
    m_user->EmptySoundDiffusionList();
    EXPECT_FALSE(m_user->TakeSoundDiffusionListChange());
}

TEST_F(GamePlayerTest, LetsGoOfDestroyedObjects) {
    Object* object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
    m_user->SetMainCamera(object);
    m_user->SetSoundSourceObject(object);
    m_user->SetActiveCamera(object);  // it is none
    EXPECT_EQ(m_user->GetActiveCamera(), object);
    object->CreateAttributes(Object::kTypeCamera);
    m_user->SetActiveCamera(object);
    m_user->SetMainCamera(nullptr);
    EXPECT_EQ(m_user->GetActiveCamera(), object);

    m_game->DestroyRuntimeObject(object->GetID(), false, true);
    EXPECT_FALSE(m_user->GetActiveCamera());
    EXPECT_FALSE(m_user->GetSoundSourceObject());
}

TEST_F(GamePlayerTest, TheHostKeepsItsEnvironment) {
    EXPECT_FALSE(m_game->SaveCurrentPlayerEnvironment());
    std::string notes;
    Game::HostCallbacks& host = m_game->GetHostCallbacks();
    host.saveEnvironment = [&](GamePlayer* user, const String& name) {
        notes += "save:" + std::string(name.GetText()) + " ";
        return user == m_user;
    };
    host.loadEnvironment = [&](GamePlayer*, const String& name) {
        notes += "load:" + std::string(name.GetText()) + " ";
        return false;
    };
    host.saveEnvironmentVariable = [&](GamePlayer*, const String& name, const String& variable) {
        notes += std::string(name.GetText()) + "." + variable.GetText();
        return true;
    };
    EXPECT_FALSE(m_game->LoadCurrentPlayerEnvironment("first"));
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironmentVariable("score"));
    EXPECT_FALSE(m_game->LoadCurrentPlayerEnvironmentVariable("score"));
    EXPECT_EQ(notes, "load:first save:first first.score");
}

}  // namespace Corvane::EngineCore
