#include "ClientCore/Network/HTTP/HTTPClient.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "ClientCore/Network/CurlLibrary.h"
#include "ClientCore/Network/HTTP/HTTPHostTransfer.h"
#include "ClientCore/Network/HTTP/HTTPTransfer.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

/// Whether a host's name follows the scheme. libcurl also takes one behind a third '/', but the site of such
/// an address would be nobody's.
bool HasHost(const String& url, const char* scheme) {
    const auto length = uint32_t(std::strlen(scheme));
    return url.FindFirst(scheme, 0, length, false) == 0 && url[length] != '/';
}

}  // namespace

HTTPClient::HTTPClient(NetworkWorker& worker, uint32_t idleSeconds)
    : m_worker(worker), m_idleSeconds(idleSeconds) {}

HTTPClient::~HTTPClient() {
    if (m_hasWorker) m_worker.RemoveClient(this);
    for (size_t channel = 0; channel < m_hostTransfers.size(); ++channel) {
        if (m_hostTransfers[channel]) m_hostTransfers[channel]->Cancel(int(channel));
    }
    for (const RequestPtr& request : m_requests) request->m_client = nullptr;
}

void HTTPClient::Send(const RequestPtr& request) {
    if (request->m_state != HTTPRequest::kNew) return;
    request->m_state = HTTPRequest::kSent;
    request->m_client = this;
    request->m_hostTransport = m_hostTransport;
    request->m_referer = m_referer;
    request->m_usesCookies = m_usesCookies;
    if (!request->m_visitor) request->m_visitor = m_visitor;
    m_requests.push_back(request);
    {
        const std::lock_guard lock(m_mutex);
        m_sentRequests.push_back(request);
    }
    if (!std::exchange(m_hasWorker, true)) m_worker.AddClient(this);
    Wake();
}

bool HTTPClient::IsWebAddress(const String& url) {
    return HasHost(url, "http://") || HasHost(url, "https://") || IsFTPAddress(url);
}

bool HTTPClient::IsFTPAddress(const String& url) {
    return HasHost(url, "ftp://");
}

bool HTTPClient::HasScheme(const String& url) {
    const int scheme = url.FindFirst(":/");
    return scheme >= 0 && url.FindFirstOf("/?#") > scheme;
}

String HTTPClient::GetFolder(const String& url) {
    const int host = url.FindFirst("://") + 3;
    const int query = url.FindFirstOf("?#");
    const String path = query < 0 ? url : url.Left(uint32_t(query));
    const int slash = path.FindLast("/", uint32_t(host));
    return slash < 0 ? path + "/" : path.Left(uint32_t(slash) + 1);
}

String HTTPClient::CompleteAddress(const String& url, const String& folder) {
    if (HasScheme(url)) return url;
    if (!url.BeginsBy("/")) return folder + url;
    const int host = folder.FindFirst("://") + 3;
    return folder.Left(uint32_t(folder.FindFirst("/", uint32_t(host)))) + url;
}

String HTTPClient::GetSite(const String& url) {
    if (!url.Contains("://")) return url;
    const String address = GetPublicPart(url);
    const int path = address.FindFirst("/", uint32_t(address.FindFirst("://")) + 3);
    return String(path < 0 ? address : address.Left(uint32_t(path))).ToLower();
}

String HTTPClient::GetPublicPart(const String& url) {
    const int query = url.FindFirstOf("?#");
    String result = query < 0 ? url : url.Left(uint32_t(query));
    const int scheme = result.FindFirst("://");
    const uint32_t host = scheme < 0 ? 0 : uint32_t(scheme) + 3;
    const int path = result.FindFirst("/", host);
    const int user = result.FindLast("@", host, path < 0 ? String::kToEnd : uint32_t(path));
    if (user >= 0) result.RemoveData(host, uint32_t(user) + 1 - host);
    return result;
}

void HTTPClient::SetMaxChannels(uint32_t count) {
    m_maxChannels = std::clamp(count, 1u, 8u);
    Wake();
}

uint32_t HTTPClient::CountRequests(bool areRunning) const {
    return uint32_t(std::ranges::count_if(m_requests, [&](const RequestPtr& request) {
        return !request->HasEnded() && request->m_isRunning == areRunning;
    }));
}

uint64_t HTTPClient::GetUploadSize() const {
    // Of small ones, too, there may be too many.
    constexpr uint32_t kSmallestSize = 256 << 10;
    uint64_t size = 0;
    for (const RequestPtr& request : m_requests) {
        if (request->m_lane == HTTPRequest::kUploads && !request->HasEnded())
            size += std::max(request->m_postData.GetSize(), kSmallestSize);
    }
    return size;
}

void HTTPClient::Wake() {
    m_hasNews = true;
    m_worker.Wake();
}

void HTTPClient::RunHostTransfers() {
    {
        const std::lock_guard lock(m_mutex);
        for (auto& transfer : m_newHostTransfers) {
            const auto free = std::ranges::find(m_hostTransfers, nullptr);
            if (free == m_hostTransfers.end())
                m_hostTransfers.push_back(std::move(transfer));
            else
                *free = std::move(transfer);
        }
        m_newHostTransfers.clear();
    }
    bool isBusy = false;
    for (size_t channel = 0; channel < m_hostTransfers.size(); ++channel) {
        std::shared_ptr<HTTPHostTransfer>& transfer = m_hostTransfers[channel];
        if (!transfer) continue;
        isBusy = true;
        if (transfer->RunOneFrame(int(channel))) continue;
        transfer->Cancel(int(channel));
        transfer = nullptr;
    }
    if (isBusy) Wake();
}

void HTTPClient::RunOneFrame() {
    RunHostTransfers();
    std::vector<RequestPtr> ended;
    {
        const std::lock_guard lock(m_mutex);
        ended.swap(m_endedRequests);
    }
    if (ended.empty()) return;
    for (const RequestPtr& request : ended) {
        // An earlier callback may have cancelled it.
        if (request->m_state == HTTPRequest::kCancelled) continue;
        request->m_state = request->m_succeeded ? HTTPRequest::kSucceeded : HTTPRequest::kFailed;
        const String address = GetPublicPart(request->GetURL());
        if (request->m_succeeded) {
            m_failed.Remove(address);
        } else if (m_failed.AddEmpty(address)) {
            Log::WarningF(Log::kTransfer, "%s failed", address.GetText());
            Log::WarningF(Log::kTransfer, "%s", request->GetError().GetText());
        }
        // It may hold the request itself.
        const HTTPRequest::Callback callback = std::exchange(request->m_callback, nullptr);
        if (callback) callback(*request);
    }
    std::erase_if(m_requests, [](const RequestPtr& request) { return request->HasEnded(); });
}

int HTTPClient::Prepare(std::vector<pollfd>& /*sockets*/) {
    if (!m_hasNews.exchange(false)) return NetworkWorker::kForever;
    std::vector<RequestPtr> sent;
    {
        const std::lock_guard lock(m_mutex);
        sent.swap(m_sentRequests);
    }
    for (RequestPtr& request : sent) m_waiting.push_back(std::make_unique<HTTPTransfer>(std::move(request)));
    for (auto next = m_running.begin(); next != m_running.end();) {
        const auto transfer = next++;
        HTTPCookies& cookies = (*transfer)->GetRequest()->m_visitor->hostCookies;
        if (const auto result = (*transfer)->TakeFromHost(cookies)) Finish(transfer, *result);
    }
    StopTransfers();
    StartTransfers();
    return NetworkWorker::kForever;
}

void HTTPClient::StopTransfers() {
    for (auto next = m_running.begin(); next != m_running.end();) {
        const auto transfer = next++;
        const HTTPRequest& request = *(*transfer)->GetRequest();
        if (!request.m_cancelled && !request.m_paused) continue;
        m_worker.StopTransfer((*transfer)->GetHandle());
        (*transfer)->Stop();
        (*transfer)->GetRequest()->m_isRunning = false;
        m_waiting.splice(m_waiting.end(), m_running, transfer);
    }
}

void HTTPClient::StartTransfers() {
    for (auto next = m_waiting.begin(); next != m_waiting.end();) {
        const auto transfer = next++;
        const HTTPRequest& request = *(*transfer)->GetRequest();
        if (request.m_cancelled) {
            End(m_waiting, transfer);
        } else if (!request.m_paused && HasRoom(request)) {
            m_running.splice(m_running.end(), m_waiting, transfer);
            Start(transfer);
        }
    }
}

bool HTTPClient::HasRoom(const HTTPRequest& request) const {
    uint32_t room = request.m_lane == HTTPRequest::kDownloads ? m_maxChannels.load() : 1;
    return std::ranges::none_of(m_running, [&](const auto& transfer) {
        const HTTPRequest& running = *transfer->GetRequest();
        if (running.m_lane != HTTPRequest::kUploads) return running.m_lane == request.m_lane && --room == 0;
        // A list of scores is to hold the player's own.
        return request.m_lane != HTTPRequest::kEnvironments &&
               GetSite(running.m_url) == GetSite(request.m_url);
    });
}

void HTTPClient::Start(Transfers::iterator transfer) {
    HTTPRequest& request = *(*transfer)->GetRequest();
    HTTPVisitor& visitor = *request.m_visitor;
    request.m_isRunning = true;
    if (request.m_hostTransport) {
        const auto hostTransfer = (*transfer)->BeginByHost(visitor.hostCookies, m_idleSeconds);
        const std::lock_guard lock(m_mutex);
        m_newHostTransfers.push_back(hostTransfer);
        return;
    }
    const CurlLibrary* curl = m_worker.GetCurl();
    if (curl && !visitor.cookies) {
        visitor.cookies = std::shared_ptr<void>(curl->share_init(), curl->share_cleanup);
        curl->share_setopt(visitor.cookies.get(), CURLSHOPT_SHARE, CURL_LOCK_DATA_COOKIE);
    }
    CURL* handle = (*transfer)->Begin(curl, visitor.cookies.get(), m_idleSeconds);
    m_worker.StartTransfer(this, handle, [this, transfer](int result) { Finish(transfer, result); });
}

void HTTPClient::Finish(Transfers::iterator transfer, int result) {
    m_worker.StopTransfer((*transfer)->GetHandle());
    if (!(*transfer)->Finish(CURLcode(result))) return Start(transfer);
    End(m_running, transfer);
    // The next one may begin.
    m_hasNews = true;
}

void HTTPClient::End(Transfers& list, Transfers::iterator transfer) {
    RequestPtr request = (*transfer)->GetRequest();
    list.erase(transfer);
    // The main thread is the last to have it, and what its callback holds.
    const std::lock_guard lock(m_mutex);
    m_endedRequests.push_back(std::move(request));
}

}  // namespace Corvane::ClientCore
