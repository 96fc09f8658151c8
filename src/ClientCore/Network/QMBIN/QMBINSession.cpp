#include "ClientCore/Network/QMBIN/QMBINSession.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

QMBINSession::QMBINSession(NetworkManager& network, uint32_t userID, int listeningSocket)
    : m_network(network),
      m_game(network.GetGameManager()),
      m_sockets(network.GetWorker(), listeningSocket),
      m_userID(userID) {}

std::unique_lock<std::mutex> QMBINSession::BeginTurn() {
    // Whoever has the lock sees it, and stops.
    m_lastTurn = Clock::now();
    return std::unique_lock(m_mutex);
}

void QMBINSession::RunOneFrame() {
    const uint32_t sceneID = GetSceneID(m_userID);
    if (std::exchange(m_sceneID, sceneID) != sceneID) TellScene(m_userID);
    ReadFrames();
    PassRecordsOn();
    Update();
    Flush();
}

void QMBINSession::Flush() {
    for (const std::unique_ptr<Peer>& peer : m_peers) peer->link->Flush();
}

bool QMBINSession::IsConnected() const {
    return std::ranges::any_of(m_peers, [](const std::unique_ptr<Peer>& peer) {
        return peer->link->GetState() == QMBINLink::kConnected;
    });
}

void QMBINSession::ReadFrames() {
    m_clock.Update();
    m_now = m_clock.GetElapsed();
    for (const std::unique_ptr<Peer>& peer : m_peers) peer->link->Receive();
    m_recordCount = 0;
    const auto hasRoom = [this, end = Clock::now() + kMostTime] {
        return m_isWithoutGame ? IsGameBusy() && m_records.size() < kMostRecordBytes
                               : m_recordCount < kMostRecords && Clock::now() < end;
    };
    // One frame of each in turn, until all are silent: none can keep the others from being heard.
    for (size_t silentPeers = 0; silentPeers < m_peers.size() && hasRoom(); ++m_nextPeer) {
        Peer& peer = *m_peers[m_nextPeer %= m_peers.size()];
        QMBINFrame frame;
        if (!peer.link->Read(frame)) {
            ++silentPeers;
        } else if (!Process(peer, frame)) {
            peer.link->Unread(frame);
            ++silentPeers;
        } else {
            silentPeers = 0;
            peer.lastHeard = m_now;
            peer.isPinged = false;
        }
    }
}

void QMBINSession::PassRecordsOn() {
    Game* game = m_game.GetGame();
    if (m_records.empty() || (game && (!game->IsRunning() || game->IsPaused()))) return;
    CommandBuffer records;
    records.AddData(uint32_t(m_records.size()), m_records.data());
    if (game) {
        game->AnnounceNewUsers();
        game->GetMessageManager()->SendAIMessageBuffer(&records);
    }
    m_records.clear();
    m_hasMissedRecords = false;
}

void QMBINSession::Deliver(Record record) {
    if (m_records.size() + record.size() > kMostWaitingBytes) {
        if (!std::exchange(m_hasMissedRecords, true))
            Log::Warning(Log::kNetwork, "The game has been paused for too long, and misses messages");
        return;
    }
    // The kind, and whom the sender has named.
    struct [[gnu::packed]] {
        uint8_t kind = MessageManager::kUserEvent;
        uint32_t userID;
    } target;
    target.userID = m_userID;
    m_records.insert(m_records.end(), record.begin(), record.end());
    uint8_t* const end = m_records.data() + m_records.size();
    std::memcpy(end - record.size() + QMBINFrame::kRecordKind, &target, sizeof(target));
    ++m_recordCount;
}

QMBINSession::Peer& QMBINSession::AddPeer(QMBINSockets::LinkPointer link) {
    m_peers.push_back(std::make_unique<Peer>());
    m_peers.back()->link = std::move(link);
    m_peers.back()->lastHeard = m_now;
    return *m_peers.back();
}

void QMBINSession::Send(const Peer& peer, QMBINFrame::Command command, uint32_t userID,
                        const CommandBuffer& payload) {
    peer.link->Send({QMBINFrame::kSystem, userID, command, {payload.GetData(), payload.GetSize()}});
}

void QMBINSession::SendKey(const Peer& peer, uint32_t userID) {
    CommandBuffer payload;
    payload.AddData(sizeof(peer.key), &peer.key);
    Send(peer, QMBINFrame::kKey, userID, payload);
}

void QMBINSession::TellScene(uint32_t userID, const Peer* listener) const {
    CommandBuffer payload;
    const uint32_t sceneID = GetSceneID(userID);
    if (sceneID) payload.Write_uint32(sceneID);
    const QMBINFrame::Command command = sceneID ? QMBINFrame::kScene : QMBINFrame::kNoScene;
    if (listener)
        Send(*listener, command, userID, payload);
    else
        Tell(command, userID, payload);
}

uint32_t QMBINSession::GetSceneID(uint32_t userID) const {
    if (userID == m_userID) {
        const GamePlayer* player = GetLocalPlayer();
        return player ? player->GetCurrentSceneID() : 0;
    }
    const GameUser* user = m_game.GetGameUser(userID);
    return user ? user->sceneID : 0;
}

GamePlayer* QMBINSession::GetLocalPlayer() const {
    return m_game.GetGame() ? m_game.GetGame()->GetCurrentPlayer() : nullptr;
}

CommandBuffer QMBINSession::WriteVoice(const Voice& voice) {
    CommandBuffer payload;
    payload.Write_uint32(uint32_t(voice.samples.size()));
    payload.Write_uint32(voice.frequency | uint32_t(voice.channelCount) << 16);
    payload.AddData(uint32_t(voice.samples.size()), voice.samples.data());
    return payload;
}

void QMBINSession::PlayVoice(const QMBINFrame& frame) const {
    const uint32_t size = frame.GetNumber(0), format = frame.GetNumber(sizeof(size));
    constexpr size_t kHeadSize = sizeof(size) + sizeof(format);
    if (frame.payload.size() >= kHeadSize + size_t(size))
        m_game.PlayVoice(frame.sender,
                         {frame.payload.subspan(kHeadSize, size), uint16_t(format), uint8_t(format >> 16)});
}

}  // namespace Corvane::ClientCore
