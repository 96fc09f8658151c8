#pragma once

#include <atomic>
#include <chrono>
#include <deque>
#include <memory>

#include "ClientCore/Network/NetworkWorker.h"
#include "ClientCore/Network/QMBIN/QMBINFrame.h"

namespace Corvane::ClientCore {

/// A connection to another player. Its session sends and reads frames without ever waiting; the network's
/// thread has the socket.
class QMBINLink {
public:
    enum State : uint8_t { kConnecting, kConnected, kClosed };

    /// What the links of a session have in common.
    struct Shared {
        NetworkWorker& worker;
        std::atomic<size_t> unsentSize = 0;
    };

    /// Bytes for a peer that doesn't take them. With more for so long, the link is closed.
    static constexpr size_t kMostOutput = 4 << 20;
    static constexpr std::chrono::seconds kPatience{20};
    /// The same when many take nothing, and all links together have that much to send.
    static constexpr size_t kMostOutputOfMany = 128 << 10, kMostOutputOfAll = 64 << 20;
    /// Bytes that the session hasn't read. With more, the peer has to wait.
    static constexpr size_t kMostInput = 64 << 10;
    /// Bytes between two frames that are passed over.
    static constexpr size_t kMostForeignSize = 256;

    QMBINLink(Shared& shared, const EngineCore::String& host, uint16_t port)
        : m_shared(shared), m_host(host), m_port(port) {}
    /// For a peer that has connected to this host, from that IPv4 address.
    QMBINLink(Shared& shared, int socket, uint32_t address);
    QMBINLink(const QMBINLink&) = delete;
    QMBINLink& operator=(const QMBINLink&) = delete;
    ~QMBINLink();

    // The session.

    State GetState() const { return m_state; }
    uint32_t GetAddress() const { return m_address; }
    /// Leaves after the next `Flush`, as soon as there is a connection. A lost link keeps it for the next
    /// one.
    void Send(const QMBINFrame& frame);
    void Flush();
    /// Sends what the same peer's lost link still had to say. Old voices stay unheard.
    void TakeOver(QMBINLink& lost);
    /// Takes what has come, unless there is still something to read. What was read before is gone.
    void Receive();
    /// The next whole frame of what was received. A peer that breaks the rules is closed.
    bool Read(QMBINFrame& frame);
    /// The frame that was read last comes once more.
    void Unread(const QMBINFrame& frame) { m_readSize -= frame.GetSize(); }
    /// When all is sent. From now on nothing is sent or read.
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
    /// All that is left, for the socket or for another link.
    void GatherOutput();
    void ForgetOutput();
    void ReceiveBytes();
    void SendBytes();
    void CloseSocket();

    Shared& m_shared;
    const EngineCore::String m_host;
    const uint16_t m_port = 0;
    const uint32_t m_address = 0;
    std::atomic<State> m_state = kConnecting;

    // The session's. It never waits for the lock: what can't be passed on now follows later.
    std::vector<uint8_t> m_output;
    std::vector<uint8_t> m_input;
    size_t m_readSize = 0;
    /// Of what came since the last frame and was none.
    size_t m_foreignSize = 0;
    bool m_isReadToEnd = true;
    /// When `kMostOutput` was last enough.
    std::chrono::steady_clock::time_point m_lastRoom;
    /// By the session, which has no more to do with the peer.
    bool m_isAbandoned = false;

    // The network thread's, as long as it has the socket.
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
