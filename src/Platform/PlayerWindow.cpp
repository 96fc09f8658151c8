#include "Platform/PlayerWindow.h"

#include <GLES2/gl2.h>
#include <SDL.h>

#include <algorithm>
#include <csignal>
#include <utility>

#include "ClientCore/Engine/ClientEngine.h"
#include "EngineCore/HighLevel/AI/ScriptWatch.h"

namespace Corvane {

namespace {

/// By which the system, or a user at a terminal, ends a program. The last one comes when the terminal closes.
constexpr int kSignals[] = {SIGINT, SIGTERM, SIGHUP};
/// How often the program was asked to end since the last frame.
volatile std::sig_atomic_t s_requestCount = 0;

void NoteSignal(int signal) {
    // A script that never ends would keep the next frame from coming.
    EngineCore::ScriptWatch::EndLongRuns(true);
    // Something else does. One request alone may arrive twice.
    if (s_requestCount == 2) {
        std::signal(signal, SIG_DFL);
        std::raise(signal);
    }
    s_requestCount = s_requestCount + 1;
}

/// Leaves those alone that somebody else listens to.
void ReplaceSignalHandler(void (*old)(int), void (*handler)(int)) {
    for (const int signal : kSignals) {
        struct sigaction action;
        if (sigaction(signal, nullptr, &action) == 0 && action.sa_handler == old)
            std::signal(signal, handler);
    }
}

}  // namespace

PlayerWindow::PlayerWindow(ClientCore::ClientEngine& client, std::unique_ptr<Host::Window> window)
    : m_client(client), m_window(std::move(window)) {
    // A watch sees every event, whoever takes it from the queue.
    SDL_AddEventWatch(NoteEvent, this);
    ReplaceSignalHandler(SIG_DFL, NoteSignal);
    Update();
}

PlayerWindow::~PlayerWindow() {
    ReplaceSignalHandler(NoteSignal, SIG_DFL);
    EngineCore::ScriptWatch::EndLongRuns(false);
    SDL_DelEventWatch(NoteEvent, this);
}

void PlayerWindow::Update() {
    // The devices have seen the window's events as they came. The others are the program's, if it takes them.
    SDL_FilterEvents(IsStillWanted, this);
    SDL_PumpEvents();
    // A game that begins afterwards may take its time again.
    EngineCore::ScriptWatch::EndLongRuns(s_requestCount > 0);
    if (s_requestCount > 0) m_isClosed = true;
    s_requestCount = 0;
    if (std::exchange(m_isClosed, false)) m_client.Stop();
    if (std::exchange(m_isPaused, m_isMinimized) != m_isMinimized)
        m_client.Pause(m_isMinimized, ClientCore::ClientEngine::kMinimizedWindow);

    // A device without keys shows some while text is entered.
    const bool needsKeyboard = m_client.IsVirtualKeyboardNeeded();
    if (SDL_HasScreenKeyboardSupport() && needsKeyboard != bool(SDL_IsTextInputActive()))
        needsKeyboard ? SDL_StartTextInput() : SDL_StopTextInput();

    const float progress = m_client.GetGame() ? 1 : m_client.GetLoadingProgress();
    if (progress < 1) ShowProgress(progress);

    SDL_Window* window = m_window->GetSDLWindow();
    m_client.SetFocusedWindow(window == SDL_GetKeyboardFocus() ? window : nullptr);
    const int width = m_window->GetWidth(), height = m_window->GetHeight();
    if (width == m_width && height == m_height) return;
    const bool isNew = m_width == 0;
    m_width = width;
    m_height = height;
    m_client.SetGraphicContainer({window, 0, 0, width, height});
    // A program that has taken mouse and keys away keeps them.
    if (isNew || m_client.GetInputContainer().window == window)
        m_client.SetInputContainer({window, 0, 0, width, height});
}

void PlayerWindow::Hide() {
    SDL_HideWindow(m_window->GetSDLWindow());
}

void PlayerWindow::ShowProgress(float progress) const {
    const auto fill = [](int x, int y, int width, int height, float brightness) {
        glScissor(x, y, width, height);
        glClearColor(brightness, brightness, brightness, 1);
        glClear(GL_COLOR_BUFFER_BIT);
    };
    const int width = m_window->GetWidth(), height = m_window->GetHeight();
    const int length = width / 3, thickness = std::max(height / 120, 3);
    const int x = (width - length) / 2, y = (height - thickness) / 2;
    glEnable(GL_SCISSOR_TEST);
    fill(0, 0, width, height, 0);
    fill(x, y, length, thickness, 0.25f);
    fill(x, y, int(float(length) * progress), thickness, 0.9f);
    glDisable(GL_SCISSOR_TEST);
    SDL_GL_SwapWindow(m_window->GetSDLWindow());
}

uint32_t PlayerWindow::GetWindowID(const SDL_Event& event) {
    switch (event.type) {
        case SDL_WINDOWEVENT:
            return event.window.windowID;
        case SDL_KEYDOWN:
        case SDL_KEYUP:
            return event.key.windowID;
        case SDL_TEXTINPUT:
            return event.text.windowID;
        case SDL_TEXTEDITING:
            return event.edit.windowID;
        case SDL_MOUSEMOTION:
            return event.motion.windowID;
        case SDL_MOUSEBUTTONDOWN:
        case SDL_MOUSEBUTTONUP:
            return event.button.windowID;
        case SDL_MOUSEWHEEL:
            return event.wheel.windowID;
        case SDL_FINGERDOWN:
        case SDL_FINGERUP:
        case SDL_FINGERMOTION:
            return event.tfinger.windowID;
        default:
            return 0;
    }
}

bool PlayerWindow::IsOurs(const SDL_Event& event) const {
    return GetWindowID(event) == SDL_GetWindowID(m_window->GetSDLWindow());
}

int PlayerWindow::IsStillWanted(void* self, SDL_Event* event) {
    constexpr uint32_t kPatience = 1000;  // milliseconds
    const bool isOld = SDL_GetTicks() - event->common.timestamp > kPatience;
    return !isOld && !static_cast<PlayerWindow*>(self)->IsOurs(*event);
}

int PlayerWindow::NoteEvent(void* self, SDL_Event* event) {
    auto& window = *static_cast<PlayerWindow*>(self);
    if (event->type == SDL_QUIT) window.m_isClosed = true;
    if (event->type != SDL_WINDOWEVENT || !window.IsOurs(*event)) return 0;
    if (event->window.event == SDL_WINDOWEVENT_CLOSE) window.m_isClosed = true;
    if (event->window.event == SDL_WINDOWEVENT_MINIMIZED) window.m_isMinimized = true;
    if (event->window.event == SDL_WINDOWEVENT_RESTORED) window.m_isMinimized = false;
    return 0;
}

}  // namespace Corvane
