#pragma once

#include <SDL.h>

#include <cstdint>
#include <cstdio>

namespace Corvane::Testing {

/// Events as SDL makes them for a window, which come out of its queue and pass its watches.
class InputEvents {
public:
    explicit InputEvents(SDL_Window* window) : m_windowID(SDL_GetWindowID(window)) {}
    explicit InputEvents(uint32_t windowID) : m_windowID(windowID) {}
    /// Nobody takes them here.
    ~InputEvents() { SDL_FlushEvents(SDL_FIRSTEVENT, SDL_LASTEVENT); }

    void MoveMouse(int x, int y, uint32_t which = 0, int moveX = 0) const {
        SDL_Event event = Create(SDL_MOUSEMOTION);
        event.motion = {event.type, 0, m_windowID, which, 0, x, y, moveX, 0};
        SDL_PushEvent(&event);
    }
    void ChangeWindow(SDL_WindowEventID change) const {
        SDL_Event event = Create(SDL_WINDOWEVENT);
        event.window.windowID = m_windowID;
        event.window.event = uint8_t(change);
        SDL_PushEvent(&event);
    }
    void SetMouseButton(bool isDown, int x, int y, uint8_t button = SDL_BUTTON_LEFT) const {
        SDL_Event event = Create(isDown ? SDL_MOUSEBUTTONDOWN : SDL_MOUSEBUTTONUP);
        event.button = {event.type, 0, m_windowID, 0, button, isDown, 1, 0, x, y};
        SDL_PushEvent(&event);
    }
    void Click(int x, int y) const {
        SetMouseButton(true, x, y);
        SetMouseButton(false, x, y);
    }
    void TurnWheel(int clicks) const {
        SDL_Event event = Create(SDL_MOUSEWHEEL);
        event.wheel.windowID = m_windowID;
        event.wheel.y = clicks;
        SDL_PushEvent(&event);
    }

    /// `x` and `y` are fractions of the window.
    void MoveFinger(uint32_t type, int64_t id, float x, float y) const {
        SDL_Event event = Create(type);
        event.tfinger = {type, 0, 1, id, x, y, 0, 0, 1, m_windowID};
        SDL_PushEvent(&event);
    }

    /// With the text that a press may give. Without a symbol, the keyboard is an American one.
    void SetKey(bool isDown, SDL_Scancode scancode, const char* text = nullptr,
                SDL_Keycode symbol = SDLK_UNKNOWN) const {
        SDL_Event event = Create(isDown ? SDL_KEYDOWN : SDL_KEYUP);
        event.key.windowID = m_windowID;
        event.key.keysym.scancode = scancode;
        event.key.keysym.sym = symbol ? symbol : SDL_GetKeyFromScancode(scancode);
        SDL_PushEvent(&event);
        if (text) Type(text);
    }
    void Type(const char* text) const {
        SDL_Event event = Create(SDL_TEXTINPUT);
        event.text.windowID = m_windowID;
        std::snprintf(event.text.text, sizeof event.text.text, "%s", text);
        SDL_PushEvent(&event);
    }

private:
    static SDL_Event Create(uint32_t type) {
        SDL_Event event = {};
        event.type = type;
        return event;
    }

    const uint32_t m_windowID;
};

}  // namespace Corvane::Testing
