#include "EngineCore/LowLevel/Core/Thread.h"

#include <algorithm>
#include <chrono>
#include <thread>

namespace Corvane::EngineCore {

bool Thread::Start() {
    if (m_starts.fetch_add(1) != 0) return true;

    std::lock_guard lock(m_threadMutex);
    Join();
    const auto run = [](void* self) -> void* {
        static_cast<Thread*>(self)->RunForEachStart();
        return nullptr;
    };
    m_hasThread = pthread_create(&m_thread, nullptr, run, this) == 0;
    if (!m_hasThread) {
        m_starts = 0;
        return false;
    }
    // The system knows the first 15 characters only.
    pthread_setname_np(m_thread, StaticString<16>(m_name.GetText()).GetText());
    return true;
}

void Thread::RunForEachStart() {
    uint32_t seen;
    do {
        seen = m_starts;
        Run();
    } while (m_starts.fetch_sub(seen) != seen);
}

void Thread::Wait() {
    std::lock_guard lock(m_threadMutex);
    Join();
}

void Thread::Join() {
    if (m_hasThread) pthread_join(m_thread, nullptr);
    m_hasThread = false;
}

void Thread::SetName(const char* name) {
    m_name = name;
}

void Thread::SetPriority(float priority) {
    m_priority = std::clamp(priority, -1.0f, 1.0f);
}

void Thread::Sleep(unsigned milliseconds) {
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

}  // namespace Corvane::EngineCore
