#pragma once

#include <poll.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "EngineCore/LowLevel/Core/String.h"
#include "EngineCore/LowLevel/Core/Thread.h"

namespace Corvane::ClientCore {

struct CurlLibrary;

/// A thread of the network. It waits for web requests and for the sockets of others together, and costs
/// nothing while nothing happens. It begins with its first client, and loads libcurl by itself then.
class NetworkWorker : private EngineCore::Thread {
public:
    /// Somebody with sockets of its own. The worker calls it on its own thread, in turns: `Prepare`, a wait,
    /// `Process`. All others wait as long as it takes, so its sockets must not block.
    class Client {
    public:
        virtual ~Client() = default;

        /// Appends the sockets to wait for, and gives how many milliseconds the wait may take: `kForever`, or
        /// until the client has something to do without being woken.
        virtual int Prepare(std::vector<pollfd>& sockets) = 0;
        /// The same sockets in the same order. Those that are ready say for what in `revents`, by POLLIN and
        /// POLLOUT alone: what failed or was closed is ready, and tells why when it is used.
        virtual void Process(std::span<const pollfd> sockets) = 0;
    };
    static constexpr int kForever = -1;

    /// Takes a connected socket, which doesn't block and belongs to the taker; -1 when there is none.
    using ConnectCallback = std::function<void(int socket)>;
    /// Takes a `CURLcode`.
    using TransferCallback = std::function<void(int result)>;

    NetworkWorker();
    /// All clients must have been removed.
    ~NetworkWorker() override;

    // For any thread but the worker's.

    void AddClient(Client* client);
    /// When this returns, the worker is done with the client, its connections and its transfers.
    void RemoveClient(Client* client);

    /// Is asked, on the worker's thread, when there is no way to a server: some devices have to dial first.
    /// While it answers true, the worker tries once a second to connect, for 20 seconds.
    void SetWakeUpCallback(std::function<bool()> callback);

    /// Ends the wait, so that the clients see at once what has been left for them. For any thread, and cheap.
    void Wake() const;

    // For the clients, on the worker's thread. No callback comes before the function has returned, and none
    // after the client has been removed.

    /// Looks the name up and connects without making anybody wait, at first directly, then by the system's
    /// proxy if there is one. Each try may take so many seconds.
    void Connect(Client* client, const EngineCore::String& host, uint16_t port, uint32_t seconds,
                 ConnectCallback callback);
    /// Null when the system has no libcurl.
    const CurlLibrary* GetCurl() const { return m_curl; }
    /// Runs a transfer of libcurl's. The handle stays the client's; the callback stops the transfer before it
    /// frees the handle. Without a handle the transfer fails.
    void StartTransfer(Client* client, void* easyHandle, TransferCallback callback, bool isFirstWay = false);
    /// No callback follows.
    void StopTransfer(void* easyHandle);

private:
    /// A client and its part of the sockets that are waited for.
    struct Turn {
        Client* client;
        size_t firstSocket;
        size_t socketCount;
    };
    using Clock = std::chrono::steady_clock;
    struct Transfer {
        Client* client;
        void* easyHandle;
        TransferCallback callback;
        /// Whether there is another way if this one fails.
        bool isFirstWay;
        uint32_t retryCount = 0;
        /// While it waits for the next try.
        std::optional<Clock::time_point> retryTime = std::nullopt;
    };
    static constexpr std::chrono::seconds kRetryInterval{1};
    static constexpr uint32_t kMostRetries = 20;

    void Run() override;
    void UpdateClients();
    void Wait(std::vector<pollfd>& sockets, int timeout) const;
    /// Moves what the transfers' sockets take and give.
    void RunTransfers();
    /// Those that could not begin.
    void FailTransfers();
    /// Whether the transfer will be tried again.
    bool WakeUpConnection(Transfer& transfer, int result);
    /// Those whose time has come.
    void RetryTransfers();
    /// Tells the log when a proxy lets nobody through.
    void CheckProxy(void* easyHandle, int result) const;
    void Connect(Client* client, const std::shared_ptr<void>& handle, ConnectCallback callback, bool byProxy);

    const CurlLibrary* m_curl = nullptr;
    void* m_multiHandle = nullptr;
    std::vector<Client*> m_clients;
    std::vector<Transfer> m_transfers;

    /// An eventfd that is readable after `Wake`.
    const int m_wakeUp;
    std::atomic<bool> m_stopped = false;
    /// Guards what is below.
    std::mutex m_clientsMutex;
    std::condition_variable m_hasRemoved;
    std::vector<Client*> m_addedClients;
    std::vector<Client*> m_removedClients;
    std::function<bool()> m_wakeUpCallback;
};

}  // namespace Corvane::ClientCore
