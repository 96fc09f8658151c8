#include "ClientCore/Network/QMBIN/LANSearch.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <utility>

#include "ClientCore/Network/NetworkManager.h"
#include "ClientCore/Network/QMBIN/QMBINFrame.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

LANSearch::LANSearch(NetworkWorker& worker, uint16_t port, const std::vector<Address>& addresses)
    : m_worker(worker) {
    QMBINFrame{QMBINFrame::kSystem, 0, QMBINFrame::kPing, {}}.AppendTo(m_question);
    for (const Address address : addresses) {
        sockaddr_in target = {};
        target.sin_family = AF_INET;
        target.sin_port = htons(port);
        target.sin_addr.s_addr = htonl(address);
        const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
        if (socket < 0) break;
        const int result = connect(socket, reinterpret_cast<const sockaddr*>(&target), sizeof(target));
        if (result == 0 || errno == EINPROGRESS)
            m_probes.push_back({address, socket});
        else
            close(socket);
    }
    m_worker.AddClient(this);
}

LANSearch::~LANSearch() {
    m_worker.RemoveClient(this);
    for (const Probe& probe : m_probes) close(probe.socket);
}

std::vector<LANSearch::Address> LANSearch::TakeHosts() {
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_hosts, {});
}

int LANSearch::Prepare(std::vector<pollfd>& sockets) {
    const auto rest = std::chrono::ceil<std::chrono::milliseconds>(m_end - Clock::now()).count();
    if (m_probes.empty() || rest <= 0) {
        m_isFinished = true;
        return NetworkWorker::kForever;
    }
    for (const Probe& probe : m_probes)
        sockets.push_back({probe.socket, short(probe.isAsked ? POLLIN : POLLOUT), 0});
    return int(rest);
}

void LANSearch::Process(std::span<const pollfd> sockets) {
    for (size_t i = sockets.size(); i-- > 0;) {
        if (!sockets[i].revents || Process(m_probes[i])) continue;
        close(m_probes[i].socket);
        m_probes.erase(m_probes.begin() + ptrdiff_t(i));
    }
}

bool LANSearch::Process(Probe& probe) {
    if (!probe.isAsked) {
        // Fails, too, when there is no connection.
        probe.isAsked = send(probe.socket, m_question.data(), m_question.size(), MSG_NOSIGNAL) > 0;
        return probe.isAsked;
    }
    uint8_t answer[QMBINFrame::kHeadSize];
    const ssize_t size = recv(probe.socket, answer, sizeof(answer), 0);
    QMBINFrame frame;
    if (size != sizeof(answer)) return false;
    // Any frame will do, and one that says more than a pong isn't whole.
    const QMBINFrame::Result result = frame.Read(answer);
    if (result != QMBINFrame::kComplete && result != QMBINFrame::kIncomplete) return false;
    const std::lock_guard lock(m_mutex);
    m_hosts.push_back(probe.address);
    return false;
}

std::vector<LANSearch::Address> LANSearch::GetLocalAddresses() {
    constexpr size_t kMostAddresses = 500;
    std::vector<Address> addresses;
    for (const Address address : NetworkManager::GetPrivateAddresses()) {
        if (addresses.size() >= kMostAddresses) break;
        for (const Address neighbour : GetNeighbours(address)) {
            if (std::ranges::find(addresses, neighbour) == addresses.end()) addresses.push_back(neighbour);
        }
    }
    // Without a network there may still be a host on this device.
    if (addresses.empty()) addresses.push_back(INADDR_LOOPBACK);
    return addresses;
}

std::vector<LANSearch::Address> LANSearch::GetNeighbours(Address address) {
    constexpr Address kLastHost = 246, kNoHost = 127;
    std::vector<Address> neighbours;
    for (Address host = 1; host <= kLastHost; ++host) {
        if (host != kNoHost) neighbours.push_back((address & ~Address(0xFF)) | host);
    }
    return neighbours;
}

}  // namespace Corvane::ClientCore
