#include "ClientCore/Network/HTTP/HTTPClient.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <thread>

#include "ClientCore/Network/HTTP/HTTPFile.h"
#include "EngineCore/LowLevel/Core/Compressor.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryFolder.h"
#include "tests/Support/WebServer.h"

extern char** environ;

namespace Corvane::ClientCore {

namespace {

using namespace EngineCore;
using Testing::WebServer;
using RequestPtr = HTTPClient::RequestPtr;

/// Before a reason in the words of libcurl, which change.
constexpr std::string_view kSomeError = "failed: ";

std::string ToText(const Buffer& buffer) {
    return {reinterpret_cast<const char*>(buffer.GetData()), buffer.GetSize()};
}

Buffer ToBuffer(const std::string& text) {
    Buffer buffer;
    buffer.AddData(uint32_t(text.size()), text.data());
    return buffer;
}

class HTTPClientTest : public testing::Test {
protected:
    /// What the server does by a request's path, which may be followed by anything.
    void Serve(WebServer::Handler handler) {
        m_server.emplace([this, handler](const WebServer::Request& request) {
            {
                const std::lock_guard lock(m_mutex);
                m_received.push_back(request);
            }
            return handler(request);
        });
    }
    std::vector<WebServer::Request> TakeReceived() {
        const std::lock_guard lock(m_mutex);
        return std::exchange(m_received, {});
    }

    /// Runs frames until the test is content. False after a time that only a fault takes.
    bool RunUntil(const std::function<bool()>& isDone) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
        while (!isDone()) {
            if (std::chrono::steady_clock::now() > end) return false;
            m_client->RunOneFrame();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return true;
    }
    /// Gives the body, or the state's number and the error.
    std::string Run(const RequestPtr& request) {
        m_client->Send(request);
        EXPECT_TRUE(RunUntil([&] { return request->HasEnded(); }));
        if (request->GetState() == HTTPRequest::kSucceeded) return ToText(request->GetBody());
        return std::string(kSomeError) + request->GetError().GetText();
    }
    std::string Get(const std::string& url) { return Run(HTTPRequest::CreateGetRequest(url.c_str())); }

    Testing::TemporaryFolder m_folder;
    std::mutex m_mutex;
    std::vector<WebServer::Request> m_received;
    std::optional<WebServer> m_server;
    std::optional<NetworkWorker> m_worker{std::in_place};
    std::optional<HTTPClient> m_client{std::in_place, *m_worker};
};

TEST_F(HTTPClientTest, TellsWholeAnswersFromOthers) {
    constexpr struct {
        const char* path;
        const char* answer;
        std::string_view result;
    } kCases[] = {
        {"/length", "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello", "hello"},
        {"/chunks", "HTTP/1.1 200 Fine\r\nTransfer-Encoding: chunked\r\n\r\n3\r\nhel\r\n2\r\nlo\r\n0\r\n\r\n",
         "hello"},
        {"/old", "HTTP/1.0 200 OK\r\nConnection: close\r\n\r\nhello", "hello"},
        {"/nothing", "HTTP/1.1 204 No Content\r\n\r\n", ""},
        {"/unchanged", "HTTP/1.1 304 Not Modified\r\n\r\n", "failed: The server answers 304"},
        {"/part",
         "HTTP/1.1 206 Partial Content\r\nContent-Range: bytes 0-4/9\r\nContent-Length: 5\r\n\r\nhello",
         "failed: The server gives another part of the file"},
        {"/missing", "HTTP/1.1 404 Not Found\r\nContent-Length: 6\r\n\r\n200 OK",
         "failed: The server answers 404"},
        {"/nowhere", "HTTP/1.1 302 Found\r\nContent-Length: 0\r\n\r\n", "failed: The server answers 302"},
        {"/file", "HTTP/1.1 302 Found\r\nLocation: file:///etc/hostname\r\nContent-Length: 0\r\n\r\n",
         kSomeError},
        {"/dies", "HTTP/1.1 200 OK\r\nContent-Length: 9\r\nConnection: close\r\n\r\nhello", kSomeError},
        {"/dead", "", kSomeError},
    };
    Serve([&](const WebServer::Request& request) {
        for (const auto& test : kCases) {
            if (request.Begins(std::string("GET ") + test.path + " ")) return std::string(test.answer);
        }
        return std::string();
    });
    for (const auto& test : kCases) {
        const std::string result = Get(m_server->GetURL(test.path));
        EXPECT_TRUE(test.result == kSomeError ? result.starts_with(kSomeError) : result == test.result)
            << test.path << " " << result;
    }
    EXPECT_TRUE(Get("file:///etc/hostname").starts_with(kSomeError));
    EXPECT_TRUE(Get("").starts_with(kSomeError));
}

TEST_F(HTTPClientTest, GivesSilentServersUp) {
    m_client.emplace(*m_worker, 1);
    Serve([](const WebServer::Request&) { return "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhello"; });
    EXPECT_TRUE(Get(m_server->GetURL("/")).starts_with(kSomeError));
}

TEST_F(HTTPClientTest, SendsWhatIsPosted) {
    Serve([](const WebServer::Request&) { return WebServer::Answer("200 OK", ""); });
    const String url = m_server->GetURL("/a b?c=d").c_str();
    m_client->SetReferer("http://games.test/");

    Run(HTTPRequest::CreateGetRequest(url));
    WebServer::Request received = TakeReceived().at(0);
    EXPECT_TRUE(received.Begins("GET /a%20b?c=d HTTP/1.1\r\n")) << received.head;
    EXPECT_TRUE(received.Has("User-Agent: Vorlix WebPlayer")) << received.head;
    EXPECT_TRUE(received.Has("Referer: http://games.test/")) << received.head;
    EXPECT_TRUE(received.Has("Host: 127.0.0.1:" + std::to_string(m_server->GetPort()))) << received.head;

    const RequestPtr form = HTTPRequest::CreateDataPostRequest(url);
    form->AddPostValue("LOGIN", "a&b=c +d%");
    form->AddPostValue("QMContent", ToBuffer(std::string("\0\xFF", 2)));
    Run(form);
    received = TakeReceived().at(0);
    EXPECT_TRUE(received.Begins("POST "));
    EXPECT_TRUE(received.Has("Content-Type: application/x-www-form-urlencoded")) << received.head;
    EXPECT_EQ(received.body, "LOGIN=a%26b%3Dc+%2Bd%25&QMContent=%00%FF");

    constexpr struct {
        const char* data;
        const char* field;
        const char* body;
    } kCases[] = {
        {"X-One: 1\nX-Two: 2\n\npayload", "X-Two: 2", "payload"},
        {"no field\nX-Two: 2\n\npayload", "Referer: http://games.test/", "no field\nX-Two: 2\n\npayload"},
        {"SOAPAction: go\n\n<soap:Body/>", "Content-Type: text/xml; charset=utf-8", "<soap:Body/>"},
    };
    for (const auto& test : kCases) {
        Run(HTTPRequest::CreateDataPostRequest(url, ToBuffer(test.data)));
        received = TakeReceived().at(0);
        EXPECT_TRUE(received.Has(test.field)) << received.head;
        EXPECT_EQ(received.body, test.body);
    }

    const std::string content("\r\n--\0", 5);
    const RequestPtr file = HTTPRequest::CreateFilePostRequest(url, ToBuffer(content), "my \"file\".txt");
    Run(file);
    received = TakeReceived().at(0);
    EXPECT_NE(received.body.find("name=\"QMFile\"; filename=\"my %22file%22.txt\"\r\n"), std::string::npos)
        << received.body;
    EXPECT_NE(received.body.find("\r\n\r\n" + content + "\r\n--"), std::string::npos);
    EXPECT_EQ(file->GetSentSize(), received.body.size());
    EXPECT_EQ(file->GetSendSize(), received.body.size());
}

TEST_F(HTTPClientTest, FollowsRedirectsWithPostAndKeepsCookiesApart) {
    Serve([this](const WebServer::Request& request) {
        const auto redirect = [](const std::string& to) {
            return WebServer::Answer("302 Found", "", "Location: " + to + "\r\nSet-Cookie: id=7; path=/\r\n");
        };
        if (request.Begins("POST /login ")) return redirect("/in");
        if (request.Begins("GET /away ")) return redirect(m_server->GetURL("/other", "127.0.0.1"));
        return WebServer::Answer("200 OK", request.head.substr(0, request.head.find(' ')));
    });
    const RequestPtr login =
        HTTPRequest::CreateDataPostRequest(m_server->GetURL("/login", "localhost").c_str());
    login->AddPostValue("a", "b");
    login->SetCookie("session=x; mode=y");
    EXPECT_EQ(Run(login), "POST");
    EXPECT_EQ(login->GetResponse().site, m_server->GetURL("", "localhost").c_str());
    const RequestPtr away = HTTPRequest::CreateGetRequest(m_server->GetURL("/away", "localhost").c_str());
    EXPECT_EQ(Run(away), "GET");
    EXPECT_EQ(away->GetResponse().site, m_server->GetURL("").c_str());

    const std::vector<WebServer::Request> received = TakeReceived();
    ASSERT_EQ(received.size(), 4u);
    EXPECT_TRUE(received[0].Has("Cookie: session=x; mode=y")) << received[0].head;
    EXPECT_EQ(received[1].body, "a=b");
    for (const char* cookie : {"session=x", "mode=y", "id=7"}) {
        EXPECT_NE(received[1].head.find(cookie), std::string::npos);
        EXPECT_NE(received[2].head.find(cookie), std::string::npos);
    }
    // Another host sees none of them.
    EXPECT_TRUE(received[3].Begins("GET /other "));
    EXPECT_EQ(received[3].head.find("Cookie"), std::string::npos) << received[3].head;

    const auto hasCookies = [&] {
        Get(m_server->GetURL("/", "localhost"));
        return TakeReceived().at(0).head.find("Cookie") != std::string::npos;
    };
    m_client->SetUsesCookies(false);
    EXPECT_FALSE(hasCookies());
    m_client->SetUsesCookies(true);
    EXPECT_TRUE(hasCookies());
    m_client->ForgetCookies();
    EXPECT_FALSE(hasCookies());
}

TEST_F(HTTPClientTest, RunsSomeAtATimeInOrderOnKeptConnections) {
    Serve([](const WebServer::Request& request) {
        // A score takes its time.
        if (request.Begins("POST ")) std::this_thread::sleep_for(std::chrono::milliseconds(50));
        return WebServer::Answer("200 OK", request.head.substr(0, request.head.find(" HTTP")));
    });
    std::string order, expected;
    for (int i = 0; i < 300; ++i) {
        const std::string path = "/" + std::to_string(i);
        const RequestPtr request = HTTPRequest::CreateGetRequest(m_server->GetURL(path).c_str());
        request->SetCallback([&](HTTPRequest& ended) { order += ToText(ended.GetBody()) + " "; });
        m_client->Send(request);
        expected += "GET " + path + " ";
    }
    EXPECT_TRUE(RunUntil([&] { return order.size() >= expected.size(); }));
    EXPECT_EQ(order, expected);
    // Nobody gets the best scores ahead of the own one, even while another server takes nothing.
    m_client->SetMaxChannels(2);
    const WebServer other([](const WebServer::Request&) {
        return std::string("HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\n1");
    });
    const RequestPtr replay = HTTPRequest::CreateDataPostRequest(other.GetURL("/").c_str());
    const RequestPtr score = HTTPRequest::CreateDataPostRequest(m_server->GetURL("/score").c_str());
    for (const RequestPtr& upload : {replay, score}) {
        upload->SetLane(HTTPRequest::kUploads);
        m_client->Send(upload);
    }
    EXPECT_EQ(Get(m_server->GetURL("/best")), "GET /best");
    EXPECT_EQ(score->GetState(), HTTPRequest::kSucceeded);
    EXPECT_EQ(m_server->GetConnectionCount(), 1);
}

TEST_F(HTTPClientTest, CancelsAtOnceWhatDoesNotAnswer) {
    Serve([](const WebServer::Request&) {
        return std::string("HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\n1");
    });
    bool isCalled = false;
    std::vector<RequestPtr> requests;
    const auto file = std::make_shared<HTTPFile>((m_folder / "file").c_str());
    for (int i = 0; i < 3; ++i) {
        requests.push_back(HTTPRequest::CreateGetRequest(m_server->GetURL("/").c_str()));
        if (i == 0) requests.back()->SetConsumer(file);
        requests.back()->SetCallback([&](HTTPRequest&) { isCalled = true; });
        m_client->Send(requests.back());
    }
    // Each gives its channel to the next one.
    for (int i = 0; i < 3; ++i) {
        EXPECT_TRUE(RunUntil([&] { return requests[i]->GetReceivedSize() == 1; }));
        requests[i]->Cancel();
        requests[i]->SetPaused(true);
        EXPECT_EQ(requests[i]->GetState(), HTTPRequest::kCancelled);
        // It makes room on the disk, too, while the next one runs.
        EXPECT_TRUE(RunUntil([&] { return !std::filesystem::exists(file->GetPartPath().GetText()); }));
    }
    const RequestPtr last = HTTPRequest::CreateGetRequest(m_server->GetURL("/").c_str());
    m_client->Send(last);
    EXPECT_TRUE(RunUntil([&] { return last->GetReceivedSize() == 1; }));
    m_client.reset();
    last->Cancel();
    EXPECT_FALSE(isCalled);
}

/// A server with one file, which it sends in two halves, and a client that loads it with a pause between
/// them.
struct ResumeCase {
    const char* name;
    bool givesParts;
    bool changes;
    std::string expected;
    /// With the rest of a changed file, which nobody should get.
    const char* fieldsOfWrongPart = nullptr;
};

class HTTPResumeTest : public HTTPClientTest, public testing::WithParamInterface<ResumeCase> {};

TEST_P(HTTPResumeTest, GivesTheWholeFile) {
    const ResumeCase& test = GetParam();
    std::atomic<bool> isResumed = false;
    Serve([&](const WebServer::Request& request) {
        if (!isResumed)
            return std::string("HTTP/1.1 200 OK\r\nETag: \"1\"\r\nContent-Length: 10\r\n\r\n01234");
        const bool isPart = test.givesParts && !test.changes && request.Has("Range: bytes=5-") &&
                            request.Has("If-Range: \"1\"");
        if (isPart)
            return WebServer::Answer("206 Partial Content", "56789", "Content-Range: bytes 5-9/10\r\n");
        if (test.fieldsOfWrongPart && request.Has("Range: bytes=5-"))
            return WebServer::Answer("206 Partial Content", "fgh", test.fieldsOfWrongPart);
        return WebServer::Answer("200 OK", test.changes ? "abcdefgh" : "0123456789", "ETag: \"2\"\r\n");
    });
    m_folder.Write("file", "old");
    const RequestPtr request = HTTPRequest::CreateGetRequest(m_server->GetURL("/").c_str());
    const auto file =
        std::make_shared<HTTPFile>((m_folder / "file").c_str(), [](const HTTPResponse& response) {
            return ToBuffer("head" + std::string(response.GetField("etag").GetText()) + ":");
        });
    request->SetConsumer(file);
    m_client->Send(request);
    EXPECT_TRUE(RunUntil([&] { return request->GetReceivedSize() == 5; }));
    EXPECT_EQ(request->GetTotalSize(), 10u);
    // It can be read already, and the old one stands.
    EXPECT_EQ(m_folder.Read(file->GetPartPath().Mid(uint32_t(m_folder.GetPath().size())).GetText()),
              "head\"1\":01234");
    EXPECT_EQ(m_folder.Read("file"), "old");

    request->SetPaused(true);
    const RequestPtr other = HTTPRequest::CreateGetRequest(m_server->GetURL("/").c_str());
    isResumed = true;
    Run(other);
    EXPECT_FALSE(request->HasEnded());
    request->SetPaused(false);
    EXPECT_TRUE(RunUntil([&] { return request->HasEnded(); }));
    EXPECT_EQ(m_folder.Read("file"), test.expected);
    EXPECT_EQ(m_folder.Count(), 1u);
}

INSTANTIATE_TEST_SUITE_P(
    , HTTPResumeTest,
    testing::Values(ResumeCase{"ServerGivesParts", true, false, "head\"1\":0123456789"},
                    ResumeCase{"ServerGivesNoParts", false, false, "head\"2\":0123456789"},
                    ResumeCase{"FileHasChanged", true, true, "head\"2\":abcdefgh"},
                    ResumeCase{"ServerGivesPartsOfAnyVersion", true, true, "head\"2\":abcdefgh",
                               "Content-Range: bytes 5-7/*\r\nETag: \"2\"\r\n"},
                    ResumeCase{"ServerTellsOnlyTheSize", true, true, "head\"2\":abcdefgh",
                               "Content-Range: bytes 5-7/8\r\n"}),
    [](const auto& test) { return test.param.name; });

TEST_F(HTTPClientTest, GoesOnWhereAConnectionBroke) {
    const auto answer = [](const std::string& head, int size, const char* data) {
        return "HTTP/1.1 " + head + "\r\nContent-Length: " + std::to_string(size) +
               "\r\nConnection: close\r\n\r\n" + data;
    };
    const std::string first = answer("200 OK\r\nETag: \"1\"", 10, "0123"),
                      second = answer("206 Partial Content\r\nContent-Range: bytes 4-9/10", 6, "4567"),
                      third = answer("206 Partial Content\r\nContent-Range: bytes 8-9/10", 2, "89");
    const struct {
        const char* name;
        /// What each request must have, and what it gets.
        std::vector<std::pair<const char*, std::string>> turns;
        std::string_view result;
    } kCases[] = {
        {"parts", {{"", first}, {"Range: bytes=4-", second}, {"Range: bytes=8-", third}}, "0123456789"},
        {"changed", {{"", first}, {"If-Range: \"1\"", answer("200 OK\r\nETag: \"2\"", 3, "abc")}}, "abc"},
        {"never further", {{"", first}, {"Range: bytes=4-", first}}, kSomeError},
        {"no parts", {{"", answer("200 OK", 10, "0123")}}, kSomeError},
    };
    for (const auto& test : kCases) {
        size_t turn = 0;
        Serve([&](const WebServer::Request& request) {
            if (turn == test.turns.size()) return std::string();
            const auto& [field, given] = test.turns[turn++];
            EXPECT_TRUE(!*field || request.Has(field)) << test.name << " " << request.head;
            return given;
        });
        const std::string result = Get(m_server->GetURL("/"));
        EXPECT_TRUE(test.result == kSomeError ? result.starts_with(kSomeError) : result == test.result)
            << test.name << " " << result;
        EXPECT_EQ(TakeReceived().size(), test.turns.size()) << test.name;
    }
    // What is posted may count twice.
    Serve([&](const WebServer::Request&) { return first; });
    Run(HTTPRequest::CreateDataPostRequest(m_server->GetURL("/").c_str()));
    EXPECT_EQ(TakeReceived().size(), 1u);
}

TEST_F(HTTPClientTest, UnpacksWhatNobodyWantedPacked) {
    const std::string content(5000, 'x');
    Buffer packed;
    Compressor::CompressZLIB(ToBuffer(content).GetData(), uint32_t(content.size()), packed);
    Serve([&](const WebServer::Request& request) {
        // Some call a text's characters its encoding.
        return request.Begins("GET /packed ")
                   ? WebServer::Answer("200 OK", ToText(packed),
                                       "Content-Encoding: deflate\r\nETag: \"1\"\r\n")
                   : WebServer::Answer("200 OK", content, "Content-Encoding: UTF-8\r\n");
    });
    EXPECT_EQ(Get(m_server->GetURL("/packed")), content);
    EXPECT_EQ(Get(m_server->GetURL("/plain")), content);
}

TEST_F(HTTPClientTest, LeavesTheOldFileWhenItIsGoodOrTheNewOneIsNot) {
    Serve([](const WebServer::Request& request) {
        if (request.Has("If-None-Match: \"1\"")) return std::string("HTTP/1.1 304 Not Modified\r\n\r\n");
        return std::string("HTTP/1.1 200 OK\r\nContent-Length: 9\r\nConnection: close\r\n\r\nhello");
    });
    m_folder.Write("file", "old");
    const auto load = [&](const char* tag, uint32_t maxSize, const char* path) {
        const RequestPtr request = HTTPRequest::CreateGetRequest(m_server->GetURL("/").c_str());
        request->AddField("If-None-Match", tag);
        request->SetMaxSize(maxSize);
        request->SetConsumer(std::make_shared<HTTPFile>((m_folder / path).c_str()));
        Run(request);
        EXPECT_EQ(m_folder.Read("file"), "old");
        EXPECT_EQ(m_folder.Count(), 1u);
        return request;
    };
    const RequestPtr unchanged = load("\"1\"", 100, "file");
    EXPECT_EQ(unchanged->GetState(), HTTPRequest::kSucceeded);
    EXPECT_EQ(unchanged->GetResponse().status, 304u);
    EXPECT_EQ(load("\"2\"", 100, "file")->GetState(), HTTPRequest::kFailed);
    EXPECT_STREQ(load("\"2\"", 8, "file")->GetError().GetText(), "The file is too large");
    EXPECT_EQ(load("\"2\"", 100, "missing/file")->GetState(), HTTPRequest::kFailed);
}

TEST_F(HTTPClientTest, LeavesTheOldFileWhenItIsGoodAgain) {
    std::atomic<bool> isBack = false;
    Serve([&](const WebServer::Request&) {
        return std::string(isBack ? "HTTP/1.1 304 Not Modified\r\n\r\n"
                                  : "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhello");
    });
    m_folder.Write("file", "old");
    const RequestPtr request = HTTPRequest::CreateGetRequest(m_server->GetURL("/").c_str());
    request->AddField("If-None-Match", "\"1\"");
    request->SetConsumer(std::make_shared<HTTPFile>((m_folder / "file").c_str()));
    m_client->Send(request);
    EXPECT_TRUE(RunUntil([&] { return request->GetReceivedSize() == 5; }));
    request->SetPaused(true);
    isBack = true;
    // It takes over the only channel.
    Run(HTTPRequest::CreateGetRequest(m_server->GetURL("/").c_str()));
    request->SetPaused(false);
    EXPECT_TRUE(RunUntil([&] { return request->HasEnded(); }));
    EXPECT_EQ(request->GetState(), HTTPRequest::kSucceeded);
    EXPECT_EQ(m_folder.Read("file"), "old");
    EXPECT_EQ(m_folder.Count(), 1u);
}

TEST_F(HTTPClientTest, CountsBodiesWithoutALength) {
    Serve([](const WebServer::Request&) {
        return "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n" + std::string(3 << 20, 'x');
    });
    const RequestPtr request = HTTPRequest::CreateGetRequest(m_server->GetURL("/").c_str());
    request->SetMaxSize(1 << 20);
    EXPECT_EQ(Run(request), "failed: The file is too large");
    EXPECT_EQ(Get(m_server->GetURL("/")).size(), 3u << 20);
}

TEST_F(HTTPClientTest, LogsFailuresWithoutSecrets) {
    Testing::LogCapture log;
    Get("http://user:password@127.0.0.1:1/path?key=secret");
    const auto lines = log.Take();
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_EQ(lines[0].second, "http://127.0.0.1:1/path failed");
    for (const auto& line : lines) EXPECT_EQ(line.second.find("secret"), std::string::npos);
    // A game may ask in every frame.
    Get("http://user:password@127.0.0.1:1/path?key=secret");
    EXPECT_TRUE(log.Take().empty());
}

/// A server of one file by FTP, for one visitor.
class FTPServer {
public:
    FTPServer(std::string name, std::string content)
        : m_name(std::move(name)), m_content(std::move(content)), m_thread([this] { Serve(); }) {}
    ~FTPServer() {
        m_thread.join();
        close(m_listener);
    }

    std::string GetURL(const std::string& path) const {
        return "ftp://user:secret@127.0.0.1:" + std::to_string(GetPort(m_listener)) + path;
    }

private:
    static int Listen() {
        const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        const sockaddr_in address = {AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
        EXPECT_EQ(bind(socket, reinterpret_cast<const sockaddr*>(&address), sizeof(address)), 0);
        listen(socket, 1);
        return socket;
    }
    static int GetPort(int socket) {
        sockaddr_in address;
        socklen_t size = sizeof(address);
        getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
        return ntohs(address.sin_port);
    }

    void Serve() {
        const int visitor = accept(m_listener, nullptr, nullptr);
        int data = -1;
        const auto say = [](int socket, const std::string& text) {
            send(socket, text.data(), text.size(), MSG_NOSIGNAL);
        };
        const auto answer = [&](const std::string& line) -> std::string {
            if (line.starts_with("USER")) return "331 Password";
            if (line.starts_with("PASS")) return line == "PASS secret" ? "230 Welcome" : "530 No";
            if (line == "TYPE I") return "200 Fine";
            if (line == "SIZE " + m_name) return "213 " + std::to_string(m_content.size());
            if (line == "EPSV") {
                data = Listen();
                return "229 Here (|||" + std::to_string(GetPort(data)) + "|)";
            }
            if (line != "RETR " + m_name) return "550 No";
            say(visitor, "150 It comes\r\n");
            const int receiver = accept(data, nullptr, nullptr);
            say(receiver, m_content);
            close(receiver);
            return "226 Done";
        };
        say(visitor, "220 Hello\r\n");
        std::string lines;
        for (char byte; recv(visitor, &byte, 1, 0) == 1;) {
            if (byte != '\n') {
                lines += byte;
                continue;
            }
            lines.pop_back();
            say(visitor, answer(std::exchange(lines, "")) + "\r\n");
        }
        close(visitor);
        close(data);
    }

    const std::string m_name, m_content;
    const int m_listener = Listen();
    std::thread m_thread;
};

TEST_F(HTTPClientTest, LoadsByFTP) {
    const std::string content(300000, 'x');
    for (const char* path : {"/pack.qmk", "/missing.qmk"}) {
        const FTPServer server("pack.qmk", content);
        const RequestPtr request = HTTPRequest::CreateGetRequest(server.GetURL(path).c_str());
        const std::string result = Run(request);
        if (std::string(path) == "/pack.qmk") {
            EXPECT_EQ(result, content);
            EXPECT_EQ(request->GetTotalSize(), content.size());
        } else {
            EXPECT_TRUE(result.starts_with(kSomeError));
            EXPECT_EQ(request->GetFault(), MessageTable::kNotOnServer);
        }
        // The connection is kept for more files.
        m_client.reset();
        m_worker.emplace();
        m_client.emplace(*m_worker);
    }
    // Nothing can be sent that way.
    EXPECT_TRUE(Run(HTTPRequest::CreateDataPostRequest("ftp://127.0.0.1:1/a")).starts_with(kSomeError));
}

/// A program's own way to the web, which notes what it is asked.
class HTTPHostTransportTest : public HTTPClientTest {
protected:
    struct Answer {
        std::string head;
        std::string body;
        /// Without it, the program waits for more.
        bool isWhole = true;
    };

    HTTPHostTransportTest() {
        HTTPHostTransport* transport = m_transport.get();
        transport->get = [this](int channel, const char* url, const char* fields) {
            return Begin(channel, std::string("GET ") + url + "\n" + fields);
        };
        transport->post = [this](int channel, const char* url, const char* data, uint32_t size, bool isFile,
                                 const char* fields) {
            return Begin(channel, std::string(isFile ? "FILE " : "POST ") + url + "\n" + fields + "\n" +
                                      std::string(data, size));
        };
        // The head first, then the body in small pieces.
        transport->progress = [this](int channel, HTTPHostTransport::Progress& progress) {
            Answer& answer = m_channels.at(channel);
            if (!answer.head.empty()) {
                m_piece = std::exchange(answer.head, "");
                progress.head = m_piece.c_str();
                return true;
            }
            m_piece = answer.body.substr(0, 3);
            answer.body.erase(0, 3);
            progress.data = m_piece.data();
            progress.size = uint32_t(m_piece.size());
            return !answer.body.empty() || !answer.isWhole;
        };
        transport->cancel = [this](int channel) { m_channels.erase(channel); };
        transport->lineFeedMode = true;
        m_client->SetHostTransport(m_transport);
    }

    bool Begin(int channel, const std::string& question) {
        m_questions.push_back(question);
        EXPECT_TRUE(m_channels.emplace(channel, m_answer(question)).second) << "the channel is busy";
        return !question.starts_with("GET http://refused");
    }
    bool Asks(const std::string& text) const {
        return !m_questions.empty() && m_questions.back().find(text) != std::string::npos;
    }

    const std::shared_ptr<HTTPHostTransport> m_transport = std::make_shared<HTTPHostTransport>();
    std::function<Answer(const std::string& question)> m_answer;
    std::map<int, Answer> m_channels;
    std::vector<std::string> m_questions;
    std::string m_piece;
};

TEST_F(HTTPHostTransportTest, TakesThePlaceOfLibcurl) {
    m_answer = [](const std::string& question) -> Answer {
        if (question.starts_with("GET http://a.test/old")) {
            return {
                "HTTP/1.1 302 Found\r\nLocation: /new?b\r\nSet-Cookie: id=7; path=/\r\n"
                "Set-Cookie: lang=en\r\n\r\n",
                "moved"};
        }
        if (question.starts_with("GET http://a.test/missing"))
            return {"HTTP/1.1 404 Not Found\r\n\r\n", "page"};
        if (question.starts_with("GET http://a.test/short"))
            return {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\n", "123"};
        if (question.starts_with("GET http://a.test/empty"))
            return {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\n", ""};
        if (question.starts_with("GET http://a.test/dead")) return {};
        return {"HTTP/1.1 200 OK\r\n\r\n", "0123456789"};
    };
    EXPECT_EQ(Get("http://a.test/old"), "0123456789");
    EXPECT_TRUE(Asks("GET http://a.test/new?b\n")) << m_questions.back();
    EXPECT_TRUE(Asks("\nCookie: id=7; lang=en\n"));
    EXPECT_TRUE(Asks("\nReferer: localhost\n"));
    EXPECT_EQ(m_questions.back().find('\r'), std::string::npos);
    // Another site sees none of them.
    EXPECT_EQ(Get("http://b.test/"), "0123456789");
    EXPECT_FALSE(Asks("Cookie"));

    const RequestPtr form = HTTPRequest::CreateDataPostRequest("http://a.test/");
    form->AddPostValue("a", "b c");
    EXPECT_EQ(Run(form), "0123456789");
    EXPECT_TRUE(Asks("POST http://a.test/\n") && Asks("\nContent-Length: 5\n") && Asks("\n\na=b+c"))
        << m_questions.back();
    Run(HTTPRequest::CreateFilePostRequest("http://a.test/", ToBuffer("--QuillFile"), "a.txt"));
    EXPECT_TRUE(Asks("FILE ") && Asks("boundary=QuillFile-\n") &&
                Asks("\r\n\r\n--QuillFile\r\n--QuillFile---\r\n"))
        << m_questions.back();

    for (const char* url : {"http://a.test/missing", "http://a.test/short", "http://a.test/empty",
                            "http://a.test/dead", "http://refused.test/", "file:///etc/hostname"})
        EXPECT_TRUE(Get(url).starts_with(kSomeError)) << url;
    EXPECT_TRUE(Asks("http://refused.test/"));
    Get("a.test/a b\r\nX: y");
    EXPECT_TRUE(Asks("GET http://a.test/a%20b%0D%0AX:%20y\n"));
    EXPECT_TRUE(m_channels.empty());
    m_client->SetHostTransport(nullptr);
    Serve([](const WebServer::Request&) { return WebServer::Answer("200 OK", "libcurl's"); });
    EXPECT_EQ(Get(m_server->GetURL("/")), "libcurl's");
}

TEST_F(HTTPHostTransportTest, GoesWhereItIsSentOn) {
    constexpr struct {
        const char* location;
        const char* question;
        bool isKnownThere;
        const char* status = "302 Found";
    } kCases[] = {
        {"/in?from=http://b.test/", "POST http://a.test/in?from=http://b.test/", true},
        {"page 2", "POST http://a.test/folder/page%202", true},
        {"?page=2", "POST http://a.test/folder/page?page=2", true},
        {"https://a.test/in", "POST https://a.test/in", true, "308 Permanent Redirect"},
        {"/in", "GET http://a.test/in", true, "303 See Other"},
        {"//b.test/in", "POST http://b.test/in", false},
        {"file:///etc/hostname", nullptr, false},
        {"ftp://a.test/in", nullptr, false},
    };
    const std::string first = "POST http://a.test/folder/page?page=1\n";
    for (const auto& test : kCases) {
        const std::string redirect = std::string("HTTP/1.1 ") + test.status +
                                     "\r\nSet-Cookie: id=7\r\nLocation: " + test.location + "\r\n\r\n";
        m_answer = [&](const std::string& question) -> Answer {
            return {question.starts_with(first) ? redirect : "HTTP/1.1 200 OK\r\n\r\n", ""};
        };
        Run(HTTPRequest::CreateDataPostRequest("http://a.test/folder/page?page=1",
                                               ToBuffer("authorization: me\n\ndata")));
        EXPECT_TRUE(Asks(test.question ? std::string(test.question) + "\n" : first)) << m_questions.back();
        if (!test.question) continue;
        EXPECT_EQ(Asks("authorization: me\n"), test.isKnownThere) << test.location;
        EXPECT_EQ(Asks("Cookie: id=7\n"), test.isKnownThere) << test.location;
    }
}

TEST_F(HTTPHostTransportTest, WaitsForPostsAsLongAsTheyMove) {
    m_client.emplace(*m_worker, 1);
    const auto start = std::chrono::steady_clock::now();
    const auto getTime = [&] { return std::chrono::steady_clock::now() - start; };
    constexpr std::chrono::seconds kUploadTime(2);
    m_transport->progress = [&](int, HTTPHostTransport::Progress& progress) {
        progress.sentSize = uint32_t(std::min<std::chrono::nanoseconds>(getTime(), kUploadTime).count());
        return true;
    };
    m_client->SetHostTransport(m_transport);
    m_answer = [](const std::string&) -> Answer { return {}; };
    EXPECT_TRUE(Run(HTTPRequest::CreateDataPostRequest("http://a.test/")).starts_with(kSomeError));
    EXPECT_GT(getTime(), kUploadTime);
}

TEST_F(HTTPHostTransportTest, StopsAndGoesOn) {
    m_answer = [](const std::string& question) -> Answer {
        if (question.find("Range: bytes=4-") != question.npos)
            return {"HTTP/1.1 206 Partial Content\nContent-Range: bytes 4-9/10\nETag: \"1\"\n\n", "456789"};
        return {"HTTP/1.1 200 OK\nContent-Length: 10\nETag: \"1\"\n\n", "0123", false};
    };
    const RequestPtr first = HTTPRequest::CreateGetRequest("http://a.test/1"),
                     second = HTTPRequest::CreateGetRequest("http://a.test/2");
    m_client->Send(first);
    m_client->Send(second);
    EXPECT_TRUE(RunUntil([&] { return first->GetReceivedSize() == 4; }));
    EXPECT_EQ(m_client->GetRequestInProgressCount(), 1u);
    EXPECT_EQ(m_client->GetRequestInQueueCount(), 1u);
    first->SetPaused(true);
    EXPECT_TRUE(RunUntil([&] { return second->GetReceivedSize() == 4; }));
    EXPECT_EQ(m_channels.size(), 1u);
    second->Cancel();
    EXPECT_TRUE(RunUntil([&] { return m_channels.empty(); }));
    EXPECT_EQ(m_client->GetRequestInProgressCount(), 0u);
    first->SetPaused(false);
    EXPECT_TRUE(RunUntil([&] { return first->HasEnded(); }));
    EXPECT_EQ(ToText(first->GetBody()), "0123456789");

    // What brings nothing more is asked for anew.
    m_client.emplace(*m_worker, 1);
    m_client->SetHostTransport(m_transport);
    EXPECT_EQ(Get("http://a.test/3"), "0123456789");
    // The program hears when the client ends.
    m_client->Send(HTTPRequest::CreateGetRequest("http://a.test/4"));
    EXPECT_TRUE(RunUntil([&] { return !m_channels.empty(); }));
    m_client.reset();
    EXPECT_TRUE(m_channels.empty());
}

TEST_F(HTTPClientTest, GoesThroughTheSystemsProxy) {
    Serve([](const WebServer::Request& request) {
        return WebServer::Answer("200 OK", request.head.substr(0, request.head.find(" HTTP")));
    });
    setenv("http_proxy", m_server->GetURL("").c_str(), true);
    const std::string answer = Get("http://games.invalid/pack");
    unsetenv("http_proxy");
    EXPECT_EQ(answer, "GET http://games.invalid/pack");

    // It gives pages of its own where there is no file.
    Serve([](const WebServer::Request& request) {
        return WebServer::Answer(request.Begins("GET ftp://a.invalid/b ") ? "200 OK" : "404 Not Found",
                                 "page");
    });
    setenv("ftp_proxy", m_server->GetURL("").c_str(), true);
    EXPECT_EQ(Get("ftp://a.invalid/b"), "page");
    EXPECT_EQ(Get("ftp://a.invalid/c"), "failed: The server answers 404");
    unsetenv("ftp_proxy");
}

/// OpenSSL's own web server, with a certificate that only the test trusts.
class HTTPSTest : public HTTPClientTest {
protected:
    pid_t Spawn(const std::string& command) {
        const std::string line = "cd '" + m_folder.GetPath() + "' && exec openssl " + command + " >log 2>&1";
        const char* const arguments[] = {"sh", "-c", line.c_str(), nullptr};
        pid_t process = -1;
        posix_spawnp(&process, "sh", nullptr, nullptr, const_cast<char**>(arguments), environ);
        return process;
    }
};

TEST_F(HTTPSTest, TrustsOnlyKnownCertificates) {
    int status = -1;
    waitpid(
        Spawn("req -x509 -newkey rsa:2048 -nodes -keyout key.pem -out cert.pem -days 2 -subj /CN=localhost "
              "-addext subjectAltName=DNS:localhost"),
        &status, 0);
    ASSERT_EQ(status, 0) << m_folder.Read("log");
    m_folder.Write("page", std::string(300000, 'x'));
    // It takes a free port and tells which.
    const pid_t server = Spawn("s_server -accept 127.0.0.1:0 -cert cert.pem -key key.pem -WWW");
    std::string port;
    RunUntil([&] {
        const std::string log = m_folder.Read("log");
        const size_t start = log.find("ACCEPT 127.0.0.1:"), end = log.find('\n', start);
        if (start == log.npos || end == log.npos) return false;
        port = log.substr(start + 17, end - start - 17);
        return true;
    });
    const std::string url = "https://localhost:" + port + "/page";
    EXPECT_TRUE(Get(url).starts_with("failed: SSL certificate problem"));
    setenv("SSL_CERT_FILE", (m_folder / "cert.pem").c_str(), true);
    EXPECT_EQ(Get(url).size(), 300000u);
    unsetenv("SSL_CERT_FILE");
    kill(server, SIGTERM);
    waitpid(server, nullptr, 0);
}

}  // namespace

}  // namespace Corvane::ClientCore
