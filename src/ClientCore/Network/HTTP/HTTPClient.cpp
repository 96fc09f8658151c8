#include "ClientCore/Network/HTTP/HTTPClient.h"

#include <algorithm>
#include <utility>

#include "ClientCore/Network/CurlLibrary.h"
#include "ClientCore/Network/HTTP/HTTPTransfer.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

HTTPClient::HTTPClient(NetworkWorker& worker, uint32_t idleSeconds)
    : m_worker(worker), m_idleSeconds(idleSeconds) {}

HTTPClient::~HTTPClient() {
    if (m_hasWorker) m_worker.RemoveClient(this);
    for (const RequestPtr& request : m_requests) request->m_client = nullptr;
}

void HTTPClient::Send(const RequestPtr& request) {
    if (request->m_state != HTTPRequest::kNew) return;
    request->m_state = HTTPRequest::kSent;
    request->m_client = this;
    request->m_referer = m_referer;
    request->m_usesCookies = m_usesCookies;
    m_requests.push_back(request);
    {
        const std::lock_guard lock(m_mutex);
        m_sentRequests.push_back(request);
    }
    if (!std::exchange(m_hasWorker, true)) m_worker.AddClient(this);
    Wake();
}

bool HTTPClient::IsWebAddress(const String& url) {
    const auto beginsBy = [&](const char* scheme, uint32_t length) {
        return url.FindFirst(scheme, 0, length, false) == 0;
    };
    return beginsBy("http://", 7) || beginsBy("https://", 8);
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

void HTTPClient::ForgetCookies() {
    m_forgetsCookies = true;
    Wake();
}

void HTTPClient::Wake() {
    m_hasNews = true;
    m_worker.Wake();
}

void HTTPClient::RunOneFrame() {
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
        if (!request->m_succeeded) {
            Log::WarningF(Log::kTransfer, "%s failed", GetPublicPart(request->GetURL()).GetText());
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
    if (const CurlLibrary* curl = m_worker.GetCurl()) UpdateCookies(*curl);
    std::vector<RequestPtr> sent;
    {
        const std::lock_guard lock(m_mutex);
        sent.swap(m_sentRequests);
    }
    for (RequestPtr& request : sent) m_waiting.push_back(std::make_unique<HTTPTransfer>(std::move(request)));
    StopTransfers();
    StartTransfers();
    return NetworkWorker::kForever;
}

void HTTPClient::UpdateCookies(const CurlLibrary& curl) {
    if (!m_cookies) {
        m_cookies = std::shared_ptr<void>(curl.share_init(), curl.share_cleanup);
        curl.share_setopt(m_cookies.get(), CURLSHOPT_SHARE, CURL_LOCK_DATA_COOKIE);
    }
    if (!m_forgetsCookies.exchange(false)) return;
    // Only a request's handle reaches them.
    CURL* handle = curl.easy_init();
    curl.easy_setopt(handle, CURLOPT_SHARE, m_cookies.get());
    curl.easy_setopt(handle, CURLOPT_COOKIELIST, "ALL");
    curl.easy_cleanup(handle);
}

void HTTPClient::StopTransfers() {
    for (auto next = m_running.begin(); next != m_running.end();) {
        const auto transfer = next++;
        const HTTPRequest& request = *(*transfer)->GetRequest();
        if (!request.m_cancelled && !request.m_paused) continue;
        m_worker.StopTransfer((*transfer)->GetHandle());
        (*transfer)->Stop();
        m_waiting.splice(m_waiting.end(), m_running, transfer);
    }
}

void HTTPClient::StartTransfers() {
    for (auto next = m_waiting.begin(); next != m_waiting.end();) {
        const auto transfer = next++;
        const HTTPRequest& request = *(*transfer)->GetRequest();
        const auto isAhead = [&](const auto& running) {
            return running->GetRequest()->m_lane == request.m_lane;
        };
        const uint32_t room = request.m_lane == HTTPRequest::kDownloads ? m_maxChannels.load() : 1;
        if (request.m_cancelled) {
            End(m_waiting, transfer);
        } else if (!request.m_paused && std::ranges::count_if(m_running, isAhead) < room) {
            m_running.splice(m_running.end(), m_waiting, transfer);
            Start(transfer);
        }
    }
}

void HTTPClient::Start(Transfers::iterator transfer) {
    CURL* handle = (*transfer)->Begin(m_worker.GetCurl(), m_cookies.get(), m_idleSeconds);
    m_worker.StartTransfer(this, handle, [this, transfer](int result) {
        m_worker.StopTransfer((*transfer)->GetHandle());
        if (!(*transfer)->Finish(CURLcode(result))) return Start(transfer);
        End(m_running, transfer);
        // The next one may begin.
        m_hasNews = true;
    });
}

void HTTPClient::End(Transfers& list, Transfers::iterator transfer) {
    RequestPtr request = (*transfer)->GetRequest();
    list.erase(transfer);
    // The main thread is the last to have it, and what its callback holds.
    const std::lock_guard lock(m_mutex);
    m_endedRequests.push_back(std::move(request));
}

}  // namespace Corvane::ClientCore
