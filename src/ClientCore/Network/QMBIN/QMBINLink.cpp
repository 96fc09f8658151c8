#include "ClientCore/Network/QMBIN/QMBINLink.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <iterator>
#include <mutex>
#include <utility>

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

QMBINLink::QMBINLink(Shared& shared, int socket, uint32_t address) : m_shared(shared), m_address(address) {
    SetSocket(socket);
}

QMBINLink::~QMBINLink() {
    if (m_socket >= 0) {
        // A last word may still leave.
        GatherOutput();
        SendBytes();
        CloseSocket();
    }
    ForgetOutput();
}

void QMBINLink::Send(const QMBINFrame& frame) {
    if (!m_isAbandoned) frame.AppendTo(m_output);
}

void QMBINLink::Flush() {
    if (m_output.empty()) return;
    if (const std::unique_lock lock(m_mutex, std::try_to_lock); lock) PassOutputOn();
}

void QMBINLink::TakeOver(QMBINLink& lost) {
    // The network's thread may still be busy with any other.
    if (lost.m_state != kClosed || lost.m_isAbandoned) return;
    const std::lock_guard lock(lost.m_mutex);
    lost.GatherOutput();
    for (const std::vector<uint8_t>& block : lost.m_sending) {
        QMBINFrame frame;
        for (size_t end = 0; frame.Read(std::span(block).subspan(end)) == QMBINFrame::kComplete;) {
            end += frame.GetSize();
            // One that has left in part is sent again.
            if (end > lost.m_blockSentSize && frame.kind != QMBINFrame::kVoice) Send(frame);
        }
        lost.m_blockSentSize = 0;
    }
    lost.ForgetOutput();
}

void QMBINLink::PassOutputOn() {
    const auto now = std::chrono::steady_clock::now();
    // Of what comes now, nothing could be sent yet.
    if (m_unsentSize <= kMostOutput) m_lastRoom = now;
    m_unsentSize += m_output.size();
    m_shared.unsentSize += m_output.size();
    // What waits there has woken the thread.
    if (m_toSend.empty()) m_shared.worker.Wake();
    if (m_toSend.empty() || m_toSend.back().size() + m_output.size() > kMostInOneBlock) {
        m_toSend.push_back(std::move(m_output));
        // The next frame of the game may have as much to say.
        m_output = {};
        m_output.reserve(m_toSend.back().size());
    } else {
        m_toSend.back().insert(m_toSend.back().end(), m_output.begin(), m_output.end());
        m_output.clear();
    }
    const bool isTooMuch = m_shared.unsentSize > kMostOutputOfAll && m_unsentSize > kMostOutputOfMany;
    if (!isTooMuch && now - m_lastRoom < kPatience) return;
    Log::Warning(Log::kNetwork, "A player takes no messages any more");
    m_isAbandoned = m_isClosing = true;
    // At once, as the next link asks for the sum.
    m_shared.unsentSize -= std::exchange(m_unsentSize, 0);
    // Of a link that was lost before, nobody else looks after it.
    if (m_state.exchange(kClosed) == kClosed) return ForgetOutput();
    m_shared.worker.Wake();
}

void QMBINLink::GatherOutput() {
    m_toSend.push_back(std::move(m_output));
    std::ranges::move(m_toSend, std::back_inserter(m_sending));
    m_toSend.clear();
}

void QMBINLink::ForgetOutput() {
    m_sending.clear();
    m_toSend.clear();
    m_shared.unsentSize -= std::exchange(m_unsentSize, 0);
}

void QMBINLink::Receive() {
    if (!m_isReadToEnd) return;
    const std::unique_lock lock(m_mutex, std::try_to_lock);
    if (!lock || m_received.empty()) return;
    const bool wasFull = m_received.size() >= kMostInput;
    // Of a frame that isn't whole yet, the beginning stays.
    m_received.insert(m_received.begin(), m_input.begin() + ptrdiff_t(m_readSize), m_input.end());
    m_input.swap(m_received);
    m_received.clear();
    m_readSize = 0;
    m_isReadToEnd = false;
    if (wasFull) m_shared.worker.Wake();
}

bool QMBINLink::Read(QMBINFrame& frame) {
    if (m_isAbandoned) return false;
    const auto read = [&] { return frame.Read(std::span(m_input).subspan(m_readSize)); };
    QMBINFrame::Result result = read();
    for (; result == QMBINFrame::kForeign && m_foreignSize < kMostForeignSize; result = read()) {
        ++m_readSize;
        ++m_foreignSize;
    }
    switch (result) {
        case QMBINFrame::kComplete:
            m_readSize += frame.GetSize();
            m_foreignSize = 0;
            return true;
        case QMBINFrame::kForeign:
        case QMBINFrame::kBroken:
            Log::Warning(Log::kNetwork, "A player sends what is no message");
            Close();
            break;
        case QMBINFrame::kIncomplete:
            break;
    }
    m_isReadToEnd = true;
    return false;
}

void QMBINLink::Close() {
    if (std::exchange(m_isAbandoned, true)) return;
    const std::lock_guard lock(m_mutex);
    PassOutputOn();
    m_isClosing = true;
    m_shared.worker.Wake();
}

void QMBINLink::SetSocket(int socket) {
    m_socket = socket;
    // The main thread may have given up meanwhile.
    State state = kConnecting;
    if (socket < 0 || !m_state.compare_exchange_strong(state, kConnected)) return CloseSocket();
    // Messages are small and urgent, and a peer that is gone without a word is found within 20 seconds.
    const int noDelay = 1, timeout = 20000;
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &noDelay, sizeof(noDelay));
    setsockopt(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, &timeout, sizeof(timeout));
    // The system would keep megabytes for each peer, which nobody counts and which a lost link takes along.
    const int mostUnsentInSystem = kMostInOneBlock;
    setsockopt(socket, IPPROTO_TCP, TCP_NOTSENT_LOWAT, &mostUnsentInSystem, sizeof(mostUnsentInSystem));
}

bool QMBINLink::Prepare(pollfd& socket) {
    const std::lock_guard lock(m_mutex);
    if (m_state == kClosed) {
        CloseSocket();
        if (m_isClosing) ForgetOutput();
    }
    if (m_state != kConnected) return false;
    if (m_sending.empty()) m_sending.swap(m_toSend);
    if (m_isClosing && m_sending.empty()) {
        CloseSocket();
        return false;
    }
    const bool canReceive = m_received.size() < kMostInput;
    socket = {m_socket, short((canReceive ? POLLIN : 0) | (m_sending.empty() ? 0 : POLLOUT)), 0};
    return socket.events != 0;
}

void QMBINLink::Process(const pollfd& socket) {
    if (socket.revents & POLLIN) ReceiveBytes();
    if (socket.revents & POLLOUT) SendBytes();
}

void QMBINLink::ReceiveBytes() {
    uint8_t bytes[32 << 10];
    const ssize_t size = recv(m_socket, bytes, sizeof(bytes), MSG_DONTWAIT);
    if (size < 0 && (errno == EAGAIN || errno == EINTR)) return;
    if (size <= 0) return CloseSocket();
    const std::lock_guard lock(m_mutex);
    if (!m_isClosing) m_received.insert(m_received.end(), bytes, bytes + size);
}

void QMBINLink::SendBytes() {
    size_t sentSize = 0;
    bool isBroken = false;
    while (m_socket >= 0 && !m_sending.empty()) {
        const std::span<const uint8_t> rest = std::span(m_sending.front()).subspan(m_blockSentSize);
        const ssize_t size = send(m_socket, rest.data(), rest.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
        isBroken = size < 0 && errno != EAGAIN && errno != EINTR;
        if (size < 0) break;
        sentSize += size_t(size);
        m_blockSentSize += size_t(size);
        if (size_t(size) < rest.size()) break;
        m_sending.pop_front();
        m_blockSentSize = 0;
    }
    {
        const std::lock_guard lock(m_mutex);
        // The session may have given it up meanwhile.
        sentSize = std::min(sentSize, m_unsentSize);
        m_unsentSize -= sentSize;
        m_shared.unsentSize -= sentSize;
    }
    if (isBroken) CloseSocket();
}

void QMBINLink::CloseSocket() {
    if (m_socket >= 0) close(m_socket);
    m_socket = -1;
    m_state = kClosed;
}

}  // namespace Corvane::ClientCore
