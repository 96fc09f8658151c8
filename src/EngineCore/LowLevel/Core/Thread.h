#pragma once

#include <atomic>
#include <mutex>

#include "EngineCore/LowLevel/Core/StaticString.h"

namespace Corvane::EngineCore {

/// A detached system thread. A class whose `Run` uses its own members calls `Wait` in its destructor.
class Thread {
public:
    /// Not recursive. Works with std::lock_guard.
    class Mutex : public std::mutex {
    public:
        void Lock() { lock(); }
        void Unlock() { unlock(); }
        bool TryLock() { return try_lock(); }
    };

    Thread() = default;
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;
    virtual ~Thread() = default;

    /// False when the system gives no thread. A running thread stays as it is.
    bool Start();
    bool IsRunning() const { return m_running; }
    /// Sleeps in steps of 10 ms while the thread runs.
    void Wait() const;

    void SetName(const char* name);
    /// From -1 to 1; recorded only.
    void SetPriority(float priority);
    float GetPriority() const { return m_priority; }

    static void Sleep(unsigned milliseconds);

protected:
    virtual void Run() = 0;

private:
    std::atomic<bool> m_running = false;
    float m_priority = 0;
    StaticString<64> m_name;
};

}  // namespace Corvane::EngineCore
