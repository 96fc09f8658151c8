#include "EngineCore/HighLevel/Services/LocationManager.h"

#include "Platform/Host/Host.h"

namespace Corvane::EngineCore {

bool LocationManager::IsSupported() {
    if (!m_isSupported) m_isSupported = Host::IsLocationSupported();
    return *m_isSupported;
}

bool LocationManager::Enable(bool& wanted, bool other, bool enabled) {
    if (wanted == enabled) return wanted;
    // One tracking serves both.
    const bool isTracking = other || Host::EnableLocationTracking(enabled);
    return wanted = enabled && isTracking;
}

void LocationManager::Update() {
    if (!m_locationEnabled && !m_headingEnabled) return;
    Host::Location location;
    if (!Host::GetLocation(location)) return;
    m_latitude = location.latitude;
    m_longitude = location.longitude;
    m_altitude = location.altitude;
    m_heading = location.heading;
}

void LocationManager::Reset() {
    Host::EnableLocationTracking(false);
    *this = {};
}

}  // namespace Corvane::EngineCore
