#pragma once

#include <memory>
#include <optional>
#include <string_view>

#include "ClientCore/Network/CurlLibrary.h"
#include "ClientCore/Network/HTTP/HTTPCookies.h"
#include "ClientCore/Network/HTTP/HTTPHostTransfer.h"
#include "ClientCore/Network/HTTP/HTTPRequest.h"

namespace Corvane::ClientCore {

/// A request on the network's thread, and its way through libcurl or the program's own transport.
class HTTPTransfer {
public:
    explicit HTTPTransfer(std::shared_ptr<HTTPRequest> request);
    HTTPTransfer(const HTTPTransfer&) = delete;
    HTTPTransfer& operator=(const HTTPTransfer&) = delete;
    /// Ends the consumer if it hasn't ended.
    ~HTTPTransfer();

    const std::shared_ptr<HTTPRequest>& GetRequest() const { return m_request; }
    /// Null while libcurl doesn't run it.
    CURL* GetHandle() const { return m_handle; }

    /// Makes the handle with which the transfer begins, or goes on where it was stopped. Null without
    /// libcurl.
    CURL* Begin(const CurlLibrary* curl, CURLSH* cookies, uint32_t idleSeconds);
    /// The same for the program's own transport.
    std::shared_ptr<HTTPHostTransfer> BeginByHost(HTTPCookies& cookies, uint32_t idleSeconds);
    /// Takes what the program has brought. Gives the result when that was the end.
    std::optional<CURLcode> TakeFromHost(HTTPCookies& cookies);
    /// Frees the handle, or the program's channel.
    void Stop();
    /// After a result: tells the request how it went. False when the transfer must begin again.
    bool Finish(CURLcode result);

private:
    static constexpr long kMaxRedirects = 20;

    static size_t TakeHeaderLine(char* data, size_t, size_t size, void* transfer);
    static size_t TakeData(char* data, size_t, size_t size, void* transfer);
    static int TakeProgress(void* transfer, curl_off_t, curl_off_t, curl_off_t sendSize, curl_off_t sentSize);

    /// Such as a user types it: "http" may be missing.
    void SetAddress(const EngineCore::String& url);
    /// Makes what is to be sent.
    void Prepare();
    /// Data that is posted as it is may begin with fields.
    void SplitPostData(EngineCore::String& referer);
    void SetCookies(CURLSH* cookies);

    /// Whether the answer names another address, which libcurl asks by itself.
    bool IsSentOn();
    void TakeCookies(HTTPCookies& cookies) const;
    curl_off_t GetSizeFromHost() const;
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
    /// The request's, or where the program was sent on to.
    EngineCore::String m_url;
    /// Who was asked first.
    EngineCore::String m_site;
    std::vector<EngineCore::String> m_fields;
    std::string_view m_postData;
    /// The request's, or one that fills its body.
    std::shared_ptr<HTTPConsumer> m_consumer;
    const CurlLibrary* m_curl = nullptr;
    CURL* m_handle = nullptr;
    curl_slist* m_fieldList = nullptr;
    char m_error[CURL_ERROR_SIZE] = {};
    std::shared_ptr<HTTPHostTransfer> m_host;
    long m_redirectCount = 0;
    /// Nothing needs to be posted any more.
    bool m_hasPosted = false;

    bool m_unpacks = true;
    /// What the connections that broke have brought so far.
    uint32_t m_brokenSize = 0;
    bool m_hasBegun = false;
    uint32_t m_ignoredSize = 0;
    HTTPConsumer::Answer m_answer = HTTPConsumer::kContinue;
};

}  // namespace Corvane::ClientCore
