#include "ClientCore/Network/NetworkManager.h"

#include <atomic>
#include <chrono>
#include <map>
#include <mutex>
#include <optional>
#include <thread>

#include "ClientCore/Game/GameManager.h"
#include "ClientCore/Messaging/MessageBuilder.h"
#include "ClientCore/Network/QMBIN/QMBINConnectionManager.h"
#include "EngineCore/LowLevel/Core/Crc32.h"
#include "tests/Support/AITest.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/WebServer.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

using Testing::WebServer;

/// Notes what the manager asks of the links to other players.
class FakePeers : public PeerService {
public:
    static PeerService* Create(NetworkManager&) { return new FakePeers; }

    void RunOneFrame() override {}
    void Reset() override {}
    void SetHost(const String& host, uint16_t port) override {
        s_notes += "host:" + std::string(host.GetText()) + ":" + std::to_string(port) + " ";
    }
    void JoinSession() override { s_notes += "join "; }
    void LeaveSession() override { s_notes += "leave "; }
    bool CreateHost(uint16_t port) override {
        s_notes += "create:" + std::to_string(port) + " ";
        return true;
    }
    void SearchLANServerOnPort(uint16_t port) override { s_notes += "search:" + std::to_string(port) + " "; }
    void SetLocalUserID(uint32_t id) override { s_notes += "user:" + std::to_string(id) + " "; }

    static std::string TakeNotes() { return std::exchange(s_notes, {}); }

private:
    static inline std::string s_notes;
};

class NetworkManagerTest : public Testing::AITest {
protected:
    NetworkManagerTest() {
        NetworkManager::SetPeerCreator(FakePeers::Create);
        m_gameManager.GetEnvironments().SetRoot((m_folder / "Saves/").c_str());
        m_gameManager.SetGame(m_game);
        m_network.emplace(m_gameManager);
        m_game->Run();
        FakePeers::TakeNotes();
    }
    ~NetworkManagerTest() override {
        m_network.reset();
        m_gameManager.SetGame(nullptr);
        NetworkManager::SetPeerCreator(QMBINConnectionManager::Create);
    }

    static NetworkInfos& GetInfos() { return *Kernel::GetInstance()->GetNetworkInfos(); }
    GamePlayer& GetUser() { return *m_game->GetCurrentPlayer(); }
    void RunFrame() {
        m_network->RunOneFrame();
        m_gameManager.RunOneFrame();
        m_gameManager.GetEnvironments().WriteAll();
    }
    bool RunUntil(const std::function<bool()>& isDone) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
        for (RunFrame(); !isDone(); RunFrame()) {
            if (std::chrono::steady_clock::now() > end) return false;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return true;
    }
    bool ProcessXML(const std::string& text) {
        Buffer answer;
        answer.AddData(uint32_t(text.size()), text.data());
        const bool isKnown = m_network->ProcessXML(answer);
        m_gameManager.RunOneFrame();
        return isKnown;
    }
    static uint32_t GetID(const char* name) { return Crc32::Compute(name); }

    GameManager m_gameManager;
    std::optional<NetworkManager> m_network;
};

}  // namespace

TEST_F(NetworkManagerTest, CompletesAddresses) {
    const auto build = [&](const char* url) { return std::string(m_network->BuildValidUrl(url).GetText()); };
    m_network->SetHTTPRootURL("file:///games/a.qmk");
    EXPECT_EQ(build("b.qmk"), "b.qmk");
    m_network->SetHTTPRootURL("https://games.test:80/x/a.qmk?from=/home/");
    EXPECT_EQ(build("b.qmk"), "https://games.test:80/x/b.qmk");
    EXPECT_EQ(build("/b.qmk"), "https://games.test:80/b.qmk");
    EXPECT_EQ(build("ftp://c/b.qmk"), "ftp://c/b.qmk");
    m_network->SetHTTPRootURL("http://h");
    EXPECT_EQ(build("b") + " " + build("/b"), "http://h/b http://h/b");
    m_network->SetHTTPRootURL("/games/a.qmk");
    EXPECT_EQ(build("b.qmk"), "b.qmk");

    String host;
    uint16_t port;
    NetworkManager::BuildHostName("10.0.0.7", host, port);
    EXPECT_EQ(std::string(host.GetText()) + " " + std::to_string(port), "10.0.0.7 5354");
    NetworkManager::BuildHostName("games.test:6000", host, port);
    EXPECT_EQ(std::string(host.GetText()) + " " + std::to_string(port), "games.test 6000");
}

TEST_F(NetworkManagerTest, PlayersDoNotWaitForDownloads) {
    /// As a slow disk, or the check of a large pack.
    struct SlowConsumer : HTTPConsumer {
        Answer Write(const uint8_t*, uint32_t) override {
            for (isBusy = true; isBusy;) std::this_thread::sleep_for(std::chrono::milliseconds(1));
            return kContinue;
        }
        std::atomic<bool> isBusy = false;
    };
    struct Link : NetworkWorker::Client {
        int Prepare(std::vector<pollfd>&) override { return 0; }
        void Process(std::span<const pollfd>) override { ++turnCount; }
        std::atomic<int> turnCount = 0;
    };
    const WebServer server([](const WebServer::Request&) { return WebServer::Answer("200 OK", "pack"); });
    const auto consumer = std::make_shared<SlowConsumer>();
    const auto request = HTTPRequest::CreateGetRequest(server.GetURL("/").c_str());
    request->SetConsumer(consumer);
    m_network->GetHTTPClient()->Send(request);
    EXPECT_TRUE(RunUntil([&] { return consumer->isBusy.load(); }));
    Link link;
    m_network->GetWorker().AddClient(&link);
    EXPECT_TRUE(RunUntil([&] { return link.turnCount > 10; }));
    consumer->isBusy = false;
    m_network->GetWorker().RemoveClient(&link);
}

TEST_F(NetworkManagerTest, LinksToWhatScriptsAskFor) {
    NetworkInfos& infos = GetInfos();
    infos.servers.Add(1, {"games.test:6000", "", 0, {}});
    infos.servers.Add(2, {"Two", "10.0.0.7", 80, {}});
    const auto ask = [&](uint32_t server, uint32_t session) {
        if (server != infos.currentServer) infos.currentServerStatus = 1;
        infos.currentServer = server;
        if (session != infos.currentSession) infos.currentSessionStatus = 1;
        infos.currentSession = session;
        RunFrame();
        return FakePeers::TakeNotes();
    };
    // The session waits for its server.
    EXPECT_EQ(ask(1, 5), "host:games.test:6000 ");
    EXPECT_EQ(infos.currentSessionStatus, 1u);
    m_network->SetServerState(NetworkManager::kConnected);
    EXPECT_EQ(ask(1, 5), "join ");
    EXPECT_EQ(infos.currentServerStatus, 2u);
    m_network->SetSessionState(NetworkManager::kConnected);
    RunFrame();
    EXPECT_EQ(infos.currentSessionStatus, 2u);
    EXPECT_EQ(ask(1, 0), "leave ");
    EXPECT_EQ(infos.currentSessionStatus, 0u);

    EXPECT_EQ(ask(2, 0), "host:10.0.0.7:80 ");
    EXPECT_EQ(ask(3, 0), "host::0 ");
    EXPECT_EQ(infos.currentServer, 0u);
    EXPECT_EQ(infos.currentServerStatus, 0u);
    EXPECT_EQ(ask(0, 9), "");
    EXPECT_EQ(infos.currentSessionStatus, 0u);

    Kernel* kernel = Kernel::GetInstance();
    kernel->NetworkCreateHost(99);
    RunFrame();
    EXPECT_EQ(infos.status, NetworkInfos::kIdle);
    kernel->NetworkSearchLANServer(98);
    RunFrame();
    EXPECT_EQ(infos.status, NetworkInfos::kPending);
    EXPECT_TRUE(infos.servers.IsEmpty());
    m_network->SetStatus(NetworkInfos::kSearchFinished);
    RunFrame();
    EXPECT_EQ(infos.status, NetworkInfos::kSearchFinished);
    EXPECT_EQ(FakePeers::TakeNotes(), "create:99 host::0 search:98 ");
}

TEST_F(NetworkManagerTest, TakesServersAndUsersFromAnAnswer) {
    Testing::LogCapture log;
    EXPECT_TRUE(
        ProcessXML("<a><N><S n=\"One &amp; all\" u=\"games.test\" s=\"Lobby\"/><VRNServer name=\"Two\" "
                   "url=\"10.0.0.7:81\"/><SS n=\"Nowhere\"/><ES u=\"http://e.test/\" m=\"post\" s=\"id=7\"/>"
                   "<AS/><DS u=\"LOCAL\"/></N><U><L idu=\"12\"/><A idu=\"13\"/><A/></U></a>"));
    NetworkInfos& infos = GetInfos();
    EXPECT_EQ(infos.servers.GetCount(), 2u);
    const NetworkInfos::ServerInfos* server = infos.servers.Get(GetID("One & all"));
    ASSERT_TRUE(server);
    EXPECT_EQ(server->host, "games.test");
    EXPECT_EQ(server->port, 5354);
    EXPECT_EQ(server->sessions.Get(GetID("Lobby"))->name, "Lobby");
    EXPECT_EQ(infos.servers.Get(GetID("Two"))->port, 81);
    EXPECT_EQ(infos.environmentURL, "http://e.test/");
    EXPECT_EQ(infos.environmentMethod, 1);
    EXPECT_EQ(m_gameManager.GetLocalUserID(), 12u);
    EXPECT_TRUE(m_gameManager.GetGameUser(13));
    EXPECT_EQ(FakePeers::TakeNotes(), "user:12 ");
    std::vector<std::string> warnings;
    for (const auto& [category, line] : log.Take()) {
        EXPECT_EQ(line.find("id=7"), std::string::npos);
        if (category == Log::kNetworkSetup) warnings.push_back(line);
    }
    EXPECT_EQ(warnings, (std::vector<std::string>{
                            "Malformed network configuration (Authenticate Server address missing).",
                            "Malformed network configuration (additionnal User id missing)."}));

    // Environments' server has the data, too, unless another is named.
    EXPECT_TRUE(m_network->GetDataServer().url.IsEmpty());
    EXPECT_TRUE(ProcessXML("<a><N><ES u=\"http://e.test/\" s=\"id=7\"/></N></a>"));
    EXPECT_EQ(m_network->GetDataServer().url, "http://e.test/");
    EXPECT_TRUE(ProcessXML("<a><N><DataServer url=\"http://d.test/\" ids=\"id=8\"/><ES u=\"x\"/></N></a>"));
    EXPECT_EQ(m_network->GetDataServer().url, "http://d.test/");
    EXPECT_EQ(m_network->GetDataServer().session, "id=8");

    // In the way of old servers.
    EXPECT_FALSE(
        ProcessXML("%3Ca%3E%3CN%3E%3CI+u%3D%22local%22%2F%3E%3C%2FN%3E%3CU%3E%3CL+idu%3D%22invalid%22%2F%3E%"
                   "3C/U%3E%3C/a%3E"));
    EXPECT_TRUE(infos.environmentURL.IsEmpty());
    EXPECT_FALSE(ProcessXML("<a><N>"));
    EXPECT_FALSE(ProcessXML(""));
}

TEST_F(NetworkManagerTest, LogsIn) {
    std::mutex mutex;
    std::vector<WebServer::Request> received;
    WebServer server([&](const WebServer::Request& request) {
        const std::lock_guard lock(mutex);
        received.push_back(request);
        const bool isRight = request.body == "LOGIN=me&PWD=a%26b%2B";
        if (request.Begins("POST /huge "))
            return WebServer::Answer("200 OK", "<a/>" + std::string(NetworkManager::kMaxAnswerSize, ' '));
        return WebServer::Answer(
            "200 OK", isRight ? "<a><U><L idu=\"12\"/></U></a>" : "<a><U><L idu=\"INVALID\"/></U></a>");
    });
    const NetworkInfos& infos = GetInfos();
    Kernel* kernel = Kernel::GetInstance();
    const auto login = [&](const std::string& url, const char* password) {
        kernel->NetworkAuthenticate(url.c_str(), "me", password);
        // Other requests that fail change nothing.
        const auto other = HTTPRequest::CreateGetRequest("http://127.0.0.1:1/");
        m_network->GetHTTPClient()->Send(other);
        EXPECT_TRUE(RunUntil([&] { return infos.status != NetworkInfos::kPending && other->HasEnded(); }));
        return infos.status;
    };
    EXPECT_EQ(login(server.GetURL("/"), "wrong"), NetworkInfos::kIdle);
    EXPECT_EQ(login(server.GetURL("/huge"), "a&b+"), NetworkInfos::kIdle);
    EXPECT_EQ(login("", "a&b+"), NetworkInfos::kAvailable);
    EXPECT_EQ(login("http://127.0.0.1:1/", "a&b+"), NetworkInfos::kIdle);
    // A search takes the place of a login that is still on its way.
    m_network->RequestEnvironment("http://127.0.0.1:1/");
    kernel->NetworkSearchLANServer(98);
    const auto last = HTTPRequest::CreateGetRequest("http://127.0.0.1:1/");
    m_network->GetHTTPClient()->Send(last);
    EXPECT_TRUE(RunUntil([&] { return last->HasEnded(); }));
    EXPECT_EQ(infos.status, NetworkInfos::kPending);

    // An address without a scheme begins with a host, wherever the game comes from.
    m_network->SetHTTPRootURL("http://127.0.0.1:1/games/a.qmk");
    EXPECT_EQ(login(server.GetURL("/").substr(7), "a&b+"), NetworkInfos::kAvailable);

    m_network->RequestEnvironment(server.GetURL("/config").c_str());
    EXPECT_EQ(infos.status, NetworkInfos::kPending);
    kernel->NetworkDisconnect();
    EXPECT_EQ(infos.status, NetworkInfos::kIdle);
    // It has forgotten where to log in.
    kernel->NetworkAuthenticate("", "me", "a&b+");
    RunFrame();
    EXPECT_EQ(infos.status, NetworkInfos::kIdle);
}

TEST_F(NetworkManagerTest, KeepsEnvironmentsOnTheirServer) {
    constexpr const char* kText = "a+b 100%41 <i>&amp;\"'\n é";
    std::mutex mutex;
    std::string stored, question;
    bool isBroken = false;
    WebServer server([&](const WebServer::Request& request) {
        const std::lock_guard lock(mutex);
        if (isBroken) return WebServer::Answer("500 No", "");
        if (request.Begins("POST ")) stored = String(request.body.c_str()).URLDecode().GetText();
        if (request.Begins("POST ")) return WebServer::Answer("200 OK", "");
        question = request.head.substr(0, request.head.find(" HTTP"));
        return stored.empty() ? WebServer::Answer("404 No", "")
                              : WebServer::Answer("200 OK", stored.substr(3));
    });
    m_game->SetCurrentPlayerEnvironmentURL(server.GetURL("/e").c_str());
    m_game->SetCurrentPlayerEnvironmentMethod(1);
    GetUser().SetEnvironmentName("My game");
    const auto set = [&](const char* text, float score) {
        GetUser().AddEnvironmentVariable("text")->SetStringValue(text);
        GetUser().AddEnvironmentVariable("score")->SetNumberValue(score);
    };
    const auto get = [&](const char* name) { return GetUser().GetEnvironment().Get(name); };
    const auto hasStatus = [&](const char* name, uint16_t status) {
        return RunUntil([&] { return get(name) && get(name)->GetStatus() == status; });
    };
    set(kText, 3.5f);
    GetUser().AddEnvironmentVariable("lives")->SetNumberValue(3);
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    EXPECT_EQ(get("text")->GetStatus(), 3);
    EXPECT_TRUE(hasStatus("text", 0));
    const std::string id = std::to_string(GetUser().GetID());
    EXPECT_EQ(stored.substr(0, 62),
              "VE=<VE i=\"" + id + "\" n=\"My game\"><V t=\"2\" n=\"text\" >a&#43;b 100&#37;41");

    // As on another device.
    std::filesystem::remove_all(m_folder / "Saves");
    GetUser().RemoveAllEnvironmentVariables();
    m_game->LoadCurrentPlayerEnvironmentVariable("text");
    EXPECT_EQ(get("text")->GetStatus(), 2);
    EXPECT_TRUE(hasStatus("text", 0));
    EXPECT_STREQ(get("text")->GetStringValue().GetText(), kText);
    EXPECT_FALSE(get("score"));
    EXPECT_EQ(question, "GET /e?i=" + id + "&n=My+game");
    EXPECT_TRUE(m_game->LoadCurrentPlayerEnvironment("My game"));
    EXPECT_TRUE(hasStatus("score", 0));
    EXPECT_EQ(get("score")->GetNumberValue(), 3.5f);

    // What the server doesn't have counts, and reaches it with the next save.
    {
        const std::lock_guard lock(mutex);
        isBroken = true;
    }
    set("new", 4);
    m_game->SaveCurrentPlayerEnvironmentVariable("text");
    EXPECT_TRUE(hasStatus("text", 1));
    {
        const std::lock_guard lock(mutex);
        isBroken = false;
    }
    set("", 0);
    EXPECT_TRUE(m_game->LoadCurrentPlayerEnvironment("My game"));
    EXPECT_TRUE(hasStatus("text", 0));
    EXPECT_EQ(get("text")->GetStringValue(), "new");
    set("new", 5);
    m_game->SaveCurrentPlayerEnvironmentVariable("score");
    EXPECT_TRUE(hasStatus("score", 0));
    EXPECT_NE(stored.find(">new<"), std::string::npos);
    EXPECT_NE(stored.find(">5.000000<"), std::string::npos);
    EXPECT_NE(stored.find("lives"), std::string::npos) << "The server may keep only what came last.";

    // Two that are on their way at a time; both variables learn how it ends.
    set("newer", 6);
    m_game->SaveCurrentPlayerEnvironmentVariable("text");
    m_gameManager.GetEnvironments().WriteAll();
    m_game->SaveCurrentPlayerEnvironmentVariable("score");
    m_gameManager.GetEnvironments().WriteAll();
    EXPECT_TRUE(hasStatus("score", 0));
    EXPECT_EQ(get("text")->GetStatus(), 0);
    EXPECT_NE(stored.find(">newer<"), std::string::npos);

    // What is saved while an answer is on its way is newer.
    m_game->LoadCurrentPlayerEnvironment("My game");
    set("newest", 6);
    m_game->SaveCurrentPlayerEnvironmentVariable("text");
    EXPECT_TRUE(hasStatus("text", 0) && hasStatus("score", 0));
    EXPECT_STREQ(get("text")->GetStringValue().GetText(), "newest");
}

TEST_F(NetworkManagerTest, DevicesKeepEachOthersProgress) {
    std::mutex mutex;
    std::string stored;
    WebServer server([&](const WebServer::Request& request) {
        const std::lock_guard lock(mutex);
        // Nobody waits for a download, nor for a login when the game ends.
        if (request.head.find(" /file ") != std::string::npos)
            return std::string("HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\n1");
        if (request.Begins("POST ")) stored = String(request.body.c_str()).URLDecode().GetText();
        return WebServer::Answer("200 OK", stored.empty() ? "" : stored.substr(3));
    });
    const auto has = [&](const char* text) {
        const std::lock_guard lock(mutex);
        return stored.find(text) != stored.npos;
    };
    // As another device does.
    const auto replace = [&](const std::string& text, const char* other) {
        const std::lock_guard lock(mutex);
        stored.replace(stored.find(text), text.size(), other);
    };
    const auto get = [&](const char* name) { return GetUser().AddEnvironmentVariable(name); };
    const auto save = [&](const char* name, float number) {
        get(name)->SetNumberValue(number);
        EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
        EXPECT_TRUE(RunUntil([&] { return get(name)->GetStatus() == kReady; }));
    };
    m_network->GetHTTPClient()->Send(HTTPRequest::CreateGetRequest(server.GetURL("/file").c_str()));
    m_game->SetCurrentPlayerEnvironmentURL(server.GetURL("/e").c_str());
    m_game->SetCurrentPlayerEnvironmentMethod(1);
    GetUser().SetEnvironmentName("One");
    // Two at a time, the first ones that the server gets.
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    get("gold")->SetNumberValue(10);
    save("wood", 1);
    replace(">10.0", ">500.0");
    save("wood", 2);
    EXPECT_TRUE(has(">500.0") && has(">2.0"));
    EXPECT_EQ(get("gold")->GetNumberValue(), 500);

    // What is gone doesn't come back.
    GetUser().RemoveEnvironmentVariable("wood");
    save("gold", 600);
    EXPECT_TRUE(m_game->LoadCurrentPlayerEnvironment("One"));
    EXPECT_TRUE(RunUntil([&] { return get("gold")->GetStatus() == kReady; }));
    EXPECT_FALSE(GetUser().GetEnvironment().Contains("wood"));

    // An answer is for the environment that was asked for.
    replace(">600.0", ">700.0");
    m_game->LoadCurrentPlayerEnvironment("One");
    GetUser().SetEnvironmentName("Two");
    EXPECT_TRUE(RunUntil([&] { return get("gold")->GetStatus() == kReady; }));
    EXPECT_EQ(get("gold")->GetNumberValue(), 600);
    m_game->LoadCurrentPlayerEnvironment("One");
    EXPECT_EQ(get("gold")->GetNumberValue(), 700);

    // A new device saves what the game begins with before it hears of the others.
    for (const bool loads : {true, false}) {
        std::filesystem::remove_all(m_folder / "Saves");
        get("gold")->SetNumberValue(0);
        get("new")->SetNumberValue(3);
        if (loads) m_game->LoadCurrentPlayerEnvironment("One");
        m_game->SaveCurrentPlayerEnvironment();
        get("gold")->SetNumberValue(1);
        save("new", 4);
        EXPECT_EQ(get("gold")->GetNumberValue(), 700);
        EXPECT_TRUE(has(">700.0") && has(">4.0"));
    }

    // Nor is one new that had no value when it was saved.
    std::filesystem::remove_all(m_folder / "Saves");
    get("gold")->SetType(AIVariable::kNil);
    m_game->SetCurrentPlayerEnvironmentMethod(0);
    m_game->SaveCurrentPlayerEnvironment();
    m_game->SetCurrentPlayerEnvironmentMethod(1);
    get("gold")->SetNumberValue(0);
    get("new")->SetNumberValue(5);
    m_game->SaveCurrentPlayerEnvironmentVariable("new");
    EXPECT_TRUE(RunUntil([&] { return get("new")->GetStatus() == kReady; }));
    EXPECT_EQ(get("gold")->GetNumberValue(), 700);

    // Whoever saves and quits has saved, even behind a login that hangs.
    Kernel::GetInstance()->NetworkAuthenticate(server.GetURL("/file").c_str(), "", "");
    get("gold")->SetNumberValue(800);
    m_game->SaveCurrentPlayerEnvironment();
    m_network.reset();
    EXPECT_TRUE(has(">800.0"));
}

TEST_F(NetworkManagerTest, NothingIsLostFromOneDayToTheNext) {
    std::mutex mutex;
    std::string environmentURL;
    // What stands in the server's place, if anything, and what it keeps for each account.
    std::string page;
    std::map<std::string, std::string> stored;
    const auto getAccount = [](const std::string& text, const std::string& before) {
        const size_t start = text.find(before) + before.size();
        return text.substr(start, text.find_first_not_of("0123456789", start) - start);
    };
    WebServer server([&](const WebServer::Request& request) {
        const std::lock_guard lock(mutex);
        if (!page.empty()) return WebServer::Answer("200 OK", page);
        if (request.Begins("POST /login")) {
            return WebServer::Answer("200 OK", "<a><N><ES u=\"" + environmentURL +
                                                   "\" m=\"POST\"/></N><U><L idu=\"" +
                                                   getAccount(request.body, "LOGIN=") + "\"/></U></a>");
        }
        if (request.Begins("POST ")) {
            const std::string text = String(request.body.c_str()).URLDecode().GetText();
            // It answers with what it had.
            return WebServer::Answer(
                "200 OK", "<a>" + std::exchange(stored[getAccount(text, "i=\"")], text.substr(3)) + "</a>");
        }
        const auto found = stored.find(getAccount(request.head, "?i="));
        return found == stored.end() ? WebServer::Answer("404 No", "")
                                     : WebServer::Answer("200 OK", found->second);
    });
    environmentURL = server.GetURL("/e");
    const auto login = [&](const char* account) {
        Kernel::GetInstance()->NetworkAuthenticate(server.GetURL("/login").c_str(), account, "");
        return RunUntil([] { return GetInfos().status != NetworkInfos::kPending; }) &&
               GetInfos().status == NetworkInfos::kAvailable;
    };
    const auto getScore = [&] { return GetUser().AddEnvironmentVariable("score"); };
    const auto hasStatus = [&](uint16_t status) {
        return RunUntil([&] { return getScore()->GetStatus() == status; });
    };
    const auto save = [&](float score) {
        getScore()->SetNumberValue(score);
        return m_game->SaveCurrentPlayerEnvironment();
    };
    const auto load = [&] {
        GetUser().RemoveAllEnvironmentVariables();
        m_game->LoadCurrentPlayerEnvironmentVariable("score");
        EXPECT_TRUE(hasStatus(kReady));
        return getScore()->GetNumberValue();
    };
    // Without a network, then with it.
    GetUser().SetEnvironmentName("One");
    EXPECT_TRUE(save(1));
    ASSERT_TRUE(login("12"));
    EXPECT_EQ(load(), 1);
    EXPECT_TRUE(save(2));
    EXPECT_TRUE(hasStatus(kReady));

    // The host of a session gives another number, while a save is under way and the game goes on.
    EXPECT_TRUE(save(3));
    getScore()->SetNumberValue(4);
    m_gameManager.SetLocalUserID(7);
    EXPECT_TRUE(hasStatus(kReady));
    RunFrame();
    EXPECT_EQ(getScore()->GetNumberValue(), 4);
    m_game->SaveCurrentPlayerEnvironmentVariable("score");
    m_gameManager.SetLocalUserID(8);
    EXPECT_TRUE(hasStatus(kReady));
    EXPECT_EQ(load(), 4);
    EXPECT_EQ(stored.size(), 1u);

    // Pages that come in place of an answer.
    for (const char* text :
         {"<!DOCTYPE html><html><body>Please pay</body></html>", "<HTML><br>Please pay</HTML>",
          "<script>location='http://hotel.test/'</script>", "<a><U><L idu=\"INVALID\"/></U></a>",
          "Sorry, the database is busy.", "{\"error\":\"busy\"}"}) {
        {
            const std::lock_guard lock(mutex);
            page = text;
        }
        EXPECT_TRUE(save(5));
        EXPECT_TRUE(hasStatus(kNone)) << text;
        EXPECT_FALSE(login("13")) << text;
    }
    // Nor does what the server has of somebody else or of another environment count.
    for (const char* about : {"i=\"99\" n=\"One\"", "i=\"12\" n=\"Two\""}) {
        {
            const std::lock_guard lock(mutex);
            page = std::string("<VE ") + about + "><V t=\"1\" n=\"score\">9</V></VE>";
        }
        EXPECT_TRUE(save(5));
        EXPECT_TRUE(hasStatus(kNone)) << about;
        EXPECT_EQ(getScore()->GetNumberValue(), 5);
    }
    {
        const std::lock_guard lock(mutex);
        page = "";
    }
    // What comes with a login is older.
    ProcessXML("<a><VE i=\"12\" n=\"One\"><V t=\"1\" n=\"score\">4</V></VE></a>");
    EXPECT_EQ(getScore()->GetNumberValue(), 5);
    // Somebody else plays, then the first one finds what the server still lacks.
    ASSERT_TRUE(login("13"));
    EXPECT_EQ(load(), 1);
    EXPECT_TRUE(save(6));
    EXPECT_TRUE(hasStatus(kReady));
    ASSERT_TRUE(login("12"));
    EXPECT_EQ(load(), 5);
    EXPECT_TRUE(save(7));
    EXPECT_TRUE(hasStatus(kReady));

    // Saved last, then disconnected in the same frame.
    getScore()->SetNumberValue(8);
    m_game->SaveCurrentPlayerEnvironmentVariable("score");
    Kernel::GetInstance()->NetworkDisconnect();
    EXPECT_TRUE(hasStatus(kReady));
    EXPECT_EQ(load(), 8);
    // On another device.
    std::filesystem::remove_all(m_folder / "Saves");
    ASSERT_TRUE(login("12"));
    EXPECT_EQ(load(), 8);
    ASSERT_TRUE(login("13"));
    EXPECT_EQ(load(), 6);
    // What the disk refuses the server has all the same. The first save hears what another device has.
    std::filesystem::remove_all(m_folder / "Saves");
    m_folder.Write("Saves/Test/_13/One.qms/x", "");
    for (int i = 0; i < 2; ++i) {
        EXPECT_FALSE(save(7));
        EXPECT_TRUE(hasStatus(kReady));
    }
    std::filesystem::remove_all(m_folder / "Saves");
    EXPECT_EQ(load(), 7);

    // The next game has other servers, whatever these still answer.
    {
        const std::lock_guard lock(mutex);
        page = "<a><N><ES u=\"http://games.test/\"/></N><U><L idu=\"12\"/></U></a>";
    }
    EXPECT_TRUE(save(8));
    Kernel::GetInstance()->NetworkDisconnect();
    m_game->SetPackPath("https://games.test/a.qmk");
    m_game->SetInstalled(false);
    const auto isSent = [&] {
        SavedEnvironment environment;
        return environment.Load((m_folder / "Saves/Test/_13/One.qms").c_str()) == SavedEnvironment::kThere &&
               environment.unsent.IsEmpty();
    };
    EXPECT_FALSE(isSent());
    EXPECT_TRUE(RunUntil(isSent));
    EXPECT_EQ(GetInfos().environmentURL, "");
}

TEST_F(NetworkManagerTest, ALoginReplacesNothing) {
    std::mutex mutex;
    std::string stored = "<VE i=\"12\" n=\"One\"><V t=\"1\" n=\"gold\">100</V></VE>", environmentURL;
    WebServer server([&](const WebServer::Request& request) {
        std::unique_lock lock(mutex);
        if (request.Begins("POST /e")) stored = String(request.body.c_str()).URLDecode().GetText() + 3;
        if (!request.Begins("POST /login")) return WebServer::Answer("200 OK", stored);
        const std::string text =
            "<a><N><ES u=\"" + environmentURL + "\" m=\"POST\"/></N><U><L idu=\"12\"/></U>" + stored + "</a>";
        lock.unlock();
        // It takes longer than a save.
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        return WebServer::Answer("200 OK", text);
    });
    environmentURL = server.GetURL("/e");
    const auto gold = [&] { return GetUser().AddEnvironmentVariable("gold"); };
    const auto hasGold = [&](float number) {
        return RunUntil([&] { return gold()->GetStatus() == kReady && gold()->GetNumberValue() == number; });
    };
    // Somebody logs in while the server answers a guest.
    GetUser().SetEnvironmentName("One");
    m_game->SetCurrentPlayerEnvironmentURL(environmentURL.c_str());
    m_game->SetCurrentPlayerEnvironmentMethod(1);
    gold()->SetNumberValue(1);
    m_game->SaveCurrentPlayerEnvironment();
    m_gameManager.GetEnvironments().SetAccountID(12);
    m_game->SaveCurrentPlayerEnvironment();
    EXPECT_TRUE(hasGold(100));

    // Once more, while the game saves.
    Kernel::GetInstance()->NetworkAuthenticate(server.GetURL("/login").c_str(), "", "");
    RunFrame();
    gold()->SetNumberValue(101);
    m_game->SaveCurrentPlayerEnvironment();
    EXPECT_TRUE(RunUntil([&] {
        const std::lock_guard lock(mutex);
        return GetInfos().status == NetworkInfos::kAvailable && stored.find(">101.0") != stored.npos;
    }));
    RunFrame();
    EXPECT_TRUE(hasGold(101));
}

TEST_F(NetworkManagerTest, SavesAreForWhoeverHasMadeThem) {
    std::mutex mutex;
    std::string environmentURL;
    std::map<std::string, std::string> stored;
    // It knows its visitor by a cookie alone, and names nobody.
    WebServer server([&](const WebServer::Request& request) {
        const std::lock_guard lock(mutex);
        if (request.Begins("POST /login")) {
            const std::string account = request.body.substr(6, 2);
            return WebServer::Answer("200 OK",
                                     "<a><N><ES u=\"" + environmentURL + "\" m=\"POST\"/></N><U><L idu=\"" +
                                         account + "\"/></U></a>",
                                     "Set-Cookie: id=" + account + "\r\n");
        }
        const size_t cookie = request.head.find("id=");
        std::string& text = stored[cookie == std::string::npos ? "" : request.head.substr(cookie + 3, 2)];
        if (request.Begins("POST ")) {
            text = String(request.body.c_str()).URLDecode().GetText();
            text.replace(0, text.find('>'), "<VE");
        }
        return text.empty() ? WebServer::Answer("404 No", "") : WebServer::Answer("200 OK", text);
    });
    environmentURL = server.GetURL("/e");
    const auto login = [&](const char* account) {
        Kernel::GetInstance()->NetworkAuthenticate(server.GetURL("/login").c_str(), account, "");
    };
    const auto isLoggedIn = [] { return GetInfos().status == NetworkInfos::kAvailable; };
    float score = 0;
    const auto save = [&] {
        GetUser().AddEnvironmentVariable("score")->SetNumberValue(++score);
        m_game->SaveCurrentPlayerEnvironment();
    };
    const auto has = [&](const char* account, const char* text) {
        const std::lock_guard lock(mutex);
        return stored[account].find(text) != std::string::npos;
    };
    login("12");
    EXPECT_TRUE(RunUntil(isLoggedIn));
    save();
    Kernel::GetInstance()->NetworkDisconnect();
    EXPECT_TRUE(RunUntil([&] { return has("12", ">1.0"); }));
    login("12");
    EXPECT_TRUE(RunUntil(isLoggedIn));
    save();
    login("13");
    // However often a game saves, it lets others in.
    EXPECT_TRUE(RunUntil([&] {
        for (const char* name : {"One", "Two"}) {
            GetUser().SetEnvironmentName(name);
            if (!isLoggedIn()) save();
        }
        return isLoggedIn();
    }));
    EXPECT_TRUE(has("12", ">2.0"));
    EXPECT_FALSE(has("13", "score"));

    // Somebody else logs in, and leaves before a save has ended.
    login("12");
    EXPECT_TRUE(RunUntil(isLoggedIn));
    login("14");
    save();
    EXPECT_TRUE(RunUntil(isLoggedIn));
    Kernel::GetInstance()->NetworkDisconnect();
    const HTTPClient& client = *m_network->GetHTTPClient();
    EXPECT_TRUE(
        RunUntil([&] { return client.GetRequestInProgressCount() + client.GetRequestInQueueCount() == 0; }));
    EXPECT_FALSE(has("14", "score"));
}

TEST_F(NetworkManagerTest, ReadsEnvironmentsOfOtherWriters) {
    const std::string id = std::to_string(GetUser().GetID());
    const auto get = [&](const char* name) { return GetUser().GetEnvironment().Get(name); };
    ProcessXML(
        "<a><VE userId=\"" + id +
        "\" name=\"Mine\"><Var type=\"BOOLEAN\" name=\"b\">1</Var><V t=\"1\" n=\"n\"> +3.5 </V>"
        "<V t=\"4\" n=\"list\"><V t=\"3\" >true</V><x/><V t=\"2\" >two</V></V><V t=\"9\" n=\"no\">1</V>"
        "</VE></a>");
    EXPECT_EQ(GetUser().GetEnvironmentName(), "Mine");
    ASSERT_TRUE(get("b") && get("n") && get("list"));
    EXPECT_TRUE(get("b")->GetBooleanValue());
    EXPECT_EQ(get("n")->GetNumberValue(), 3.5f);
    EXPECT_FALSE(get("no"));
    String xml;
    MessageBuilder::AiVariableValueToXML(*get("list"), "list", xml);
    EXPECT_EQ(xml, "<V t=\"4\" n=\"list\" ><V t=\"3\" >true</V><V t=\"0\" ></V><V t=\"2\" >two</V></V>");

    GetUser().RemoveAllEnvironmentVariables();
    ProcessXML("<a><VE i=\"" + id + "\" n=\"Empty\"/></a>");
    EXPECT_TRUE(get("__Dummy__"));
}

}  // namespace Corvane::ClientCore
