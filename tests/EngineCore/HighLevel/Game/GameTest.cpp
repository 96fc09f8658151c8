#include "EngineCore/HighLevel/Game/Game.h"

#include <thread>

#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "tests/Support/AITest.h"
#include "tests/Support/FakeParts.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {

namespace {

/// The game has a user with the AI model "User", whose handlers note their names.
class GameTest : public Testing::FakeParts, public Testing::AITest {
protected:
    GameTest() {
        m_act = [this] { Note(TakeTrace()); };
        m_model = CreateModel("User", {}, {});
        for (const char* handler : {"onInit", "onEnterFrame", "onApplicationWillQuit",
                                    "onApplicationWillPause", "onApplicationHasResumed"}) {
            AddHandler(handler);
        }
        AddHandler("ping");
        for (const char* handler :
             {"onUserEnterSession", "onUserLeaveSession", "onUserEnterScene", "onUserLeaveScene"}) {
            m_model->AddHandler(handler, "id", false, "",
                                (std::string("trace ( '") + handler + "' .. id ) act ( )").c_str());
        }
        m_game->GetContent().playerMainAIModels.Add("User");
        m_game->GetContent().referencedScenes.Add({"Level", 1});
        TakeNotes();
    }

    void AddHandler(const char* name) {
        m_model->AddHandler(name, "", false, "", (std::string("trace ( '") + name + "' ) act ( )").c_str());
    }
    void Ping() {
        m_game->GetMessageManager()->PushMessageArgument("ping");
        m_game->GetMessageManager()->SendAIMessage(m_game->GetCurrentPlayer(), "User",
                                                   MessageManager::kUserEvent);
    }
    std::string RunFrame() {
        m_game->RunOneFrame();
        return TakeNotes();
    }
    Scene* EnterScene(const char* name) {
        m_game->AddReferencedScene(name, 3);
        Scene* scene = m_game->GetReferencedScene(name);
        m_game->SetCurrentPlayerScene(scene);
        return scene;
    }

    Ref<AIModel> m_model;
};

constexpr const char* kResume =
    "input.resume sound.resume movie.resume video.resume camera.resume web.resume";
constexpr const char* kPause = "input.pause sound.pause movie.pause video.pause camera.pause web.pause";
constexpr const char* kReset = "input.reset sound.reset movie.reset video.reset camera.reset web.reset";

}  // namespace

TEST_F(GameTest, AFrameRunsInOrder) {
    EXPECT_EQ(RunFrame(), "");
    EXPECT_TRUE(m_game->Run());
    EXPECT_EQ(TakeNotes(), kResume + std::string(" hud.reset"));
    EXPECT_EQ(RunFrame(), "input video hud.input onInit hud sound movie");
    Ping();
    EXPECT_EQ(RunFrame(), "input video hud.input ping onEnterFrame hud sound movie");
}

TEST_F(GameTest, AnOverlayMovieTakesTheInput) {
    m_game->Run();
    RunFrame();
    s_hasMovieEnded = false;
    const std::string workPath = EngineEnvironment::Get().workPath.GetText();
    EXPECT_FALSE(m_game->PlayOverlayMovie("missing"));
    EXPECT_TRUE(m_game->PlayOverlayMovie("Intro"));
    EXPECT_TRUE(m_game->PlayOverlayMovie("Intro"));
    EXPECT_EQ(TakeNotes(), "play:missing play:Intro");
    EXPECT_EQ(RunFrame(), "input video hud.cursor onEnterFrame hud sound movie");
    s_hasMovieEnded = true;
    EXPECT_EQ(RunFrame(), "input video stop hud.input onEnterFrame hud sound movie");
    EXPECT_TRUE(m_game->GetOverlayMovieName().IsEmpty());

    // Files lie beside the pack or below the work path, and the host may play them.
    const Testing::TemporaryFolder folder;
    folder.Write("Beside.ogg", "film");
    m_game->SetPackPath((folder / "game.qmk").c_str());
    m_game->SetInstalled(true);
    EXPECT_FALSE(m_game->PlayOverlayExternalMovie("../secret.ogg"));
    EXPECT_TRUE(m_game->PlayOverlayExternalMovie("Intro.ogg"));
    EXPECT_EQ(TakeNotes(), "file:" + workPath + "Intro.ogg");
    EXPECT_TRUE(m_game->PlayOverlayExternalMovie((folder / "Beside.ogg").c_str()));
    EXPECT_EQ(TakeNotes(), "stop file:" + folder / "Beside.ogg");
    bool isPlaying = true;
    m_game->GetHostCallbacks().playExternalOverlayMovie = [](const String& path) {
        return path.EndsBy("Host.ogg");
    };
    m_game->GetHostCallbacks().stopOverlayMovie = [] { Note("host.stop"); };
    m_game->GetHostCallbacks().isOverlayMoviePlaying = [&] { return isPlaying; };
    EXPECT_TRUE(m_game->PlayOverlayExternalMovie("Host.ogg"));
    EXPECT_EQ(RunFrame(), "stop input video hud.cursor onEnterFrame hud sound movie");
    isPlaying = false;
    EXPECT_EQ(RunFrame(), "input video host.stop hud.input onEnterFrame hud sound movie");
    // The engine plays what the host refuses.
    EXPECT_TRUE(m_game->PlayOverlayExternalMovie("Other.ogg"));
    EXPECT_EQ(TakeNotes(), "file:" + workPath + "Other.ogg");
}

TEST_F(GameTest, StopsAndRestartsAtTheNextFrame) {
    m_game->GetContent().playerInitialEnvironment.AddEmpty("score");
    m_game->Run();
    RunFrame();
    GamePlayer* user = m_game->GetCurrentPlayer();
    user->GetEnvironment().Get("score")->SetNumberValue(5);
    const Scene* scene = EnterScene("Level");
    ASSERT_TRUE(scene);
    m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
    m_game->GetFrameTimer().SetTotalFrameTime(100);

    // The new Lua state can't note its handlers.
    m_game->RestartNextFrame();
    const std::string restart = "onApplicationWillQuit " + std::string(kPause) + " " + kReset + " " +
                                kResume + " hud.reset input video hud.input hud sound movie";
    EXPECT_EQ(RunFrame(), restart);
    EXPECT_TRUE(m_game->IsRunning());
    EXPECT_EQ(m_game->GetCurrentPlayer(), user);
    EXPECT_EQ(user->GetEnvironment().Get("score")->GetNumberValue(), 5);
    EXPECT_EQ(user->GetCurrentSceneID(), 0u);
    EXPECT_FALSE(m_game->GetCurrentPlayerScene());
    EXPECT_TRUE(m_game->GetReferencedScene("Level"));
    EXPECT_FALSE(m_game->GetObject(Game::kFirstRuntimeObjectID, 0));
    EXPECT_EQ(m_game->GetFrameTimer().GetTotalFrameTime(), 0);

    PublishFunctions();
    m_game->RestartNextFrame();
    m_game->StopNextFrame();
    EXPECT_EQ(RunFrame(), "onApplicationWillQuit " + std::string(kPause));
    EXPECT_FALSE(m_game->IsRunning());
    EXPECT_FALSE(m_game->Stop());
}

TEST_F(GameTest, TellsTheScriptsOfAPause) {
    m_game->Run();
    RunFrame();
    m_game->Pause(true);
    m_game->Pause(true);
    EXPECT_TRUE(m_game->IsPaused());
    EXPECT_EQ(TakeNotes(), "onApplicationWillPause " + std::string(kPause));
    EXPECT_TRUE(m_game->Run());
    EXPECT_FALSE(m_game->IsPaused());
    EXPECT_EQ(TakeNotes(), kResume);
    EXPECT_EQ(RunFrame(), "input video hud.input onApplicationHasResumed onEnterFrame hud sound movie");
}

TEST_F(GameTest, TellsTheScriptsOfOtherUsers) {
    m_game->Run();
    RunFrame();
    const auto runFrame = [this] {
        std::string notes = RunFrame();
        const size_t start = std::string("input video hud.input ").size();
        return notes.substr(start, notes.find("onEnterFrame") - start);
    };
    Scene* scene = EnterScene("Level");
    GamePlayer* other = m_game->CreatePlayer(7, false);
    EXPECT_EQ(runFrame(), "onUserEnterSession7 ");
    EXPECT_EQ(runFrame(), "");
    other->SetCurrentSceneID(scene->GetID());
    m_game->AnnounceNewUsers();
    EXPECT_TRUE(scene->GetPlayers().Contains(7));
    EXPECT_EQ(runFrame(), "onUserEnterScene7 ");
    m_game->DestroyPlayer(7);
    EXPECT_EQ(runFrame(), "onUserLeaveScene7 onUserLeaveSession7 ");

    // The network gives this device's user its number.
    GamePlayer* user = m_game->GetCurrentPlayer();
    m_game->SetDefaultPlayerID(9);
    EXPECT_EQ(m_game->GetCurrentPlayer(), user);
    EXPECT_EQ(user->GetID(), 9u);
    EXPECT_EQ(runFrame(), "");
}

TEST_F(GameTest, SceneBeginsWhenItIsThere) {
    m_game->Run();
    constexpr float kLoadingTime = 0.3f;
    std::this_thread::sleep_for(std::chrono::duration<float>(kLoadingTime));
    EnterScene("Level");
    m_game->GetFrameTimer().Update();
    EXPECT_LT(m_game->GetFrameTimer().GetLastFrameTime(), kLoadingTime);
}

TEST_F(GameTest, UnloadsScenesAtTheEndOfTheFrame) {
    m_game->Run();
    m_folder.Write("Scenes/x", "");
    Scene* first = EnterScene("Level");
    ASSERT_TRUE(first->Save() && first->Load());
    Object* object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
    first->AddObject(object);
    const uint32_t id = object->GetID();

    // Whoever comes back within the frame finds everything as it was.
    m_game->UnloadReferencedScene(first->GetID());
    EnterScene("Other");
    EnterScene("Level");
    RunFrame();
    EXPECT_TRUE(first->IsLoaded());
    EXPECT_EQ(m_game->GetObject(id, first->GetID()), object);

    m_game->UnloadReferencedScene(first->GetID());
    EnterScene("Other");
    EXPECT_TRUE(first->IsLoaded());
    RunFrame();
    EXPECT_FALSE(first->IsLoaded());
    EXPECT_FALSE(m_game->GetObject(id, 0));
    EXPECT_FALSE(m_game->GetObject(id, first->GetID()));
}

TEST_F(GameTest, PreloadsTheSceneThatTheUserHasJustLeft) {
    m_game->Run();
    m_folder.Write("Scenes/x", "");
    Scene* scene = EnterScene("Level");
    ASSERT_TRUE(scene->Save() && scene->Load());
    m_game->UnloadReferencedScene(scene->GetID());
    EnterScene("Loading");
    EXPECT_TRUE(m_game->StartCurrentPlayerScenePreloading(scene));
    // Until it is unloaded, whoever enters it would find everything as it was.
    EXPECT_EQ(m_game->GetCurrentPlayerScenePreloadingStatus(), 0);
    RunFrame();
    EXPECT_FALSE(scene->IsLoaded());
    EXPECT_EQ(m_game->GetCurrentPlayerScenePreloadingStatus(), 1);
}

TEST_F(GameTest, AHostMayAskForMoreWhenItHearsOfAnEnd) {
    Kernel* kernel = Kernel::GetInstance();
    int sceneCount = 0, stopCount = 0;
    Scene::GetFactory()->SetSceneUnloadedCallback([&](const String&) {
        const Ref<Game> game = kernel->GetCurrentGame();
        if (++sceneCount > 20) return;
        const String name = String().Format("Next %d", sceneCount);
        game->AddReferencedScene(name, 0);
        game->UnloadReferencedScene(game->GetReferencedScene(name)->GetID());
    });
    auto game = Ref<Game>::Adopt(kernel->GetGameFactory()->CreateGame("Other"));
    game->GetHostCallbacks().playExternalOverlayMovie = [](const String&) { return true; };
    game->GetHostCallbacks().stopOverlayMovie = [&] {
        ++stopCount;
        kernel->GetCurrentGame()->StopOverlayMovie();
    };
    EXPECT_TRUE(game->PlayOverlayExternalMovie("Film.ogg"));
    game->Run();
    for (const char* name : {"A", "B", "C", "D"}) {
        game->AddReferencedScene(name, 0);
        game->UnloadReferencedScene(game->GetReferencedScene(name)->GetID());
    }
    game->RunOneFrame();
    EXPECT_EQ(sceneCount, 4);
    EXPECT_EQ(stopCount, 1);
    game = nullptr;
    EXPECT_GT(sceneCount, 8);
    Scene::GetFactory()->SetSceneUnloadedCallback(nullptr);
}

TEST_F(GameTest, NumbersRuntimeObjects) {
    Testing::LogCapture log;
    Object* first = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
    EXPECT_EQ(first->GetID(), 0x80000008);
    EXPECT_EQ(m_game->CreateRuntimeObject(nullptr, 0x80000009)->GetID(), 0x80000009);
    EXPECT_EQ(m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID)->GetID(), 0x8000000A);
    log.Take();
    EXPECT_FALSE(m_game->CreateRuntimeObject(nullptr, 0x80000009));
    EXPECT_EQ(log.Take().at(0).second, "Could not create a runtime object : ID already in use...");
    EXPECT_FALSE(m_game->CreateRuntimeObject(nullptr, 5));
    EXPECT_EQ(log.Take().at(0).second,
              "Trying to create a runtime object without the ID runtime flag... ignored");
    EXPECT_FALSE(m_game->DestroyRuntimeObject(5, true, true));
    EXPECT_EQ(log.Take().at(0).second, "Trying to delete a non-runtime object... ignored");
    EXPECT_TRUE(m_game->DestroyRuntimeObject(0x80001234, true, true));

    EXPECT_TRUE(m_game->CreateRuntimeObject(nullptr, 0xFFFFFFFF));
}

TEST_F(GameTest, NobodySpeaksFromADestroyedObject) {
    const Ref<Object> object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
    GamePlayer* const users[] = {m_game->CreatePlayer(0, true), m_game->CreatePlayer(7, false)};
    for (GamePlayer* user : users) user->SetSoundSourceObject(object);
    m_game->DestroyRuntimeObject(object->GetID(), false, true);
    for (const GamePlayer* user : users) EXPECT_FALSE(user->GetSoundSourceObject());
}

TEST_F(GameTest, AGroupGoesWithItsMembers) {
    m_game->Run();
    const auto model =
        Ref<ObjectModel>::Adopt(ObjectModel::GetFactory()->CreateObjectModel(Object::kTypeGroup));
    const auto member = Ref<Object>::Adopt(Object::GetFactory()->CreateObject(Object::kTypeDummy, 0));
    model->GetDefaultObject()->GetGroupAttributes()->AddSubObject(member, false, 0);
    for (const bool recursive : {true, false}) {
        // Members are numbered, too.
        const Ref<Object> group = m_game->CreateRuntimeObject(model, Game::kNextRuntimeObjectID);
        const Ref<Object> next = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
        const uint32_t id = group->GetID();
        const Ref<Object> copy = m_game->GetObject(id + 1, 0);
        ASSERT_TRUE(copy);
        EXPECT_EQ(copy->GetParent(), group);
        EXPECT_EQ(next->GetID(), id + 2);

        EnterScene("Level")->AddObject(group);
        m_game->DestroyRuntimeObject(id, true, recursive);
        EXPECT_TRUE(m_game->GetObject(id, 0));
        RunFrame();
        EXPECT_FALSE(m_game->GetObject(id, 0));
        EXPECT_FALSE(group->GetScene());
        EXPECT_FALSE(copy->GetParent());
        EXPECT_EQ(m_game->GetObject(id + 1, 0), recursive ? nullptr : copy.Get());
        EXPECT_EQ(copy->GetScene() != nullptr, !recursive);
    }
}

TEST_F(GameTest, TheUserHasItsOwnObjectsInEachScene) {
    const auto createModel = [](const char* name, uint32_t types) {
        const auto model = Ref<ObjectModel>::Adopt(ObjectModel::GetFactory()->CreateObjectModel(types));
        model->SetName(name);
        return model;
    };
    const Ref<ObjectModel> body = createModel("Body", Object::kTypeDummy);
    const Ref<ObjectModel> eye = createModel("Eye", Object::kTypeCamera);
    m_game->GetContent().playerMainModels = {"Body", "Eye"};
    m_game->Run();
    const GamePlayer* user = m_game->GetCurrentPlayer();
    Scene* scene = EnterScene("Level");
    const Ref<Object> object = user->GetMainObject();
    ASSERT_TRUE(object);
    EXPECT_EQ(object->GetModel(), body);
    EXPECT_EQ(object->GetScene(), scene);
    EXPECT_EQ(user->GetMainCamera()->GetModel(), eye);
    RunFrame();
    EXPECT_EQ(scene->GetActiveCamera(), user->GetMainCamera());

    EnterScene("Other");
    EXPECT_FALSE(scene->GetActiveCamera());
    scene = m_game->GetCurrentPlayerScene();
    EXPECT_EQ(user->GetMainObject()->GetScene(), scene);
    RunFrame();
    EXPECT_FALSE(object->GetScene());

    // Without a camera of its own, the user has that of the scene.
    m_game->GetContent().playerMainModels = {};
    Object* camera = m_game->GetReferencedScene("Level")->CreateObject(Object::kTypeCamera);
    m_game->GetReferencedScene("Level")->SetActiveCamera(camera);
    EnterScene("Level");
    EXPECT_EQ(user->GetMainCamera(), camera);
    EXPECT_FALSE(user->GetMainObject());
}

TEST_F(GameTest, EachGameHasItsOwnOptions) {
    m_game->Run();
    GFXDevice& device = *GFXDevice::GetInstance();
    device.EditCapabilities().maxAnisotropy = 16;
    m_game->SetOption(kOptionViewportRotation, 1, true);
    m_game->SetOption(kOptionTexturesAnisotropyLevel, 16, true);
    m_game->Stop();
    GameFactory* games = Kernel::GetInstance()->GetGameFactory();
    auto next = Ref<Game>::Adopt(games->CreateGame("Next"));
    next->Run();
    EXPECT_FALSE(device.GetViewportRotation().IsOnItsSide());
    EXPECT_EQ(device.GetAnisotropyLevel(), 1u);

    // A game that ends may still ask its host for something.
    bool isKnown = true;
    next->GetHostCallbacks().playExternalOverlayMovie = [](const String&) { return true; };
    next->GetHostCallbacks().stopOverlayMovie = [&] { isKnown = games->GetGames().GetCount() > 1; };
    next->PlayOverlayExternalMovie("Film.ogg");
    next = nullptr;
    EXPECT_FALSE(isKnown);
}

TEST_F(GameTest, OptionsReachTheirParts) {
    m_game->Run();
    const auto get = [&](uint32_t option, uint32_t value) {
        m_game->SetOption(option, value, true);
        return m_game->GetRenderingOptions();
    };
    EXPECT_EQ(m_game->GetRenderingOptions(), RenderingOptions());
    // A menu may write back what it has read.
    for (uint32_t option = kOptionDynamicShadowsBufferCount; option <= kOptionHardwareOcclusion; ++option)
        EXPECT_EQ(get(option, m_game->GetOption(option)), RenderingOptions()) << option;
    const struct {
        bool shadows, soft;
        uint8_t cascades, samples;
    } qualities[] = {{false, true, 2, 0}, {true, false, 3, 0}, {true, true, 3, 0},
                     {true, true, 4, 0},  {true, true, 4, 4},  {true, true, 4, 8}};
    for (uint32_t quality = 0; quality < std::size(qualities); ++quality) {
        const RenderingOptions options = get(kOptionDynamicShadowsQuality, quality);
        EXPECT_EQ(options.shadows, qualities[quality].shadows);
        EXPECT_EQ(options.softShadows, qualities[quality].soft);
        EXPECT_EQ(options.shadowCascadeCount, qualities[quality].cascades);
        EXPECT_EQ(options.shadowSampleCount, qualities[quality].samples);
    }
    Testing::LogCapture log;
    EXPECT_FALSE(get(kOptionDynamicShadowsBufferCount, 1).cascadedShadows);
    EXPECT_EQ(get(kOptionDynamicShadowsBufferCount, 5).shadowCascadeCount, 1);
    EXPECT_EQ(m_game->GetOption(kOptionDynamicShadowsBufferCount), 1u);
    EXPECT_EQ(get(kOptionDynamicShadowsBufferSize, 4096).shadowMapSize, 4096);
    EXPECT_EQ(get(kOptionDynamicShadowsBufferSize, 1000).shadowMapSize, 4096);
    EXPECT_EQ(log.Take().size(), 2u);
    EXPECT_FALSE(get(kOptionHardwareOcclusion, 0).occlusionCulling);

    GFXDevice& device = *GFXDevice::GetInstance();
    device.EditCapabilities().maxAnisotropy = 8;
    for (const auto& [level, most] : {std::pair(4u, 4u), {5, 4}, {16, 8}}) {
        m_game->SetOption(kOptionTexturesAnisotropyLevel, level, true);
        EXPECT_EQ(device.GetAnisotropyLevel(), most);
    }

    uint32_t told = 0;
    m_game->GetHostCallbacks().option = [&](uint32_t option, uint32_t value) { told = option * 100 + value; };
    m_game->SetOption(kOptionFullscreen, 1, false);
    EXPECT_EQ(told, 0u);
    EXPECT_EQ(m_game->GetOption(kOptionTerrainsQuality), 4u) << "land begins at its best";
    m_game->SetOption(kOptionTerrainsQuality, 3, true);
    EXPECT_EQ(told, 903u);
    EXPECT_EQ(m_game->GetOption(kOptionTerrainsQuality), 3u);
    m_game->SetOption(64, 1, true);
    EXPECT_EQ(told, 903u);
    EXPECT_EQ(m_game->GetOption(64), 0u);
}

}  // namespace Corvane::EngineCore
