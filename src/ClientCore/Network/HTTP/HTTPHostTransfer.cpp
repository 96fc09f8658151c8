#include "ClientCore/Network/HTTP/HTTPHostTransfer.h"

#include <utility>

namespace Corvane::ClientCore {

bool HTTPHostTransfer::Begin(int channel) {
    m_hasBegun = true;
    m_lastNews = Clock::now();
    const auto& [type, url, fields, data] = m_question;
    return type == HTTPRequest::kGet
               ? m_transport->get(channel, url.GetText(), fields.GetText())
               : m_transport->post(channel, url.GetText(), data.data(), uint32_t(data.size()),
                                   type == HTTPRequest::kFilePost, fields.GetText());
}

bool HTTPHostTransfer::RunOneFrame(int channel) {
    if (m_isStopped) return false;
    HTTPHostTransport::Progress progress;
    std::optional<CURLcode> result;
    if (!m_hasBegun && !Begin(channel))
        result = CURLE_COULDNT_CONNECT;
    else if (!m_transport->progress(channel, progress))
        result = CURLE_OK;

    const bool hasHead = progress.head && !std::exchange(m_hasHead, true);
    if (hasHead || progress.size > 0) m_lastNews = Clock::now();
    // What is posted may take its time.
    const bool isSilent = m_question.type == HTTPRequest::kGet && Clock::now() > m_lastNews + m_idleSeconds;
    if (!result && isSilent) result = CURLE_OPERATION_TIMEDOUT;

    const std::lock_guard lock(m_mutex);
    if (hasHead) m_answer.head = progress.head;
    if (progress.data) m_answer.data.append(progress.data, progress.size);
    m_answer.totalSize = progress.totalSize;
    m_answer.result = result;
    return !result;
}

HTTPHostTransfer::Answer HTTPHostTransfer::Take() {
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_answer, {});
}

}  // namespace Corvane::ClientCore
