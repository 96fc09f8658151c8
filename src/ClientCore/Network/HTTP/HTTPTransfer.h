#pragma once

#include <memory>

#include "ClientCore/Network/CurlLibrary.h"
#include "ClientCore/Network/HTTP/HTTPRequest.h"

namespace Corvane::ClientCore {

/// A request on the network's thread: libcurl's side of it.
class HTTPTransfer {
public:
    explicit HTTPTransfer(std::shared_ptr<HTTPRequest> request);
    HTTPTransfer(const HTTPTransfer&) = delete;
    HTTPTransfer& operator=(const HTTPTransfer&) = delete;
    /// Ends the consumer if it hasn't ended.
    ~HTTPTransfer();

    const std::shared_ptr<HTTPRequest>& GetRequest() const { return m_request; }
    /// Null while it doesn't run.
    CURL* GetHandle() const { return m_handle; }

    /// Makes the handle with which the transfer begins, or goes on where it was stopped. Null without
    /// libcurl.
    CURL* Begin(const CurlLibrary* curl, CURLSH* cookies, uint32_t idleSeconds);
    /// Frees the handle.
    void Stop();
    /// When libcurl has finished: tells the request how it went. False when the transfer must begin again.
    bool Finish(CURLcode result);

private:
    static size_t TakeHeaderLine(char* data, size_t, size_t size, void* transfer);
    static size_t TakeData(char* data, size_t, size_t size, void* transfer);
    static int TakeProgress(void* transfer, curl_off_t, curl_off_t, curl_off_t sendSize, curl_off_t sentSize);

    void SetMethod();
    /// Gives a form with data as it is the fields in its first lines, and what is left.
    void SetPostData();
    void SetFields();
    void SetCookies(CURLSH* cookies);

    bool HasSucceeded() const;
    EngineCore::String FindSite() const;
    /// Whether the body may come, or a part of it.
    bool BeginBody();
    /// Where the server's part of the body begins. False when it isn't the rest that was asked for.
    bool FindOffset(uint32_t& offset) const;
    bool Take(HTTPConsumer::Answer answer);
    /// Whether a new connection may bring what is missing.
    bool IsWorthAnother(CURLcode result);
    bool Fail(const char* reason);
    /// Tells the request why it has failed.
    void Explain(CURLcode result, bool isComplete);

    const std::shared_ptr<HTTPRequest> m_request;
    /// The request's, or one that fills its body.
    std::shared_ptr<HTTPConsumer> m_consumer;
    const CurlLibrary* m_curl = nullptr;
    CURL* m_handle = nullptr;
    curl_slist* m_fields = nullptr;
    curl_mime* m_form = nullptr;
    char m_error[CURL_ERROR_SIZE] = {};

    bool m_unpacks = true;
    /// What the connections that broke have brought so far.
    uint32_t m_brokenSize = 0;
    bool m_hasBegun = false;
    uint32_t m_ignoredSize = 0;
    HTTPConsumer::Answer m_answer = HTTPConsumer::kContinue;
};

}  // namespace Corvane::ClientCore
