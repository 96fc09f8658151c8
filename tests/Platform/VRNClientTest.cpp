#include "Platform/VRNClient.h"

#include <SDL.h>

#include <algorithm>
#include <filesystem>
#include <set>

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/Kernel/Kernel.h"
#include "EngineCore/LowLevel/Input/INPDevice.h"
#include "Platform/EngineScope.h"
#include "tests/Support/GLTest.h"
#include "tests/Support/InputEvents.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane {

namespace {

/// A program that has a window and a context of its own, and embeds the player.
class VRNClientTest : public Testing::GLTest {
protected:
    void SetUp() override {
        GLTest::SetUp();
        EXPECT_TRUE(VRNClient_Init((m_folder / "data").c_str()));
    }
    void TearDown() override {
        VRNClient_Shutdown();
        if (m_context) SDL_GL_MakeCurrent(GetWindow()->GetSDLWindow(), m_context);
        GLTest::TearDown();
    }

    /// Whether the sample game shows in the current context.
    static bool HasPicture() {
        const Testing::Picture picture = ReadPixels();
        return std::set<uint32_t>(picture.pixels.begin(), picture.pixels.end()).size() > 100;
    }
    static void Run(int frames) {
        for (; frames > 0; --frames) VRNClient_RunOneFrame();
    }

    const Testing::TemporaryFolder m_folder;
    const SDL_GLContext m_context = GetWindow() ? SDL_GL_GetCurrentContext() : nullptr;
};

}  // namespace

TEST_F(VRNClientTest, LeavesTheProgramItsContext) {
    GLuint texture;
    glGenTextures(1, &texture);
    glBindTexture(GL_TEXTURE_2D, texture);
    glClearColor(0, 1, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    ASSERT_TRUE(VRNClient_OpenWindow("Player", kWidth, kHeight));
    EXPECT_EQ(SDL_GL_GetCurrentContext(), m_context);
    VRNClient_LoadPack(CORVANE_SAMPLE_PACK, nullptr, nullptr);
    Run(20);
    EXPECT_EQ(SDL_GL_GetCurrentContext(), m_context);
    EXPECT_TRUE(IsColor(ReadPixels(), 0x00FF00FF));
    VRNClient_Shutdown();
    EXPECT_EQ(SDL_GL_GetCurrentContext(), m_context);
    EXPECT_TRUE(glIsTexture(texture));
    glDeleteTextures(1, &texture);
}

TEST_F(VRNClientTest, HidesItsWindowBeforeTheGameEnds) {
    ASSERT_TRUE(VRNClient_OpenWindow("Player", kWidth, kHeight));
    // It is the last one that was opened.
    struct Notes {
        SDL_Window* window = nullptr;
        std::set<bool> wasShown;
    } notes;
    for (uint32_t id = SDL_GetWindowID(GetWindow()->GetSDLWindow()) + 1; !notes.window; ++id)
        notes.window = SDL_GetWindowFromID(id);
    VRNClient_LoadPack(CORVANE_SAMPLE_PACK, nullptr, nullptr);
    Run(5);
    const auto note = [](int, const char*, void* userData) {
        auto& [window, wasShown] = *static_cast<Notes*>(userData);
        wasShown.insert(SDL_GetWindowFlags(window) & SDL_WINDOW_SHOWN);
    };
    VRNClient_SetLogCallback(note, &notes);
    VRNClient_Shutdown();
    EXPECT_EQ(notes.wasShown, std::set<bool>{false});
}

TEST_F(VRNClientTest, TheProgramMayTakeMouseAndKeysAway) {
    ASSERT_TRUE(VRNClient_OpenWindow("Player", kWidth, kHeight));
    const EngineCore::INPDevice& device = *EngineCore::INPDevice::GetInstance();
    EXPECT_TRUE(device.IsMouseHandled());
    VRNClient_SetInputContainer(nullptr, 0, 0, 0, 0);
    VRNClient_RunOneFrame();
    EXPECT_FALSE(device.IsMouseHandled());
    // They don't come back with another size.
    VRNClient_SetFullscreen(true);
    VRNClient_RunOneFrame();
    EXPECT_FALSE(device.IsMouseHandled());
}

TEST_F(VRNClientTest, TheProgramMayTakeMouseAndKeysToAnotherWindow) {
    ASSERT_TRUE(VRNClient_OpenWindow("Player", kWidth, kHeight));
    VRNClient_SetInputContainer(GetWindow()->GetSDLWindow(), 0, 0, kWidth, kHeight);
    // They don't come back with another size.
    VRNClient_SetFullscreen(true);
    VRNClient_RunOneFrame();
    Testing::InputEvents(GetWindow()->GetSDLWindow()).SetKey(true, SDL_SCANCODE_A);
    EXPECT_TRUE(EngineCore::INPDevice::GetInstance()->PeekNextKeyboardEvent());
}

TEST_F(VRNClientTest, AGameMovesToAnotherWindow) {
    const std::unique_ptr<Host::Window> second = Host::Window::Open("Second", kWidth, kHeight);
    const SDL_GLContext secondContext = SDL_GL_GetCurrentContext();
    SDL_GL_MakeCurrent(GetWindow()->GetSDLWindow(), m_context);
    VRNClient_SetGraphicContainer(GetWindow()->GetSDLWindow(), 0, 0, kWidth, kHeight);
    VRNClient_LoadPack(CORVANE_SAMPLE_PACK, nullptr, nullptr);
    Run(20);
    EXPECT_TRUE(HasPicture());

    // What the program has set for its own drawing doesn't cut the game's.
    glEnable(GL_SCISSOR_TEST);
    glScissor(0, 0, 1, 1);
    glClearColor(0, 0, 0, 1);
    SDL_GL_MakeCurrent(second->GetSDLWindow(), secondContext);
    glEnable(GL_SCISSOR_TEST);
    glScissor(0, 0, 1, 1);
    VRNClient_SetGraphicContainer(second->GetSDLWindow(), 0, 0, kWidth, kHeight);
    Run(5);
    EXPECT_TRUE(HasPicture());
    SDL_GL_MakeCurrent(GetWindow()->GetSDLWindow(), m_context);
    glDisable(GL_SCISSOR_TEST);
    VRNClient_Shutdown();
}

TEST_F(VRNClientTest, ACallbackMayMoveTheGame) {
    const std::unique_ptr<Host::Window> first = Host::Window::Open("First", kWidth, kHeight);
    VRNClient_SetGraphicContainer(first->GetSDLWindow(), 0, 0, kWidth, kHeight);
    VRNClient_LoadPack(CORVANE_SAMPLE_PACK, nullptr, nullptr);
    Run(5);
    const auto move = [](const VRNClient_Value*, unsigned, void* context) {
        SDL_GL_MakeCurrent(GetWindow()->GetSDLWindow(), context);
        VRNClient_SetGraphicContainer(GetWindow()->GetSDLWindow(), 0, 0, kWidth, kHeight);
        return true;
    };
    VRNClient_SetEventCallback("Main", "onMove", move, m_context);
    VRNClient_SendEvent("Main", "onMove", nullptr, 0);
    Run(5);
    EXPECT_EQ(SDL_GL_GetCurrentContext(), m_context);
    EXPECT_TRUE(HasPicture());
    VRNClient_Shutdown();
}

TEST_F(VRNClientTest, ABackupIsNotWhereTheGameGoesOnSaving) {
    VRNClient_LoadPack(CORVANE_SAMPLE_PACK, nullptr, nullptr);
    Run(5);
    const EngineCore::Game* game = EngineCore::Kernel::GetInstance()->GetGameFactory()->GetFirstGame();
    ASSERT_TRUE(game && game->GetCurrentPlayer());
    EXPECT_TRUE(VRNClient_SaveEnvironment("backup"));
    EXPECT_EQ(game->GetCurrentPlayer()->GetEnvironmentName(), "Progress");
    EXPECT_TRUE(VRNClient_LoadEnvironment("backup"));
}

TEST_F(VRNClientTest, ArgumentsThatAreNotThereDoNotCount) {
    VRNClient_LoadPack(CORVANE_SAMPLE_PACK, nullptr, nullptr);
    for (int i = 0; i < 3; ++i) VRNClient_RunOneFrame();
    VRNClient_SendEvent("Main", "onNothing", nullptr, 3);
    VRNClient_CallHUDAction("Nothing", nullptr, 3);
    EXPECT_TRUE(VRNClient_RunOneFrame());
}

TEST_F(VRNClientTest, MistakesOfTheProgramLeaveTheGameItsGraphics) {
    if (!GetWindow()) GTEST_SKIP();
    VRNClient_SetGraphicContainer(GetWindow()->GetSDLWindow(), 0, 0, kWidth, kHeight);
    VRNClient_LoadPack(CORVANE_SAMPLE_PACK, nullptr, nullptr);
    for (int i = 0; i < 9; ++i) {
        glEnable(GL_RGB);  // is nothing to enable
        VRNClient_RunOneFrame();
    }
    VRNClient_Shutdown();
    const std::string options = m_folder.Read("data/VRNClient.cfg");
    EXPECT_NE(options.find("RenderLevel=2\nForcedFailsafe=0\n"), std::string::npos) << options;
}

TEST_F(VRNClientTest, LeavesTheProgramItsLanguage) {
    const locale_t own = newlocale(LC_ALL_MASK, "C", nullptr), before = uselocale(own);
    {
        const EngineScope engine;
        EXPECT_NE(uselocale(nullptr), own);
        {
            const HostScope program;
            EXPECT_EQ(uselocale(nullptr), own);
        }
        EXPECT_NE(uselocale(nullptr), own);
    }
    EXPECT_EQ(uselocale(nullptr), own);
    uselocale(before);
    freelocale(own);
}

TEST_F(VRNClientTest, KeepsItsFolderWhenTheProgramGoesToAnother) {
    VRNClient_Shutdown();
    const std::filesystem::path before = std::filesystem::current_path();
    std::filesystem::current_path(m_folder.GetPath());
    EXPECT_TRUE(VRNClient_Init("relative"));
    std::filesystem::current_path(before);
    VRNClient_Shutdown();
    EXPECT_TRUE(std::filesystem::exists(m_folder / "relative/VRNClient.cfg"));
}

}  // namespace Corvane
