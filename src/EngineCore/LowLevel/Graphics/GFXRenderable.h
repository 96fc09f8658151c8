#pragma once

#include <chrono>

namespace Corvane::EngineCore {

/// Remembers when it was last drawn: what nobody sees needs no new pose.
class GFXRenderable {
public:
    using Clock = std::chrono::steady_clock;

    /// Who draws many of them looks at the clock only once.
    void UpdateRenderingTime(Clock::time_point now = Clock::now()) { m_lastRendering = now; }
    /// Seconds since it was drawn, or made.
    float GetLastRenderingTimeDelta() const {
        return std::chrono::duration<float>(Clock::now() - m_lastRendering).count();
    }

private:
    Clock::time_point m_lastRendering = Clock::now();
};

}  // namespace Corvane::EngineCore
