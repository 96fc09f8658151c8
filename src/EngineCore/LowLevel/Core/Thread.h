#pragma once

#include <pthread.h>

#include <atomic>
#include <cstdint>
#include <mutex>

#include "EngineCore/LowLevel/Core/StaticString.h"

namespace Corvane::EngineCore {

/// A system thread. A class whose `Run` uses its own members calls `Wait` in its destructor.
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
    virtual ~Thread() { Wait(); }

    /// Makes the thread run; false when the system gives none. `Run` sees all that was done before: when it
    /// is under way, and may have looked for work the last time, it runs once more afterwards.
    bool Start();
    bool IsRunning() const { return m_starts != 0; }
    /// Returns as soon as the thread has ended.
    void Wait();

    void SetName(const char* name);
    /// From -1 to 1; recorded only.
    void SetPriority(float priority);
    float GetPriority() const { return m_priority; }

    static void Sleep(unsigned milliseconds);

protected:
    virtual void Run() = 0;

private:
    void RunForEachStart();
    void Join();

    /// Those that no finished run has seen; the thread ends with the last.
    std::atomic<uint32_t> m_starts = 0;
    /// Guards the system's thread, which remains to be joined when it has ended.
    std::mutex m_threadMutex;
    pthread_t m_thread = {};
    bool m_hasThread = false;
    float m_priority = 0;
    StaticString<64> m_name;
};

}  // namespace Corvane::EngineCore
