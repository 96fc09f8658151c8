#include "Platform/PlayerWindow.h"

#include <SDL.h>

#include <utility>

#include "ClientCore/Engine/ClientEngine.h"

namespace Corvane {

PlayerWindow::PlayerWindow(ClientCore::ClientEngine& client, std::unique_ptr<Host::Window> window)
    : m_client(client), m_window(std::move(window)) {
    // A watch sees every event, whoever takes it from the queue.
    SDL_AddEventWatch(NoteEvent, this);
    Update();
}

PlayerWindow::~PlayerWindow() {
    SDL_DelEventWatch(NoteEvent, this);
}

void PlayerWindow::Update() {
    // What no device took in the last frame is for nobody.
    SDL_FlushEvents(SDL_FIRSTEVENT, SDL_LASTEVENT);
    SDL_PumpEvents();
    if (m_isClosed) m_client.Stop();
    if (std::exchange(m_isPaused, m_isMinimized) != m_isMinimized) m_client.Pause(m_isMinimized);

    // A device without keys shows some while text is entered.
    const bool needsKeyboard = m_client.IsVirtualKeyboardNeeded();
    if (SDL_HasScreenKeyboardSupport() && needsKeyboard != bool(SDL_IsTextInputActive()))
        needsKeyboard ? SDL_StartTextInput() : SDL_StopTextInput();

    const int width = m_window->GetWidth(), height = m_window->GetHeight();
    if (width == m_width && height == m_height) return;
    m_width = width;
    m_height = height;
    m_client.SetGraphicContainer({m_window->GetSDLWindow(), 0, 0, width, height});
    m_client.SetInputContainer({m_window->GetSDLWindow(), 0, 0, width, height});
}

int PlayerWindow::NoteEvent(void* self, SDL_Event* event) {
    auto& window = *static_cast<PlayerWindow*>(self);
    if (event->type == SDL_QUIT) window.m_isClosed = true;
    if (event->type != SDL_WINDOWEVENT) return 0;
    if (event->window.event == SDL_WINDOWEVENT_MINIMIZED) window.m_isMinimized = true;
    if (event->window.event == SDL_WINDOWEVENT_RESTORED) window.m_isMinimized = false;
    return 0;
}

}  // namespace Corvane
