#include "ClientCore/Network/HTTP/HTTPTransfer.h"

#include <cstdlib>
#include <utility>

#include "ClientCore/Network/HTTP/HTTPClient.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

std::shared_ptr<HTTPHostTransfer> HTTPTransfer::BeginByHost(HTTPCookies& cookies, uint32_t idleSeconds) {
    Prepare();
    const HTTPRequest& request = *m_request;
    if (FindSite() != m_site) {
        // As with libcurl, another server doesn't learn who asks.
        std::erase_if(m_fields, [](const String& line) {
            return line.FindFirst("Authorization:", 0, 14, false) == 0 ||
                   line.FindFirst("Cookie:", 0, 7, false) == 0;
        });
    }
    m_fields.push_back("Connection: close");
    const HTTPRequest::Type type = m_hasPosted ? HTTPRequest::kGet : request.m_type;
    if (type != HTTPRequest::kGet)
        m_fields.push_back(String().Format("Content-Length: %zu", m_postData.size()));
    if (request.m_usesCookies) {
        cookies.Add(m_site, request.m_cookie.GetText());
        const String pairs = cookies.Get(HTTPClient::GetSite(m_url));
        if (!pairs.IsEmpty()) m_fields.push_back("Cookie: " + pairs);
    }
    String fields;
    for (const String& line : m_fields)
        fields += line + (request.m_hostTransport->lineFeedMode ? "\n" : "\r\n");

    m_request->m_sendSize = uint32_t(m_postData.size());
    m_host = std::make_shared<HTTPHostTransfer>(
        request.m_hostTransport, HTTPHostTransfer::Question{m_request, type, m_url, fields, m_postData},
        idleSeconds);
    return m_host;
}

std::optional<CURLcode> HTTPTransfer::TakeFromHost(HTTPCookies& cookies) {
    if (!m_host) return {};
    HTTPHostTransfer::Answer answer = m_host->Take();
    HTTPResponse& response = m_request->m_response;
    m_request->m_sentSize = m_host->GetSentSize();
    if (!answer.head.empty()) {
        if (TakeHeaderLine(answer.head.data(), 1, answer.head.size(), this) == 0) return CURLE_WRITE_ERROR;
        if (m_request->m_usesCookies) TakeCookies(cookies);
    }
    if (!answer.data.empty()) {
        if (response.status == 0) response.status = 200;
        if (TakeData(answer.data.data(), 1, answer.data.size(), this) == 0) return CURLE_WRITE_ERROR;
    }
    if (answer.result != CURLE_OK) return answer.result;
    if (response.status == 0) return CURLE_GOT_NOTHING;
    // Not even the first byte may have come of what was promised.
    if (HasSucceeded() && !m_hasBegun && !BeginBody()) return CURLE_WRITE_ERROR;
    return m_hasBegun && m_request->m_receivedSize < m_request->m_totalSize ? CURLE_PARTIAL_FILE : CURLE_OK;
}

void HTTPTransfer::TakeCookies(HTTPCookies& cookies) const {
    String cookie;
    for (uint32_t i = 0; !(cookie = m_request->m_response.GetField("Set-Cookie", i)).IsEmpty(); ++i) {
        // Its other parts tell how long it holds, and for which pages.
        const int end = cookie.FindFirst(";");
        cookie = cookie.Left(end < 0 ? String::kToEnd : uint32_t(end));
        cookies.Add(HTTPClient::GetSite(m_url), cookie.GetText());
    }
}

curl_off_t HTTPTransfer::GetSizeFromHost() const {
    // That of the file which needn't come.
    if (m_request->m_response.status == 304) return -1;
    const String length = m_request->m_response.GetField("Content-Length");
    if (!length.IsEmpty()) return std::atoll(length.GetText());
    return m_host->GetTotalSize() > 0 ? curl_off_t(m_host->GetTotalSize()) : -1;
}

bool HTTPTransfer::IsSentOn() {
    if (!m_host || m_redirectCount == kMaxRedirects) return false;
    const uint32_t status = m_request->m_response.status;
    String address = m_request->m_response.GetField("Location");
    if (status < 300 || status == 304 || status >= 400 || address.IsEmpty()) return false;
    if (address.BeginsBy("//")) address = m_url.Left(uint32_t(m_url.FindFirst("//"))) + address;
    if (address.BeginsBy("?")) address = m_url.Left(uint32_t(m_url.FindFirstOf("?#"))) + address;
    const String url = HTTPClient::CompleteAddress(address, HTTPClient::GetFolder(m_url));
    // As with libcurl, never to the user's files.
    if (!HTTPClient::IsWebAddress(url) || HTTPClient::IsFTPAddress(url)) return false;
    SetAddress(url);
    // "See other": what was posted has arrived, and the answer lies there.
    m_hasPosted |= status == 303;
    ++m_redirectCount;
    return true;
}

}  // namespace Corvane::ClientCore
