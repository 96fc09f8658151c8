#pragma once

#include <memory>

#include "Platform/Host/Window.h"

union SDL_Event;

namespace Corvane {

namespace ClientCore {
class ClientEngine;
}

/// The player's own window. The client plays in it, pauses while it is minimised, and stops when it is
/// closed. Until there is a game, it shows how much of the pack has been downloaded.
class PlayerWindow {
public:
    PlayerWindow(ClientCore::ClientEngine& client, std::unique_ptr<Host::Window> window);
    PlayerWindow(const PlayerWindow&) = delete;
    PlayerWindow& operator=(const PlayerWindow&) = delete;
    ~PlayerWindow();

    /// Before the client's frame.
    void Update();
    /// The user needn't see how long the game takes to end.
    void Hide();

private:
    void ShowProgress(float progress) const;
    /// 0 for an event that belongs to no window.
    static uint32_t GetWindowID(const SDL_Event& event);
    bool IsOurs(const SDL_Event& event) const;
    static int IsStillWanted(void* self, SDL_Event* event);
    /// May be called in the middle of the client's frame, so it only takes notes.
    static int NoteEvent(void* self, SDL_Event* event);

    ClientCore::ClientEngine& m_client;
    const std::unique_ptr<Host::Window> m_window;
    int m_width = 0;
    int m_height = 0;
    bool m_isPaused = false;
    bool m_isMinimized = false;
    bool m_isClosed = false;
};

}  // namespace Corvane
