#pragma once

#include <atomic>
#include <deque>
#include <memory>

#include "ClientCore/Network/NetworkWorker.h"
#include "ClientCore/Network/QMBIN/QMBINFrame.h"

namespace Corvane::ClientCore {

/// A connection to another player. The main thread sends and reads frames without ever waiting; the network's
/// thread has the socket.
class QMBINLink {
public:
    enum State : uint8_t { kConnecting, kConnected, kClosed };

    /// Bytes for a peer that doesn't take them. With more, the link is closed.
    static constexpr size_t kMostOutput = 4 << 20;
    /// Bytes that the main thread hasn't read. With more, the peer has to wait.
    static constexpr size_t kMostInput = 64 << 10;

    QMBINLink(NetworkWorker& worker, const EngineCore::String& host, uint16_t port)
        : m_worker(worker), m_host(host), m_port(port) {}
    /// For a peer that has connected to this host, from that IPv4 address.
    QMBINLink(NetworkWorker& worker, int socket, uint32_t address);
    QMBINLink(const QMBINLink&) = delete;
    QMBINLink& operator=(const QMBINLink&) = delete;
    ~QMBINLink();

    // The main thread.

    State GetState() const { return m_state; }
    uint32_t GetAddress() const { return m_address; }
    /// Leaves after the next `Flush`, as soon as there is a connection.
    void Send(const QMBINFrame& frame);
    void Flush();
    /// Takes what has come, unless there is still something to read. What was read before is gone.
    void Receive();
    /// The next whole frame of what was received. A peer that breaks the rules is closed.
    bool Read(QMBINFrame& frame);
    /// When all is sent. From now on nothing is read.
    void Close();

    // The network's thread.

    const EngineCore::String& GetHost() const { return m_host; }
    uint16_t GetPort() const { return m_port; }
    /// Without one, the link is closed.
    void SetSocket(int socket);
    /// What to wait for; false when there is nothing, for now or for ever.
    bool Prepare(pollfd& socket);
    void Process(const pollfd& socket);
    bool IsOver() const { return m_state == kClosed && m_socket < 0; }

private:
    /// However much waits, nobody has to copy it to make room for more.
    using Blocks = std::deque<std::vector<uint8_t>>;
    static constexpr size_t kMostInOneBlock = 64 << 10;

    void PassOutputOn();
    void ReceiveBytes();
    void SendBytes();
    void CloseSocket();

    NetworkWorker& m_worker;
    const EngineCore::String m_host;
    const uint16_t m_port = 0;
    const uint32_t m_address = 0;
    std::atomic<State> m_state = kConnecting;

    // The main thread's. It never waits for the lock: what can't be passed on now follows later.
    std::vector<uint8_t> m_output;
    std::vector<uint8_t> m_input;
    size_t m_readSize = 0;
    bool m_isReadToEnd = true;
    bool m_ignoresInput = false;

    // The network thread's.
    int m_socket = -1;
    Blocks m_sending;
    /// Of the first block.
    size_t m_blockSentSize = 0;

    // Both threads'.
    EngineCore::Thread::Mutex m_mutex;
    std::vector<uint8_t> m_received;
    Blocks m_toSend;
    /// Counts those that the network's thread has taken, too.
    size_t m_unsentSize = 0;
    bool m_isClosing = false;
};

}  // namespace Corvane::ClientCore
