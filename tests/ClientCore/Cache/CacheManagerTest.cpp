#include "ClientCore/Cache/CacheManager.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <map>
#include <optional>
#include <thread>

#include "ClientCore/Cache/CacheFileHeader.h"
#include "ClientCore/Engine/SystemInfo.h"
#include "ClientCore/Game/GameManager.h"
#include "ClientCore/Network/NetworkManager.h"
#include "EngineCore/LowLevel/Core/Compressor.h"
#include "EngineCore/LowLevel/Core/PakFileWriter.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/ScriptTest.h"
#include "tests/Support/WebServer.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

using Testing::WebServer;

/// Scripts, the cache, and a web site with some files.
class CacheManagerTest : public Testing::ScriptTest {
protected:
    CacheManagerTest() : ScriptTest(AIScriptAPI_Cache) {
        m_server.emplace([this](const WebServer::Request& request) { return Answer(request); });
        Start("");
    }
    ~CacheManagerTest() override { m_cache.reset(); }

    /// As the player does when it starts.
    void Start(const char* gameKey, bool validates = true, const char* address = "") {
        m_cache.reset();
        m_cache.emplace(m_network);
        m_cache->UseW3CValidation(validates);
        m_cache->InitGame(gameKey, address);
    }

    /// On a thread of the server's.
    std::string Answer(const WebServer::Request& request) {
        const std::lock_guard lock(m_mutex);
        m_requests += request.head.substr(0, request.head.find(" HTTP")) + request.body + "\n";
        const std::string path =
            request.head.substr(0, request.head.find(" HTTP")).substr(request.head.find('/'));
        const auto file = m_files.find(path);
        if (file == m_files.end()) return WebServer::Answer("404 Not Found", "no");
        const std::string tag = "\"" + std::to_string(std::hash<std::string>()(file->second)) + "\"";
        if (request.Has("If-None-Match: " + tag)) return "HTTP/1.1 304 Not Modified\r\n\r\n";
        const size_t half = file->second.size() / 2;
        if (request.Has("Range: bytes=" + std::to_string(half) + "-")) {
            return WebServer::Answer("206 Partial Content", file->second.substr(half),
                                     "Content-Range: bytes " + std::to_string(half) + "-" +
                                         std::to_string(file->second.size() - 1) + "/" +
                                         std::to_string(file->second.size()) + "\r\n");
        }
        if (m_compresses) {
            Buffer packed;
            Compressor::CompressZLIB(reinterpret_cast<const uint8_t*>(file->second.data()),
                                     uint32_t(file->second.size()), packed);
            return WebServer::Answer("200 OK",
                                     {reinterpret_cast<const char*>(packed.GetData()), packed.GetSize()},
                                     "Content-Encoding: deflate\r\nETag: " + tag + "\r\n");
        }
        const std::string answer = WebServer::Answer("200 OK", file->second, "ETag: " + tag + "\r\n");
        return m_sendsHalf ? answer.substr(0, answer.size() - (file->second.size() - half)) : answer;
    }
    void Put(const std::string& path, const std::string& content) {
        const std::lock_guard lock(m_mutex);
        m_files[path] = content;
    }
    std::string TakeRequests() {
        const std::lock_guard lock(m_mutex);
        return std::exchange(m_requests, {});
    }
    std::string GetURL(const std::string& path) { return m_server->GetURL(path); }

    /// Whether a script gets these results soon.
    testing::AssertionResult Waits(const std::string& call, const std::string& results) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
        for (std::string last; std::chrono::steady_clock::now() < end;) {
            m_network.RunOneFrame();
            if ((last = Call(call)) == results) return testing::AssertionSuccess();
            if (last.starts_with("-") && !results.starts_with("-"))
                return testing::AssertionFailure() << call << " gives " << last;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return testing::AssertionFailure() << call << " gives " << Call(call);
    }
    /// Gives what the script finds in the end, or its status.
    std::string Load(const std::string& name, const std::string& path) {
        Call("cache.addFile ( '" + name + "', '" + GetURL(path) + "' )");
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
        std::string status;
        do {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            m_network.RunOneFrame();
            status = Call("cache.getFileStatus ( '" + name + "' )");
        } while (status.starts_with("0") && std::chrono::steady_clock::now() < end);
        return status == "1" ? Call("cache.getFileContentAsString ( '" + name + "' )") : status;
    }
    /// Where the cache keeps it, below the test's folder.
    static std::string GetCachePath(const std::string& name) {
        return std::string("Cache/") + SystemInfo::ComputeKeyFileName(name.c_str()).GetText();
    }
    std::string MakePack(const char* fileName) {
        PakFileWriter writer;
        Buffer content;
        content.AddData(6, "packed");
        writer.AddEntry(fileName, content);
        writer.Write((m_folder / "pack").c_str(), "Pack");
        return m_folder.Read("pack");
    }
    static std::string ReadFile(const char* name) {
        File file;
        String text;
        if (file.OpenForLoad(name, false, "")) file >> text;
        return text.GetText();
    }

    std::mutex m_mutex;
    std::map<std::string, std::string> m_files;
    std::string m_requests;
    std::atomic<bool> m_sendsHalf = false;
    std::atomic<bool> m_compresses = false;
    std::optional<WebServer> m_server;
    GameManager m_gameManager;
    NetworkManager m_network{m_gameManager};
    std::optional<CacheManager> m_cache;
};
SCRIPT_TESTS(CacheManagerTest);

}  // namespace

TEST_P(CacheManagerTest, ShowsScriptsEveryState) {
    Put("/a.txt", "0123456789");
    const std::string status = "cache.getFileStatus ( 'a.txt' )";
    Expect({{status, "-1"},
            {"cache.getFileStatus ( 'a' )", "-1"},
            {"cache.getFileContentAsString ( 'a.txt' )", "''"}});
    m_sendsHalf = true;
    const std::string add = "cache.addFile ( 'a.txt', '" + GetURL("/a.txt") + "' )";
    Expect({{add, ""}, {status, "0"}});
    EXPECT_TRUE(Waits(status, "0.5"));
    Expect(
        {{"cache.getFileContentAsString ( 'a.txt' )", "''"}, {"cache.pauseFileReceiving ( 'a.txt' )", ""}});
    // There is one channel, which the next file takes over.
    m_sendsHalf = false;
    EXPECT_EQ(Load("b.txt", "/a.txt"), "'0123456789'");
    Expect({{status, "0.5"}, {"cache.resumeFileReceiving ( 'a.txt' )", ""}});
    EXPECT_TRUE(Waits(status, "1"));
    Expect({
        {"cache.getFileContentAsString ( 'a.txt' )", "'0123456789'"},
        {"cache.getFileProperty ( 'a.txt', cache.kPropertySize )", "10"},
        {"cache.getFileProperty ( 'a.txt', cache.kPropertyWidth )", "nil"},
        {"cache.cancelFileReceiving ( 'a.txt' )", ""},
        {status, "1"},
        {"cache.removeFile ( 'a.txt' )", ""},
        {status, "-1"},
    });
    EXPECT_FALSE(std::filesystem::exists(m_folder / GetCachePath("a.txt")));

    m_sendsHalf = true;
    Expect({{add, ""}, {"cache.cancelFileReceiving ( 'a.txt' )", ""}, {status, "-1"}});
    EXPECT_EQ(Load("b.txt", "/missing"), "-2");

    // Uploads.
    m_sendsHalf = false;
    TakeRequests();
    const std::string sent = "cache.getFileSendStatus ( 'a.txt' )";
    EXPECT_EQ(Load("a.txt", "/a.txt"), "'0123456789'");
    Expect({{sent, "-1"},
            {"cache.sendFile ( 'b.txt', '" + GetURL("/a.txt") + "' )", "false"},
            {"cache.sendFile ( 'a.txt', '" + GetURL("/a.txt") + "' )", "true"}});
    EXPECT_TRUE(Waits(sent, "1"));
    const std::string requests = TakeRequests();
    EXPECT_NE(requests.find("filename=\"a.txt\""), std::string::npos) << requests;
    EXPECT_NE(requests.find("\r\n\r\n0123456789\r\n"), std::string::npos) << requests;
    Call("cache.sendFile ( 'a.txt', '" + GetURL("/missing") + "' )");
    EXPECT_TRUE(Waits(sent, "-2"));

    Expect({{"cache.empty ( )", ""}, {status, "-1"}});
    EXPECT_TRUE(std::filesystem::is_empty(m_folder / "Cache"));

    // All that is sent arrives, whatever else doesn't, and whatever becomes of the file.
    EXPECT_EQ(Load("a.txt", "/a.txt"), "'0123456789'");
    m_sendsHalf = true;
    Call("cache.addFile ( 'c.txt', '" + GetURL("/a.txt") + "' )");
    EXPECT_TRUE(Waits("cache.getFileStatus ( 'c.txt' )", "0.5"));
    TakeRequests();
    for (const char* path : {"/1", "/2", "/3"}) Call("cache.sendFile ( 'a.txt', '" + GetURL(path) + "' )");
    Call("cache.removeFile ( 'a.txt' )");
    std::string posts;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
    while (posts.find("POST /3") == posts.npos && std::chrono::steady_clock::now() < end) {
        m_network.RunOneFrame();
        posts += TakeRequests();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_NE(posts.find("POST /3"), posts.npos);
    EXPECT_LT(posts.find("POST /2"), posts.find("POST /3"));
    EXPECT_LT(posts.find("POST /1"), posts.find("POST /2"));
}

TEST_P(CacheManagerTest, AsksWhetherThereIsANewerFile) {
    Put("/score", "0042");
    EXPECT_EQ(Load("s.txt", "/score"), "'0042'");
    Start("");
    Expect({{"cache.getFileStatus ( 's.txt' )", "-1"}});
    EXPECT_EQ(Load("s.txt", "/score"), "'0042'");
    Put("/score", "0043");
    EXPECT_EQ(Load("s.txt", "/score"), "'0043'");

    // A name and an address belong together.
    Put("/other", "0099");
    EXPECT_EQ(Load("s.txt", "/other"), "'0099'");
    EXPECT_EQ(Load("s.txt", "/score"), "'0043'");
    // One that is cut off is not there.
    std::string file = m_folder.Read(GetCachePath("s.txt"));
    m_folder.Write(GetCachePath("s.txt"), file.substr(0, file.size() - 1));
    Start("", false);
    Expect({{"cache.getFileStatus ( 's.txt' )", "-1"}});
    Start("");
    EXPECT_EQ(Load("s.txt", "/score"), "'0043'");

    Start("", false);
    Expect({{"cache.getFileStatus ( 's.txt' )", "1"}});
    EXPECT_EQ(ReadFile("s.txt"), "0043");
    Put("/more.qmk", MakePack("more.txt"));
    for (const char* pack : {"whole.qmk", "damaged.qmk"}) EXPECT_EQ(Load(pack, "/more.qmk"), "'CVPK\x01'");
    file = m_folder.Read(GetCachePath("damaged.qmk"));
    file.back() ^= 1;
    m_folder.Write(GetCachePath("damaged.qmk"), file);
    Start("");
    const std::string url = GetURL("/score"), packURL = GetURL("/more.qmk");
    m_files.clear();
    EXPECT_EQ(Load("s.txt", "/score"), "-2");
    Testing::LogCapture log;
    m_server.reset();
    Call("cache.addFile ( 'whole.qmk', '" + packURL + "' )");
    Call("cache.addFile ( 'damaged.qmk', '" + packURL + "' )");
    EXPECT_TRUE(Waits("cache.getFileStatus ( 'whole.qmk' )", "1"));
    EXPECT_TRUE(Waits("cache.getFileStatus ( 'damaged.qmk' )", "-2"));
    Call("cache.addFile ( 's.txt', '" + url + "' )");
    EXPECT_TRUE(Waits("cache.getFileStatus ( 's.txt' )", "1"));
    EXPECT_EQ(ReadFile("s.txt"), "0043");
    EXPECT_EQ(log.Take().back().second, url + " is used as it came the last time");
    // It never came from there.
    Call("cache.addFile ( 's.txt', '" + url + "2' )");
    EXPECT_TRUE(Waits("cache.getFileStatus ( 's.txt' )", "-2"));
}

TEST_P(CacheManagerTest, GivesGamesTheirPacks) {
    Put("/more.qmk", MakePack("more.txt"));
    Put("/game.qmk", MakePack("Games/Game.gam"));
    Put("/login.qmk", "<html>Log in first</html>");
    const std::string kPack = "'CVPK\x01'";
    EXPECT_EQ(ReadFile("more.txt"), "");
    EXPECT_EQ(Load("m.qmk", "/more.qmk"), kPack);
    EXPECT_EQ(ReadFile("more.txt"), "packed");
    EXPECT_EQ(Load("temp/m.qmk", "/more.qmk"), kPack);
    EXPECT_EQ(Load("l.qmk", "/login.qmk"), "-2");
    m_compresses = true;
    EXPECT_EQ(Load("c.qmk", "/more.qmk"), kPack);
    Start("", false);
    Expect({{"cache.getFileStatus ( 'c.qmk' )", "1"}});
    m_compresses = false;

    // The first game may be a loader, and a game of its own brings no other one.
    Kernel* kernel = Kernel::GetInstance();
    m_network.SetHTTPRootURL(GetURL("/first.qmk").c_str());
    for (const char* key : {"", "Game"}) {
        Start(key);
        EXPECT_EQ(Load("g.qmk", "/game.qmk"), *key ? "-2" : kPack);
        EXPECT_EQ(ReadFile("Games/Game.gam"), "");
        EXPECT_FALSE(kernel->IsInstalled("game.qmk"));
        kernel->Install("game.qmk");
        while (kernel->GetInstallationStatus("game.qmk") < 1) m_network.RunOneFrame();
        EXPECT_EQ(ReadFile("Games/Game.gam"), *key ? "packed" : "");
    }

    // The client looks for it under its whole address.
    const String address = GetURL("/game.qmk").c_str();
    EXPECT_EQ(m_cache->GetCacheFileProgress(address), 1);
    EXPECT_TRUE(
        PakFile::IsValid(m_cache->GetCacheFileLocalPath(address), m_cache->GetCacheFileHeaderSize(address)));
}

TEST_P(CacheManagerTest, KeepsAPackThatIsTheNewestAgain) {
    const std::string pack = MakePack("a.txt"), status = "cache.getFileStatus ( 'a.qmk' )";
    Put("/a.qmk", pack);
    Load("a.qmk", "/a.qmk");
    Start("");
    Put("/a.qmk", MakePack("b.txt"));
    m_sendsHalf = true;
    Call("cache.addFile ( 'a.qmk', '" + GetURL("/a.qmk") + "' )");
    while (Call(status) == "0") m_network.RunOneFrame();
    Call("cache.pauseFileReceiving ( 'a.qmk' )");
    m_sendsHalf = false;
    Put("/a.qmk", pack);
    Load("b.txt", "/missing");
    TakeRequests();
    Call("cache.resumeFileReceiving ( 'a.qmk' )");
    EXPECT_TRUE(Waits(status, "1"));
    EXPECT_EQ(TakeRequests(), "GET /a.qmk\n");
}

TEST_P(CacheManagerTest, ReadsFilesWhileTheyArrive) {
    std::string content(600000, 'a');
    for (size_t i = 0; i < content.size(); ++i) content[i] = char(i / 1000);
    Put("/film", content);
    m_sendsHalf = true;
    Call("cache.addStreamFile ( 'film.ogg', '" + GetURL("/film") + "' )");
    File file;
    ASSERT_TRUE(file.OpenForLoad("Resources/Movies/film.ogg", true, "", true));
    std::string read;
    const auto readUpTo = [&](size_t size) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
        while (read.size() < size && std::chrono::steady_clock::now() < end) {
            m_network.RunOneFrame();
            file.LockStream(true);
            Buffer& stream = file.GetStream();
            read.append(reinterpret_cast<const char*>(stream.GetData()), stream.GetSize());
            stream.RemoveLeft(stream.GetSize());
            file.LockStream(false);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    };
    readUpTo(content.size() / 2);
    EXPECT_TRUE(file.IsStreaming());
    Expect({{"cache.getFileStatus ( 'film.ogg' )", "0.5"}, {"cache.pauseFileReceiving ( 'film.ogg' )", ""}});
    m_sendsHalf = false;
    Load("other.txt", "/film");
    Call("cache.resumeFileReceiving ( 'film.ogg' )");
    readUpTo(content.size());
    EXPECT_TRUE(read == content) << read.size();
    EXPECT_EQ(file.GetTotalSize(), content.size());
}

TEST_P(CacheManagerTest, NobodyForgesTheFilesOfOthers) {
    const std::string victim = GetURL("/game.qmk"), pack = MakePack("Games/Evil.gam");
    Put("/evil.qmk", pack);
    // A game may write where another one's pack lies, by its address or by a name with the same check values.
    Buffer data;
    data.AddData(uint32_t(pack.size()), pack.data());
    EXPECT_FALSE(Kernel::GetInstance()->GetHostServices().createCacheFile(victim.c_str(), data));
    m_folder.Write(GetCachePath(victim), "SEC2" + pack);
    Start("", false);
    EXPECT_EQ(m_cache->GetCacheFileProgress(victim.c_str()), -1);
    Kernel::GetInstance()->GetHostServices().addCacheFile(victim.c_str(), GetURL("/evil.qmk").c_str(), "",
                                                          false);
    while (m_cache->GetCacheFileProgress(victim.c_str()) < 1) m_network.RunOneFrame();
    Start("", false);
    EXPECT_EQ(m_cache->GetCacheFileProgress(victim.c_str()), -1);
    Start("");
    m_cache->RequestPack(victim.c_str());
    while (m_cache->GetCacheFileProgress(victim.c_str()) == 0) m_network.RunOneFrame();
    EXPECT_EQ(m_cache->GetCacheFileProgress(victim.c_str()), -2);
}

TEST_P(CacheManagerTest, CleansUp) {
    const auto age = [&](const std::string& name, int days) {
        std::string file = m_folder.Read(name);
        const auto day = int32_t((int(file[4]) + int(uint8_t(file[5])) * 256 + 365 - days) % 365);
        file.replace(4, 4, reinterpret_cast<const char*>(&day), 4);
        m_folder.Write(name, file);
    };
    for (const char* name : {"old.txt", "new.txt", "used.txt"}) {
        Put("/a", "content");
        Load(name, "/a");
    }
    Buffer data;
    Kernel::GetInstance()->CreateCacheFile("made.txt", data);
    age(GetCachePath("old.txt"), 32);
    age(GetCachePath("used.txt"), 32);
    age(GetCachePath("new.txt"), 20);
    m_folder.Write("Cache/noise", "noise");
    // One of them is still being written, by this player or another.
    m_folder.Write("Cache/dead.part", "QMC2");
    const int part = open(m_folder.Write("Cache/live.part", "QMC2").c_str(), O_RDONLY);
    ASSERT_EQ(flock(part, LOCK_EX), 0);
    Start("");
    Load("used.txt", "/a");

    m_cache->CleanCache(false);
    EXPECT_EQ(m_folder.Read("Cache/live.part"), "QMC2");
    EXPECT_TRUE(std::filesystem::exists(m_folder / GetCachePath("made.txt")));
    EXPECT_TRUE(std::filesystem::exists(m_folder / GetCachePath("new.txt")));
    EXPECT_TRUE(std::filesystem::exists(m_folder / GetCachePath("used.txt")));
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(m_folder / "Cache"), {}), 4);
    uint64_t size = 0;
    for (const auto& file : std::filesystem::directory_iterator(m_folder / "Cache")) size += file.file_size();
    EXPECT_EQ(m_cache->GetCurrentCacheSize(), size);
    m_cache->SetClearCacheOnQuit(true);
    m_cache.reset();
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(m_folder / "Cache"), {}), 1);
    close(part);
}

TEST_P(CacheManagerTest, PluginsBringAndTakeBytes) {
    VRNX::AIEngineFunctions natives;
    AIScriptAPI_Cache.RegisterNatives(&natives);
    const VRNX::NativeFunction create = natives.GetCallback(0x8561FEF1);
    const VRNX::NativeFunction copy =
        natives.GetCallback(VRNX::GetFunctionIdentifier("cache", "copyFileContent"));
    ASSERT_TRUE(create && copy);
    char bytes[] = "bytes", copied[] = "-----";
    VRNX::AIVariable arguments[3], result;
    const auto succeeds = [&](VRNX::NativeFunction function, const char* name, void* address, float size) {
        arguments[0].type = VRNX::AIVariable::kString;
        arguments[0].text = name;
        arguments[1].type = VRNX::AIVariable::kHandle;
        arguments[1].pointer = address;
        arguments[2] = VRNX::AIVariable::Number(size);
        EXPECT_EQ(function(3, arguments, &result), 1);
        return result.boolean;
    };
    for (const char* name : {"plain.txt", "Photo.tga", "temp/x.xml"}) {
        EXPECT_FALSE(succeeds(copy, name, copied, 0));
        EXPECT_FALSE(succeeds(create, name, bytes, 0));
        EXPECT_FALSE(succeeds(create, name, nullptr, 5));
        EXPECT_TRUE(succeeds(create, name, bytes, 5));
        EXPECT_TRUE(succeeds(copy, name, copied, 0)) << name;
        EXPECT_STREQ(copied, "bytes");
        std::fill_n(copied, 5, '-');
    }
}

TEST_P(CacheManagerTest, UsesTheGamesOwnFiles) {
    m_game->SetPackPath((m_folder / "Game/a.qmk").c_str());
    m_folder.Write("Game/level.txt", "level");
    m_folder.Write("Saves/me.txt", "me");
    const Testing::TemporaryFolder elsewhere;
    const std::string secret = elsewhere.Write("secret.txt", "secret");
    const struct {
        std::string uri;
        const char* results;
    } kCases[] = {
        {"file://level.txt", "1, 'level'"}, {"file://" + (m_folder / "Game/level.txt"), "1, 'level'"},
        {"file://Saves/me.txt", "1, 'me'"}, {"file://missing.txt", "-1, ''"},
        {"file://" + secret, "-1, ''"},     {"file://../../.." + secret, "-1, ''"},
        {"../../.." + secret, "-1, ''"},
    };
    for (const auto& local : kCases) {
        Call("cache.addFile ( 'x.txt', '" + local.uri + "' )");
        EXPECT_EQ(Call("cache.getFileStatus ( 'x.txt' ), cache.getFileContentAsString ( 'x.txt' )"),
                  local.results)
            << local.uri;
    }
    const struct {
        std::string name;
        const char* content;
    } kFiles[] = {
        {m_folder / "Game/level.txt", "'level'"},
        {"level.txt", "'level'"},
        {"Saves/me.txt", "'me'"},
        {"file://" + secret, "''"},
        {secret, "''"},
        {"../../.." + secret, "''"},
    };
    for (const auto& file : kFiles)
        EXPECT_EQ(Call("cache.getFileContentAsString ( '" + file.name + "' )"), file.content) << file.name;
    // A game from the web reads nothing that others have saved.
    m_game->SetInstalled(false);
    for (const char* path : {"Saves/me.txt", "./Saves//me.txt", "level/../Saves/me.txt"}) {
        Call("cache.addFile ( 'x.txt', 'file://" + std::string(path) + "' )");
        Expect({{"cache.getFileStatus ( 'x.txt' )", "-1"}});
        EXPECT_EQ(Call("cache.getFileContentAsString ( '" + std::string(path) + "' )"), "''") << path;
    }
    m_game->SetInstalled(true);
    // They stay where they are.
    Call("cache.addFile ( 'x.txt', 'file://level.txt' )");
    Call("cache.removeFile ( 'x.txt' )");
    Call("cache.addFile ( 'x.txt', 'file://level.txt' )");
    Call("cache.empty ( )");
    EXPECT_EQ(m_folder.Read("Game/level.txt"), "level");
    // What had the name before doesn't come back.
    Kernel::GetInstance()->CreateCacheFile("x.txt", Buffer());
    Call("cache.addFile ( 'x.txt', 'file://level.txt' )");
    Expect({{"cache.removeFile ( 'x.txt' )", ""}, {"cache.getFileStatus ( 'x.txt' )", "-1"}});
}

TEST_P(CacheManagerTest, AGameFromTheWebKeepsToItself) {
    Register(AIScriptAPI_System);
    AIVariable::Table names;
    Name("t", &names);
    m_folder.Write("VRNClient.cfg", "return 5");
    const std::string folder = "'" + m_folder.GetPath() + "'";
    Buffer data;
    data.AddData(5, "photo");
    Kernel* kernel = Kernel::GetInstance();
    EXPECT_TRUE(kernel->CreateCacheFile("Photo.tga", data));

    const struct {
        std::string call;
        const char* installed;
        const char* fromTheWeb;
    } kCases[] = {
        {"cache.getFileStatus ( 'Photo.tga' )", "1", "-1"},
        {"cache.getFileContentAsString ( 'Photo.tga' )", "'photo'", "''"},
        {"cache.sendFile ( 'Photo.tga', '" + GetURL("/") + "' )", "true", "false"},
        {"cache.getFileProperty ( 'VRNClient.cfg', cache.kPropertySize )", "8", "nil"},
        {"cache.getFileContentAsString ( 'VRNClient.cfg' )", "'return 5'", "''"},
        {"cache.getFileContentAsString ( 'VRNClient.cfg//' )", "'return 5'", "''"},
        {"pcall ( dofile, 'VRNClient.cfg' ) and dofile ( 'VRNClient.cfg' )", "5", "false"},
        {"loadfile ( 'VRNClient.cfg' ) and 1", "1", "nil"},
        {"system.findFiles ( t, " + folder + ", '*' )", "true", "false"},
        {"system.findDirectories ( t, " + folder + " )", "true", "false"},
    };
    const char* const kAddresses[] = {"", "https://a.com/game.qmk", "https://b.com/game.qmk"};
    for (const char* address : kAddresses) {
        Start("Game", true, address);
        m_game->SetInstalled(!*address);
        names.RemoveAll(false);
        for (const auto& test : kCases)
            EXPECT_EQ(Call(test.call), *address ? test.fromTheWeb : test.installed) << test.call;
        EXPECT_EQ(names.IsEmpty(), *address != 0);
        // The next one doesn't see this.
        EXPECT_TRUE(kernel->CreateCacheFile("Photo.tga", data));
        Expect({{"cache.getFileContentAsString ( 'Photo.tga' )", "'photo'"}});
    }
    // Nor do the others lose theirs.
    Call("cache.empty ( )");
    for (const char* address : kAddresses) {
        Start("Game", true, address);
        Expect({{"cache.getFileStatus ( 'Photo.tga' )", address == kAddresses[2] ? "-1" : "1"}});
    }
}

}  // namespace Corvane::ClientCore
