#include "ClientCore/Network/QMBIN/QMBINConnectionManager.h"

#include <algorithm>
#include <cstring>

#include "ClientCore/Network/QMBIN/QMBINClient.h"
#include "ClientCore/Network/QMBIN/QMBINHost.h"
#include "EngineCore/Kernel/Kernel.h"
#include "EngineCore/LowLevel/Core/Crc32.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

String GetAddress(const String& host, uint16_t port) {
    return String().Format("%s:%d", host.GetText(), port);
}

}  // namespace

QMBINConnectionManager::QMBINConnectionManager(NetworkManager& network)
    : m_network(network), m_game(network.GetGameManager()) {
    QMBINFrame::SetEditor(Kernel::GetInstance()->GetMode() == Kernel::Mode::kEditor);
    m_game.SetMessageRouter([this](const uint8_t* record, uint32_t size) {
        return RouteMessage({record, size});
    });
    m_game.SetVoiceSender([this](const GameManager::Voice& voice) {
        if (!m_session) return;
        const auto turn = m_session->BeginTurn();
        m_session->SendVoice(voice);
        m_session->Flush();
    });
}

QMBINConnectionManager::~QMBINConnectionManager() {
    m_game.SetMessageRouter(nullptr);
    m_game.SetVoiceSender(nullptr);
}

void QMBINConnectionManager::RunOneFrame() {
    if (m_search) UpdateSearch();
    if (!m_session) return;
    {
        const auto turn = m_session->BeginTurn();
        m_session->RunOneFrame();
    }
    if (!m_session->IsOver()) return;
    EndSession();
    // A script may have chosen the next server already.
    if (m_network.GetInfos().currentServer == m_serverID)
        m_network.SetCurrentServer(0, NetworkManager::kNone, 0, NetworkManager::kNone);
}

void QMBINConnectionManager::Reset() {
    EndSession();
    m_search.reset();
}

void QMBINConnectionManager::EndSession() {
    if (!m_session) return;
    SendLastWords();
    m_session.reset();
    m_game.RemoveRemoteUsers();
}

void QMBINConnectionManager::SendLastWords() const {
    if (!m_game.GetGame()) return;
    m_game.GetGame()->GetMessageManager()->PassOn([this](const uint8_t* record, uint32_t size) {
        return RouteMessage({record, size});
    });
}

void QMBINConnectionManager::SetHost(const String& host, uint16_t port) {
    const bool isNone = host.IsEmpty() || port == 0 || port == kNoPort;
    const String address = GetAddress(host, port);
    Log::MessageF(Log::kGeneral, "Connected ( %s ) :SetHost %s->%s",
                  m_session && m_session->IsConnected() ? "true" : "false", m_lastHost.GetText(),
                  address.GetText());
    if (isNone && m_search) EndSearch();
    EndSession();
    if (isNone) return m_network.SetCurrentServer(0, NetworkManager::kNone, 0, NetworkManager::kNone);

    // An identifier that a host has given may be somebody else's at another one.
    const uint32_t userID = address == m_lastHost ? m_game.GetLocalUserID() : m_ownUserID;
    m_lastHost = address;
    m_serverID = m_network.GetInfos().currentServer;
    m_session = std::make_unique<QMBINClient>(m_network, host, port, userID);
}

void QMBINConnectionManager::JoinSession() {
    if (!m_session) return;
    const auto turn = m_session->BeginTurn();
    m_session->Join();
}

void QMBINConnectionManager::LeaveSession() {
    if (!m_session) return;
    SendLastWords();
    const auto turn = m_session->BeginTurn();
    m_session->Leave();
}

void QMBINConnectionManager::SetLocalUserID(uint32_t id) {
    m_ownUserID = id;
    if (!m_session) return;
    const auto turn = m_session->BeginTurn();
    m_session->RenameLocalUser();
}

bool QMBINConnectionManager::IsHost() const {
    return dynamic_cast<const QMBINHost*>(m_session.get()) != nullptr;
}

bool QMBINConnectionManager::CreateHost(uint16_t port) {
    EndSession();
    m_network.SetCurrentServer(0, NetworkManager::kNone, 0, NetworkManager::kNone);
    if (port == 0 || port == kNoPort) return true;
    const int socket = QMBINSockets::Listen(port);
    if (socket < 0) return false;
    Log::MessageF(Log::kNetwork, "Server created on port %d.", port);
    m_session = std::make_unique<QMBINHost>(m_network, socket);
    PublishHost(port);
    return true;
}

void QMBINConnectionManager::PublishHost(uint16_t port) {
    NetworkInfos::ServerInfos server;
    server.host = NetworkManager::GetCurrentIP();
    server.port = port;
    server.name = GetAddress(server.host, port);
    const uint32_t serverID = Crc32::Compute(server.name.GetText());
    const uint32_t sessionID = Crc32::Compute(QMBINHost::kSessionName);
    server.sessions.Add(sessionID, {QMBINHost::kSessionName, 1});
    NetworkInfos& infos = m_network.GetInfos();
    infos.servers.Remove(serverID);
    infos.servers.Add(serverID, server);
    m_serverID = serverID;
    m_network.SetCurrentServer(serverID, NetworkManager::kConnected, sessionID, NetworkManager::kConnected);
}

void QMBINConnectionManager::SearchLANServerOnPort(uint16_t port) {
    // Scripts wait for the end of a search, even of one that can find nobody.
    if (port == 0) return EndSearch();
    m_search.reset();
    m_searchPort = port;
    m_search = std::make_unique<LANSearch>(m_network.GetWorker(), port, LANSearch::GetLocalAddresses());
}

void QMBINConnectionManager::UpdateSearch() {
    const bool isFinished = m_search->IsFinished();
    for (const LANSearch::Address address : m_search->TakeHosts()) {
        NetworkInfos::ServerInfos server;
        server.name = server.host = NetworkManager::WriteAddress(address);
        server.port = m_searchPort;
        if (IsOwnHost(address)) continue;
        m_network.GetInfos().servers.Add(Crc32::Compute(server.name.GetText()), server);
    }
    if (isFinished) EndSearch();
}

bool QMBINConnectionManager::IsOwnHost(uint32_t address) const {
    const NetworkInfos::ServerInfos* own = IsHost() ? m_network.GetInfos().servers.Get(m_serverID) : nullptr;
    return own && own->port == m_searchPort &&
           std::ranges::count(NetworkManager::GetPrivateAddresses(), address) > 0;
}

void QMBINConnectionManager::EndSearch() {
    m_search.reset();
    m_network.SetStatus(NetworkInfos::kSearchFinished);
}

bool QMBINConnectionManager::RouteMessage(QMBINSession::Record record) const {
    if (!m_session || !m_session->IsInSession()) return false;
    const uint8_t kind = record[QMBINFrame::kRecordKind];
    uint32_t target;
    std::memcpy(&target, record.data() + QMBINFrame::kRecordTarget, sizeof(target));
    const bool isForUser = kind == MessageManager::kUserEvent && target != m_game.GetLocalUserID();
    if (!isForUser && kind != MessageManager::kSceneUsersEvent) return false;
    const auto turn = m_session->BeginTurn();
    if (isForUser)
        m_session->SendToUser(record, target == m_serverID ? 0 : target);
    else
        m_session->SendToScene(record, target);
    m_session->Flush();
    // Those in a scene may include the user at this device.
    return isForUser;
}

}  // namespace Corvane::ClientCore
