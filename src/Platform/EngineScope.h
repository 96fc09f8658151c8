#pragma once

#include <locale.h>

struct SDL_Window;

namespace Corvane {

/// What a thread keeps for whoever runs on it: the place that the GL draws to, and the language of numbers.
struct Surroundings {
    static Surroundings Get();
    void Apply() const;

    SDL_Window* window;
    void* context;
    locale_t locale;
};

/// Around the engine's work for a program that may draw and speak otherwise. The program finds its own
/// surroundings again afterwards.
class EngineScope {
public:
    EngineScope();
    ~EngineScope();
    EngineScope(const EngineScope&) = delete;
    EngineScope& operator=(const EngineScope&) = delete;

    /// From now on the engine draws to what the GL draws to now.
    static void TakeContext();
    /// From now on it has nothing of its own to draw to.
    static void ForgetContext() { s_window = nullptr, s_context = nullptr; }
    /// Whether a window is another place to draw to than the engine's.
    static bool IsNew(const void* window);

private:
    friend class HostScope;

    static void Enter(const Surroundings& host);

    static inline SDL_Window* s_window = nullptr;
    static inline void* s_context = nullptr;
    /// Of the program; null outside of the engine's work.
    static inline thread_local Surroundings* t_host = nullptr;

    Surroundings m_host = Surroundings::Get();
    Surroundings* const m_outer;
};

/// Around the program's work in the middle of the engine's. It may take the game to another window meanwhile.
class HostScope {
public:
    HostScope();
    ~HostScope();
    HostScope(const HostScope&) = delete;
    HostScope& operator=(const HostScope&) = delete;

private:
    Surroundings* const m_host;
};

}  // namespace Corvane
