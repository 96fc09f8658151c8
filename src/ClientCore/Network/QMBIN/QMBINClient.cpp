#include "ClientCore/Network/QMBIN/QMBINClient.h"

#include <cstring>
#include <utility>

#include "EngineCore/LowLevel/Core/Crc32.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

using SessionInfos = NetworkInfos::SessionInfos;
using ServerInfos = NetworkInfos::ServerInfos;

QMBINClient::QMBINClient(NetworkManager& network, const String& host, uint16_t port, uint32_t userID)
    : QMBINSession(network, userID),
      m_host(host),
      m_port(port),
      m_peer(AddPeer(m_sockets.Connect(host, port))) {
    SendConnect();
}

QMBINClient::~QMBINClient() {
    if (!m_isAdmitted) return;
    Log::Message(Log::kGeneral, "Send Disconnected Message");
    Send(m_peer, QMBINFrame::kLeave, m_userID);
}

void QMBINClient::SendConnect() const {
    CommandBuffer payload;
    payload.Write_uint32(m_game.GetGameKey());
    Send(m_peer, QMBINFrame::kConnect, m_userID, payload);
}

void QMBINClient::SendJoin() const {
    NetworkInfos& infos = m_network.GetInfos();
    const ServerInfos* server = infos.GetCurrentServer();
    const SessionInfos* session = server ? server->sessions.Get(infos.currentSession) : nullptr;
    if (!session || session->name.IsEmpty()) return;
    CommandBuffer payload;
    payload.Write_uint32(m_game.GetGameKey());
    payload.Write_string(session->name.GetText());
    Send(m_peer, QMBINFrame::kJoin, m_userID, payload);
    // The sessions have other numbers of users now.
    SendConnect();
}

void QMBINClient::Join() {
    // The users of another session stay there.
    if (std::exchange(m_isInSession, true)) m_game.RemoveRemoteUsers();
    m_areVoiceTargetsKnown = false;
    SendJoin();
}

void QMBINClient::Leave() {
    m_isInSession = false;
    m_game.RemoveRemoteUsers();
    Send(m_peer, QMBINFrame::kLeave, m_userID);
    SendConnect();
}

void QMBINClient::SendToUser(Record record, uint32_t userID) {
    // A script names the server by a key that only this device knows.
    std::vector<uint8_t> bytes(record.begin(), record.end());
    std::memcpy(bytes.data() + QMBINFrame::kRecordTarget, &userID, sizeof(userID));
    m_peer.link->Send({QMBINFrame::kUserMessage, m_userID, userID, bytes});
}

void QMBINClient::SendToScene(Record record, uint32_t sceneID) {
    m_peer.link->Send({QMBINFrame::kSceneMessage, m_userID, sceneID, record});
}

void QMBINClient::Tell(QMBINFrame::Command command, uint32_t userID, const CommandBuffer& payload) const {
    if (m_isInSession) Send(m_peer, command, userID, payload);
}

void QMBINClient::SendVoiceTargets() {
    GamePlayer& player = *GetLocalPlayer();
    const bool hasChanged = player.TakeSoundDiffusionListChange();
    if (std::exchange(m_areVoiceTargetsKnown, true) && !hasChanged) return;
    const Array<uint32_t>& listeners = player.GetSoundDiffusionList();
    CommandBuffer payload;
    payload.Write_uint32(0);
    payload.Write_uint32(listeners.GetCount());
    for (const uint32_t id : listeners) payload.Write_uint32(id);
    Send(m_peer, QMBINFrame::kVoiceTargets, m_userID, payload);
}

void QMBINClient::SendVoice(const Voice& voice) {
    const GamePlayer* player = GetLocalPlayer();
    if (!player || !m_isInSession) return;
    SendVoiceTargets();
    if (player->GetSoundDiffusionList().IsEmpty() || voice.samples.empty()) return;
    if (!m_voicePeer && m_now >= m_nextVoicePeer) {
        m_voicePeer = &AddPeer(m_sockets.Connect(m_host, m_port));
        m_nextVoicePeer = m_now + kRetrySeconds;
    }
    const CommandBuffer payload = WriteVoice(voice);
    const Peer& peer = m_voicePeer ? *m_voicePeer : m_peer;
    peer.link->Send({QMBINFrame::kVoice, m_userID, 0, {payload.GetData(), payload.GetSize()}});
}

bool QMBINClient::Process(Peer&, QMBINFrame& frame) {
    m_lossCount = m_missedPings = 0;
    // A lost link may still have something to tell.
    if (m_isAdmitted && !m_isLost) m_network.SetServerState(NetworkManager::kConnected);
    if (frame.kind == QMBINFrame::kSystem)
        ProcessSystem(frame);
    else if (frame.kind == QMBINFrame::kVoice)
        PlayVoice(frame);
    else if (frame.target == m_userID && frame.HasRecord())
        Deliver(frame.payload);
    return true;
}

void QMBINClient::ProcessSystem(const QMBINFrame& frame) {
    const bool isAboutMe = frame.sender == m_userID;
    m_missedUsers.erase(frame.sender);
    switch (frame.target) {
        case QMBINFrame::kJoin:
            if (!isAboutMe) return m_game.AddNewGameUser(frame.sender, 0);
            m_isJoined = true;
            m_network.SetSessionState(NetworkManager::kConnected);
            if (GetSceneID(m_userID)) TellScene(m_userID);
            return;
        case QMBINFrame::kLeave:
            if (!isAboutMe) return m_game.RemoveGameUser(frame.sender);
            m_isOver = true;
            return;
        case QMBINFrame::kConnect:
            return ReadSessions(frame);
        case QMBINFrame::kScene:
        case QMBINFrame::kNoScene:
            if (!isAboutMe) m_game.AddNewGameUser(frame.sender, frame.GetNumber(0));
            return;
        case QMBINFrame::kPing:
            return Send(m_peer, QMBINFrame::kPong, m_userID);
        case QMBINFrame::kPong:
            return MeasurePing();
        case QMBINFrame::kDisconnect:
            m_isOver = true;
            return;
        case QMBINFrame::kKey:
            m_peer.key = frame.GetKey();
            return;
    }
}

void QMBINClient::ReadSessions(const QMBINFrame& frame) {
    constexpr uint32_t kMostSessions = 1000;
    CommandBuffer payload;
    payload.AddData(uint32_t(frame.payload.size()), frame.payload.data());

    NetworkInfos& infos = m_network.GetInfos();
    if (ServerInfos* server = infos.GetCurrentServer()) {
        const auto former = std::exchange(server->sessions, {});
        const uint32_t count = std::min(payload.Read_uint32(), kMostSessions);
        for (uint32_t i = 0; i < count && !payload.IsAtEnd(); ++i) {
            const String name = payload.Read_string();
            const uint32_t userCount = payload.Read_uint32();
            if (!name.IsEmpty()) server->sessions.Add(Crc32::Compute(name.GetText()), {name, userCount});
        }
        // The host may not know yet which one the user has made.
        const SessionInfos* current = former.Get(infos.currentSession);
        if (current) server->sessions.Add(infos.currentSession, *current);
    }
    // A host without sessions has no place for anybody.
    if (payload.GetSize() <= sizeof(uint32_t)) return;

    m_isAdmitted = true;
    m_network.SetServerState(NetworkManager::kConnected);
    m_network.SetSessionState(m_isInSession ? NetworkManager::kConnected : NetworkManager::kNone);
    if (m_isJoined) ForgetMissedUsers();
    if (payload.Read_uint8() != 'U') return;
    m_userID = frame.sender;
    m_game.SetLocalUserID(m_userID);
}

void QMBINClient::ForgetMissedUsers() {
    for (const uint32_t id : std::exchange(m_missedUsers, {})) m_game.RemoveGameUser(id);
}

void QMBINClient::MeasurePing() {
    NetworkInfos& infos = m_network.GetInfos();
    m_pingTimer.Update();
    infos.lastPingDelay = m_pingTimer.GetElapsed();
    infos.averagePingDelay = (infos.averagePingDelay + infos.lastPingDelay) / 2;
}

void QMBINClient::Update() {
    if (m_voicePeer && m_voicePeer->link->GetState() == QMBINLink::kClosed) {
        std::erase_if(m_peers, [&](const auto& peer) { return peer.get() == m_voicePeer; });
        m_voicePeer = nullptr;
    }
    const bool isClosed = m_peer.link->GetState() == QMBINLink::kClosed;
    // The host of another game says nothing, and hangs up after a while.
    if (!m_isAdmitted && m_now >= (isClosed ? kIdleSeconds : kAnswerSeconds)) {
        Log::WarningF(Log::kNetwork, "No answer from %s:%d, which may be in another game", m_host.GetText(),
                      m_port);
        m_isOver = true;
        return;
    }
    if (isClosed) return UpdateLostLink();
    if (!m_isAdmitted || m_now < m_nextPing) return;
    m_nextPing = m_now + kIdleSeconds;
    // A host that has stopped keeps its connections.
    if (std::exchange(m_peer.isPinged, true)) MissServer(m_missedPings);
    m_pingTimer.Reset();
    Send(m_peer, QMBINFrame::kPing, m_userID);
}

void QMBINClient::UpdateLostLink() {
    if (!m_isLost) {
        m_isLost = true;
        m_lossTime = m_now;
        // Games learn it by the server's status, and may try for ever.
        Log::MessageF(Log::kNetwork, "No connection with %s:%d", m_host.GetText(), m_port);
        MissServer(m_lossCount);
    } else if (m_now >= m_lossTime + kRetrySeconds) {
        m_isLost = false;
        Reconnect();
    }
}

void QMBINClient::MissServer(uint32_t& count) {
    // One that never was doesn't come back.
    if (!m_isAdmitted || ++count >= kMostRetries)
        m_isOver = true;
    else
        m_network.SetServerState(NetworkManager::kRequested);
}

void QMBINClient::Reconnect() {
    const QMBINSockets::LinkPointer lost = std::exchange(m_peer.link, m_sockets.Connect(m_host, m_port));
    if (m_peer.key) SendKey(m_peer, m_userID);
    SendConnect();
    m_peer.link->TakeOver(*lost);
    m_peer.isPinged = false;
    if (!m_isInSession) return;
    // Some may leave before the host can tell it again.
    m_isJoined = m_areVoiceTargetsKnown = false;
    for (const Ref<GameUser>& user : m_game.GetGameUsers().GetValues()) m_missedUsers.insert(user->id);
    m_missedUsers.erase(m_game.GetLocalUserID());
    SendJoin();
    TellScene(m_userID);
}

void QMBINClient::RenameLocalUser() {
    if (m_userID == m_game.GetLocalUserID()) return;
    // For the host it is somebody else who comes.
    Send(m_peer, QMBINFrame::kLeave, m_userID);
    m_peer.link->Close();
    m_userID = m_game.GetLocalUserID();
    Reconnect();
}

}  // namespace Corvane::ClientCore
