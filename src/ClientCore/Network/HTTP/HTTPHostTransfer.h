#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "ClientCore/Network/CurlLibrary.h"
#include "ClientCore/Network/HTTP/HTTPHostTransport.h"
#include "ClientCore/Network/HTTP/HTTPRequest.h"

namespace Corvane::ClientCore {

/// A request on its way by the program's own transport. The main thread talks to the program, and leaves what
/// comes to the network's thread.
class HTTPHostTransfer {
public:
    struct Question {
        /// The data is a part of it.
        std::shared_ptr<const HTTPRequest> request;
        HTTPRequest::Type type;
        EngineCore::String url;
        EngineCore::String fields;
        std::string_view data;
    };
    /// What has come since it was taken last.
    struct Answer {
        std::string head;
        std::string data;
        /// Once it is over.
        std::optional<CURLcode> result;
    };

    HTTPHostTransfer(std::shared_ptr<const HTTPHostTransport> transport, Question question,
                     uint32_t idleSeconds)
        : m_transport(std::move(transport)), m_question(std::move(question)), m_idleSeconds(idleSeconds) {}

    /// False when the channel is free again.
    bool RunOneFrame(int channel);
    /// The program needn't go on.
    void Cancel(int channel) const {
        if (m_hasBegun && m_transport->cancel) m_transport->cancel(channel);
    }

    // The network's thread.

    Answer Take();
    /// As the program tells them; see `HTTPHostTransport::Progress`.
    uint32_t GetTotalSize() const { return m_totalSize; }
    uint32_t GetSentSize() const { return m_sentSize; }
    void Stop() { m_isStopped = true; }

private:
    using Clock = std::chrono::steady_clock;

    bool Begin(int channel);

    const std::shared_ptr<const HTTPHostTransport> m_transport;
    const Question m_question;
    const std::chrono::seconds m_idleSeconds;
    bool m_hasBegun = false;
    bool m_hasHead = false;
    Clock::time_point m_lastNews;

    std::atomic<bool> m_isStopped = false;
    std::atomic<uint32_t> m_totalSize = 0;
    std::atomic<uint32_t> m_sentSize = 0;
    std::mutex m_mutex;
    Answer m_answer;
};

}  // namespace Corvane::ClientCore
