#pragma once

#include <condition_variable>
#include <optional>
#include <variant>

#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Core/Thread.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Core/Vector3.h"
#include "EngineCore/LowLevel/Core/Vector4.h"

namespace Corvane::EngineCore {

/// Zones of the camera's picture, and what trackers find in them. It runs while there are zones; any thread
/// may call it.
class DVProcessorThread : public Thread {
public:
    /// Trackers have types from 1 to this; a zone has at most one of each.
    static constexpr uint8_t kTypeCount = 5;

    struct Tracker {
        bool isStarted = false;
        bool isPaused = false;
        bool isReady = false;
        /// A number for type 2; 2 of them for type 3, 4 for type 4, and 3 for types 1 and 5.
        std::variant<float, Vector2, Vector3, Vector4> value;
    };
    struct Zone {
        Vector2 position;
        Vector2 size;
        std::optional<Tracker> trackers[kTypeCount];
    };
    using Zones = StringHashTable<Zone>;

    DVProcessorThread() { SetName("DVProcessorThread"); }
    ~DVProcessorThread() override { Stop(); }

    // These answer whether they could.

    bool AddZone(const String& name, const Vector2& position, const Vector2& size);
    bool RemoveZone(const String& name);
    void RemoveAllZones();
    bool AddZoneTracker(const String& name, uint8_t type);
    bool RemoveZoneTracker(const String& name, uint8_t type);
    bool StartZoneTracker(const String& name, uint8_t type) {
        return Set(name, type, &Tracker::isStarted, true);
    }
    bool PauseZoneTracker(const String& name, uint8_t type) {
        return Set(name, type, &Tracker::isPaused, true);
    }
    bool ResumeZoneTracker(const String& name, uint8_t type) {
        return Set(name, type, &Tracker::isPaused, false);
    }
    bool StopZoneTracker(const String& name, uint8_t type) {
        return Set(name, type, &Tracker::isStarted, false) && Set(name, type, &Tracker::isPaused, false);
    }

    bool IsZoneTrackerStarted(const String& name, uint8_t type) {
        return Is(name, type, &Tracker::isStarted);
    }
    bool IsZoneTrackerPaused(const String& name, uint8_t type) { return Is(name, type, &Tracker::isPaused); }
    bool IsZoneTrackerReady(const String& name, uint8_t type) { return Is(name, type, &Tracker::isReady); }
    /// False, without a change, while there is no value, and when it is of another kind.
    template <typename T>
    bool GetZoneTrackerValue(const String& name, uint8_t type, T& value) {
        std::lock_guard lock(m_mutex);
        const Tracker* tracker = Find(name, type);
        const T* found = tracker && tracker->isReady ? std::get_if<T>(&tracker->value) : nullptr;
        if (found) value = *found;
        return found != nullptr;
    }

    void Pause(bool paused);
    /// Returns when it has ended. The next new zone starts it again.
    void Stop();

protected:
    /// Gives trackers their values, and says which are ready. The picture has the bytes R, G, B, A, and the
    /// bottom row first. There is no tracker yet that finds anything.
    virtual void RunOneFrame(uint16_t, uint16_t, const uint8_t*, Zones&) {}

private:
    void Run() override;
    /// Shows the analysis the camera's newest picture, if there is one.
    void Analyse(Zones& zones);
    void TakeValues(const Zones& zones);

    // Under the lock. Null when there is none.
    std::optional<Tracker>* FindPlace(const String& name, uint8_t type);
    Tracker* Find(const String& name, uint8_t type);

    bool Set(const String& name, uint8_t type, bool Tracker::*flag, bool value);
    bool Is(const String& name, uint8_t type, bool Tracker::*flag);

    Buffer m_image;
    /// Guards what follows.
    Mutex m_mutex;
    std::condition_variable m_wake;
    bool m_isStopping = false;
    bool m_isPaused = false;
    Zones m_zones;
};

}  // namespace Corvane::EngineCore
