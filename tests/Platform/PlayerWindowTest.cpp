#include "Platform/PlayerWindow.h"

#include <SDL.h>

#include "ClientCore/Engine/ClientEngine.h"
#include "tests/Support/GLTest.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane {

namespace {

class PlayerWindowTest : public Testing::GLTest {
protected:
    PlayerWindowTest() {
        m_client.Init(m_folder.GetPath().c_str());
        std::unique_ptr<Host::Window> window = Host::Window::Open("Player", 64, 48);
        m_id = SDL_GetWindowID(window->GetSDLWindow());
        m_window = std::make_unique<PlayerWindow>(m_client, std::move(window));
    }
    ~PlayerWindowTest() override {
        m_client.Shutdown();
        m_window.reset();
        SDL_GL_MakeCurrent(GetWindow()->GetSDLWindow(), m_testContext);
    }

    static void Push(uint8_t windowEvent, uint32_t window) {
        SDL_Event event = {};
        event.window.type = SDL_WINDOWEVENT;
        event.window.event = windowEvent;
        event.window.windowID = window;
        SDL_PushEvent(&event);
    }

    /// A pack comes slowly.
    class SlowCache : public ClientCore::CacheService {
        void InitGame(const EngineCore::String&) override {}
        void SetClearCacheOnQuit(bool) override {}
        void UseW3CValidation(bool) override {}
        void CleanCache(bool) override {}
        void RequestPack(const EngineCore::String&) override {}
        float GetCacheFileProgress(const EngineCore::String&) override { return 0.6f; }
        EngineCore::String GetCacheFileLocalPath(const EngineCore::String&) override { return {}; }
        uint32_t GetCacheFileHeaderSize(const EngineCore::String&) override { return 0; }
    };

    SDL_GLContext m_testContext = GetWindow() ? SDL_GL_GetCurrentContext() : nullptr;
    const Testing::TemporaryFolder m_folder;
    ClientCore::ClientEngine m_client;
    uint32_t m_id = 0;
    std::unique_ptr<PlayerWindow> m_window;
};

}  // namespace

TEST_F(PlayerWindowTest, LeavesTheHostItsOwnWindow) {
    const uint32_t hostWindow = SDL_GetWindowID(GetWindow()->GetSDLWindow());
    SDL_FlushEvents(SDL_FIRSTEVENT, SDL_LASTEVENT);
    Push(SDL_WINDOWEVENT_CLOSE, hostWindow);
    Push(SDL_WINDOWEVENT_EXPOSED, m_id);
    m_window->Update();
    EXPECT_FALSE(m_client.IsStopped());
    SDL_Event event;
    ASSERT_TRUE(SDL_PollEvent(&event));
    EXPECT_EQ(event.window.windowID, hostWindow);
    EXPECT_FALSE(SDL_PollEvent(&event)) << "The window's own events went past the player";

    Push(SDL_WINDOWEVENT_CLOSE, m_id);
    m_window->Update();
    EXPECT_TRUE(m_client.IsStopped());
    // The next game finds its window as it was.
    m_client.LoadPack("x.qmk", "", "");
    m_window->Update();
    EXPECT_FALSE(m_client.IsStopped());
}

TEST_F(PlayerWindowTest, ShowsHowMuchOfAPackHasCome) {
    m_client.Shutdown();
    ClientCore::ClientEngine::SetCacheCreator(
        [](ClientCore::NetworkService*) -> ClientCore::CacheService* { return new SlowCache; });
    m_client.Init(m_folder.GetPath().c_str());
    ClientCore::ClientEngine::SetCacheCreator(nullptr);
    m_client.LoadPack("http://h/a.qmk", "", "");
    m_client.RunOneFrame();
    m_window->Update();
    const Testing::Picture picture = ReadPixels(0, 0, 64, 48);
    Save(picture);
    const int top = 23;
    EXPECT_GT(picture.At(32, top) >> 24, 200u);
    EXPECT_LT(picture.At(40, top) >> 24, 100u);
    EXPECT_GT(picture.At(40, top) >> 24, 0u);
    EXPECT_EQ(picture.At(50, top) >> 24, 0u);
}

}  // namespace Corvane
