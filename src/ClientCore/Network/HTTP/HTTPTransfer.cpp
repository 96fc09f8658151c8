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
        case CURLE_REMOTE_FILE_NOT_FOUND:
            return MessageTable::kNotOnServer;
        case CURLE_LOGIN_DENIED:
        case CURLE_REMOTE_ACCESS_DENIED:
            return MessageTable::kRefusedByServer;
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
    SetAddress(m_request->m_url);
    m_site = HTTPClient::GetSite(m_url);
    if (!m_consumer) m_consumer = std::make_shared<MemoryConsumer>(m_request->m_body);
}

HTTPTransfer::~HTTPTransfer() {
    Stop();
    if (m_consumer) m_consumer->End(false);
}

void HTTPTransfer::SetAddress(const String& url) {
    m_url = HTTPClient::HasScheme(url) ? url : "http://" + url;
    // What follows them would be another word, or another field.
    m_url.Replace(" ", "%20").Replace("\r", "%0D").Replace("\n", "%0A");
}

void HTTPTransfer::Prepare() {
    m_hasBegun = false;
    m_ignoredSize = 0;
    m_answer = HTTPConsumer::kContinue;
    m_error[0] = 0;
    m_request->m_error.Empty();
    m_request->m_response = {};

    m_fields = m_request->m_fields;
    m_postData = ToView(m_request->m_postData);
    String referer = m_request->m_referer;
    if (m_request->m_type == HTTPRequest::kGet)
        m_fields.push_back("Content-Type: application/x-www-form-urlencoded");
    if (m_request->m_type == HTTPRequest::kDataPost) SplitPostData(referer);
    if (!referer.IsEmpty()) m_fields.push_back("Referer: " + referer);
    if (m_request->m_receivedSize > 0 && !m_request->m_validator.IsEmpty()) {
        m_fields.push_back(String().Format("Range: bytes=%u-", uint32_t(m_request->m_receivedSize)));
        m_fields.push_back("If-Range: " + m_request->m_validator);
    }
}

void HTTPTransfer::SplitPostData(String& referer) {
    const bool isXML = m_postData.find("<soap") != m_postData.npos;
    bool hasType = false;
    const size_t emptyLine = m_postData.find("\n\n");
    if (emptyLine != m_postData.npos) {
        std::string_view lines = m_postData.substr(0, emptyLine + 1);
        if (lines.find("Referer:") != lines.npos) referer.Empty();
        if (AreFields(lines)) {
            m_postData.remove_prefix(emptyLine + 2);
            hasType = lines.find("Content-Type:") != lines.npos;
            for (; !lines.empty(); lines.remove_prefix(lines.find('\n') + 1))
                m_fields.push_back(String(lines.data(), uint32_t(lines.find('\n'))).TrimRight("\r"));
        }
    }
    if (hasType) return;
    m_fields.push_back(isXML ? "Content-Type: text/xml; charset=utf-8"
                             : "Content-Type: application/x-www-form-urlencoded");
}

CURL* HTTPTransfer::Begin(const CurlLibrary* curl, CURLSH* cookies, uint32_t idleSeconds) {
    Prepare();
    m_curl = curl;
    m_handle = curl ? curl->easy_init() : nullptr;
    if (!m_handle) return nullptr;

    const auto set = [&](CURLoption option, auto value) {
        return curl->easy_setopt(m_handle, option, value) == CURLE_OK;
    };
    const bool isGet = m_request->m_type == HTTPRequest::kGet;
    const bool isByFTP = isGet && HTTPClient::IsFTPAddress(m_url);
    // An address or a redirect must not lead to the user's files.
    if (!set(CURLOPT_PROTOCOLS_STR, isByFTP ? "ftp" : "http,https") ||
        !set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https")) {
        Stop();
        return nullptr;
    }
    set(CURLOPT_URL, m_url.GetText());
    set(CURLOPT_HTTP_VERSION, long(CURL_HTTP_VERSION_1_1));
    set(CURLOPT_USERAGENT, "Vorlix WebPlayer");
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
    // Only a proxy gives it a status. Otherwise libcurl brings nothing but the file.
    if (isByFTP) m_request->m_response.status = 200;
    set(CURLOPT_HEADERFUNCTION, TakeHeaderLine);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    set(CURLOPT_WRITEFUNCTION, TakeData);
    set(CURLOPT_WRITEDATA, this);
    set(CURLOPT_BUFFERSIZE, 256L << 10);

    if (!isGet) {
        set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(m_postData.size()));
        set(CURLOPT_POSTFIELDS, m_postData.empty() ? "" : m_postData.data());
        set(CURLOPT_XFERINFOFUNCTION, TakeProgress);
        set(CURLOPT_XFERINFODATA, this);
        set(CURLOPT_NOPROGRESS, 0L);
    } else if (m_unpacks) {
        // Some servers compress what they were asked to send as it is.
        set(CURLOPT_ACCEPT_ENCODING, "identity");
    }
    for (const String& line : m_fields) m_fieldList = curl->slist_append(m_fieldList, line.GetText());
    // Old servers don't know it, and would be waited for.
    m_fieldList = curl->slist_append(m_fieldList, "Expect:");
    set(CURLOPT_HTTPHEADER, m_fieldList);
    if (m_request->m_usesCookies) SetCookies(cookies);
    return m_handle;
}

void HTTPTransfer::SetCookies(CURLSH* cookies) {
    m_curl->easy_setopt(m_handle, CURLOPT_SHARE, cookies);
    m_curl->easy_setopt(m_handle, CURLOPT_COOKIEFILE, "");
    if (m_request->m_cookie.IsEmpty()) return;

    // Kept like the server's own, they don't follow a redirect to another.
    CURLU* url = m_curl->url();
    char* host = nullptr;
    m_curl->url_set(url, CURLUPART_URL, m_url.GetText(), CURLU_URLENCODE);
    m_curl->url_get(url, CURLUPART_HOST, &host, 0);
    for (const auto& [name, value] : HTTPCookies::Read(m_request->m_cookie.GetText())) {
        const char* isSecure = m_url.BeginsBy("https:") ? "TRUE" : "FALSE";
        const String line =
            String().Format("%s\tFALSE\t/\t%s\t0\t%s\t%s", host, isSecure, name.c_str(), value.c_str());
        if (host) m_curl->easy_setopt(m_handle, CURLOPT_COOKIELIST, line.GetText());
    }
    m_curl->free(host);
    m_curl->url_cleanup(url);
}

void HTTPTransfer::Stop() {
    if (m_host) std::exchange(m_host, nullptr)->Stop();
    if (!m_handle) return;
    m_curl->easy_cleanup(std::exchange(m_handle, nullptr));
    m_curl->slist_free_all(std::exchange(m_fieldList, nullptr));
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
    if (count < 2 || offset != asked || (count == 3 && last + 1 != size)) return false;
    if (asked == 0) return true;
    // Some don't look at "If-Range", and give the rest of another file.
    const String& validator = m_request->m_validator;
    const String version = response.GetField(validator.BeginsBy("\"") ? "ETag" : "Last-Modified");
    const uint32_t formerSize = m_request->m_totalSize;
    return (version.IsEmpty() || version == validator) &&
           (count == 2 || formerSize == 0 || size == formerSize);
}

String HTTPTransfer::FindSite() const {
    String site = HTTPClient::GetSite(m_url);
    long redirectCount = 0;
    const char* address = nullptr;
    if (m_handle) m_curl->easy_getinfo(m_handle, CURLINFO_REDIRECT_COUNT, &redirectCount);
    if (redirectCount > 0) {
        m_curl->easy_getinfo(m_handle, CURLINFO_EFFECTIVE_URL, &address);
        site = HTTPClient::GetSite(address);
    }
    // Many servers send their visitors on to themselves, for the sake of encryption.
    return site == String(m_site).Replace("http://", "https://") ? m_site : site;
}

bool HTTPTransfer::BeginBody() {
    HTTPRequest& request = *m_request;
    HTTPResponse& response = request.m_response;
    response.site = FindSite();
    uint32_t offset;
    if (!FindOffset(offset)) return Fail("The server gives another part of the file");
    curl_off_t size = -1;
    if (m_handle)
        m_curl->easy_getinfo(m_handle, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &size);
    else
        size = GetSizeFromHost();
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
    if (answer == HTTPConsumer::kFail) {
        m_request->m_fault = MessageTable::kNotSaved;
        return Fail("What comes can't be saved");
    }
    m_answer = answer;
    return answer == HTTPConsumer::kContinue;
}

bool HTTPTransfer::Fail(const char* reason) {
    m_request->m_error = reason;
    m_answer = HTTPConsumer::kFail;
    return false;
}

bool HTTPTransfer::IsWorthAnother(CURLcode result) {
    HTTPRequest& request = *m_request;
    // There is no rest: it had all come, or the file is another one by now.
    const bool isOtherPart = request.m_response.status == 206 && !m_hasBegun;
    if ((request.m_response.status == 416 || isOtherPart) && request.m_receivedSize > 0) {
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
    if (IsSentOn() || IsWorthAnother(result)) {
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
    if (m_host)
        request.m_error = "The program's own connection has failed";
    else
        request.m_error = *m_error ? m_error : m_curl ? m_curl->easy_strerror(result) : "libcurl is missing";
}

}  // namespace Corvane::ClientCore
