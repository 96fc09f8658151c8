#include "ClientCore/Network/QMBIN/QMBINHost.h"

#include <algorithm>
#include <random>
#include <utility>

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

QMBINHost::QMBINHost(NetworkManager& network, int listeningSocket)
    : QMBINSession(network, network.GetGameManager().GetLocalUserID(), listeningSocket),
      m_lastUserID(m_userID + 5) {
    // The host is one of the session's users.
    m_isInSession = true;
    m_game.SetLocalUserID(m_userID);
    m_network.GetWorker().AddClient(this);
}

QMBINHost::~QMBINHost() {
    m_network.GetWorker().RemoveClient(this);
    Tell(QMBINFrame::kDisconnect, m_userID);
}

void QMBINHost::Join() {
    m_isInSession = true;
    m_network.SetSessionState(NetworkManager::kConnected);
    Tell(QMBINFrame::kJoin, m_userID);
    TellScene(m_userID);
}

void QMBINHost::Leave() {
    m_isInSession = false;
    Tell(QMBINFrame::kLeave, m_userID);
}

void QMBINHost::SendToUser(Record record, uint32_t userID) {
    if (userID == 0) return Deliver(record);
    if (const Peer* peer = GetPeer(userID))
        peer->link->Send({QMBINFrame::kUserMessage, m_userID, userID, record});
}

void QMBINHost::SendToScene(Record record, uint32_t sceneID) {
    Broadcast({QMBINFrame::kSceneMessage, m_userID, sceneID, record}, sceneID);
}

void QMBINHost::SendVoice(const Voice& voice) {
    const GamePlayer* player = GetLocalPlayer();
    if (!player || voice.samples.empty()) return;
    const CommandBuffer payload = WriteVoice(voice);
    SendVoice({QMBINFrame::kVoice, m_userID, 0, {payload.GetData(), payload.GetSize()}}, *player);
}

void QMBINHost::SendVoice(const QMBINFrame& frame, const GamePlayer& speaker) const {
    for (const uint32_t id : speaker.GetSoundDiffusionList()) {
        const Peer* peer = GetPeer(id);
        if (id == m_userID)
            PlayVoice(frame);
        else if (peer)
            (peer->voicePeer ? peer->voicePeer : peer)->link->Send(frame);
    }
}

void QMBINHost::RenameLocalUser() {
    const uint32_t formerID = std::exchange(m_userID, m_game.GetLocalUserID());
    if (formerID == m_userID) return;
    if (Peer* peer = GetPeer(m_userID)) Release(*peer);
    Tell(QMBINFrame::kLeave, formerID);
    Join();
}

int QMBINHost::Prepare(std::vector<pollfd>&) {
    const auto rest =
        std::chrono::ceil<std::chrono::milliseconds>(m_lastTurn.load() + kPatience - Clock::now());
    // After that, only what comes gives it something to do.
    return rest.count() > 0 ? int(rest.count()) : NetworkWorker::kForever;
}

void QMBINHost::Process(std::span<const pollfd>) {
    if (!IsGameBusy()) return;
    const std::unique_lock lock(m_mutex, std::try_to_lock);
    if (!lock) return;
    m_isWithoutGame = true;
    ReadFrames();
    Flush();
    m_isWithoutGame = false;
}

bool QMBINHost::Process(Peer& peer, QMBINFrame& frame) {
    const bool isPing = frame.kind == QMBINFrame::kSystem &&
                        (frame.target == QMBINFrame::kPing || frame.target == QMBINFrame::kPong);
    // All others change the game, or ask it.
    if (m_isWithoutGame && !frame.IsMessage() && !isPing) return false;
    if (!peer.isAdmitted) return ProcessStranger(peer, frame);
    frame.sender = peer.userID;
    if (frame.kind == QMBINFrame::kVoice) {
        const GameUser* user = m_game.GetGameUser(frame.sender);
        if (user && user->player) SendVoice(frame, *user->player);
    } else if (frame.kind == QMBINFrame::kSystem) {
        if (!peer.isForVoice) ProcessSystem(peer, frame);
    } else if (frame.HasRecord()) {
        ProcessMessage(frame);
    }
    return true;
}

void QMBINHost::ProcessMessage(const QMBINFrame& frame) {
    if (frame.kind == QMBINFrame::kUserMessage) {
        // Whoever is the host, the user 0 means it.
        if (frame.target == m_userID || frame.target == 0) return Deliver(frame.payload);
        if (const Peer* receiver = GetPeer(frame.target)) receiver->link->Send(frame);
        return;
    }
    const uint32_t sceneID = frame.kind == QMBINFrame::kSceneMessage ? frame.target : kEveryScene;
    if (sceneID == kEveryScene || sceneID == m_sceneID) Deliver(frame.payload);
    Broadcast(frame, sceneID);
}

bool QMBINHost::ProcessStranger(Peer& peer, QMBINFrame& frame) {
    if (frame.kind == QMBINFrame::kVoice) {
        Peer* speaker = GetPeer(frame.sender);
        if (!speaker || speaker->link->GetAddress() != peer.link->GetAddress()) return true;
        speaker->voicePeer = &peer;
        peer.userID = frame.sender;
        peer.isAdmitted = peer.isForVoice = true;
        return Process(peer, frame);
    }
    if (frame.kind == QMBINFrame::kSystem && frame.target == QMBINFrame::kPing) {
        Send(peer, QMBINFrame::kPong, frame.sender);
    } else if (frame.kind == QMBINFrame::kSystem && frame.target == QMBINFrame::kKey) {
        peer.key = frame.GetKey();
    } else if (frame.kind == QMBINFrame::kSystem && frame.target == QMBINFrame::kConnect &&
               IsSameGame(frame)) {
        if (!Admit(peer, frame.sender)) return false;
        SendSessions(peer);
        SendKey(peer, peer.userID);
    }
    return true;
}

void QMBINHost::ProcessSystem(Peer& peer, const QMBINFrame& frame) {
    const uint32_t id = peer.userID;
    switch (frame.target) {
        case QMBINFrame::kJoin:
            SetScene(peer, 0);
            Tell(QMBINFrame::kJoin, id);
            for (const Ref<GameUser>& user : m_game.GetGameUsers().GetValues()) TellScene(user->id, &peer);
            return;
        case QMBINFrame::kLeave:
            return RemoveUser(id);
        case QMBINFrame::kConnect:
            return SendSessions(peer);
        case QMBINFrame::kScene:
        case QMBINFrame::kNoScene:
            SetScene(peer, frame.GetNumber(0));
            return TellScene(id);
        case QMBINFrame::kVoiceTargets:
            return SetVoiceTargets(frame);
        case QMBINFrame::kPing:
            return Send(peer, QMBINFrame::kPong, id);
    }
}

bool QMBINHost::IsSameGame(const QMBINFrame& frame) const {
    const Game* game = m_game.GetGame();
    const uint32_t key = m_game.GetGameKey();
    return game && (key == frame.GetNumber(0) || key == kAnyGameKey || game->GetName() == "MeridelRemote");
}

bool QMBINHost::Admit(Peer& peer, uint32_t userID) {
    Peer* former = GetPeer(userID);
    const bool hasKey = former && former->key == peer.key;
    if (hasKey || (former && former->link->GetAddress() == peer.link->GetAddress())) {
        const bool isSilent = former->lastHeard <= peer.lastHeard;
        const bool isGone = hasKey || former->link->GetState() == QMBINLink::kClosed ||
                            (isSilent && m_now - peer.lastHeard >= kRetrySeconds * kMostRetries);
        // A user may come back before the loss is noticed. It may also be somebody else behind the same
        // router: then the user at the former link answers.
        if (isSilent && !isGone) {
            AskForAnswer(*former);
            return false;
        }
        if (isGone) {
            peer.link->TakeOver(*former->link);
            Release(*std::exchange(former, nullptr));
        }
    }
    if (former) userID = 0;
    const bool isNew = userID == 0 || userID == m_userID;
    if (isNew) {
        do userID = ++m_lastUserID;
        while (userID == 0 || userID == m_userID || GetPeer(userID));
        m_game.AddNewGameUser(userID, 0);
    }
    if (!hasKey) {
        std::random_device random;
        peer.key = uint64_t(random()) << 32 | random();
    }
    peer.userID = userID;
    peer.isAdmitted = true;
    m_members[userID] = &peer;
    return true;
}

void QMBINHost::Release(Peer& peer) {
    m_members.erase(peer.userID);
    peer.isAdmitted = false;
    Send(peer, QMBINFrame::kDisconnect, peer.userID);
    peer.link->Close();
    if (Peer* voicePeer = std::exchange(peer.voicePeer, nullptr)) voicePeer->link->Close();
}

void QMBINHost::RemoveUser(uint32_t userID) {
    if (!m_game.GetGameUser(userID)) return;
    m_game.RemoveGameUser(userID);
    Tell(QMBINFrame::kLeave, userID);
}

void QMBINHost::AskForAnswer(Peer& peer) {
    if (!std::exchange(peer.isPinged, true)) Send(peer, QMBINFrame::kPing, peer.userID);
}

void QMBINHost::SendSessions(const Peer& peer) const {
    CommandBuffer payload;
    payload.Write_uint32(1);
    payload.Write_string(kSessionName);
    payload.Write_uint32(m_game.GetGameUsers().GetCount());
    payload.Write_uint8('U');
    payload.Write_uint32(peer.userID);
    Send(peer, QMBINFrame::kConnect, peer.userID, payload);
}

void QMBINHost::SetScene(Peer& peer, uint32_t sceneID) {
    peer.sceneID = sceneID;
    m_game.AddNewGameUser(peer.userID, sceneID);
}

void QMBINHost::SetVoiceTargets(const QMBINFrame& frame) const {
    constexpr uint32_t kMostTargets = 1000;
    const GameUser* user = m_game.GetGameUser(frame.sender);
    if (!user || !user->player) return;
    user->player->EmptySoundDiffusionList();
    const uint32_t count = std::min(frame.GetNumber(sizeof(uint32_t)), kMostTargets);
    for (size_t i = 0; i < count && frame.payload.size() >= (i + 3) * sizeof(uint32_t); ++i)
        user->player->AddUserToSoundDiffusionList(frame.GetNumber((i + 2) * sizeof(uint32_t)));
}

QMBINSession::Peer* QMBINHost::GetPeer(uint32_t userID) const {
    const auto member = m_members.find(userID);
    return member == m_members.end() ? nullptr : member->second;
}

void QMBINHost::Broadcast(QMBINFrame frame, uint32_t sceneID) const {
    for (const auto& [id, peer] : m_members) {
        if (id == frame.sender || (sceneID != kEveryScene && sceneID != peer->sceneID)) continue;
        frame.target = id;
        peer->link->Send(frame);
    }
}

void QMBINHost::Tell(QMBINFrame::Command command, uint32_t userID, const CommandBuffer& payload) const {
    for (const auto& [id, peer] : m_members) Send(*peer, command, userID, payload);
}

void QMBINHost::Update() {
    for (QMBINSockets::LinkPointer& link : m_sockets.TakeNewLinks()) AddPeer(std::move(link));
    NetworkInfos& infos = m_network.GetInfos();
    NetworkInfos::ServerInfos* server = infos.GetCurrentServer();
    NetworkInfos::SessionInfos* session = server ? server->sessions.Get(infos.currentSession) : nullptr;
    if (session) session->userCount = m_game.GetGameUsers().GetCount();
    std::erase_if(m_peers, [this](const std::unique_ptr<Peer>& peer) { return !UpdatePeer(*peer); });
}

bool QMBINHost::UpdatePeer(Peer& peer) {
    const bool isClosed = peer.link->GetState() == QMBINLink::kClosed;
    if (isClosed && !peer.isLost) {
        peer.isLost = true;
        peer.lastHeard = m_now;
    }
    const float silence = m_now - peer.lastHeard;
    if (peer.isForVoice) {
        if (!isClosed) return true;
        Peer* speaker = GetPeer(peer.userID);
        if (speaker && speaker->voicePeer == &peer) speaker->voicePeer = nullptr;
        return false;
    }
    if (!peer.isAdmitted) {
        if (!isClosed && silence < kIdleSeconds) return true;
        peer.link->Close();
        return false;
    }
    if (isClosed) {
        // The user may be back in a moment.
        if (m_game.GetGameUser(peer.userID) && silence < kRetrySeconds * kMostRetries) return true;
        RemoveUser(peer.userID);
        Release(peer);
        return false;
    }
    if (silence >= kIdleSeconds) AskForAnswer(peer);
    return true;
}

}  // namespace Corvane::ClientCore
