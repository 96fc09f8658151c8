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

}  // namespace Corvane
