#include "EngineCore/HighLevel/Services/EngineServices.h"

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

/// Whether the host offers a service; logs the warning when it doesn't.
template <typename Service>
bool Has(const Service& service, const char* warning) {
    if (!service) Log::Warning(Log::kGeneral, warning);
    return bool(service);
}

constexpr const char* kNoOpenURL = "OpenURL system not available...";
constexpr const char* kNoInstall = "Pack install system not available...";
constexpr const char* kNoNetwork = "Networking system not available...";

}  // namespace

void EngineServices::OpenURL(const String& url, const String& target) {
    if (Has(m_host.openURL, kNoOpenURL)) m_host.openURL(url, target);
}

void EngineServices::Install(const String& packURI) {
    // The cache names the file after its address.
    if (Has(m_host.addCacheFile, kNoInstall)) m_host.addCacheFile(String(), packURI, String(), false);
}

bool EngineServices::IsInstalled(const String& packURI) {
    return GetInstallationStatus(packURI) >= 1;
}

float EngineServices::GetInstallationStatus(const String& packURI) {
    return Has(m_host.getCacheFileStatus, kNoInstall) ? m_host.getCacheFileStatus(packURI) : 0;
}

bool EngineServices::Launch(const String& packURI, const String& configURI) {
    return Has(m_host.launchPack, kNoInstall) && m_host.launchPack(packURI, configURI);
}

void EngineServices::RefreshEditorUI() {
    if (m_host.refreshEditorUI) m_host.refreshEditorUI();
}

void EngineServices::NetworkAuthenticate(const String& url, const String& login, const String& password) {
    if (!Has(m_host.networkAuthenticate, kNoNetwork)) return;
    m_networkInfos->status = NetworkInfos::kPending;
    m_host.networkAuthenticate(url, login, password);
}

void EngineServices::NetworkDisconnect() {
    if (!Has(m_host.networkDisconnect, kNoNetwork)) return;
    m_networkInfos->status = NetworkInfos::kIdle;
    m_host.networkDisconnect();
}

void EngineServices::NetworkCreateHost(uint16_t port) {
    if (!Has(m_host.networkCreateHost, kNoNetwork)) return;
    m_networkInfos->status = NetworkInfos::kPending;
    m_host.networkCreateHost(port);
}

void EngineServices::NetworkSearchLANServer(uint16_t port) {
    if (Has(m_host.networkSearchLANServer, kNoNetwork)) m_host.networkSearchLANServer(port);
}

}  // namespace Corvane::EngineCore
