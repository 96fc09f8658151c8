#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <vector>

#include "ClientCore/Engine/MessageTable.h"
#include "ClientCore/Network/HTTP/HTTPConsumer.h"
#include "EngineCore/LowLevel/Core/Buffer.h"

namespace Corvane::ClientCore {

class HTTPClient;
struct HTTPHostTransport;
struct HTTPVisitor;

/// A question to a web server and its answer. Made and set up first, then given to `HTTPClient::Send`, once.
/// It belongs to the main thread, except for its progress.
class HTTPRequest {
public:
    enum State : uint8_t {
        kNew,
        kSent,
        kSucceeded,
        kFailed,
        kCancelled,
    };
    enum Type : uint8_t { kGet, kDataPost, kFilePost };
    /// Of a lane, one request goes at a time: of uploads, one to each site; of downloads, some, but none
    /// begins beside an upload to its site.
    enum Lane : uint8_t {
        kDownloads,
        kUploads,
        kEnvironments,
    };
    /// Hears in the client's frame that the request has succeeded or failed.
    using Callback = std::function<void(HTTPRequest& request)>;

    static std::shared_ptr<HTTPRequest> CreateGetRequest(const EngineCore::String& url);
    /// Posts a form that `AddPostValue` fills, or data as it is. Data may begin with header lines of its own
    /// and an empty line; "<soap" in it makes it XML.
    static std::shared_ptr<HTTPRequest> CreateDataPostRequest(const EngineCore::String& url,
                                                              const EngineCore::Buffer& data = {});
    /// Posts a file, as the field "QMFile" of a form.
    static std::shared_ptr<HTTPRequest> CreateFilePostRequest(const EngineCore::String& url,
                                                              const EngineCore::Buffer& data,
                                                              const EngineCore::String& fileName);

    // Before it is sent.

    /// Of a form. Any bytes may be in a value.
    void AddPostValue(const EngineCore::String& name, const EngineCore::String& value);
    void AddPostValue(const EngineCore::String& name, const EngineCore::Buffer& value);
    /// Such as "If-None-Match" or "If-Modified-Since": the answer is then 304 when nothing has changed.
    void AddField(const EngineCore::String& name, const EngineCore::String& value);
    /// What the server is to know its visitor by: pairs "name=value", separated by ";". Servers' own cookies
    /// are kept without it.
    void SetCookie(const EngineCore::String& cookie) { m_cookie = cookie; }
    /// Whose request it is. Without it, that of the client's visitor when it is sent.
    void SetVisitor(std::shared_ptr<HTTPVisitor> visitor) { m_visitor = std::move(visitor); }
    void SetLane(Lane lane) { m_lane = lane; }
    /// A larger body makes the request fail.
    void SetMaxSize(uint32_t size) { m_maxSize = size; }
    /// Takes the body; without one it is kept in memory.
    void SetConsumer(std::shared_ptr<HTTPConsumer> consumer) { m_consumer = std::move(consumer); }
    void SetCallback(Callback callback) { m_callback = std::move(callback); }

    // Afterwards.

    /// A paused request has no connection, and asks later for what is missing.
    void SetPaused(bool paused);
    /// No callback follows. The consumer ends soon, on the network's thread.
    void Cancel();

    const EngineCore::String& GetURL() const { return m_url; }
    State GetState() const { return m_state; }
    bool HasEnded() const { return m_state >= kSucceeded; }

    // Progress, for any thread.

    /// Of the body, what the consumer has taken.
    uint32_t GetReceivedSize() const { return m_receivedSize; }
    /// 0 while unknown.
    uint32_t GetTotalSize() const { return m_totalSize; }
    /// Of what is posted, what the server has taken.
    uint32_t GetSentSize() const { return m_sentSize; }
    /// 0 until it is known.
    uint32_t GetSendSize() const { return m_sendSize; }

    // When it has ended.

    /// The last answer's head. It may tell of a failure.
    const HTTPResponse& GetResponse() const { return m_response; }
    /// Empty with a consumer.
    EngineCore::Buffer& GetBody() { return m_body; }
    /// Why it has failed, for the log.
    const EngineCore::String& GetError() const { return m_error; }
    /// The same for its user, when it was to bring a pack.
    MessageTable::Message GetFault() const { return m_fault; }

private:
    friend class HTTPClient;
    friend class HTTPTransfer;

    HTTPRequest(Type type, const EngineCore::String& url) : m_type(type), m_url(url) {}

    const Type m_type;
    const EngineCore::String m_url;
    EngineCore::Buffer m_postData;
    /// Lines "Name: value".
    std::vector<EngineCore::String> m_fields;
    EngineCore::String m_cookie;
    std::shared_ptr<HTTPVisitor> m_visitor;
    EngineCore::String m_validator;
    Lane m_lane = kDownloads;
    uint32_t m_maxSize = UINT32_MAX;
    std::shared_ptr<HTTPConsumer> m_consumer;
    Callback m_callback;

    /// While it is sent.
    HTTPClient* m_client = nullptr;
    /// Null for libcurl.
    std::shared_ptr<const HTTPHostTransport> m_hostTransport;
    EngineCore::String m_referer;
    bool m_usesCookies = true;
    State m_state = kNew;
    std::atomic<bool> m_paused = false;
    std::atomic<bool> m_cancelled = false;
    /// Whether it has left the queue.
    std::atomic<bool> m_isRunning = false;
    std::atomic<uint32_t> m_receivedSize = 0;
    std::atomic<uint32_t> m_totalSize = 0;
    std::atomic<uint32_t> m_sentSize = 0;
    std::atomic<uint32_t> m_sendSize = 0;

    // The network's thread fills these before the request has ended.

    HTTPResponse m_response;
    EngineCore::Buffer m_body;
    EngineCore::String m_error;
    MessageTable::Message m_fault = MessageTable::kDownloadFailed;
    bool m_succeeded = false;
};

}  // namespace Corvane::ClientCore
