#include "ClientCore/Network/HTTP/HTTPTransfer.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string_view>
#include <utility>

#include "ClientCore/Network/HTTP/HTTPClient.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

constexpr uint32_t kMaxHeadSize = 256 << 10;
/// Of a page that comes with a failure. To the end it costs less than a new connection.
constexpr uint32_t kMaxIgnoredSize = 64 << 10;
/// What a body in memory may grow to.
constexpr uint32_t kMaxMemorySize = 256 << 20;
constexpr long kMaxRedirects = 20;
constexpr long kConnectSeconds = 20;

/// Fills a request's body.
class MemoryConsumer : public HTTPConsumer {
public:
    explicit MemoryConsumer(Buffer& body) : m_body(body) {}

    Answer Begin(const HTTPResponse& /*response*/, uint32_t offset) override {
        return offset <= m_body.GetSize() && m_body.SetDataSize(offset) ? kContinue : kFail;
    }
    Answer Write(const uint8_t* data, uint32_t size) override {
        if (size > kMaxMemorySize - m_body.GetSize()) return kFail;
        // In steps that grow, or a large body would be moved for each piece of it.
        const uint32_t needed = m_body.GetSize() + size, capacity = m_body.GetCapacity();
        if (needed > capacity) m_body.Reserve(std::max(needed, std::min(capacity * 2, kMaxMemorySize)));
        return m_body.AddData(size, data) ? kContinue : kFail;
    }

private:
    Buffer& m_body;
};

std::string_view ToView(const Buffer& buffer) {
    return {reinterpret_cast<const char*>(buffer.GetData()), buffer.GetSize()};
}

MessageTable::Message GetFault(CURLcode result) {
    switch (result) {
        case CURLE_COULDNT_RESOLVE_HOST:
        case CURLE_COULDNT_RESOLVE_PROXY:
            return MessageTable::kNoServer;
        case CURLE_COULDNT_CONNECT:
        case CURLE_GOT_NOTHING:
        case CURLE_OPERATION_TIMEDOUT:
            return MessageTable::kSilentServer;
        case CURLE_PEER_FAILED_VERIFICATION:
        case CURLE_SSL_CACERT_BADFILE:
            return MessageTable::kUntrustedServer;
        case CURLE_PARTIAL_FILE:
        case CURLE_RECV_ERROR:
            return MessageTable::kBrokenConnection;
        default:
            return MessageTable::kDownloadFailed;
    }
}

/// Whether each line has a name and a value.
bool AreFields(std::string_view lines) {
    while (!lines.empty()) {
        const size_t end = lines.find('\n');
        if (lines.substr(0, end).find(':') == lines.npos) return false;
        lines.remove_prefix(end + 1);
    }
    return true;
}

}  // namespace

HTTPTransfer::HTTPTransfer(std::shared_ptr<HTTPRequest> request)
    : m_request(std::move(request)), m_consumer(m_request->m_consumer) {
    if (!m_consumer) m_consumer = std::make_shared<MemoryConsumer>(m_request->m_body);
}

HTTPTransfer::~HTTPTransfer() {
    Stop();
    if (m_consumer) m_consumer->End(false);
}

CURL* HTTPTransfer::Begin(const CurlLibrary* curl, CURLSH* cookies, uint32_t idleSeconds) {
    m_curl = curl;
    m_handle = curl ? curl->easy_init() : nullptr;
    m_hasBegun = false;
    m_ignoredSize = 0;
    m_answer = HTTPConsumer::kContinue;
    m_error[0] = 0;
    if (!m_handle) return nullptr;

    const auto set = [&](CURLoption option, auto value) {
        return curl->easy_setopt(m_handle, option, value) == CURLE_OK;
    };
    // An address or a redirect must not lead to the user's files.
    if (!set(CURLOPT_PROTOCOLS_STR, "http,https") || !set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https")) {
        Stop();
        return nullptr;
    }
    set(CURLOPT_URL, String(m_request->m_url).Replace(" ", "%20").GetText());
    set(CURLOPT_DEFAULT_PROTOCOL, "http");
    set(CURLOPT_HTTP_VERSION, long(CURL_HTTP_VERSION_1_1));
    set(CURLOPT_USERAGENT, "Vorlix WebPlayer");
    set(CURLOPT_REFERER, m_request->m_referer.GetText());
    set(CURLOPT_FOLLOWLOCATION, 1L);
    set(CURLOPT_MAXREDIRS, kMaxRedirects);
    set(CURLOPT_POSTREDIR, long(CURL_REDIR_POST_301 | CURL_REDIR_POST_302));
    // libcurl's own program looks there, too.
    if (const char* certificates = std::getenv("SSL_CERT_FILE")) set(CURLOPT_CAINFO, certificates);

    set(CURLOPT_CONNECTTIMEOUT, kConnectSeconds);
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    set(CURLOPT_LOW_SPEED_TIME, long(idleSeconds));
    set(CURLOPT_NOSIGNAL, 1L);
    // Without it, to stop a transfer waits for the name server.
    set(CURLOPT_QUICK_EXIT, 1L);

    set(CURLOPT_ERRORBUFFER, m_error);
    set(CURLOPT_HEADERFUNCTION, TakeHeaderLine);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    set(CURLOPT_WRITEFUNCTION, TakeData);
    set(CURLOPT_WRITEDATA, this);
    set(CURLOPT_BUFFERSIZE, 256L << 10);

    // Some servers compress what they were asked to send as it is.
    if (m_unpacks && m_request->m_type == HTTPRequest::kGet) set(CURLOPT_ACCEPT_ENCODING, "identity");
    SetMethod();
    SetFields();
    if (m_request->m_usesCookies) SetCookies(cookies);
    return m_handle;
}

void HTTPTransfer::SetMethod() {
    if (m_request->m_type == HTTPRequest::kGet) return;
    m_curl->easy_setopt(m_handle, CURLOPT_XFERINFOFUNCTION, TakeProgress);
    m_curl->easy_setopt(m_handle, CURLOPT_XFERINFODATA, this);
    m_curl->easy_setopt(m_handle, CURLOPT_NOPROGRESS, 0L);
    if (m_request->m_type == HTTPRequest::kDataPost) return SetPostData();

    const Buffer& data = m_request->m_postData;
    m_form = m_curl->mime_init(m_handle);
    curl_mimepart* part = m_curl->mime_addpart(m_form);
    m_curl->mime_name(part, "QMFile");
    m_curl->mime_filename(part, m_request->m_fileName.GetText());
    m_curl->mime_type(part, "application/octet-stream");
    m_curl->mime_encoder(part, "binary");
    m_curl->mime_data(part, reinterpret_cast<const char*>(data.GetData()), data.GetSize());
    m_curl->easy_setopt(m_handle, CURLOPT_MIMEPOST, m_form);
}

void HTTPTransfer::SetPostData() {
    std::string_view data = ToView(m_request->m_postData);
    bool hasType = data.find("<soap") == data.npos;
    const size_t emptyLine = data.find("\n\n");
    if (emptyLine != data.npos) {
        std::string_view lines = data.substr(0, emptyLine + 1);
        if (lines.find("Referer:") != lines.npos) m_curl->easy_setopt(m_handle, CURLOPT_REFERER, nullptr);
        if (AreFields(lines)) {
            data.remove_prefix(emptyLine + 2);
            hasType |= lines.find("Content-Type:") != lines.npos;
            for (; !lines.empty(); lines.remove_prefix(lines.find('\n') + 1)) {
                const String line(lines.data(), uint32_t(lines.find('\n')));
                m_fields = m_curl->slist_append(m_fields, String(line).TrimRight("\r").GetText());
            }
        }
    }
    if (!hasType) m_fields = m_curl->slist_append(m_fields, "Content-Type: text/xml; charset=utf-8");
    m_curl->easy_setopt(m_handle, CURLOPT_POSTFIELDSIZE, long(data.size()));
    m_curl->easy_setopt(m_handle, CURLOPT_POSTFIELDS, data.empty() ? "" : data.data());
}

void HTTPTransfer::SetFields() {
    const auto add = [&](const String& line) { m_fields = m_curl->slist_append(m_fields, line.GetText()); };
    for (const String& line : m_request->m_fields) add(line);
    if (m_request->m_type == HTTPRequest::kGet) add("Content-Type: application/x-www-form-urlencoded");
    // Old servers don't know it, and would be waited for.
    add("Expect:");
    if (m_request->m_receivedSize > 0 && !m_request->m_validator.IsEmpty()) {
        add(String().Format("Range: bytes=%u-", uint32_t(m_request->m_receivedSize)));
        add("If-Range: " + m_request->m_validator);
    }
    m_curl->easy_setopt(m_handle, CURLOPT_HTTPHEADER, m_fields);
}

void HTTPTransfer::SetCookies(CURLSH* cookies) {
    m_curl->easy_setopt(m_handle, CURLOPT_SHARE, cookies);
    m_curl->easy_setopt(m_handle, CURLOPT_COOKIEFILE, "");
    if (m_request->m_cookie.IsEmpty()) return;

    // Kept like the server's own, they don't follow a redirect to another.
    CURLU* url = m_curl->url();
    char* host = nullptr;
    m_curl->url_set(url, CURLUPART_URL, m_request->m_url.GetText(), CURLU_GUESS_SCHEME | CURLU_URLENCODE);
    m_curl->url_get(url, CURLUPART_HOST, &host, 0);
    std::string_view pairs = m_request->m_cookie.GetText();
    while (host && !pairs.empty()) {
        std::string_view pair = pairs.substr(0, pairs.find(';'));
        pairs.remove_prefix(std::min(pair.size() + 1, pairs.size()));
        pair.remove_prefix(std::min(pair.find_first_not_of(' '), pair.size()));
        const size_t separator = pair.find('=');
        if (separator == pair.npos || pair.find_first_of("\t\r\n") != pair.npos) continue;
        const String name(pair.data(), uint32_t(separator));
        const String value(pair.data() + separator + 1, uint32_t(pair.size() - separator - 1));
        const char* isSecure = m_request->m_url.BeginsBy("https:") ? "TRUE" : "FALSE";
        const String line =
            String().Format("%s\tFALSE\t/\t%s\t0\t%s\t%s", host, isSecure, name.GetText(), value.GetText());
        m_curl->easy_setopt(m_handle, CURLOPT_COOKIELIST, line.GetText());
    }
    m_curl->free(host);
    m_curl->url_cleanup(url);
}

void HTTPTransfer::Stop() {
    if (!m_handle) return;
    m_curl->easy_cleanup(std::exchange(m_handle, nullptr));
    m_curl->slist_free_all(std::exchange(m_fields, nullptr));
    m_curl->mime_free(std::exchange(m_form, nullptr));
}

size_t HTTPTransfer::TakeHeaderLine(char* data, size_t, size_t size, void* transfer) {
    HTTPResponse& response = static_cast<HTTPTransfer*>(transfer)->m_request->m_response;
    const std::string_view line(data, size);
    if (line.starts_with("HTTP/")) {
        response.head.Empty();
        response.status =
            uint32_t(std::atoi(String(data, uint32_t(size)).Mid(uint32_t(line.find(' '))).GetText()));
    }
    if (size > kMaxHeadSize - std::min(response.head.GetLength(), kMaxHeadSize)) return 0;
    response.head.AddData(uint32_t(size), data);
    return size;
}

size_t HTTPTransfer::TakeData(char* data, size_t, size_t size, void* userData) {
    auto& transfer = *static_cast<HTTPTransfer*>(userData);
    HTTPRequest& request = *transfer.m_request;
    if (!transfer.HasSucceeded()) {
        transfer.m_ignoredSize += uint32_t(size);
        return transfer.m_ignoredSize <= kMaxIgnoredSize ? size : 0;
    }
    if (!transfer.m_hasBegun && !transfer.BeginBody()) return 0;
    if (size > request.m_maxSize - request.m_receivedSize) return transfer.Fail("The file is too large");
    if (!transfer.Take(transfer.m_consumer->Write(reinterpret_cast<const uint8_t*>(data), uint32_t(size))))
        return 0;
    request.m_receivedSize += uint32_t(size);
    return size;
}

int HTTPTransfer::TakeProgress(void* transfer, curl_off_t, curl_off_t, curl_off_t sendSize,
                               curl_off_t sentSize) {
    HTTPRequest& request = *static_cast<HTTPTransfer*>(transfer)->m_request;
    request.m_sendSize = uint32_t(sendSize);
    request.m_sentSize = uint32_t(sentSize);
    return 0;
}

bool HTTPTransfer::HasSucceeded() const {
    const uint32_t status = m_request->m_response.status;
    const auto isCondition = [](const String& field) { return field.BeginsBy("If-"); };
    return (status >= 200 && status < 300) ||
           (status == 304 && std::ranges::any_of(m_request->m_fields, isCondition));
}

bool HTTPTransfer::FindOffset(uint32_t& offset) const {
    const HTTPResponse& response = m_request->m_response;
    const uint32_t asked = m_request->m_receivedSize;
    offset = response.status == 304 ? asked : 0;
    if (response.status != 206) return true;
    // Servers may leave the size out.
    unsigned last = 0, size = 0;
    const String range = response.GetField("Content-Range");
    const int count = std::sscanf(range.GetText(), "bytes %u-%u/%u", &offset, &last, &size);
    return count >= 2 && offset == asked && (count == 2 || last + 1 == size);
}

String HTTPTransfer::FindSite() const {
    const String asked = HTTPClient::GetSite(m_request->m_url);
    long redirectCount = 0;
    const char* address = nullptr;
    m_curl->easy_getinfo(m_handle, CURLINFO_REDIRECT_COUNT, &redirectCount);
    m_curl->easy_getinfo(m_handle, CURLINFO_EFFECTIVE_URL, &address);
    const String site = redirectCount > 0 ? HTTPClient::GetSite(address) : asked;
    // Many servers send their visitors on to themselves, for the sake of encryption.
    return site == String(asked).Replace("http://", "https://") ? asked : site;
}

bool HTTPTransfer::BeginBody() {
    HTTPRequest& request = *m_request;
    HTTPResponse& response = request.m_response;
    response.site = FindSite();
    uint32_t offset;
    if (!FindOffset(offset)) return Fail("The server gives another part of the file");
    curl_off_t size = -1;
    m_curl->easy_getinfo(m_handle, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &size);
    if (size > curl_off_t(request.m_maxSize) - offset) return Fail("The file is too large");

    request.m_receivedSize = offset;
    const bool isCompressed = response.IsCompressed();
    request.m_totalSize = size < 0 || isCompressed ? 0 : offset + uint32_t(size);
    // What the rest will be asked for with. Weak tags tell nothing about single bytes.
    const String tag = response.GetField("ETag");
    if (response.status == 200) {
        request.m_validator = isCompressed         ? String()
                              : tag.BeginsBy("\"") ? tag
                                                   : response.GetField("Last-Modified");
    }
    m_hasBegun = true;
    return Take(m_consumer->Begin(response, offset));
}

bool HTTPTransfer::Take(HTTPConsumer::Answer answer) {
    m_answer = answer;
    if (answer == HTTPConsumer::kFail) m_request->m_fault = MessageTable::kNotSaved;
    return answer == HTTPConsumer::kContinue;
}

bool HTTPTransfer::Fail(const char* reason) {
    m_request->m_error = reason;
    m_answer = HTTPConsumer::kFail;
    return false;
}

bool HTTPTransfer::IsWorthAnother(CURLcode result) {
    HTTPRequest& request = *m_request;
    // There is no rest: it had all come, or the file has become shorter.
    if (request.m_response.status == 416 && request.m_receivedSize > 0) {
        request.m_receivedSize = 0;
        return true;
    }
    // What is posted may count twice.
    if (request.m_type != HTTPRequest::kGet) return false;
    // Some call a text's characters its encoding.
    if (result == CURLE_BAD_CONTENT_ENCODING) return std::exchange(m_unpacks, false);
    const bool isBroken = result != CURLE_OK && m_hasBegun && m_answer == HTTPConsumer::kContinue;
    if (!isBroken || request.m_validator.IsEmpty() || request.m_receivedSize <= m_brokenSize) return false;
    m_brokenSize = request.m_receivedSize;
    return true;
}

bool HTTPTransfer::Finish(CURLcode result) {
    HTTPRequest& request = *m_request;
    if (IsWorthAnother(result)) {
        Stop();
        return false;
    }
    const bool isComplete = result == CURLE_OK && HasSucceeded() && (m_hasBegun || BeginBody());
    request.m_succeeded =
        std::exchange(m_consumer, nullptr)->End(isComplete || m_answer == HTTPConsumer::kDone);
    if (request.m_succeeded)
        request.m_totalSize = uint32_t(request.m_receivedSize);
    else
        Explain(result, isComplete);
    Stop();
    return true;
}

void HTTPTransfer::Explain(CURLcode result, bool isComplete) {
    HTTPRequest& request = *m_request;
    const uint32_t status = request.m_response.status;
    // A long page of a failure isn't taken to its end.
    const bool isAnswer = result == CURLE_OK || result == CURLE_WRITE_ERROR;
    if (isComplete) {
        request.m_fault = MessageTable::kNoPackOnServer;
        request.m_error = "What came is damaged, or something else";
    } else if (isAnswer && !HasSucceeded()) {
        request.m_fault =
            status == 404 || status == 410 ? MessageTable::kNotOnServer : MessageTable::kRefusedByServer;
        request.m_error.Format("The server answers %u", status);
    } else if (m_answer != HTTPConsumer::kFail) {
        request.m_fault = GetFault(result);
    }
    if (!request.m_error.IsEmpty()) return;
    request.m_error = *m_error ? m_error : m_curl ? m_curl->easy_strerror(result) : "libcurl is missing";
}

}  // namespace Corvane::ClientCore
