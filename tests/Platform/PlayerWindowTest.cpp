#include "Platform/PlayerWindow.h"

#include <SDL.h>

#include <chrono>
#include <thread>

#include "ClientCore/Engine/ClientEngine.h"
#include "tests/Support/GLTest.h"
#include "tests/Support/TemporaryFolder.h"
#include "tests/Support/WebServer.h"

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

TEST_F(PlayerWindowTest, ShowsHowMuchOfAPackHasCome) {
    // The rest never comes.
    const Testing::WebServer server([](const Testing::WebServer::Request& request) {
        const char* length = request.Begins("GET /known") ? "Content-Length: 10\r\n" : "";
        return std::string("HTTP/1.1 200 OK\r\n") + length + "\r\n123456";
    });
    constexpr struct {
        const char* path;
        float progress;
    } kCases[] = {{"/unknown.qmk", 0}, {"/known.qmk", 0.6f}};
    for (const auto& test : kCases) {
        m_client.LoadPack(server.GetURL(test.path).c_str(), "", "");
        // The second one doesn't wait for the first.
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
        do {
            m_client.RunOneFrame();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        } while (m_client.GetLoadingProgress() < test.progress && std::chrono::steady_clock::now() < end);
        m_window->Update();
        const Testing::Picture picture = ReadPixels(0, 0, 64, 48);
        Save(picture, test.progress > 0 ? "" : "Unknown");
        const int top = 23;
        EXPECT_EQ(picture.At(32, top) >> 24 > 200, test.progress > 0) << test.path;
        EXPECT_LT(picture.At(40, top) >> 24, 100u);
        EXPECT_GT(picture.At(40, top) >> 24, 0u);
        EXPECT_EQ(picture.At(50, top) >> 24, 0u);
    }
}

}  // namespace Corvane
