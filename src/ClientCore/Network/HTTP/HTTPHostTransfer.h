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
        HTTPRequest::Type type;
        EngineCore::String url;
        EngineCore::String fields;
        /// Belongs to the request.
        std::string_view data;
    };
    /// What has come since it was taken last.
    struct Answer {
        std::string head;
        std::string data;
        uint32_t totalSize = 0;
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
    std::mutex m_mutex;
    Answer m_answer;
};

}  // namespace Corvane::ClientCore
