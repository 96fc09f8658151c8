#include "EngineCore/LowLevel/Video/DVProcessorThread.h"

#include <chrono>

#include "EngineCore/LowLevel/Video/VIDDevice.h"

namespace Corvane::EngineCore {

void DVProcessorThread::Pause(bool paused) {
    std::lock_guard lock(m_mutex);
    m_isPaused = paused;
}

void DVProcessorThread::Stop() {
    {
        std::lock_guard lock(m_mutex);
        m_isStopping = true;
    }
    m_wake.notify_all();
    Wait();
    std::lock_guard lock(m_mutex);
    m_isStopping = false;
}

void DVProcessorThread::Run() {
    constexpr std::chrono::milliseconds kPeriod(150);
    std::unique_lock<std::mutex> lock(m_mutex);
    while (!m_isStopping && !m_zones.IsEmpty()) {
        if (!m_isPaused) {
            // Nobody who asks for a value waits for an analysis.
            Zones zones = m_zones;
            lock.unlock();
            Analyse(zones);
            lock.lock();
            TakeValues(zones);
        }
        m_wake.wait_for(lock, kPeriod, [this] { return m_isStopping; });
    }
}

void DVProcessorThread::Analyse(Zones& zones) {
    VIDDevice* device = VIDDevice::GetInstance();
    uint16_t width, height;
    if (device && device->CaptureGetImageSize(width, height) &&
        m_image.SetDataSize(uint32_t(width) * height * 4) &&
        device->CaptureGetImageData({m_image.GetData(), m_image.GetSize()}))
        RunOneFrame(width, height, m_image.GetData(), zones);
}

void DVProcessorThread::TakeValues(const Zones& zones) {
    for (uint32_t i = 0; i < zones.GetCount(); ++i) {
        for (uint8_t type = 1; type <= kTypeCount; ++type) {
            const std::optional<Tracker>& source = zones.GetValueAt(i).trackers[type - 1];
            Tracker* tracker = source ? Find(zones.GetKeyAt(i), type) : nullptr;
            if (!tracker) continue;
            tracker->value = source->value;
            tracker->isReady = source->isReady;
        }
    }
}

bool DVProcessorThread::AddZone(const String& name, const Vector2& position, const Vector2& size) {
    {
        std::lock_guard lock(m_mutex);
        if (!m_zones.Add(name, {position, size, {}})) return false;
    }
    return Start();
}

bool DVProcessorThread::RemoveZone(const String& name) {
    std::lock_guard lock(m_mutex);
    return m_zones.Remove(name);
}

void DVProcessorThread::RemoveAllZones() {
    std::lock_guard lock(m_mutex);
    m_zones.RemoveAll(true);
}

bool DVProcessorThread::AddZoneTracker(const String& name, uint8_t type) {
    std::lock_guard lock(m_mutex);
    std::optional<Tracker>* place = FindPlace(name, type);
    if (!place || *place) return false;
    *place = Tracker();
    return true;
}

bool DVProcessorThread::RemoveZoneTracker(const String& name, uint8_t type) {
    std::lock_guard lock(m_mutex);
    if (!Find(name, type)) return false;
    FindPlace(name, type)->reset();
    return true;
}

std::optional<DVProcessorThread::Tracker>* DVProcessorThread::FindPlace(const String& name, uint8_t type) {
    Zone* zone = m_zones.Get(name);
    return zone && type >= 1 && type <= kTypeCount ? &zone->trackers[type - 1] : nullptr;
}

DVProcessorThread::Tracker* DVProcessorThread::Find(const String& name, uint8_t type) {
    std::optional<Tracker>* place = FindPlace(name, type);
    return place && *place ? &**place : nullptr;
}

bool DVProcessorThread::Set(const String& name, uint8_t type, bool Tracker::*flag, bool value) {
    std::lock_guard lock(m_mutex);
    Tracker* tracker = Find(name, type);
    if (tracker) tracker->*flag = value;
    return tracker != nullptr;
}

bool DVProcessorThread::Is(const String& name, uint8_t type, bool Tracker::*flag) {
    std::lock_guard lock(m_mutex);
    const Tracker* tracker = Find(name, type);
    return tracker && tracker->*flag;
}

}  // namespace Corvane::EngineCore
