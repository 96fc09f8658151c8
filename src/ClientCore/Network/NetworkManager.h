#pragma once

#include <functional>
#include <memory>

#include "ClientCore/Network/EnvironmentServer.h"
#include "ClientCore/Network/HTTP/HTTPClient.h"
#include "ClientCore/Network/NetworkWorker.h"
#include "ClientCore/Network/PeerService.h"
#include "EngineCore/HighLevel/Services/NetworkInfos.h"
#include "EngineCore/HighLevel/XML/XMLNode.h"

namespace Corvane::ClientCore {

class GameManager;
using EngineCore::NetworkInfos;

/// The client's network: it owns the threads, the web client and the links to other players, serves the
/// kernel's network requests, and does what scripts ask for in the kernel's `NetworkInfos`. That table is the
/// only one: what is found here is written there, on the main thread.
class NetworkManager {
public:
    static constexpr uint16_t kDefaultPort = 5354;
    /// Of an answer that `ProcessXML` takes, as a frame waits for it.
    static constexpr uint32_t kMaxAnswerSize = 16 << 20;

    /// Other links to players than ours, in managers to come.
    static void SetPeerCreator(PeerService::Creator creator) { s_peerCreator = creator; }

    explicit NetworkManager(GameManager& gameManager);
    NetworkManager(const NetworkManager&) = delete;
    NetworkManager& operator=(const NetworkManager&) = delete;
    ~NetworkManager();

    void RunOneFrame();
    void SetClientType(int type);
    void SetMaxDownloadChannels(uint32_t count) { m_httpClient.SetMaxChannels(count); }
    /// Relative addresses continue that of this pack, if it comes from the web.
    void SetHTTPRootURL(const EngineCore::String& url);
    EngineCore::String BuildValidUrl(const EngineCore::String& url);
    /// Asks for a game's servers and for its user's environment. The kernel's network status is pending until
    /// the answer has come. Where only one site may give it, a redirect to another gives none.
    void RequestEnvironment(const EngineCore::String& url, const EngineCore::String& site = {});
    /// For requests of one's own, and for a program that has its own way to the web.
    HTTPClient* GetHTTPClient() { return &m_httpClient; }
    /// See `NetworkWorker::SetWakeUpCallback`.
    void SetWakeUpConnectionCallback(const std::function<bool()>& callback);

    /// A web service that an answer has named, and the cookie for it.
    struct WebService {
        EngineCore::String url;
        EngineCore::String session;
    };
    /// That of the game's data: the one for environments, until another is named. Without an address there is
    /// none, or the data stays here.
    const WebService& GetDataServer() const { return m_dataServer; }

    NetworkWorker& GetWorker() { return m_worker; }
    GameManager& GetGameManager() { return m_gameManager; }
    NetworkInfos& GetInfos() { return m_infos; }

    /// How far a link is. The links to other players set it; scripts see it from the next frame on.
    enum LinkState : uint32_t { kNone, kRequested, kConnected };
    void SetServerState(LinkState state) { m_serverState = state; }
    void SetSessionState(LinkState state) { m_sessionState = state; }
    void SetStatus(NetworkInfos::Status status) { m_status = status; }
    /// Without asking for it: a host is the current server by itself, and a lost link has none.
    void SetCurrentServer(uint32_t serverID, LinkState serverState, uint32_t sessionID,
                          LinkState sessionState);

    /// Takes what a server has answered: game servers, other services, users, and a player's environment.
    /// False when it is no such answer, or doesn't know the local user.
    ///
    /// Whoever has asked for an environment gets it instead of the game, and may refuse the answer. The rest
    /// doesn't count when it is for somebody who plays no more.
    bool ProcessXML(const EngineCore::Buffer& answer,
                    const std::function<bool(const EngineCore::XMLNode& environment)>& reader = nullptr,
                    bool isCurrent = true);

    /// "host:port", or a host alone, which has the default port.
    static void BuildHostName(const EngineCore::String& address, EngineCore::String& host, uint16_t& port);

    // IPv4 addresses as numbers: the first part of the text is the highest byte.

    static EngineCore::String WriteAddress(uint32_t address);
    static bool IsPrivate(uint32_t address);
    /// The device's own ones in private networks.
    static std::vector<uint32_t> GetPrivateAddresses();
    /// The first of them, or else the device's name. Empty without a network.
    static EngineCore::String GetCurrentIP();

private:
    // The kernel's services.

    void Authenticate(const EngineCore::String& url, const EngineCore::String& login,
                      const EngineCore::String& password);
    void Disconnect();
    void SearchLANServer(uint16_t port);

    /// Leaves the current server, too, unless it is this host: nobody ends a host by looking around.
    void ForgetServers();
    /// The network status is pending until the answer has come.
    void SendLogin(const std::shared_ptr<HTTPRequest>& request, const EngineCore::String& site = {});

    // What scripts have asked for.

    void UpdateServer();
    void UpdateSession();

    // The parts of an answer.

    void AddServers(const EngineCore::XMLNode& network);
    void AddGameServer(const EngineCore::XMLNode& node, const EngineCore::String& session);
    void AddUsers(const EngineCore::XMLNode& users);

    static PeerService::Creator s_peerCreator;

    GameManager& m_gameManager;
    NetworkInfos& m_infos;
    /// For the links to other players.
    NetworkWorker m_worker;
    /// When a pack has arrived, its check may take seconds, in which nobody who plays should wait.
    NetworkWorker m_downloadWorker;
    HTTPClient m_httpClient{m_downloadWorker};
    EnvironmentServer m_environmentServer{*this};
    std::unique_ptr<PeerService> m_peers;

    /// The folder that relative addresses continue.
    EngineCore::String m_rootURL;
    /// Where to log in when scripts don't say.
    WebService m_authentication;
    WebService m_dataServer;
    std::shared_ptr<HTTPRequest> m_login;

    NetworkInfos::Status m_status = NetworkInfos::kIdle;
    uint32_t m_currentServer = 0;
    LinkState m_serverState = kNone;
    uint32_t m_currentSession = 0;
    LinkState m_sessionState = kNone;
};

}  // namespace Corvane::ClientCore
