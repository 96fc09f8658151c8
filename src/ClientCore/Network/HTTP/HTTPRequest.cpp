#include "ClientCore/Network/HTTP/HTTPRequest.h"

#include "ClientCore/Network/HTTP/HTTPClient.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

std::shared_ptr<HTTPRequest> HTTPRequest::CreateGetRequest(const String& url) {
    return std::shared_ptr<HTTPRequest>(new HTTPRequest(kGet, url));
}

std::shared_ptr<HTTPRequest> HTTPRequest::CreateDataPostRequest(const String& url, const Buffer& data) {
    std::shared_ptr<HTTPRequest> request(new HTTPRequest(kDataPost, url));
    request->m_postData = data;
    return request;
}

std::shared_ptr<HTTPRequest> HTTPRequest::CreateFilePostRequest(const String& url, const Buffer& data,
                                                                const String& fileName) {
    std::shared_ptr<HTTPRequest> request(new HTTPRequest(kFilePost, url));
    request->m_postData = data;
    request->m_fileName = fileName;
    return request;
}

void HTTPRequest::AddPostValue(const String& name, const String& value) {
    if (name.IsEmpty()) return;
    const String text =
        (m_postData.IsEmpty() ? "" : "&") + String(name).URLEncode() + "=" + String(value).URLEncode();
    m_postData.AddData(text.GetLength(), text.GetText());
}

void HTTPRequest::AddPostValue(const String& name, const Buffer& value) {
    AddPostValue(name, String(reinterpret_cast<const char*>(value.GetData()), value.GetSize()));
}

void HTTPRequest::AddField(const String& name, const String& value) {
    const String line = name + ": " + value;
    // A line feed would begin another field.
    const int end = line.FindFirstOf("\r\n");
    m_fields.push_back(end < 0 ? line : line.Left(uint32_t(end)));
}

void HTTPRequest::SetPaused(bool paused) {
    if (m_paused.exchange(paused) != paused && m_client) m_client->Wake();
}

void HTTPRequest::Cancel() {
    if (HasEnded()) return;
    m_state = kCancelled;
    m_cancelled = true;
    if (m_consumer) m_consumer->Cancel();
    m_callback = nullptr;
    if (m_client) m_client->Wake();
}

}  // namespace Corvane::ClientCore
