#pragma once

#include <condition_variable>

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
    /// A zone has at most one tracker of each type, which are 1 to `kTypeCount`. In the bit sets, each type
    /// has the bit of its number.
    static constexpr uint8_t kTypeCount = 5;
    struct Zone {
        Vector2 position;
        Vector2 size;
        uint8_t trackers = 0;
        uint8_t started = 0;
        uint8_t paused = 0;
        uint8_t ready = 0;
        /// By type. Each uses as many numbers as its value has.
        Vector4 values[kTypeCount + 1];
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
        return SetBit(name, type, &Zone::started, true);
    }
    bool PauseZoneTracker(const String& name, uint8_t type) {
        return SetBit(name, type, &Zone::paused, true);
    }
    bool ResumeZoneTracker(const String& name, uint8_t type) {
        return SetBit(name, type, &Zone::paused, false);
    }
    bool StopZoneTracker(const String& name, uint8_t type) {
        return SetBit(name, type, &Zone::started, false) && SetBit(name, type, &Zone::paused, false);
    }

    bool IsZoneTrackerStarted(const String& name, uint8_t type) { return GetBit(name, type, &Zone::started); }
    bool IsZoneTrackerPaused(const String& name, uint8_t type) { return GetBit(name, type, &Zone::paused); }
    bool IsZoneTrackerReady(const String& name, uint8_t type) { return GetBit(name, type, &Zone::ready); }

    // False, without a change, while there is no value, and for types with other values.

    bool GetZoneTrackerValue(const String& name, uint8_t type, float& value);    ///< of type 2
    bool GetZoneTrackerValue(const String& name, uint8_t type, Vector2& value);  ///< of type 3
    bool GetZoneTrackerValue(const String& name, uint8_t type, Vector3& value);  ///< of types 1 and 5
    bool GetZoneTrackerValue(const String& name, uint8_t type, Vector4& value);  ///< of type 4

    void Pause(bool paused);
    /// Returns when it has ended. The next new zone starts it again.
    void Stop();

protected:
    /// Fills in the values of trackers, and says which are ready. The picture has the bytes R, G, B, A. There
    /// is no tracker yet that finds anything.
    virtual void RunOneFrame(uint16_t, uint16_t, const uint8_t*, Zones&) {}

private:
    using Bits = uint8_t Zone::*;

    void Run() override;
    /// Shows the analysis the camera's newest picture, if there is one.
    void Analyse(Zones& zones);
    /// Null when there is no such zone or type.
    Zone* Find(const String& name, uint8_t type);
    bool SetBit(const String& name, uint8_t type, Bits bits, bool value);
    bool GetBit(const String& name, uint8_t type, Bits bits);
    bool GetValue(const String& name, uint8_t type, Vector4& value);

    Buffer m_image;
    /// Guards what follows.
    Mutex m_mutex;
    std::condition_variable m_wake;
    bool m_isStopping = false;
    bool m_isPaused = false;
    Zones m_zones;
};

}  // namespace Corvane::EngineCore
