#pragma once

#include <optional>

#include "EngineCore/LowLevel/Core/Memory.h"

namespace Corvane::EngineCore {

/// Where the device is, while somebody wants to know.
class LocationManager : public Allocated<Memory::kGeneral> {
public:
    /// One service knows both.
    bool IsSupported();
    bool IsLocationEnabled() const { return m_locationEnabled; }
    bool IsHeadingEnabled() const { return m_headingEnabled; }
    bool EnableLocation(bool enabled) { return Enable(m_locationEnabled, m_headingEnabled, enabled); }
    bool EnableHeading(bool enabled) { return Enable(m_headingEnabled, m_locationEnabled, enabled); }

    float GetLatitude() const { return m_latitude; }
    float GetLongitude() const { return m_longitude; }
    float GetAltitude() const { return m_altitude; }
    /// -1 while unknown.
    float GetHeading() const { return m_heading; }
    float GetTrueHeading() const { return m_heading; }

    /// Once per kernel frame.
    void Update();
    /// Nobody wants to know any more, and the last place is forgotten.
    void Reset();

private:
    static bool Enable(bool& wanted, bool other, bool enabled);

    /// Asked once.
    std::optional<bool> m_isSupported;
    bool m_locationEnabled = false;
    bool m_headingEnabled = false;
    float m_latitude = 0;
    float m_longitude = 0;
    float m_altitude = 0;
    float m_heading = -1;
};

}  // namespace Corvane::EngineCore
