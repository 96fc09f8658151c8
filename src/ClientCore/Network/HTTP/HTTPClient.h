#pragma once

#include <list>
#include <memory>
#include <mutex>
#include <vector>

#include "ClientCore/Network/HTTP/HTTPCookies.h"
#include "ClientCore/Network/HTTP/HTTPHostTransport.h"
#include "ClientCore/Network/HTTP/HTTPRequest.h"
#include "ClientCore/Network/NetworkWorker.h"
#include "EngineCore/LowLevel/Core/HashTable.h"

namespace Corvane::ClientCore {

class HTTPHostTransfer;
class HTTPTransfer;

/// Sends web requests, some at a time, and tells the main thread how they end. Cookies, redirects,
/// certificates and the system's proxies are libcurl's, unless the program has its own way to the web.
///
///     auto request = HTTPRequest::CreateGetRequest("https://example.com/score.txt");
///     request->SetCallback([](HTTPRequest& request) { ... });
///     client.Send(request);
class HTTPClient : private NetworkWorker::Client {
public:
    using RequestPtr = std::shared_ptr<HTTPRequest>;

    /// A request fails that has been silent for so many seconds.
    explicit HTTPClient(NetworkWorker& worker, uint32_t idleSeconds = 20);
    HTTPClient(const HTTPClient&) = delete;
    HTTPClient& operator=(const HTTPClient&) = delete;
    ~HTTPClient() override;

    /// The requests of a lane begin in the order in which they are sent. Those that wait for an upload to
    /// their site let others pass.
    void Send(const RequestPtr& request);
    /// Calls the callbacks of those that have ended.
    void RunOneFrame();

    /// The program's own transport takes the place of libcurl for requests sent from now on; null ends that.
    void SetHostTransport(std::shared_ptr<const HTTPHostTransport> transport) {
        m_hostTransport = std::move(transport);
    }

    uint32_t GetRequestInProgressCount() const { return CountRequests(true); }
    /// Those that wait for others to end, or are paused.
    uint32_t GetRequestInQueueCount() const { return CountRequests(false); }
    /// What the uploads that haven't ended take, in bytes.
    uint64_t GetUploadSize() const;

    /// How many downloads run at a time: 1 to 8.
    void SetMaxChannels(uint32_t count);
    /// Whether servers may know their visitor again, in requests sent from now on.
    void SetUsesCookies(bool usesCookies) { m_usesCookies = usesCookies; }
    /// Servers take requests sent from now on for a stranger's, unless these bring their visitor.
    void ForgetCookies() { m_visitor = std::make_shared<HTTPVisitor>(); }
    const std::shared_ptr<HTTPVisitor>& GetVisitor() const { return m_visitor; }
    /// For games that don't come from the web.
    static constexpr const char* kNoReferer = "localhost";
    /// The page that requests sent from now on come from.
    void SetReferer(const EngineCore::String& referer) { m_referer = referer; }
    /// Whether an address is that of a server that gives files.
    static bool IsWebAddress(const EngineCore::String& url);
    static bool IsFTPAddress(const EngineCore::String& url);
    /// Whether a text is a whole address, and doesn't just hold one behind a '?'.
    static bool HasScheme(const EngineCore::String& url);
    /// Up to the last '/' of its path.
    static EngineCore::String GetFolder(const EngineCore::String& url);
    /// An address that continues that of a folder, in full.
    static EngineCore::String CompleteAddress(const EngineCore::String& url,
                                              const EngineCore::String& folder);
    /// An address without what may be secret: a password before the host, a key behind the path.
    static EngineCore::String GetPublicPart(const EngineCore::String& url);
    /// The beginning of an address that all files of its server share, without a '/' behind it. Any other
    /// path is its own.
    static EngineCore::String GetSite(const EngineCore::String& url);

private:
    friend class HTTPRequest;
    using Transfers = std::list<std::unique_ptr<HTTPTransfer>>;

    uint32_t CountRequests(bool areRunning) const;
    void RunHostTransfers();
    void Wake();

    // On the network's thread.

    int Prepare(std::vector<pollfd>& sockets) override;
    void Process(std::span<const pollfd> /*sockets*/) override {}
    void StopTransfers();
    void StartTransfers();
    bool HasRoom(const HTTPRequest& request) const;
    void Start(Transfers::iterator transfer);
    void Finish(Transfers::iterator transfer, int result);
    void End(Transfers& list, Transfers::iterator transfer);

    NetworkWorker& m_worker;
    const uint32_t m_idleSeconds;
    bool m_hasWorker = false;
    std::vector<RequestPtr> m_requests;
    /// The addresses whose last request has failed. A game may ask in every frame: the log tells it once.
    EngineCore::StringHashTable<bool> m_failed;
    bool m_usesCookies = true;
    std::shared_ptr<HTTPVisitor> m_visitor = std::make_shared<HTTPVisitor>();
    EngineCore::String m_referer = kNoReferer;
    std::shared_ptr<const HTTPHostTransport> m_hostTransport;
    /// By channel. Null for a free one.
    std::vector<std::shared_ptr<HTTPHostTransfer>> m_hostTransfers;

    std::atomic<uint32_t> m_maxChannels = 1;
    /// Whether the network's thread has requests to start or to stop.
    std::atomic<bool> m_hasNews = false;
    /// Guards the lists below.
    std::mutex m_mutex;
    std::vector<RequestPtr> m_sentRequests;
    std::vector<RequestPtr> m_endedRequests;
    /// For the program.
    std::vector<std::shared_ptr<HTTPHostTransfer>> m_newHostTransfers;

    // The network's thread has these for itself.

    Transfers m_running;
    Transfers m_waiting;
};

}  // namespace Corvane::ClientCore
