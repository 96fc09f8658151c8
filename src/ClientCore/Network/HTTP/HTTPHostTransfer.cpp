#include "ClientCore/Network/HTTP/HTTPHostTransfer.h"

#include <utility>

#include "ClientCore/Network/HTTP/HTTPClient.h"

namespace Corvane::ClientCore {

bool HTTPHostTransfer::Begin(int channel) {
    const auto& [request, type, url, fields, data] = m_question;
    // As with libcurl, an address must not lead to the user's files.
    if (!HTTPClient::IsWebAddress(url)) return false;
    m_hasBegun = true;
    m_lastNews = Clock::now();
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
    const bool hasSent = m_sentSize.exchange(progress.sentSize) != progress.sentSize;
    if (hasHead || hasSent || progress.size > 0) m_lastNews = Clock::now();
    if (!result && Clock::now() > m_lastNews + m_idleSeconds) result = CURLE_OPERATION_TIMEDOUT;
    m_totalSize = progress.totalSize;

    const std::lock_guard lock(m_mutex);
    if (hasHead) m_answer.head = progress.head;
    if (progress.data) m_answer.data.append(progress.data, progress.size);
    m_answer.result = result;
    return !result;
}

HTTPHostTransfer::Answer HTTPHostTransfer::Take() {
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_answer, {});
}

}  // namespace Corvane::ClientCore
