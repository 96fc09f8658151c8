#pragma once

#include <cstdint>
#include <memory>

struct SDL_Window;

namespace Corvane::Host {

/// A window with a current OpenGL ES 2.0 context. With SDL's "offscreen" video driver it draws without a
/// display.
class Window {
public:
    /// Null, with the reason in `SDL_GetError`, when there is no window or no context.
    static std::unique_ptr<Window> Open(const char* title, int width, int height);
    Window(const Window&) = delete;
    Window& operator=(const Window&) = delete;
    ~Window();

    /// The size of the drawing surface in pixels.
    int GetWidth() const;
    int GetHeight() const;
    SDL_Window* GetSDLWindow() const { return m_window; }

private:
    Window(SDL_Window* window, void* context) : m_window(window), m_context(context) {}
    static std::unique_ptr<Window> OpenBest(const char* title, int width, int height);

    SDL_Window* m_window;
    void* m_context;
};

}  // namespace Corvane::Host
