#include "ClientCore/Network/NetworkWorker.h"

#include <fcntl.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <csignal>
#include <cstdlib>
#include <utility>

#include "ClientCore/Network/CurlLibrary.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

/// Whether libcurl would find a proxy for plain connections.
bool HasProxy() {
    const auto isSet = [](const char* name) {
        const char* value = std::getenv(name);
        return value && *value;
    };
    return isSet("http_proxy") || isSet("all_proxy") || isSet("ALL_PROXY");
}

}  // namespace

NetworkWorker::NetworkWorker() : m_wakeUp(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    SetName("Network");
}

NetworkWorker::~NetworkWorker() {
    m_stopped = true;
    Wake();
    Thread::Wait();
    close(m_wakeUp);
}

void NetworkWorker::AddClient(Client* client) {
    {
        const std::lock_guard lock(m_clientsMutex);
        m_addedClients.push_back(client);
    }
    if (!IsRunning()) Start();
    Wake();
}

void NetworkWorker::RemoveClient(Client* client) {
    std::unique_lock lock(m_clientsMutex);
    if (!IsRunning()) return;
    m_removedClients.push_back(client);
    Wake();
    m_hasRemoved.wait(lock, [&] { return std::ranges::count(m_removedClients, client) == 0; });
}

void NetworkWorker::SetWakeUpCallback(std::function<bool()> callback) {
    const std::lock_guard lock(m_clientsMutex);
    m_wakeUpCallback = std::move(callback);
}

void NetworkWorker::Wake() const {
    eventfd_write(m_wakeUp, 1);
}

void NetworkWorker::Run() {
    // A peer that goes away in the middle of a write must not end the program.
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);

    m_curl = CurlLibrary::Load();
    if (m_curl) m_multiHandle = m_curl->multi_init();

    std::vector<pollfd> sockets;
    std::vector<Turn> turns;
    while (!m_stopped) {
        UpdateClients();
        sockets.clear();
        turns.clear();
        int timeout = INT_MAX;
        for (Client* client : m_clients) {
            const size_t first = sockets.size();
            const int clientTimeout = client->Prepare(sockets);
            if (clientTimeout != kForever) timeout = std::min(timeout, clientTimeout);
            turns.push_back({client, first, sockets.size() - first});
        }
        const bool hasRetries = std::ranges::any_of(
            m_transfers, [](const Transfer& transfer) { return transfer.retryTime.has_value(); });
        if (hasRetries) timeout = std::min(timeout, int(std::chrono::milliseconds(kRetryInterval).count()));
        Wait(sockets, timeout);
        RunTransfers();
        for (const Turn& turn : turns)
            turn.client->Process(std::span(sockets).subspan(turn.firstSocket, turn.socketCount));
    }
    if (m_multiHandle) m_curl->multi_cleanup(m_multiHandle);
}

void NetworkWorker::UpdateClients() {
    const std::lock_guard lock(m_clientsMutex);
    m_clients.insert(m_clients.end(), m_addedClients.begin(), m_addedClients.end());
    m_addedClients.clear();
    if (m_removedClients.empty()) return;
    for (Client* client : m_removedClients) {
        std::erase(m_clients, client);
        for (size_t i = m_transfers.size(); i-- > 0;) {
            if (m_transfers[i].client == client) StopTransfer(m_transfers[i].easyHandle);
        }
        // Those that have failed, too.
        std::erase_if(m_transfers, [&](const Transfer& transfer) { return transfer.client == client; });
    }
    m_removedClients.clear();
    m_hasRemoved.notify_all();
}

void NetworkWorker::Wait(std::vector<pollfd>& sockets, int timeout) const {
    sockets.push_back({m_wakeUp, POLLIN, 0});
    if (m_multiHandle) {
        std::vector<curl_waitfd> others;
        for (const pollfd& socket : sockets) {
            const int events = (socket.events & POLLIN ? CURL_WAIT_POLLIN : 0) |
                               (socket.events & POLLOUT ? CURL_WAIT_POLLOUT : 0);
            others.push_back({socket.fd, short(events), 0});
        }
        m_curl->multi_poll(m_multiHandle, others.data(), unsigned(others.size()), timeout, nullptr);
        for (size_t i = 0; i < others.size(); ++i) {
            sockets[i].revents = short((others[i].revents & CURL_WAIT_POLLIN ? POLLIN : 0) |
                                       (others[i].revents & CURL_WAIT_POLLOUT ? POLLOUT : 0));
        }
    } else {
        poll(sockets.data(), sockets.size(), timeout);
        for (pollfd& socket : sockets) {
            if (socket.revents & ~(POLLIN | POLLOUT)) socket.revents = socket.events;
        }
    }
    eventfd_t count;
    if (sockets.back().revents) eventfd_read(m_wakeUp, &count);
    sockets.pop_back();
}

void NetworkWorker::RunTransfers() {
    if (m_transfers.empty()) return;
    FailTransfers();
    RetryTransfers();
    int count;
    if (m_multiHandle) m_curl->multi_perform(m_multiHandle, &count);
    while (const CURLMsg* message =
               m_multiHandle ? m_curl->multi_info_read(m_multiHandle, &count) : nullptr) {
        const CURLcode result = message->data.result;
        const auto transfer = std::ranges::find(m_transfers, message->easy_handle, &Transfer::easyHandle);
        CheckProxy(transfer->easyHandle, result);
        if (WakeUpConnection(*transfer, result)) continue;
        // The callback stops the transfer, and must outlive it.
        const TransferCallback callback = std::move(transfer->callback);
        callback(result);
    }
}

void NetworkWorker::FailTransfers() {
    std::vector<TransferCallback> callbacks;
    for (Transfer& transfer : m_transfers) {
        if (!transfer.easyHandle) callbacks.push_back(std::move(transfer.callback));
    }
    std::erase_if(m_transfers, [](const Transfer& transfer) { return !transfer.easyHandle; });
    for (const TransferCallback& callback : callbacks) callback(CURLE_FAILED_INIT);
}

bool NetworkWorker::WakeUpConnection(Transfer& transfer, int result) {
    const bool isCutOff = result == CURLE_COULDNT_CONNECT || result == CURLE_COULDNT_RESOLVE_HOST ||
                          result == CURLE_COULDNT_RESOLVE_PROXY;
    if (!isCutOff || transfer.isFirstWay || transfer.retryCount == kMostRetries) return false;
    // Who has answered, and named another server, may have taken what was posted.
    long redirectCount = 0;
    m_curl->easy_getinfo(transfer.easyHandle, CURLINFO_REDIRECT_COUNT, &redirectCount);
    std::function<bool()> callback;
    {
        const std::lock_guard lock(m_clientsMutex);
        callback = m_wakeUpCallback;
    }
    if (redirectCount > 0 || !callback || !callback()) return false;
    m_curl->multi_remove_handle(m_multiHandle, transfer.easyHandle);
    transfer.retryTime = Clock::now() + kRetryInterval;
    ++transfer.retryCount;
    return true;
}

void NetworkWorker::RetryTransfers() {
    for (Transfer& transfer : m_transfers) {
        if (!transfer.retryTime || Clock::now() < *transfer.retryTime) continue;
        transfer.retryTime.reset();
        m_curl->multi_add_handle(m_multiHandle, transfer.easyHandle);
    }
}

void NetworkWorker::CheckProxy(void* easyHandle, int result) const {
    long answer = 0;
    m_curl->easy_getinfo(easyHandle, CURLINFO_HTTP_CONNECTCODE, &answer);
    if (result == CURLE_PROXY || answer >= 400) Log::Warning(Log::kNetwork, "Proxy NetworkRequest Denied");
}

void NetworkWorker::StartTransfer(Client* client, void* easyHandle, TransferCallback callback,
                                  bool isFirstWay) {
    const bool isRunning =
        m_multiHandle && easyHandle && m_curl->multi_add_handle(m_multiHandle, easyHandle) == CURLM_OK;
    m_transfers.push_back({client, isRunning ? easyHandle : nullptr, std::move(callback), isFirstWay});
    // It fails after the wait.
    if (!isRunning) Wake();
}

void NetworkWorker::StopTransfer(void* easyHandle) {
    const auto transfer = std::ranges::find(m_transfers, easyHandle, &Transfer::easyHandle);
    if (!easyHandle || transfer == m_transfers.end()) return;
    m_curl->multi_remove_handle(m_multiHandle, easyHandle);
    m_transfers.erase(transfer);
}

void NetworkWorker::Connect(Client* client, const String& host, uint16_t port, uint32_t seconds,
                            ConnectCallback callback) {
    const std::shared_ptr<void> handle(m_curl ? m_curl->easy_init() : nullptr, [this](void* handle) {
        if (handle) m_curl->easy_cleanup(handle);
    });
    if (handle) {
        const auto set = [&](CURLoption option, auto value) {
            m_curl->easy_setopt(handle.get(), option, value);
        };
        const bool isIPv6 = host.Contains(":");
        set(CURLOPT_URL, (isIPv6 ? "http://[" + host + ']' : "http://" + host).GetText());
        set(CURLOPT_PORT, long(port));
        set(CURLOPT_CONNECT_ONLY, 1L);
        set(CURLOPT_CONNECTTIMEOUT, long(seconds));
        set(CURLOPT_HTTPPROXYTUNNEL, 1L);
        set(CURLOPT_NOSIGNAL, 1L);
        set(CURLOPT_QUICK_EXIT, 1L);
    }
    Connect(client, handle, std::move(callback), false);
}

void NetworkWorker::Connect(Client* client, const std::shared_ptr<void>& handle, ConnectCallback callback,
                            bool byProxy) {
    // No text at all leaves it to the system.
    if (handle) m_curl->easy_setopt(handle.get(), CURLOPT_PROXY, byProxy ? nullptr : "");
    const bool isFirstWay = !byProxy && HasProxy();
    const auto take = [=, this](int result) {
        curl_socket_t socket = -1;
        if (result == CURLE_OK) m_curl->easy_getinfo(handle.get(), CURLINFO_ACTIVESOCKET, &socket);
        // libcurl closes its own with the transfer.
        if (socket >= 0) socket = fcntl(socket, F_DUPFD_CLOEXEC, 0);
        StopTransfer(handle.get());
        if (socket < 0 && isFirstWay) return Connect(client, handle, callback, true);
        callback(socket);
    };
    StartTransfer(client, handle.get(), take, isFirstWay);
}

}  // namespace Corvane::ClientCore
