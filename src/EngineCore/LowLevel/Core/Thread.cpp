#include "EngineCore/LowLevel/Core/Thread.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <thread>

namespace Corvane::EngineCore {

bool Thread::Start() {
    if (m_running.exchange(true)) return true;

    const auto run = [](void* self) -> void* {
        Thread* thread = static_cast<Thread*>(self);
        thread->Run();
        // The last touch: from here on, the object may be gone.
        thread->m_running = false;
        return nullptr;
    };
    pthread_t thread;
    if (pthread_create(&thread, nullptr, run, this) != 0) {
        m_running = false;
        return false;
    }
    // The system knows the first 15 characters only.
    pthread_setname_np(thread, StaticString<16>(m_name.GetText()).GetText());
    pthread_detach(thread);
    return true;
}

void Thread::Wait() const {
    while (m_running) Sleep(10);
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
