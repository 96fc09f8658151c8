#include "EngineCore/Kernel/Kernel.h"

#include <SDL.h>

#include "EngineCore/External/LUA/Lua50.h"
#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Core/SystemUtils.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "tests/Support/FakeParts.h"
#include "tests/Support/GLTest.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {

namespace {

class KernelTest : public Testing::FakeParts, public Testing::GLTest {
protected:
    KernelTest() {
        EXPECT_TRUE(m_kernel->Init(Kernel::Mode::kRuntime));
        m_kernel->SetWorkPath(m_folder.GetPath().c_str());
    }
    ~KernelTest() override {
        m_game = nullptr;
        m_kernel->Shutdown();
    }

    void StartGame() {
        m_game = Ref<Game>::Adopt(m_kernel->GetGameFactory()->CreateGame("Test"));
        m_game->Run();
        TakeNotes();
    }
    bool InitGraphics() {
        return GetWindow() && GFXDevice::GetInstance()->Init({0, 0, kWidth, kHeight, false, GetWindow()});
    }
    std::string RunFrame() {
        m_kernel->RunOneFrame();
        return TakeNotes();
    }

    const Testing::TemporaryFolder m_folder;
    Kernel* const m_kernel = Kernel::GetInstance();
    Ref<Game> m_game;
};

constexpr const char* kGameFrame = "input video hud.input hud sound movie";

}  // namespace

TEST_F(KernelTest, StartsAndEndsItsDevicesInOrder) {
    EXPECT_EQ(TakeNotes(), "input sound movie video camera web");
    EXPECT_FALSE(m_kernel->Init(Kernel::Mode::kEditor));
    EXPECT_EQ(m_kernel->GetMode(), Kernel::Mode::kRuntime);
    m_kernel->Shutdown();
    EXPECT_EQ(TakeNotes(),
              "input.shutdown sound.shutdown movie.shutdown video.shutdown camera.shutdown "
              "web.shutdown");
    EXPECT_FALSE(Resource::GetFactory());
    Math::SetRandomSeed(1);
    const float number = Math::Rand();
    Math::SetRandomSeed(1);
    EXPECT_TRUE(m_kernel->Init(Kernel::Mode::kEditor));
    EXPECT_EQ(m_kernel->GetMode(), Kernel::Mode::kEditor);
    EXPECT_NE(Math::Rand(), number) << "each start has random numbers of its own";
}

TEST_F(KernelTest, RunsWithoutGraphics) {
    StartGame();
    Testing::LogCapture log;
    EXPECT_EQ(RunFrame(), kGameFrame);
    EXPECT_EQ(log.Take().at(0).second, "Kernel::Render ( ) failed : main renderer not set");
    EXPECT_EQ(RunFrame(), kGameFrame);
    EXPECT_TRUE(log.Take().empty());
    EXPECT_FALSE(m_kernel->GetCurrentGame());
    EXPECT_FALSE(m_game->TakeScreenshot("x", false, 0, 0));

    m_game->Pause(true);
    TakeNotes();
    EXPECT_EQ(RunFrame(), "");
    m_game->Pause(false);
    TakeNotes();
    m_kernel->SetWillShutdown();
    EXPECT_EQ(RunFrame(), "");
}

TEST_F(KernelTest, TheScreenSleepsAgainAfterAGame) {
    if (!InitGraphics()) GTEST_SKIP();
    for (const bool isAwake : {true, false}) {
        SystemUtils::SetWakeLock(isAwake);
        EXPECT_EQ(SDL_IsScreenSaverEnabled(), !isAwake);
        m_kernel->ResetDevices();
        EXPECT_TRUE(SDL_IsScreenSaverEnabled());
    }
}

TEST_F(KernelTest, DrawsEachRunningGame) {
    if (!InitGraphics()) GTEST_SKIP();
    TakeNotes();
    m_kernel->Render(true);
    EXPECT_EQ(TakeNotes(), "draw");
    StartGame();
    const std::string frame = kGameFrame;
    EXPECT_EQ(RunFrame(), frame + " draw.hud draw");
    m_game->AddReferencedScene("Level", 0);
    m_game->SetCurrentPlayerScene(m_game->GetReferencedScene("Level"));
    m_game->SetOption(kOptionHardwareOcclusion, 0, true);
    EXPECT_EQ(RunFrame(), frame + " draw.hud draw.scene");
    EXPECT_FALSE(s_renderingOptions.occlusionCulling);

    m_game->SetOption(kOptionStereoscopic3DMode, 2, true);
    m_game->SetOption(kOptionStereoscopic3DSeparation, std::bit_cast<uint32_t>(0.5f), true);
    EXPECT_EQ(RunFrame(), frame + " draw.hud draw.stereo2");
    m_game->SetOption(kOptionRenderingEnabled, 0, true);
    EXPECT_EQ(RunFrame(), frame);
    s_hasMovieEnded = false;
    m_game->PlayOverlayMovie("Intro");
    EXPECT_EQ(RunFrame(), "play:Intro input video hud.cursor hud sound movie draw.movie");
}

// Everything happens in this frame that can happen in one.
TEST_F(KernelTest, AFullFrameRunsInOrder) {
    if (!InitGraphics()) GTEST_SKIP();
    StartGame();
    GamePlayer* user = m_game->GetCurrentPlayer();
    ResourceFactory* resources = Resource::GetFactory();
    lua_State* lua = m_game->GetAIStack()->GetLuaState();
    lua_pushcfunction(lua, [](lua_State* state) {
        Note(lua_tostring(state, 1));
        return 0;
    });
    lua_setglobal(lua, "note");
    const auto createModel = [&](const char* name, std::initializer_list<const char*> handlers) {
        const auto model = Ref<AIModel>::Adopt(
            static_cast<AIModel*>(resources->CreatePersistantResource(Resource::kAIModel, name)));
        for (const char* handler : handlers) {
            const std::string body = std::string("note ( '") + name + "." + handler + "' )";
            model->AddHandler(handler, "", false, "", body.c_str());
        }
        return model;
    };

    // The user is in a scene with an object, and both run scripts.
    user->GetAIController()->AddAIInstance(
        createModel("User", {"onEnterFrame", "onUserEnterSession", "onInput", "onTimer"}));
    for (const char* name : {"Level", "Old", "Next"}) m_game->AddReferencedScene(name, 0);
    Scene* scene = m_game->GetReferencedScene("Level");
    m_game->SetCurrentPlayerScene(scene);
    Object* object = scene->CreateObject(Object::kTypeDummy);
    object->CreateAIController();
    object->GetAIController()->AddAIInstance(createModel("Object", {"onEnterFrame"}));
    RunFrame();

    // The next scene names a texture to preload.
    struct Texture : Resource {
        Texture() : Resource(kTexture) {}
        bool Load() override { return Note("preload"), true; }
        bool FinishLoading() override { return Note("finish"), true; }
    };
    resources->SetCreator(Resource::kTexture, []() -> Resource* { return new Texture; });
    m_folder.Write("Scenes/Next.scn", std::string("\3\0\0\0NcX\x23\x0c\0\0\0\1\0\0\0\1\3\0\0\0Sky", 24));
    EXPECT_TRUE(m_game->StartCurrentPlayerScenePreloading(m_game->GetReferencedScene("Next")));
    const auto pending = Ref<Resource>::Adopt(resources->CreateTemporaryResource(Resource::kTexture));
    resources->AddPendingResource(pending);

    s_hasMovieEnded = false;
    m_game->PlayOverlayMovie("Intro");
    s_hasMovieEnded = true;
    m_game->CreatePlayer(7, false);
    MessageManager& messages = *m_game->GetMessageManager();
    messages.PushMessageArgument("onTimer");
    messages.PostAIMessage(user, "User", MessageManager::kUserEvent, 0);
    const uint32_t id = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID)->GetID();
    m_game->DestroyRuntimeObject(id, true, true);
    m_game->UnloadReferencedScene(m_game->GetReferencedScene("Old")->GetID());
    m_kernel->GetSceneFactory()->SetSceneUnloadedCallback([](const String&) { Note("unload"); });
    TakeNotes();

    const FrameTimer& timer = m_game->GetFrameTimer();
    const float oldTime = timer.GetTotalFrameTime();
    const double oldSwapTime = GFXDevice::GetInstance()->GetTime();
    s_onNote = [&](const std::string& text) {
        if (text == "hud.input") {
            messages.PushMessageArgument("onInput");
            messages.SendAIMessage(user, "User", MessageManager::kUserEvent);
        }
        const bool isDrawing = text.starts_with("draw");
        EXPECT_EQ(m_game->GetObject(id, 0) != nullptr, text != "unload" && text != "finish" && !isDrawing)
            << text;
        EXPECT_EQ(timer.GetTotalFrameTime() > oldTime, isDrawing) << text;
        EXPECT_EQ(GFXDevice::GetInstance()->GetTime() > oldSwapTime, isDrawing) << text;
    };
    EXPECT_EQ(RunFrame(),
              "input video stop hud.input User.onUserEnterSession User.onInput User.onTimer preload "
              "User.onEnterFrame Object.onEnterFrame hud sound movie unload finish draw.hud draw.scene");
    s_onNote = nullptr;
    m_kernel->GetSceneFactory()->SetSceneUnloadedCallback(nullptr);
}

TEST_F(KernelTest, TakesScreenshots) {
    if (!InitGraphics()) GTEST_SKIP();
    StartGame();
    RunFrame();
    String name;
    Buffer image;
    m_game->GetHostCallbacks().screenshot = [&](const String& fileName, const Buffer& data) {
        name = fileName;
        image = data;
        return true;
    };

    // The left half of the frame is red, the right one blue.
    const auto draw = [](int x, float red) {
        glEnable(GL_SCISSOR_TEST);
        glScissor(x, 0, kWidth / 2, kHeight);
        glClearColor(red, 0, 1 - red, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        glDisable(GL_SCISSOR_TEST);
    };
    draw(0, 1);
    draw(kWidth / 2, 0);
    const auto getPixel = [&](uint32_t x, uint32_t y) {
        ImageUtils::Header header;
        Buffer pixels;
        if (!ImageUtils::ReadHeaderInfosTGA(image.GetData(), image.GetSize(), header))
            return std::string("no image");
        pixels.SetDataSize(header.width * header.height * 3);
        ImageUtils::DecompressTGA(image.GetData(), image.GetSize(), header, pixels.GetData());
        const uint8_t* pixel = pixels.GetData() + (y * header.width + x) * 3;
        return std::to_string(header.width) + "x" + std::to_string(header.height) +
               (pixel[0] > 200 ? " red" : "") + (pixel[2] > 200 ? " blue" : "");
    };

    EXPECT_TRUE(m_game->TakeScreenshot("shot", false, 0, 0));
    EXPECT_EQ(name, "shot.tga");
    EXPECT_EQ(getPixel(0, 0), "320x240 red");
    EXPECT_EQ(getPixel(319, 239), "320x240 blue");
    EXPECT_TRUE(m_game->TakeScreenshot("shot.TGA", false, 32, 24));
    EXPECT_EQ(getPixel(31, 0), "32x24 blue");
    // The screen was turned by 90 degrees: what is right on it is up for the user.
    m_game->SetOption(kOptionViewportRotation, 3, true);
    EXPECT_TRUE(m_game->TakeScreenshot("shot", false, 0, 0));
    EXPECT_EQ(getPixel(0, 319), "240x320 blue");
    m_game->SetOption(kOptionViewportRotation, 1, true);
    EXPECT_TRUE(m_game->TakeScreenshot("shot", false, 0, 0));
    EXPECT_EQ(getPixel(0, 319), "240x320 red");
    m_game->SetOption(kOptionViewportRotation, 0, true);

    EXPECT_FALSE(m_game->TakeScreenshot("shot.png", false, 0, 0));
    EXPECT_FALSE(m_game->TakeScreenshot("../shot", false, 0, 0));
    EXPECT_FALSE(m_game->TakeScreenshot("Shot", true, 0, 0));
    m_kernel->GetHostServices().createCacheFile = [&](const String& path, const Buffer& data) {
        name = path;
        image = data;
        return true;
    };
    EXPECT_TRUE(m_game->TakeScreenshot("Shot", true, 0, 0));
    EXPECT_EQ(name, "Resources/Textures/Shot.tga");
    EXPECT_EQ(getPixel(0, 0), "320x240 red");
}

TEST_F(KernelTest, PutsCacheFilesWhereTheGameLooks) {
    String path;
    m_kernel->GetHostServices().getCacheFileStatus = [&](const String& name) {
        path = name;
        return 0.5f;
    };
    const struct {
        String name;
        const char* path;
    } cases[] = {
        {"Sky.tga", "Resources/Textures/Sky.tga"},
        {"Sky.DDS", "Resources/Textures/Sky.dds"},
        {"Space/Sky.tga", "Space/Resources/Textures/Sky.tga"},
        {"Level.scn", "Scenes/Level.scn"},
        {"Space/Ship.mdo", "Space/Models/Ship.mdo"},
        {"More.qmk", "More.qmk"},
        {"temp/1.xml", "temp/1.xml"},
        {m_kernel->GetWorkPath() + "temp/1.xml", "temp/1.xml"},
        {"../Sky.tga", nullptr},
        {"a/../../Sky.tga", nullptr},
        {"/etc/x.xml", nullptr},
        {"Sky", nullptr},
        {".tga", nullptr},
        {"Sky.jpeg", nullptr},
    };
    for (const auto& c : cases) {
        path = "none";
        EXPECT_EQ(m_kernel->GetCacheFileStatus(c.name), c.path ? 0.5f : -1) << c.name.GetText();
        EXPECT_EQ(path, c.path ? c.path : "none");
    }
}

TEST_F(KernelTest, ReadsPropertiesOfCacheFiles) {
    std::filesystem::create_directories(m_folder / "Resources/Textures");
    std::filesystem::copy_file(CORVANE_TEST_DATA "/Images/Baseline.jpg",
                               m_folder / "Resources/Textures/Photo.jpg");
    std::filesystem::copy_file(CORVANE_TEST_DATA "/Images/Plain32.tga",
                               m_folder / "Resources/Textures/Plain.tga");
    m_folder.Write("notes.xml", "12345");
    uint32_t value = 0;
    EXPECT_TRUE(m_kernel->GetCacheFileProperty("notes.xml", Kernel::kSize, value));
    EXPECT_EQ(value, 5u);
    EXPECT_FALSE(m_kernel->GetCacheFileProperty("notes.xml", Kernel::kWidth, value));
    EXPECT_FALSE(m_kernel->GetCacheFileProperty("missing.xml", Kernel::kSize, value));
    for (const char* name : {"Plain.tga", "Photo.jpg"}) {
        value = 0;
        EXPECT_TRUE(m_kernel->GetCacheFileProperty(name, Kernel::kHeight, value));
        EXPECT_GT(value, 0u);
    }
    EXPECT_FALSE(m_kernel->GetCacheFileProperty("Plain.tga", 3, value));
}

TEST_F(KernelTest, AnswersNeutrallyWithoutAHost) {
    const struct {
        const char* warning;
        std::function<bool()> ask;
    } cases[] = {
        {"OpenURL system not available...", [&] { return m_kernel->OpenURL("http://a", ""), false; }},
        {"Pack install system not available...", [&] { return m_kernel->Install("http://a/b.qmk"), false; }},
        {"Pack install system not available...", [&] { return m_kernel->IsInstalled("http://a/b.qmk"); }},
        {"Pack install system not available...", [&] { return m_kernel->Launch("http://a/b.qmk", "none"); }},
        {"Networking system not available...", [&] { return m_kernel->NetworkCreateHost(1), false; }},
        {"Cache system not available...", [&] { return m_kernel->CreateCacheFile("a.xml", Buffer()); }},
        {"Cache system not available...", [&] { return m_kernel->GetCacheFileSendStatus("a.xml") != -1; }},
    };
    for (const auto& c : cases) {
        Testing::LogCapture log;
        EXPECT_FALSE(c.ask());
        const auto lines = log.Take();
        ASSERT_EQ(lines.size(), 1u);
        EXPECT_EQ(lines[0], Testing::LogCapture::Line(Log::kGeneral, c.warning));
    }
    EXPECT_EQ(m_kernel->GetNetworkInfos()->status, 0u);

    m_kernel->GetHostServices().networkAuthenticate = [](const String&, const String&, const String&) {};
    m_kernel->NetworkAuthenticate("http://a", "me", "secret");
    EXPECT_EQ(m_kernel->GetNetworkInfos()->status, 1u);
}

TEST_F(KernelTest, TheInnermostLoadNamesThePack) {
    EXPECT_EQ(m_kernel->GetPackName(), "");
    m_kernel->PushPackName("Outer/");
    m_kernel->PushPackName("Outer/Inner/");
    EXPECT_EQ(m_kernel->GetPackName(), "Outer/Inner/");
    m_kernel->PopPackName();
    EXPECT_EQ(m_kernel->GetPackName(), "Outer/");
    m_kernel->PopPackName();
    m_kernel->PopPackName();
    EXPECT_EQ(m_kernel->GetPackName(), "");
}

}  // namespace Corvane::EngineCore
