#pragma once

#include <unordered_map>

#include "ClientCore/Network/QMBIN/QMBINSession.h"

namespace Corvane::ClientCore {

/// The session that is held at this device. The host passes on what the others send, and takes nobody's word
/// for who has sent it. While its game loads, the network's thread passes messages on.
class QMBINHost : public QMBINSession, private NetworkWorker::Client {
public:
    static constexpr const char* kSessionName = "Default";
    /// The game key of a host that takes the players of every game.
    static constexpr uint32_t kAnyGameKey = 0xFFFFFFFF;

    QMBINHost(NetworkManager& network, int listeningSocket);
    ~QMBINHost() override;

    void Join() override;
    void Leave() override;
    void SendToUser(Record record, uint32_t userID) override;
    void SendToScene(Record record, uint32_t sceneID) override;
    void SendVoice(const Voice& voice) override;
    void RenameLocalUser() override;

private:
    static constexpr uint32_t kEveryScene = 0xFFFFFFFF;

    int Prepare(std::vector<pollfd>& sockets) override;
    void Process(std::span<const pollfd> sockets) override;

    bool Process(Peer& peer, QMBINFrame& frame) override;
    void ProcessMessage(const QMBINFrame& frame);
    bool ProcessStranger(Peer& peer, QMBINFrame& frame);
    void ProcessSystem(Peer& peer, const QMBINFrame& frame);
    void Tell(QMBINFrame::Command command, uint32_t userID,
              const EngineCore::CommandBuffer& payload = {}) const override;
    void Update() override;
    /// False for a peer that is gone for good.
    bool UpdatePeer(Peer& peer);

    bool IsSameGame(const QMBINFrame& frame) const;
    /// False as long as another peer may be the user.
    bool Admit(Peer& peer, uint32_t userID);
    /// The link no longer is the user's.
    void Release(Peer& peer);
    void RemoveUser(uint32_t userID);
    static void AskForAnswer(Peer& peer);
    void SendSessions(const Peer& peer) const;
    void SetVoiceTargets(const QMBINFrame& frame) const;
    void SetScene(Peer& peer, uint32_t sceneID);
    void SendVoice(const QMBINFrame& frame, const EngineCore::GamePlayer& speaker) const;

    /// Null for a user who is not at another device.
    Peer* GetPeer(uint32_t userID) const;
    /// To the users in the scene, except for the sender.
    void Broadcast(QMBINFrame frame, uint32_t sceneID) const;

    /// Their links for messages, by user.
    std::unordered_map<uint32_t, Peer*> m_members;
    uint32_t m_lastUserID;
};

}  // namespace Corvane::ClientCore
