#include "ClientCore/Network/HTTP/HTTPRequest.h"

#include <string>
#include <string_view>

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
    const std::string_view content(reinterpret_cast<const char*>(data.GetData()), data.GetSize());
    // No file may hold what ends it.
    std::string boundary = "QuillFile";
    while (content.find("--" + boundary) != content.npos) boundary += '-';
    request->AddField("Content-Type", ("multipart/form-data; boundary=" + boundary).c_str());

    const String name = String(fileName).Replace("\"", "%22").Replace("\r", "%0D").Replace("\n", "%0A");
    const String head = String().Format(
        "--%s\r\nContent-Disposition: form-data; name=\"QMFile\"; filename=\"%s\"\r\n"
        "Content-Type: application/octet-stream\r\nContent-Transfer-Encoding: binary\r\n\r\n",
        boundary.c_str(), name.GetText());
    const String end = String().Format("\r\n--%s--\r\n", boundary.c_str());
    Buffer& form = request->m_postData;
    form.Reserve(head.GetLength() + data.GetSize() + end.GetLength());
    form.AddData(head.GetLength(), head.GetText());
    form.AddData(data.GetSize(), data.GetData());
    form.AddData(end.GetLength(), end.GetText());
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
