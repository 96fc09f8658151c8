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
            for (uint32_t i = 0; i < zones.GetCount(); ++i) {
                Zone* zone = m_zones.Get(zones.GetKeyAt(i));
                if (!zone) continue;
                std::copy(std::begin(zones.GetValueAt(i).values), std::end(zones.GetValueAt(i).values),
                          zone->values);
                zone->ready = zones.GetValueAt(i).ready & zone->trackers;
            }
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

bool DVProcessorThread::AddZone(const String& name, const Vector2& position, const Vector2& size) {
    Zone zone;
    zone.position = position;
    zone.size = size;
    {
        std::lock_guard lock(m_mutex);
        if (!m_zones.Add(name, zone)) return false;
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

DVProcessorThread::Zone* DVProcessorThread::Find(const String& name, uint8_t type) {
    return type >= 1 && type <= kTypeCount ? m_zones.Get(name) : nullptr;
}

bool DVProcessorThread::AddZoneTracker(const String& name, uint8_t type) {
    std::lock_guard lock(m_mutex);
    Zone* zone = Find(name, type);
    if (!zone || zone->trackers & 1 << type) return false;
    zone->trackers |= 1 << type;
    return true;
}

bool DVProcessorThread::RemoveZoneTracker(const String& name, uint8_t type) {
    std::lock_guard lock(m_mutex);
    Zone* zone = Find(name, type);
    if (!zone || !(zone->trackers & 1 << type)) return false;
    for (const Bits bits : {&Zone::trackers, &Zone::started, &Zone::paused, &Zone::ready})
        zone->*bits &= ~(1 << type);
    zone->values[type] = {};
    return true;
}

bool DVProcessorThread::SetBit(const String& name, uint8_t type, Bits bits, bool value) {
    std::lock_guard lock(m_mutex);
    Zone* zone = Find(name, type);
    if (!zone || !(zone->trackers & 1 << type)) return false;
    zone->*bits = uint8_t(value ? zone->*bits | 1 << type : zone->*bits & ~(1 << type));
    return true;
}

bool DVProcessorThread::GetBit(const String& name, uint8_t type, Bits bits) {
    std::lock_guard lock(m_mutex);
    const Zone* zone = Find(name, type);
    return zone && zone->*bits & 1 << type;
}

bool DVProcessorThread::GetValue(const String& name, uint8_t type, Vector4& value) {
    std::lock_guard lock(m_mutex);
    const Zone* zone = Find(name, type);
    if (!zone || !(zone->ready & 1 << type)) return false;
    value = zone->values[type];
    return true;
}

bool DVProcessorThread::GetZoneTrackerValue(const String& name, uint8_t type, float& value) {
    Vector4 found;
    if (type != 2 || !GetValue(name, type, found)) return false;
    value = found.x;
    return true;
}

bool DVProcessorThread::GetZoneTrackerValue(const String& name, uint8_t type, Vector2& value) {
    Vector4 found;
    if (type != 3 || !GetValue(name, type, found)) return false;
    value = {found.x, found.y};
    return true;
}

bool DVProcessorThread::GetZoneTrackerValue(const String& name, uint8_t type, Vector3& value) {
    Vector4 found;
    if ((type != 1 && type != 5) || !GetValue(name, type, found)) return false;
    value = {found.x, found.y, found.z};
    return true;
}

bool DVProcessorThread::GetZoneTrackerValue(const String& name, uint8_t type, Vector4& value) {
    return type == 4 && GetValue(name, type, value);
}

}  // namespace Corvane::EngineCore
