#include "Platform/Host/Window.h"

#include <SDL.h>
#include <dlfcn.h>
#include <link.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

namespace Corvane::Host {

namespace {

struct BufferBits {
    int color;
    int depth;
    int stencil;
};

/// Asks SDL for contexts of our kind. The program around may have asked for another kind for windows of its
/// own, and finds its wishes again afterwards.
class ContextWishes {
public:
    ContextWishes() {
        for (Wish& wish : m_wishes) {
            int former = 0;
            SDL_GL_GetAttribute(wish.attribute, &former);
            SDL_GL_SetAttribute(wish.attribute, std::exchange(wish.value, former));
        }
    }
    ~ContextWishes() {
        for (const Wish& wish : m_wishes) SDL_GL_SetAttribute(wish.attribute, wish.value);
    }
    ContextWishes(const ContextWishes&) = delete;
    ContextWishes& operator=(const ContextWishes&) = delete;

private:
    struct Wish {
        SDL_GLattr attribute;
        int value;
    };

    Wish m_wishes[6] = {
        {SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_ES},
        {SDL_GL_CONTEXT_MAJOR_VERSION, 2},
        {SDL_GL_CONTEXT_MINOR_VERSION, 0},
        {SDL_GL_CONTEXT_FLAGS, 0},
        {SDL_GL_SHARE_WITH_CURRENT_CONTEXT, 0},
        {SDL_GL_FRAMEBUFFER_SRGB_CAPABLE, 0},
    };
};

/// Whether there is no display. SDL tells of a screen all the same, which no window has to fit.
bool IsOffscreen() {
    return !std::strcmp(SDL_GetCurrentVideoDriver(), "offscreen");
}

SDL_Window* CreateWindowFor(const BufferBits& bits, const char* title, int width, int height) {
    SDL_GL_SetAttribute(SDL_GL_DOUBLEBUFFER, 1);
    SDL_GL_SetAttribute(SDL_GL_RED_SIZE, bits.color);
    SDL_GL_SetAttribute(SDL_GL_GREEN_SIZE, bits.color);
    SDL_GL_SetAttribute(SDL_GL_BLUE_SIZE, bits.color);
    SDL_GL_SetAttribute(SDL_GL_DEPTH_SIZE, bits.depth);
    SDL_GL_SetAttribute(SDL_GL_STENCIL_SIZE, bits.stencil);
    // With its borders, a window as large as the screen would reach beyond it.
    SDL_Rect screen;
    const bool fits = IsOffscreen() || SDL_GetDisplayUsableBounds(0, &screen) != 0 ||
                      (width < screen.w && height < screen.h);
    // Nobody maximizes it where there is no window manager.
    if (!fits) {
        width = std::min(width, screen.w);
        height = std::min(height, screen.h);
    }
    return SDL_CreateWindow(title, SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED, width, height,
                            SDL_WINDOW_OPENGL | SDL_WINDOW_RESIZABLE | (fits ? 0 : SDL_WINDOW_MAXIMIZED));
}

/// GL drivers keep memory until the program ends. Unloaded with the window, they would lose it.
void KeepDriversLoaded() {
    std::vector<std::string> drivers;
    dl_iterate_phdr(
        [](dl_phdr_info* library, size_t, void* drivers) {
            const bool isDriver =
                std::strstr(library->dlpi_name, "libEGL") || std::strstr(library->dlpi_name, "_dri.so");
            if (isDriver) static_cast<std::vector<std::string>*>(drivers)->push_back(library->dlpi_name);
            return 0;
        },
        &drivers);
    for (const std::string& driver : drivers) dlopen(driver.c_str(), RTLD_LAZY | RTLD_NODELETE);
}

}  // namespace

std::unique_ptr<Window> Window::Open(const char* title, int width, int height) {
    // Left alone, SDL keeps the screen awake; that is for the game to ask.
    SDL_SetHint(SDL_HINT_VIDEO_ALLOW_SCREENSAVER, "1");
    const bool isFirst = !SDL_WasInit(SDL_INIT_VIDEO);
    if (SDL_InitSubSystem(SDL_INIT_VIDEO) != 0) return nullptr;
    // SDL takes this driver where it finds no display, and nobody would ever see the game.
    if (isFirst && !SDL_GetHint(SDL_HINT_VIDEODRIVER) && IsOffscreen()) {
        SDL_QuitSubSystem(SDL_INIT_VIDEO);
        SDL_SetError("There is no display");
        return nullptr;
    }

    std::unique_ptr<Window> window = OpenBest(title, width, height);
    if (!window) SDL_QuitSubSystem(SDL_INIT_VIDEO);
    return window;
}

std::unique_ptr<Window> Window::OpenBest(const char* title, int width, int height) {
    const ContextWishes wishes;
    // SDL takes the format nearest to the wish, so the best one comes first.
    constexpr BufferBits kWishes[] = {{8, 24, 8}, {8, 16, 8}, {5, 16, 0}};
    for (const BufferBits& bits : kWishes) {
        SDL_Window* window = CreateWindowFor(bits, title, width, height);
        if (!window) continue;
        if (void* context = SDL_GL_CreateContext(window)) {
            KeepDriversLoaded();
            SDL_GL_SetSwapInterval(1);
            return std::unique_ptr<Window>(new Window(window, context));
        }
        SDL_DestroyWindow(window);
    }
    return nullptr;
}

Window::~Window() {
    SDL_GL_DeleteContext(m_context);
    SDL_DestroyWindow(m_window);
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
}

int Window::GetWidth() const {
    int width = 0;
    SDL_GL_GetDrawableSize(m_window, &width, nullptr);
    return width;
}

int Window::GetHeight() const {
    int height = 0;
    SDL_GL_GetDrawableSize(m_window, nullptr, &height);
    return height;
}

}  // namespace Corvane::Host
