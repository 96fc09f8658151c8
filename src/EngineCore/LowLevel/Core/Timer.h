#pragma once

#include <chrono>

namespace Corvane::EngineCore {

class Timer {
public:
    void Reset() {
        m_start = Clock::now();
        m_elapsed = 0;
    }
    void Update() { m_elapsed = std::chrono::duration<double>(Clock::now() - m_start).count(); }
    /// Seconds between the last `Reset` and the last `Update`.
    double GetElapsed() const { return m_elapsed; }

private:
    /// Steady: a change of the system's date must not move a game's time.
    using Clock = std::chrono::steady_clock;

    Clock::time_point m_start = Clock::now();
    double m_elapsed = 0;
};

}  // namespace Corvane::EngineCore
