#include "ClientCore/Network/QMBIN/QMBINSockets.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <utility>

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

QMBINSockets::QMBINSockets(NetworkWorker& worker, int listeningSocket)
    : m_shared{worker}, m_listeningSocket(listeningSocket) {
    m_shared.worker.AddClient(this);
}

QMBINSockets::~QMBINSockets() {
    m_shared.worker.RemoveClient(this);
    if (m_listeningSocket >= 0) close(m_listeningSocket);
}

int QMBINSockets::Listen(uint16_t port) {
    if (port == 0) {
        Log::Warning(Log::kNetwork, "Cannot create listener  : invalid port.");
        return -1;
    }
    const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    const int reuse = 1;
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    const char* failure = nullptr;
    if (socket < 0)
        failure = "Cannot create listener (error code : %d).";
    else if (setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &reuse, sizeof(reuse)) < 0)
        failure = "Cannot setup listener (error code : %d).";
    else if (bind(socket, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) < 0)
        failure = "Cannot bind listener (error code : %d).";
    else if (listen(socket, SOMAXCONN) < 0)
        failure = "Cannot create listener (error code : %d).";
    if (!failure) return socket;
    Log::WarningF(Log::kNetwork, failure, errno);
    if (socket >= 0) close(socket);
    return -1;
}

QMBINSockets::LinkPointer QMBINSockets::Connect(const String& host, uint16_t port) {
    auto link = std::make_shared<QMBINLink>(m_shared, host, port);
    const std::lock_guard lock(m_mutex);
    m_toConnect.push_back(link);
    m_shared.worker.Wake();
    return link;
}

std::vector<QMBINSockets::LinkPointer> QMBINSockets::TakeNewLinks() {
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_accepted, {});
}

int QMBINSockets::Prepare(std::vector<pollfd>& sockets) {
    ConnectLinks();
    m_waitingLinks.clear();
    for (const LinkPointer& link : m_links) {
        pollfd socket;
        if (!link->Prepare(socket)) continue;
        sockets.push_back(socket);
        m_waitingLinks.push_back(link.get());
    }
    std::erase_if(m_links, [](const LinkPointer& link) { return link->IsOver(); });
    if (m_listeningSocket >= 0 && m_canAccept) sockets.push_back({m_listeningSocket, POLLIN, 0});
    // The system may have run out of sockets for a while.
    return std::exchange(m_canAccept, true) ? NetworkWorker::kForever : kRetryMilliseconds;
}

void QMBINSockets::Process(std::span<const pollfd> sockets) {
    for (size_t i = 0; i < m_waitingLinks.size(); ++i) m_waitingLinks[i]->Process(sockets[i]);
    if (sockets.size() > m_waitingLinks.size() && sockets.back().revents) Accept();
}

void QMBINSockets::ConnectLinks() {
    std::vector<LinkPointer> links;
    {
        const std::lock_guard lock(m_mutex);
        links.swap(m_toConnect);
    }
    for (const LinkPointer& link : links) {
        m_links.push_back(link);
        m_shared.worker.Connect(this, link->GetHost(), link->GetPort(), kConnectSeconds,
                                [link](int socket) { link->SetSocket(socket); });
    }
}

void QMBINSockets::Accept() {
    sockaddr_in address = {};
    socklen_t size = sizeof(address);
    const int socket = accept4(m_listeningSocket, reinterpret_cast<sockaddr*>(&address), &size,
                               SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (socket < 0) {
        m_canAccept = errno != EMFILE && errno != ENFILE && errno != ENOBUFS && errno != ENOMEM;
        return;
    }
    const auto isNeighbour = [&](const LinkPointer& link) {
        return link->GetAddress() == address.sin_addr.s_addr;
    };
    if (m_links.size() >= kMostLinks ||
        std::ranges::count_if(m_links, isNeighbour) >= kMostLinksOfOneAddress) {
        close(socket);
        return;
    }
    m_links.push_back(std::make_shared<QMBINLink>(m_shared, socket, address.sin_addr.s_addr));
    const std::lock_guard lock(m_mutex);
    m_accepted.push_back(m_links.back());
}

}  // namespace Corvane::ClientCore
