#pragma once

#include <condition_variable>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Thread.h"

namespace Corvane::EngineCore {

class GFXParticleSystemInstance;

/// Lets a second thread help with many particles.
///
/// While the objects of a scene have their frame, their emitters only queue. At its end, when no script runs
/// and nothing comes or goes, both threads go through the queue until it is empty.
class GFXParticleSystemUpdater final : public Allocated<Memory::kMeshes>, public Thread {
public:
    GFXParticleSystemUpdater();
    ~GFXParticleSystemUpdater() override;

    /// Null while the engine isn't running.
    static GFXParticleSystemUpdater* GetInstance() { return s_instance; }

    /// Emitters can queue as long as it lives; then the queue is flushed.
    class Frame {
    public:
        Frame() {
            if (s_instance) s_instance->m_isOpen = true;
        }
        Frame(const Frame&) = delete;
        Frame& operator=(const Frame&) = delete;
        ~Frame() {
            if (s_instance) s_instance->Flush();
        }
    };

    /// False when the emitter must do its update itself: there is no frame, or no room.
    bool PushParticleSystem(GFXParticleSystemInstance* instance, float seconds);
    /// For one that has queued and can't wait for its turn.
    void RemoveParticleSystem(const GFXParticleSystemInstance* instance);

private:
    struct ParticleSystemInfo {
        GFXParticleSystemInstance* instance;  ///< null when it was removed
        float seconds;
    };

    void Run() override;
    void Flush();
    bool IsDone() const { return m_next == m_queue.GetCount(); }
    /// The lock is open during each update.
    void UpdateAll(std::unique_lock<std::mutex>& lock);

    static inline GFXParticleSystemUpdater* s_instance = nullptr;

    bool m_isOpen = false;
    /// In particles.
    uint32_t m_work = 0;

    /// Guards what follows.
    Mutex m_lock;
    std::condition_variable m_wake;
    std::condition_variable m_rest;
    Array<ParticleSystemInfo> m_queue;
    uint32_t m_next = 0;
    bool m_needsHelp = false;
    bool m_isHelping = false;
    bool m_mustStop = false;
};

}  // namespace Corvane::EngineCore
