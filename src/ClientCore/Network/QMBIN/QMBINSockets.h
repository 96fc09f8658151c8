#pragma once

#include "ClientCore/Network/QMBIN/QMBINLink.h"

namespace Corvane::ClientCore {

/// The links of a player to a host, or of a host to its players, on the network's thread.
class QMBINSockets : private NetworkWorker::Client {
public:
    using LinkPointer = std::shared_ptr<QMBINLink>;

    /// More connections are refused, so that the game can still open files.
    static constexpr size_t kMostLinks = 500;
    /// From one address, so that no device keeps all others out.
    static constexpr ptrdiff_t kMostLinksOfOneAddress = 100;

    /// The socket is that of a host, or -1.
    explicit QMBINSockets(NetworkWorker& worker, int listeningSocket = -1);
    QMBINSockets(const QMBINSockets&) = delete;
    QMBINSockets& operator=(const QMBINSockets&) = delete;
    /// Sends last words, and closes all links.
    ~QMBINSockets() override;

    /// A socket on which players can connect; -1, and a warning in the log, when there can be none.
    static int Listen(uint16_t port);

    LinkPointer Connect(const EngineCore::String& host, uint16_t port);
    /// The players that have connected since the last call.
    std::vector<LinkPointer> TakeNewLinks();

private:
    static constexpr uint32_t kConnectSeconds = 10;
    static constexpr int kRetryMilliseconds = 1000;

    int Prepare(std::vector<pollfd>& sockets) override;
    void Process(std::span<const pollfd> sockets) override;
    void ConnectLinks();
    void Accept();

    QMBINLink::Shared m_shared;
    const int m_listeningSocket;

    // The network thread's.
    std::vector<LinkPointer> m_links;
    /// Those with a socket to wait for.
    std::vector<QMBINLink*> m_waitingLinks;
    bool m_canAccept = true;

    // Both threads'.
    EngineCore::Thread::Mutex m_mutex;
    std::vector<LinkPointer> m_toConnect;
    std::vector<LinkPointer> m_accepted;
};

}  // namespace Corvane::ClientCore
