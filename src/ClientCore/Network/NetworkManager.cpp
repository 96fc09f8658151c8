#include "ClientCore/Network/NetworkManager.h"

#include <ifaddrs.h>
#include <netinet/in.h>
#include <unistd.h>

#include <cstdlib>
#include <utility>

#include "ClientCore/Engine/ClientEngine.h"
#include "ClientCore/Game/GameManager.h"
#include "ClientCore/Network/QMBIN/QMBINConnectionManager.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

PeerService::Creator NetworkManager::s_peerCreator = QMBINConnectionManager::Create;

NetworkManager::NetworkManager(GameManager& gameManager)
    : m_gameManager(gameManager), m_infos(*EngineServices::GetInstance()->GetNetworkInfos()) {
    m_peers.reset(s_peerCreator(*this));
    m_gameManager.GetEnvironments().SetServer(&m_environmentServer);

    EngineServices::HostServices& services = EngineServices::GetInstance()->GetHostServices();
    services.networkAuthenticate = [this](const String& url, const String& login, const String& password) {
        Authenticate(url, login, password);
    };
    services.networkDisconnect = [this] { Disconnect(); };
    services.networkSearchLANServer = [this](uint16_t port) { SearchLANServer(port); };
    services.networkCreateHost = [this](uint16_t port) { m_peers->CreateHost(port); };
}

NetworkManager::~NetworkManager() {
    // The last saves would wait for it.
    if (m_login) m_login->Cancel();
    m_environmentServer.Finish();
    EngineServices::HostServices& services = EngineServices::GetInstance()->GetHostServices();
    services.networkAuthenticate = nullptr;
    services.networkDisconnect = nullptr;
    services.networkSearchLANServer = nullptr;
    services.networkCreateHost = nullptr;
    m_gameManager.GetEnvironments().SetServer(nullptr);
}

void NetworkManager::RunOneFrame() {
    m_peers->RunOneFrame();
    m_httpClient.RunOneFrame();
    m_environmentServer.RunOneFrame();
    m_infos.status = m_status;
    UpdateServer();
    UpdateSession();
}

void NetworkManager::UpdateServer() {
    if (m_infos.currentServerStatus == kRequested && m_infos.currentServer != m_currentServer) {
        NetworkInfos::ServerInfos* server = m_infos.servers.Get(m_infos.currentServer);
        if (server && server->host.IsEmpty()) BuildHostName(server->name, server->host, server->port);
        m_infos.currentServer = m_currentServer = server ? m_infos.currentServer : 0;
        m_serverState = server ? kRequested : kNone;
        // The next one may have been asked for already.
        m_currentSession = 0;
        m_sessionState = kNone;
        // A copy, as the links may change the table.
        const NetworkInfos::ServerInfos address = server ? *server : NetworkInfos::ServerInfos();
        m_peers->SetHost(address.host, address.port);
    }
    m_infos.currentServerStatus = m_serverState;
}

void NetworkManager::UpdateSession() {
    if (m_infos.currentSessionStatus == kRequested && m_infos.currentSession != m_currentSession) {
        // It waits for its server.
        if (m_serverState == kRequested) return;
        const uint32_t previous = m_currentSession;
        m_currentSession = m_serverState == kConnected ? m_infos.currentSession : 0;
        m_sessionState = m_currentSession ? kRequested : kNone;
        if (m_currentSession)
            m_peers->JoinSession();
        else if (previous)
            m_peers->LeaveSession();
    }
    m_infos.currentSessionStatus = m_sessionState;
}

void NetworkManager::SetCurrentServer(uint32_t serverID, LinkState serverState, uint32_t sessionID,
                                      LinkState sessionState) {
    m_infos.currentServer = m_currentServer = serverID;
    m_infos.currentServerStatus = m_serverState = serverState;
    m_infos.currentSession = m_currentSession = sessionID;
    m_infos.currentSessionStatus = m_sessionState = sessionState;
}

void NetworkManager::ForgetServers() {
    // A script may have chosen to end it just before.
    if (!m_peers->IsHost() || m_infos.currentServer != m_currentServer) {
        m_peers->SetHost(String(), 0);
        SetCurrentServer(0, kNone, 0, kNone);
    }
    for (uint32_t i = m_infos.servers.GetCount(); i-- > 0;) {
        if (m_infos.servers.GetKeyAt(i) != m_currentServer) m_infos.servers.RemoveAt(i);
    }
}

void NetworkManager::Authenticate(const String& url, const String& login, const String& password) {
    ForgetServers();
    if (m_authentication.url.IsEmpty()) m_authentication.url = url;
    const String address = url.IsEmpty() ? m_authentication.url : url;
    if (address.IsEmpty()) return;
    const auto request = HTTPRequest::CreateDataPostRequest(address);
    request->AddPostValue("LOGIN", login);
    request->AddPostValue("PWD", password);
    if (address == m_authentication.url) request->SetCookie(m_authentication.session);
    SendLogin(request);
}

void NetworkManager::RequestEnvironment(const String& url, const String& site) {
    SendLogin(HTTPRequest::CreateGetRequest(url), site);
}

void NetworkManager::SendLogin(const std::shared_ptr<HTTPRequest>& request, const String& site) {
    if (m_login) m_login->Cancel();
    m_login = request;
    m_infos.status = m_status = NetworkInfos::kPending;
    request->SetCallback([this, site](HTTPRequest& ended) {
        m_login = nullptr;
        const bool isAllowed = site.IsEmpty() || site == ended.GetResponse().site;
        const bool isKnown =
            ended.GetState() == HTTPRequest::kSucceeded && isAllowed && ProcessXML(ended.GetBody());
        if (m_status == NetworkInfos::kPending)
            m_status = isKnown ? NetworkInfos::kAvailable : NetworkInfos::kIdle;
    });
    request->SetMaxSize(kMaxAnswerSize);
    // It may bring an environment, which must not be from before a save that has ended.
    request->SetLane(HTTPRequest::kEnvironments);
    m_environmentServer.SendLogin(request);
}

void NetworkManager::SearchLANServer(uint16_t port) {
    ForgetServers();
    // Its answer would end the search's status.
    if (m_login) std::exchange(m_login, nullptr)->Cancel();
    m_infos.status = m_status = NetworkInfos::kPending;
    m_peers->SearchLANServerOnPort(port);
}

void NetworkManager::Disconnect() {
    m_gameManager.GetEnvironments().SetAccountID(0);
    if (m_login) std::exchange(m_login, nullptr)->Cancel();
    m_peers->Reset();
    ForgetServers();
    m_infos.status = m_status = NetworkInfos::kIdle;
    m_infos.environmentURL.Empty();
    m_authentication = m_dataServer = {};
    m_environmentServer.Reset();
    m_httpClient.ForgetCookies();
}

void NetworkManager::SetWakeUpConnectionCallback(const std::function<bool()>& callback) {
    m_worker.SetWakeUpCallback(callback);
    m_downloadWorker.SetWakeUpCallback(callback);
}

void NetworkManager::SetClientType(int type) {
    // A program that embeds the player has sessions of its own.
    m_httpClient.SetUsesCookies(type != ClientEngine::kEmbedded);
}

void NetworkManager::SetHTTPRootURL(const String& url) {
    m_rootURL.Empty();
    m_httpClient.SetReferer(HTTPClient::kNoReferer);
    if (!HTTPClient::IsWebAddress(url)) return;
    m_rootURL = HTTPClient::GetFolder(url);
    const String publicPart = HTTPClient::GetPublicPart(m_rootURL);
    m_httpClient.SetReferer(publicPart);
    Log::MessageF(Log::kGeneral, "change Source Page to %s ", publicPart.GetText());
}

String NetworkManager::BuildValidUrl(const String& url) {
    return m_rootURL.IsEmpty() ? url : HTTPClient::CompleteAddress(url, m_rootURL);
}

void NetworkManager::BuildHostName(const String& address, String& host, uint16_t& port) {
    const int separator = address.FindFirst(":");
    host = separator < 0 ? address : address.Left(uint32_t(separator));
    port = separator < 0 ? kDefaultPort : uint16_t(std::atoi(address.GetText() + separator + 1));
}

String NetworkManager::WriteAddress(uint32_t address) {
    return String().Format("%u.%u.%u.%u", address >> 24, address >> 16 & 255, address >> 8 & 255,
                           address & 255);
}

bool NetworkManager::IsPrivate(uint32_t address) {
    // 10.0.0.0/8, 172.16.0.0/12 and 192.168.0.0/16.
    return address >> 24 == 10 || address >> 20 == 0xAC1 || address >> 16 == 0xC0A8;
}

std::vector<uint32_t> NetworkManager::GetPrivateAddresses() {
    std::vector<uint32_t> addresses;
    ifaddrs* interfaces = nullptr;
    if (getifaddrs(&interfaces) != 0) return addresses;
    for (const ifaddrs* entry = interfaces; entry; entry = entry->ifa_next) {
        if (!entry->ifa_addr || entry->ifa_addr->sa_family != AF_INET) continue;
        const uint32_t address =
            ntohl(reinterpret_cast<const sockaddr_in*>(entry->ifa_addr)->sin_addr.s_addr);
        if (IsPrivate(address)) addresses.push_back(address);
    }
    freeifaddrs(interfaces);
    return addresses;
}

String NetworkManager::GetCurrentIP() {
    const std::vector<uint32_t> addresses = GetPrivateAddresses();
    // Those of virtual machines come later.
    if (!addresses.empty()) return WriteAddress(addresses.front());
    char name[256] = "";
    gethostname(name, sizeof(name) - 1);
    return name;
}

}  // namespace Corvane::ClientCore
