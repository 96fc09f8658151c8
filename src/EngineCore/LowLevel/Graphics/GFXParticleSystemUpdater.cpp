#include "EngineCore/LowLevel/Graphics/GFXParticleSystemUpdater.h"

#include "EngineCore/LowLevel/Graphics/GFXParticleSystemInstance.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint32_t kCapacity = 256;
/// As many particles take longer than to wake a thread and to wait for it. So does any surface.
constexpr uint32_t kMinWork = 10'000;

}  // namespace

GFXParticleSystemUpdater::GFXParticleSystemUpdater() {
    SetName("GFXParticleSystemUpdaterThread");
    s_instance = this;
}

GFXParticleSystemUpdater::~GFXParticleSystemUpdater() {
    {
        std::lock_guard lock(m_lock);
        m_mustStop = true;
    }
    m_wake.notify_one();
    Wait();
    s_instance = nullptr;
}

bool GFXParticleSystemUpdater::PushParticleSystem(GFXParticleSystemInstance* instance, float seconds) {
    if (!m_isOpen) return false;
    std::lock_guard lock(m_lock);
    if (m_queue.GetCount() == kCapacity || !m_queue.Reserve(kCapacity)) return false;
    m_queue.Add({instance, seconds});
    m_work += instance->GetIsosurface() ? kMinWork : instance->GetParticles().GetCount();
    return true;
}

void GFXParticleSystemUpdater::RemoveParticleSystem(const GFXParticleSystemInstance* instance) {
    std::lock_guard lock(m_lock);
    for (ParticleSystemInfo& info : m_queue) {
        if (info.instance == instance) info.instance = nullptr;
    }
}

void GFXParticleSystemUpdater::Flush() {
    std::unique_lock<std::mutex> lock(m_lock);
    // Each update is done by one thread.
    m_needsHelp = m_queue.GetCount() > 1 && m_work >= kMinWork && (IsRunning() || Start());
    if (m_needsHelp) m_wake.notify_one();
    UpdateAll(lock);
    m_rest.wait(lock, [this] { return !m_isHelping; });
    m_queue.RemoveAll(false);
    m_next = m_work = 0;
    m_isOpen = m_needsHelp = false;
}

void GFXParticleSystemUpdater::Run() {
    std::unique_lock<std::mutex> lock(m_lock);
    while (!m_mustStop) {
        if (m_needsHelp && !IsDone()) {
            m_isHelping = true;
            UpdateAll(lock);
            m_isHelping = false;
            m_rest.notify_one();
        }
        m_wake.wait(lock, [this] { return m_mustStop || (m_needsHelp && !IsDone()); });
    }
}

void GFXParticleSystemUpdater::UpdateAll(std::unique_lock<std::mutex>& lock) {
    while (!IsDone()) {
        const ParticleSystemInfo info = m_queue[m_next++];
        lock.unlock();
        if (info.instance) info.instance->UpdateParticles(info.seconds);
        lock.lock();
    }
}

}  // namespace Corvane::EngineCore
