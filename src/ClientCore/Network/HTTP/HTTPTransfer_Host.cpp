#include "ClientCore/Network/HTTP/HTTPTransfer.h"

#include <cstdlib>
#include <utility>

#include "ClientCore/Network/HTTP/HTTPClient.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

std::shared_ptr<HTTPHostTransfer> HTTPTransfer::BeginByHost(HTTPCookies& cookies, uint32_t idleSeconds) {
    Prepare();
    const HTTPRequest& request = *m_request;
    m_fields.push_back("Connection: close");
    if (request.m_type != HTTPRequest::kGet)
        m_fields.push_back(String().Format("Content-Length: %zu", m_postData.size()));
    if (request.m_usesCookies) {
        cookies.Add(HTTPClient::GetSite(request.m_url), request.m_cookie.GetText());
        const String pairs = cookies.Get(HTTPClient::GetSite(m_url));
        if (!pairs.IsEmpty()) m_fields.push_back("Cookie: " + pairs);
    }
    String fields;
    for (const String& line : m_fields)
        fields += line + (request.m_hostTransport->lineFeedMode ? "\n" : "\r\n");

    m_host = std::make_shared<HTTPHostTransfer>(
        request.m_hostTransport, HTTPHostTransfer::Question{request.m_type, m_url, fields, m_postData},
        idleSeconds);
    return m_host;
}

std::optional<CURLcode> HTTPTransfer::TakeFromHost(HTTPCookies& cookies) {
    if (!m_host) return {};
    HTTPHostTransfer::Answer answer = m_host->Take();
    HTTPResponse& response = m_request->m_response;
    if (!answer.head.empty()) {
        if (TakeHeaderLine(answer.head.data(), 1, answer.head.size(), this) == 0) return CURLE_WRITE_ERROR;
        String cookie;
        for (uint32_t i = 0; !(cookie = response.GetField("Set-Cookie", i)).IsEmpty(); ++i) {
            // Its other parts tell how long it holds, and for which pages.
            const int end = cookie.FindFirst(";");
            cookie = cookie.Left(end < 0 ? String::kToEnd : uint32_t(end));
            cookies.Add(HTTPClient::GetSite(m_url), cookie.GetText());
        }
    }
    if (answer.totalSize > 0) m_hostTotalSize = answer.totalSize;
    if (!answer.data.empty()) {
        if (response.status == 0) response.status = 200;
        if (TakeData(answer.data.data(), 1, answer.data.size(), this) == 0) return CURLE_WRITE_ERROR;
    }
    if (answer.result != CURLE_OK) return answer.result;
    if (response.status == 0) return CURLE_GOT_NOTHING;
    return m_hasBegun && m_request->m_receivedSize < m_request->m_totalSize ? CURLE_PARTIAL_FILE : CURLE_OK;
}

curl_off_t HTTPTransfer::GetSizeFromHost() const {
    const String length = m_request->m_response.GetField("Content-Length");
    if (!length.IsEmpty()) return std::atoll(length.GetText());
    return m_hostTotalSize > 0 ? curl_off_t(m_hostTotalSize) : -1;
}

bool HTTPTransfer::IsSentOn() {
    if (!m_host || m_redirectCount == kMaxRedirects) return false;
    const HTTPResponse& response = m_request->m_response;
    const bool isRedirect = response.status == 301 || response.status == 302 || response.status == 307;
    const String address = response.GetField("Location");
    if (!isRedirect || address.IsEmpty()) return false;
    const String url = HTTPClient::CompleteAddress(address, HTTPClient::GetFolder(m_url));
    // As with libcurl, never to the user's files.
    if (!HTTPClient::IsWebAddress(url) || HTTPClient::IsFTPAddress(url)) return false;
    m_url = url;
    ++m_redirectCount;
    return true;
}

}  // namespace Corvane::ClientCore
