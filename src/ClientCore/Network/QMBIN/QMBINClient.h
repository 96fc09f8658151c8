#pragma once

#include <set>

#include "ClientCore/Network/QMBIN/QMBINSession.h"

namespace Corvane::ClientCore {

/// In the session of another player, or of a server.
class QMBINClient : public QMBINSession {
public:
    /// The host gives the user 0 an identifier, and knows others by theirs.
    QMBINClient(NetworkManager& network, const EngineCore::String& host, uint16_t port, uint32_t userID);
    ~QMBINClient() override;

    void Join() override;
    void Leave() override;
    void SendToUser(Record record, uint32_t userID) override;
    void SendToScene(Record record, uint32_t sceneID) override;
    void SendVoice(const Voice& voice) override;
    void RenameLocalUser() override;

private:
    /// To connect, by a proxy if need be, and to be admitted.
    static constexpr float kAnswerSeconds = 40;

    bool Process(Peer& peer, QMBINFrame& frame) override;
    void ProcessSystem(const QMBINFrame& frame);
    void ReadSessions(const QMBINFrame& frame);
    void MeasurePing();
    void Tell(QMBINFrame::Command command, uint32_t userID,
              const EngineCore::CommandBuffer& payload) const override;
    void Update() override;
    void UpdateLostLink();
    /// The server is out of reach for now or, when it was so often in a row, for good.
    void MissServer(uint32_t& count);
    void Reconnect();

    /// Asks for admission, and for the sessions.
    void SendConnect() const;
    void SendJoin() const;
    void SendVoiceTargets();
    void ForgetMissedUsers();

    const EngineCore::String m_host;
    const uint16_t m_port;
    Peer& m_peer;
    bool m_isAdmitted = false;
    /// The host has confirmed it on this link, and tells who else is there.
    bool m_isJoined = false;
    float m_nextPing = 0;
    EngineCore::Timer m_pingTimer;

    uint32_t m_lossCount = 0;
    /// Counted apart: a line that is cut leaves a ping without an answer, and closes as well.
    uint32_t m_missedPings = 0;
    bool m_isLost = false;
    float m_lossTime = 0;
    /// Who was there before the loss, and hasn't been heard of since.
    std::set<uint32_t> m_missedUsers;

    /// The host has the current player's sound diffusion list.
    bool m_areVoiceTargetsKnown = false;
    /// Made with the first word.
    Peer* m_voicePeer = nullptr;
    float m_nextVoicePeer = 0;
};

}  // namespace Corvane::ClientCore
