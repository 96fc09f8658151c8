#pragma once

#include "ClientCore/Network/QMBIN/LANSearch.h"
#include "ClientCore/Network/QMBIN/QMBINSession.h"

namespace Corvane::ClientCore {

/// The player's way to others: as a client of a host, as a host itself, or in search of one.
class QMBINConnectionManager : public PeerService {
public:
    static PeerService* Create(NetworkManager& network) { return new QMBINConnectionManager(network); }

    explicit QMBINConnectionManager(NetworkManager& network);
    ~QMBINConnectionManager() override;

    void RunOneFrame() override;
    void Reset() override;
    void SetHost(const EngineCore::String& host, uint16_t port) override;
    void JoinSession() override;
    void LeaveSession() override;
    /// The port 0 ends hosting.
    bool CreateHost(uint16_t port) override;
    /// The port 0 ends the search.
    void SearchLANServerOnPort(uint16_t port) override;
    void SetLocalUserID(uint32_t id) override;
    bool IsHost() const override;

private:
    static constexpr uint16_t kNoPort = 0xFFFF;

    void UpdateSearch();
    /// A host isn't one of the others that it looks for.
    bool IsOwnHost(uint32_t address) const;
    void EndSearch();
    void EndSession();
    /// What the game has sent before it leaves. Its bus would come too late.
    void SendLastWords() const;
    void PublishHost(uint16_t port);
    /// Whether a message of the game is for others alone.
    bool RouteMessage(QMBINSession::Record record) const;

    NetworkManager& m_network;
    GameManager& m_game;
    std::unique_ptr<QMBINSession> m_session;
    /// Of which the session is.
    uint32_t m_serverID = 0;
    std::unique_ptr<LANSearch> m_search;
    uint16_t m_searchPort = 0;
    /// The identifier that a server has told, or 0. One that a host gives counts with this host only.
    uint32_t m_ownUserID = 0;
    EngineCore::String m_lastHost = "LocalHost:65535";
};

}  // namespace Corvane::ClientCore
