#include "Platform/EngineScope.h"

#include <SDL.h>

#include <utility>

namespace Corvane {

namespace {

/// The program's locale, but for numbers, which scripts write with a point.
locale_t GetEngineLocale() {
    static const locale_t s_locale = newlocale(LC_NUMERIC_MASK, "C", duplocale(LC_GLOBAL_LOCALE));
    return s_locale;
}

}  // namespace

Surroundings Surroundings::Get() {
    return {SDL_GL_GetCurrentWindow(), SDL_GL_GetCurrentContext(), uselocale(nullptr)};
}

void Surroundings::Apply() const {
    if (context != SDL_GL_GetCurrentContext() || window != SDL_GL_GetCurrentWindow())
        SDL_GL_MakeCurrent(window, context);
    uselocale(locale);
}

EngineScope::EngineScope() : m_outer(std::exchange(t_host, &m_host)) {
    Enter(m_host);
}

void EngineScope::Enter(const Surroundings& host) {
    Surroundings engine = host;
    engine.locale = GetEngineLocale();
    if (s_context) {
        engine.window = s_window;
        engine.context = s_context;
    }
    engine.Apply();
}

EngineScope::~EngineScope() {
    m_host.Apply();
    t_host = m_outer;
}

void EngineScope::TakeContext() {
    s_window = SDL_GL_GetCurrentWindow();
    s_context = SDL_GL_GetCurrentContext();
}

bool EngineScope::IsNew(const void* window) {
    // Between two frames the program may draw elsewhere.
    const bool isCurrent = SDL_GL_GetCurrentWindow() == window;
    return window != s_window || (isCurrent && SDL_GL_GetCurrentContext() != s_context);
}

HostScope::HostScope() : m_host(std::exchange(EngineScope::t_host, nullptr)) {
    if (m_host) m_host->Apply();
}

HostScope::~HostScope() {
    EngineScope::t_host = m_host;
    if (!m_host) return;
    // What was there before may have ended.
    *m_host = Surroundings::Get();
    EngineScope::Enter(*m_host);
}

}  // namespace Corvane
