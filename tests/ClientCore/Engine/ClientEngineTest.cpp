#include "ClientCore/Engine/ClientEngine.h"

#include <GLES2/gl2.h>
#include <SDL.h>
#include <dlfcn.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <optional>
#include <thread>

#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/HighLevel/HUD/HUDTree.h"
#include "EngineCore/LowLevel/Core/PakFileWriter.h"
#include "EngineCore/LowLevel/Core/SystemUtils.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderMap.h"
#include "EngineCore/LowLevel/Input/INPDevice.h"
#include "EngineCore/LowLevel/Sound/SNDDevice.h"
#include "tests/Support/GLTest.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryFolder.h"
#include "tests/Support/WebServer.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

using Testing::WebServer;

std::string s_notes;
bool s_isMaximized = false;

std::string TakeNotes() {
    return std::exchange(s_notes, {});
}

class ClientEngineTest : public Testing::GLTest {
protected:
    ClientEngineTest() {
        WritePack("First", "Games/First.gam");
        WritePack("Second", "Games/Second.gam");
        StartClient();
    }

    void StartClient() { m_client.emplace().Init(m_dataFolder.GetPath().c_str()); }
    /// A pack with one file, which is a game without content unless it is given.
    void WritePack(const std::string& name, const char* fileName, const char* content = nullptr) {
        Buffer file;
        if (content) {
            file.AddData(uint32_t(std::strlen(content)), content);
        } else {
            Kernel* kernel = Kernel::GetInstance();
            const bool isOurs = kernel->Init(Kernel::Mode::kRuntime);
            if (isOurs) kernel->SetWorkPath(m_folder.GetPath().c_str());
            m_folder.Write("Games/x", "");
            Ref<Game>::Adopt(kernel->GetGameFactory()->CreateGame("Empty"))->Save();
            file.LoadFromFile((m_folder / "Games/Empty.gam").c_str());
            if (isOurs) kernel->Shutdown();
        }
        PakFileWriter writer;
        writer.AddEntry(fileName, file);
        file.Empty(false);
        file.AddData(uint32_t(name.size()), name.data());
        writer.AddEntry("Name.txt", file);
        writer.Write(GetPack(name).c_str(), name.c_str());
    }
    std::string GetPack(const std::string& name) const { return m_folder / (name + ".qmk"); }

    /// Runs frames until the client has nothing more to load.
    void Load(const std::string& uri) {
        m_client->LoadPack(uri.c_str(), "", "");
        for (int i = 0; i < 3; ++i) m_client->RunOneFrame();
    }
    std::string GetGameName() const {
        return m_client->GetGame() ? m_client->GetGame()->GetName().GetText() : "";
    }
    static std::string ReadFile(const char* name) {
        File file;
        String text;
        if (file.OpenForLoad(name, false, "")) file >> text;
        return text.GetText();
    }
    bool Launch(const std::string& packURI, const std::string& configURI = "none") {
        return Kernel::GetInstance()->Launch(packURI.c_str(), configURI.c_str());
    }

    const Testing::TemporaryFolder m_folder;
    const Testing::TemporaryFolder m_dataFolder;
    std::optional<ClientEngine> m_client;
};

/// The same with a web server that has the packs.
class OnlineClientTest : public ClientEngineTest {
protected:
    /// Runs frames until the test is content. False after a time that only a fault takes.
    bool RunUntil(const std::function<bool()>& isDone) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
        while (!isDone() && std::chrono::steady_clock::now() < end) {
            m_client->RunOneFrame();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return isDone();
    }

    std::atomic<bool> m_isSilent = false;
    WebServer m_server{[this](const WebServer::Request& request) {
        if (m_isSilent) return std::string("HTTP/1.1 200 OK\r\n");
        const size_t start = request.head.find('/') + 1, end = request.head.find(' ', start);
        const std::string file = m_folder.Read(request.head.substr(start, end - start));
        return WebServer::Answer(file.empty() ? "404 Not Found" : "200 OK", file);
    }};
};

}  // namespace

TEST_F(ClientEngineTest, RunsTheGameOfAPack) {
    EXPECT_FALSE(m_client->IsStopped());
    m_client->LoadPack(("file://" + GetPack("First")).c_str(), "app.qmk", "app.xml");
    EXPECT_TRUE(m_client->RunOneFrame());
    EXPECT_EQ(m_client->GetState(), ClientEngine::kLoadingPackDownloading);
    EXPECT_FALSE(m_client->GetGame());
    EXPECT_TRUE(m_client->RunOneFrame());
    EXPECT_EQ(m_client->GetState(), ClientEngine::kLoadingPackRunning);
    ASSERT_EQ(GetGameName(), "First");
    EXPECT_EQ(m_client->GetGame()->GetPackDirectory(), m_folder.GetPath().c_str());
    const GamePlayer::Environment& environment = m_client->GetGame()->GetCurrentPlayer()->GetEnvironment();
    ASSERT_TRUE(environment.Contains("VRNStartUpOptions.PackURI"));
    EXPECT_EQ(environment.Get("VRNStartUpOptions.ConfigURI")->GetStringValue(), "app.xml");

    m_client->Pause(true);
    EXPECT_FALSE(m_client->RunOneFrame());
    EXPECT_FALSE(m_client->IsStopped());
    m_client->Pause(false);
    EXPECT_TRUE(m_client->RunOneFrame());
    m_client->GetGame()->StopNextFrame();
    EXPECT_FALSE(m_client->RunOneFrame());
    EXPECT_TRUE(m_client->IsStopped());

    Load(GetPack("Second"));
    EXPECT_EQ(GetGameName(), "Second");
    m_client->Stop();
    EXPECT_TRUE(m_client->IsStopped());
}

TEST_F(ClientEngineTest, TellsWhyAPackDoesNotRun) {
    WritePack("Gameless", "readme.txt", "no game");
    WritePack("BrokenGame", "Games/X.gam", "noise");
    const std::string pack = m_folder.Read("First.qmk");
    m_folder.Write("Cut.qmk", pack.substr(0, pack.size() / 2));
    m_folder.Write("Empty.qmk", "");
    m_folder.Write("Noise.qmk", std::string(5000, '\x5A'));
    const struct {
        std::string uri;
        const char* words;
    } kCases[] = {
        {"", "no pack"},
        {GetPack("Missing"), "no pack"},
        {"/tmp", "no pack"},
        {GetPack("Cut"), "damaged"},
        {GetPack("Empty"), "damaged"},
        {GetPack("Noise"), "damaged"},
        {GetPack("Gameless"), "holds no game"},
        {GetPack("BrokenGame"), "The game in the pack"},
    };
    Testing::LogCapture log;
    for (const auto& bad : kCases) {
        Load(bad.uri);
        EXPECT_TRUE(m_client->IsStopped());
        EXPECT_TRUE(m_client->GetError().Contains(bad.words)) << m_client->GetError().GetText();
        EXPECT_TRUE(m_client->GetError().Contains(bad.uri.c_str()) || bad.uri.empty());
        EXPECT_EQ(log.Take().back().second, m_client->GetError().GetText());
        Load(GetPack("First"));
        EXPECT_FALSE(m_client->IsStopped());
        EXPECT_TRUE(m_client->GetError().IsEmpty());
        log.Take();
    }
}

TEST_F(ClientEngineTest, OpensWebAddressesOnly) {
    m_client->GetHostCallbacks().openURL = [](const String& url, const String& target) {
        s_notes += std::string(url.GetText()) + " " + target.GetText();
    };
    constexpr struct {
        const char *url, *opened;
    } kCases[] = {
        {"http://example.org/a?b=$(id)", "http://example.org/a?b=$(id) _self"},
        {"HTTPS://example.org", "HTTPS://example.org _self"},
        {"www.example.org/?next=ftp://a", "http://www.example.org/?next=ftp://a _self"},
        {"--help", "http://--help _self"},
        {"/a.desktop", "http:///a.desktop _self"},
        {"", ""},
        {"localhost:8080/a", "http://localhost:8080/a _self"},
        {"FILE:///a.desktop", ""},
        {"file:/a.desktop", ""},
        {"steam://run/1", ""},
        {"ftp://example.org/a.desktop", ""},
        {"mailto:a@b.org", ""},
    };
    for (const auto& c : kCases) {
        Kernel::GetInstance()->OpenURL(c.url, "");
        EXPECT_EQ(TakeNotes(), c.opened);
    }
    // A program may open files for the game that it embeds.
    m_client->SetClientType(ClientEngine::kEmbedded);
    Kernel::GetInstance()->OpenURL("file:///a.txt", "_blank");
    EXPECT_EQ(TakeNotes(), "file:///a.txt _blank");
}

TEST_F(ClientEngineTest, HostsGetTheFilmsThatLieBesideThePack) {
    Load(GetPack("First"));
    const std::string film = m_folder.Write("Film.ogg", "film");
    m_client->GetHostCallbacks().playOverlayMovie = [](const String& path) {
        s_notes += path.GetText();
        return true;
    };
    EXPECT_TRUE(m_client->GetGame()->PlayOverlayExternalMovie(film.c_str()));
    EXPECT_EQ(TakeNotes(), film);
}

TEST_F(OnlineClientTest, HostsMayFetchPacksThemselves) {
    const std::string pack = m_folder.Read("First.qmk");
    const auto transport = std::make_shared<HTTPHostTransport>();
    transport->get = [](int, const char* url, const char*) {
        s_notes += url;
        return true;
    };
    transport->progress = [&](int, HTTPHostTransport::Progress& progress) {
        progress.data = pack.data();
        progress.size = uint32_t(pack.size());
        return false;
    };
    m_client->GetNetworkManager()->GetHTTPClient()->SetHostTransport(transport);
    m_client->LoadPack("https://games.test/First.qmk", "", "");
    EXPECT_TRUE(RunUntil([&] { return GetGameName() == "First"; }));
    EXPECT_EQ(TakeNotes(), "https://games.test/First.qmk");
}

TEST_F(ClientEngineTest, AGameLaunchesAnotherPack) {
    Load(GetPack("First"));
    // Neither missing packs nor those outside of the game's folders end the game that wants them.
    const Testing::TemporaryFolder elsewhere;
    std::filesystem::copy(GetPack("Second"), elsewhere / "Second.qmk");
    for (const std::string& uri :
         {elsewhere / "Second.qmk", std::string("../") + elsewhere.GetPath().substr(5) + "Second.qmk",
          std::string("Missing.qmk"), std::string()}) {
        EXPECT_TRUE(Launch(uri));
        m_client->RunOneFrame();
        EXPECT_EQ(m_client->GetState(), ClientEngine::kLoadingPackRunning);
        EXPECT_EQ(GetGameName(), "First");
    }

    FileManager* files = Kernel::GetInstance()->GetFileManager();
    EXPECT_TRUE(files->PreloadFile("Name.txt"));
    while (files->IsFilePreloading("Name.txt")) std::this_thread::yield();
    EXPECT_EQ(ReadFile("Name.txt"), "First");

    m_dataFolder.Write("config.xml", "<c><VE i=\"0\" n=\"Configured\"/></c>");
    EXPECT_TRUE(Launch("file://Second.qmk", "file://config.xml"));
    EXPECT_EQ(m_client->GetState(), ClientEngine::kApplicationPackRequested);
    for (int i = 0; i < 2; ++i) m_client->RunOneFrame();
    EXPECT_EQ(m_client->GetState(), ClientEngine::kRunning);
    EXPECT_EQ(GetGameName(), "Second");
    EXPECT_EQ(ReadFile("Name.txt"), "Second");
    EXPECT_FALSE(Kernel::GetInstance()->GetGameFactory()->SearchGame("First"));
    EXPECT_EQ(m_client->GetGame()->GetCurrentPlayer()->GetEnvironmentName(), "Configured");

    EXPECT_TRUE(Launch(GetPack("First")));
    for (int i = 0; i < 2; ++i) m_client->RunOneFrame();
    EXPECT_EQ(GetGameName(), "First");
}

TEST_F(ClientEngineTest, WhatTheHostNamedMayLieAnywhere) {
    const Testing::TemporaryFolder elsewhere;
    const std::string pack = elsewhere / "Second.qmk";
    std::filesystem::copy(GetPack("Second"), pack);
    const std::string config = elsewhere.Write("config.xml", "<c><VE i=\"0\" n=\"Configured\"/></c>");
    m_client->LoadPack(GetPack("First").c_str(), ("file://" + pack).c_str(), config.c_str());
    for (int i = 0; i < 3; ++i) m_client->RunOneFrame();
    Launch("file://" + pack, config);
    for (int i = 0; i < 2; ++i) m_client->RunOneFrame();
    EXPECT_EQ(GetGameName(), "Second");
    EXPECT_EQ(m_client->GetGame()->GetCurrentPlayer()->GetEnvironmentName(), "Configured");
}

TEST_F(ClientEngineTest, WhatComesWhileAPackLoadsIsForItsGame) {
    int events = 0;
    m_client->GetGameManager().SetEventHook("Model", "onGreet",
                                            [&](const GameManager::Arguments&) { return ++events, true; });
    for (const char* name : {"First", "Second"}) {
        m_client->LoadPack(GetPack(name).c_str(), "", "");
        m_client->GetGameManager().SendEvent("Model", "onGreet", {});
        m_client->Pause(true);
        m_client->Pause(true, ClientEngine::kMinimizedWindow);
        for (int i = 0; i < 3; ++i) m_client->RunOneFrame();
        EXPECT_TRUE(m_client->GetGame()->IsPaused());
        m_client->Pause(false, ClientEngine::kMinimizedWindow);
        EXPECT_TRUE(m_client->GetGame()->IsPaused());
        EXPECT_EQ(events, 0);
        m_client->Pause(false);
        m_client->RunOneFrame();
        EXPECT_EQ(std::exchange(events, 0), 1);
    }
}

TEST_F(OnlineClientTest, WaitsForDownloads) {
    m_isSilent = true;
    m_client->LoadPack(m_server.GetURL("/Second.qmk").c_str(), "", "");
    for (int i = 0; i < 9; ++i) m_client->RunOneFrame();
    EXPECT_EQ(m_client->GetState(), ClientEngine::kLoadingPackDownloading);
    EXPECT_EQ(m_client->GetLoadingProgress(), 0);
    // Another one takes its place at once.
    m_isSilent = false;
    m_client->LoadPack(m_server.GetURL("/First.qmk").c_str(), "", "");
    EXPECT_TRUE(RunUntil([&] { return GetGameName() == "First"; }));

    // A negative count means as many, and there are 8 at most.
    m_client->GetGame()->SetOption(kOptionNetworkStreams, uint32_t(-20), true);
    m_isSilent = true;
    const int connectionCount = m_server.GetConnectionCount();
    for (int i = 0; i < 9; ++i) {
        const String name = String().Format("%d.txt", i);
        Kernel::GetInstance()->AddCacheFile(name, m_server.GetURL("/file").c_str(), "", false);
    }
    EXPECT_TRUE(RunUntil([&] { return m_server.GetConnectionCount() >= connectionCount + 7; }));
    Kernel::GetInstance()->ClearCache();

    // The game goes on while its successor is on the way.
    Launch(m_server.GetURL("/Third.qmk"));
    EXPECT_TRUE(m_client->RunOneFrame());
    EXPECT_EQ(m_client->GetState(), ClientEngine::kApplicationPackRequested);
    // Relative addresses continue its own.
    m_isSilent = false;
    m_folder.Write("config.xml", "<c><VE i=\"0\" n=\"Configured\"/></c>");
    Launch("Second.qmk", "config.xml");
    EXPECT_TRUE(RunUntil([&] { return m_client->GetState() == ClientEngine::kWaitingForEnvironment; }));
    EXPECT_FALSE(m_client->IsStopped());
    EXPECT_TRUE(RunUntil([&] { return m_client->GetState() == ClientEngine::kRunning; }));
    EXPECT_EQ(GetGameName(), "Second");
    EXPECT_EQ(m_client->GetGame()->GetCurrentPlayer()->GetEnvironmentName(), "Configured");
}

TEST_F(OnlineClientTest, EachSitesGamesFindTheirFilesAfterOneOnTheDisk) {
    Load(GetPack("First"));
    for (const char* host : {"localhost", "127.0.0.1"}) {
        const String folder = m_server.GetURL("/", host).c_str();
        Launch((folder + "Second.qmk").GetText());
        EXPECT_TRUE(RunUntil([&] { return m_client->GetGame()->GetPackDirectory() == folder; }));
        EXPECT_EQ(m_client->GetNetworkManager()->BuildValidUrl("a.jpg"), folder + "a.jpg");
    }
}

TEST_F(OnlineClientTest, ASitesGamesSaveWhereThatSiteSays) {
    m_folder.Write("config.xml",
                   "<c><N><ES u=\"http://saves.test/\"/></N><VE i=\"0\" n=\"Configured\"/></c>");
    const auto getURL = [&] { return m_client->GetGame()->GetCurrentPlayerEnvironmentURL(); };
    for (const char* configHost : {"localhost", "127.0.0.1"}) {
        m_client->LoadPack(m_server.GetURL("/First.qmk", "localhost").c_str(), "", "");
        EXPECT_TRUE(RunUntil([&] { return GetGameName() == "First"; }));
        m_client->GetGame()->SetCurrentPlayerEnvironmentURL("http://127.0.0.1:1/");
        Launch(m_server.GetURL("/Second.qmk"), m_server.GetURL("/config.xml", configHost));
        EXPECT_TRUE(RunUntil([&] { return m_client->GetState() == ClientEngine::kRunning; }));
        EXPECT_EQ(getURL(), configHost == std::string("localhost") ? "" : "http://saves.test/");
    }
    // Nor does it get what somebody else's game was still to get.
    m_client->LoadPack(m_server.GetURL("/First.qmk", "localhost").c_str(), "", "");
    EXPECT_TRUE(RunUntil([&] { return GetGameName() == "First"; }));
    m_client->Pause(true);
    m_client->GetGameManager().GetEnvironments().GetXML().CreateFromString(
        "<a><VE i=\"0\" n=\"Other\"/></a>");
    Launch(m_server.GetURL("/Second.qmk"), m_server.GetURL("/config.xml"));
    EXPECT_TRUE(RunUntil([&] { return m_client->GetState() == ClientEngine::kRunning; }));
    m_client->Pause(false);
    m_client->RunOneFrame();
    EXPECT_EQ(m_client->GetGame()->GetCurrentPlayer()->GetEnvironmentName(), "Configured");

    // Among its own games a site may pass it on.
    Launch(m_server.GetURL("/First.qmk"));
    EXPECT_TRUE(RunUntil([&] { return GetGameName() == "First"; }));
    EXPECT_EQ(getURL(), "http://saves.test/");

    // The user's first game launches the one that was asked for, and then any other could.
    const std::string other = m_server.GetURL("/Second.qmk", "localhost");
    const std::string asked = m_server.GetURL("/First.qmk");
    m_client->LoadPack(other.c_str(), asked.c_str(), "");
    EXPECT_TRUE(RunUntil([&] { return GetGameName() == "Second"; }));
    bool isFirst = true;
    for (const std::string& uri : {asked, other, asked}) {
        m_client->GetGame()->SetCurrentPlayerEnvironmentURL("http://127.0.0.1:1/");
        Launch(uri);
        EXPECT_TRUE(RunUntil([&] { return m_client->GetState() == ClientEngine::kRunning; }));
        EXPECT_EQ(getURL().IsEmpty(), !std::exchange(isFirst, false)) << uri;
    }

    // A redirect doesn't make a game another site's.
    const WebServer door([&](const WebServer::Request&) {
        return WebServer::Answer("302 Found", "", "Location: " + m_server.GetURL("/Second.qmk") + "\r\n");
    });
    m_client->LoadPack(door.GetURL("/Games/a.qmk").c_str(), "", "");
    EXPECT_TRUE(RunUntil([&] { return GetGameName() == "Second"; }));
    EXPECT_EQ(m_client->GetGame()->GetPackDirectory(), m_server.GetURL("/Games/").c_str());
}

TEST_F(OnlineClientTest, TellsWhyAPackDoesNotCome) {
    m_folder.Write("login.qmk", "<html>Log in first</html>");
    const struct {
        std::string uri;
        const char* words;
    } kCases[] = {
        {m_server.GetURL("/missing.qmk"), "no such file"},
        {m_server.GetURL("/login.qmk"), "something else, such as a page"},
        {"http://127.0.0.1:1/a.qmk", "doesn't answer"},
        {"http://games.invalid/a.qmk", "no such server"},
        // libcurl would go there, and all such addresses would be of one site.
        {m_server.GetURL("/First.qmk").insert(7, "/"), "There is no pack"},
    };
    for (const auto& bad : kCases) {
        m_client->LoadPack(bad.uri.c_str(), "", "");
        EXPECT_TRUE(RunUntil([&] { return m_client->IsStopped(); }));
        EXPECT_TRUE(m_client->GetError().Contains(bad.words)) << m_client->GetError().GetText();
        EXPECT_TRUE(m_client->GetError().Contains(bad.uri.c_str()));
    }
    // Where nothing can be written.
    std::filesystem::remove_all(m_dataFolder / "Cache");
    m_dataFolder.Write("Cache", "");
    m_client->LoadPack(m_server.GetURL("/First.qmk").c_str(), "", "");
    EXPECT_TRUE(RunUntil([&] { return m_client->IsStopped(); }));
    EXPECT_TRUE(m_client->GetError().Contains("can't be saved")) << m_client->GetError().GetText();
}

TEST_F(ClientEngineTest, AppliesTheOptions) {
    class Input : public INPDevice {
        bool Init() override { return s_notes += "init ", true; }
        void SetWindow(void*, uint16_t left, uint16_t top, uint16_t width, uint16_t height) override {
            for (int number : {left, top, width, height}) s_notes += std::to_string(number) + " ";
        }
    };
    class Sound : public SNDDevice {
        void SetVolumes(float master, float sounds, float musics) override {
            for (float volume : {master, sounds, musics}) s_notes += std::to_string(int(volume * 100)) + " ";
        }
    };
    m_client.reset();
    Kernel::SetDeviceCreator(Kernel::kInputDevice, []() -> KernelDevice* { return new Input; });
    Kernel::SetDeviceCreator(Kernel::kSoundDevice, []() -> KernelDevice* { return new Sound; });
    m_dataFolder.Write("VRNClient.cfg", "ViewportRotation=3\nRenderLevel=1\nSoundLevel=0\nMusicLevel=40\n");
    StartClient();
    TakeNotes();
    m_client->SetInputContainer({nullptr, 10, -5, 330, 235});
    m_client->SetGameOption(kOptionTerrainsQuality, 3);
    Load(GetPack("First"));
    EXPECT_EQ(TakeNotes(), "10 0 320 240 init 10 0 320 240 100 0 40 ");
    const Game& game = *m_client->GetGame();
    EXPECT_EQ(game.GetOption(kOptionViewportRotation), 3u);
    EXPECT_EQ(game.GetOption(kOptionTerrainsQuality), 3u);
    EXPECT_FALSE(game.GetRenderingOptions().shadows);

    EXPECT_TRUE(m_client->SetOption("SoundLevel", "70"));
    Buffer image;
    image.AddData(3, "abc");
    EXPECT_TRUE(m_client->GetGame()->GetHostCallbacks().screenshot("Holiday/1.tga", image));
    EXPECT_EQ(m_dataFolder.Read("Screenshots/Holiday/1.tga"), "abc");
    // One from the web doesn't replace the pictures of others.
    m_client->GetGame()->SetInstalled(false);
    image.Empty(true);
    image.AddData(3, "xyz");
    EXPECT_TRUE(m_client->GetGame()->GetHostCallbacks().screenshot("Holiday/1.tga", image));
    EXPECT_EQ(m_dataFolder.Read("Screenshots/Holiday/1.tga"), "abc");
    // A device that could not start has another chance.
    TakeNotes();
    Load(GetPack("Second"));
    EXPECT_EQ(TakeNotes(), "init 10 0 320 240 100 70 40 ");
    m_client.reset();
    EXPECT_NE(m_dataFolder.Read("VRNClient.cfg").find("SoundLevel=70\nMusicLevel=40\n"), std::string::npos);
    Kernel::SetDeviceCreator(Kernel::kInputDevice, nullptr);
    Kernel::SetDeviceCreator(Kernel::kSoundDevice, nullptr);
}

TEST_F(ClientEngineTest, AnOptionLeavesOnlyItsOwnFullScreen) {
    const auto isFullscreen = [&](const char* option) {
        m_client->SetOption("Fullscreen", option);
        Load(GetPack("First"));
        return m_client->GetGame()->GetOption(kOptionFullscreen) != 0;
    };
    EXPECT_TRUE(isFullscreen("1"));
    EXPECT_FALSE(isFullscreen("0"));
    m_client->SetFullscreen(true);
    EXPECT_TRUE(isFullscreen("0"));
}

TEST_F(ClientEngineTest, FullScreenLeavesTheWindowMaximized) {
    // The other tests' window would keep the size of the screen.
    SDL_Window* const window = SDL_CreateWindow("", 0, 0, kWidth, kHeight, 0);
    m_client->SetGraphicContainer({window, 0, 0, kWidth, kHeight});
    s_isMaximized = true;
    m_client->SetFullscreen(true);
    s_isMaximized = false;
    m_client->SetFullscreen(false);
    EXPECT_TRUE(s_isMaximized);
    m_client->SetGraphicContainer({});
    SDL_DestroyWindow(window);
}

TEST_F(ClientEngineTest, EachRenderLevelIsSimplerThanTheOneAbove) {
    const struct {
        const char* level;
        bool shadows, screenEffects;
    } rows[] = {{"0", false, false}, {"1", false, true}, {"2", true, true}};
    for (const auto& row : rows) {
        m_client->SetOption("RenderLevel", row.level);
        Load(GetPack("First"));
        EXPECT_EQ(m_client->GetGame()->GetRenderingOptions().shadows, row.shadows) << row.level;
        EXPECT_EQ(GFXDevice::GetInstance()->HasScreenEffects(), row.screenEffects) << row.level;
    }
}

TEST_F(ClientEngineTest, TheMicrophoneIsForTheGameThatHasAsked) {
    m_client.reset();
    Kernel::SetDeviceCreator(Kernel::kSoundDevice, SNDDevice::Create);
    StartClient();
    Load(GetPack("First"));
    SNDDevice& device = *SNDDevice::GetInstance();
    EXPECT_TRUE(device.EnableAudioCapture(true));
    EXPECT_TRUE(device.StartRecordingAsStream());
    Load(GetPack("Second"));
    EXPECT_FALSE(device.IsRecording());
    EXPECT_FALSE(device.EnableAudioCaptureSpectrumAnalyzer(true)) << "it is still on";
    m_client.reset();
    Kernel::SetDeviceCreator(Kernel::kSoundDevice, nullptr);
}

TEST_F(ClientEngineTest, OptionsLeaveTheOthersToTheGame) {
    Load(GetPack("First"));
    m_client->SetOption("BackgroundColor", "0x0000FF");
    GFXDevice::GetInstance()->SetClearColor(GFXColor(0xFF0000FF));
    m_client->SetOption("SoundLevel", "70");
    m_client->SetGraphicContainer({GetWindow()->GetSDLWindow(), 0, 0, kWidth, kHeight});
    m_client->RunOneFrame();
    EXPECT_TRUE(IsColor(ReadPixels(), 0xFF0000FF));
}

TEST_F(ClientEngineTest, PlaysInAPartOfTheWindow) {
    glClearColor(0, 1, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    m_client->SetOption("BackgroundColor", "0xFF8000");
    Load(GetPack("First"));
    // A window may come late, too.
    m_client->SetGraphicContainer({GetWindow()->GetSDLWindow(), 20, 30, 120, 80});
    m_client->RunOneFrame();
    EXPECT_TRUE(IsColor(ReadPixels(20, kHeight - 80, 100, 50), 0xFF8000FF));
    EXPECT_TRUE(IsColor(ReadPixels(0, 0, kWidth, kHeight - 80), 0x00FF00FF));
    EXPECT_TRUE(IsColor(ReadPixels(0, kHeight - 30, kWidth, 30), 0x00FF00FF));
    EXPECT_TRUE(IsColor(ReadPixels(120, 0, kWidth - 120, kHeight), 0x00FF00FF));
}

TEST_F(ClientEngineTest, PlaysOnInAnotherContext) {
    if (!GetWindow()) GTEST_SKIP();
    SDL_Window* window = GetWindow()->GetSDLWindow();
    const SDL_GLContext context = SDL_GL_GetCurrentContext();
    m_client->SetGraphicContainer({window, 0, 0, kWidth, kHeight});
    Load(GetPack("First"));
    HUDTree& tree = *HUDTree::Get(m_client->GetGame()->GetCurrentPlayer());
    HUDElement* element = tree.CreateElement(HUDElement::kTypeLabel);
    element->SetSize({1, 1});
    element->backgroundColor = GFXColor(0x7F4000FF);
    element->borderColor = GFXColor(0u);
    m_client->RunOneFrame();
    const Testing::Picture picture = ReadPixels();
    EXPECT_FALSE(IsColor(picture, picture.At(0, 0)));
    const Ref<GFXRenderMap> map = GFXRenderMap::Create();
    EXPECT_TRUE(map->AdjustSizeToDesiredSize());

    SystemUtils::SetWakeLock(true);
    m_client->SetGraphicContainer({});
    // The next window begins like this.
    SDL_EnableScreenSaver();
    // The program has things of its own there.
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_ES);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 2);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 0);
    const SDL_GLContext other = SDL_GL_CreateContext(window);
    GLuint buffers[64], frameBuffers[8];
    glGenBuffers(64, buffers);
    for (const GLuint buffer : buffers) glBindBuffer(GL_ARRAY_BUFFER, buffer);
    glGenFramebuffers(8, frameBuffers);
    for (const GLuint buffer : frameBuffers) glBindFramebuffer(GL_FRAMEBUFFER, buffer);
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    m_client->RunOneFrame();
    m_client->SetGraphicContainer({window, 0, 0, kWidth, kHeight});
    EXPECT_FALSE(SDL_IsScreenSaverEnabled());
    m_client->RunOneFrame();
    EXPECT_TRUE(IsSame(ReadPixels(), picture));
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    for (const GLuint buffer : buffers) EXPECT_TRUE(glIsBuffer(buffer));
    for (const GLuint buffer : frameBuffers) EXPECT_TRUE(glIsFramebuffer(buffer));

    m_client.reset();
    SDL_GL_MakeCurrent(window, context);
    SDL_GL_DeleteContext(other);
}

TEST_F(ClientEngineTest, TakesSimplerGraphicsAfterRenderingErrors) {
    if (!GetWindow()) GTEST_SKIP();
    m_client->SetOption("BackgroundColor", "0xFF8000");
    m_client->SetGraphicContainer({GetWindow()->GetSDLWindow(), 0, 0, kWidth, kHeight});
    Load(GetPack("First"));
    EXPECT_TRUE(IsColor(ReadPixels(), 0xFF8000FF));

    const auto runBadFrames = [&](int count) {
        for (int i = 0; i < count; ++i) {
            glEnable(GL_RGB);  // is nothing to enable
            m_client->RunOneFrame();
        }
    };
    runBadFrames(3);
    EXPECT_EQ(m_dataFolder.Read("VRNClient.cfg"), "");
    runBadFrames(5);
    std::string options = m_dataFolder.Read("VRNClient.cfg");
    EXPECT_NE(options.find("RenderLevel=1\nForcedFailsafe=1\n"), std::string::npos) << options;

    // Another game in the meantime leaves it to the next start.
    Load(GetPack("Second"));
    m_client.reset();
    EXPECT_EQ(m_dataFolder.Read("VRNClient.cfg"), options);
    StartClient();
    Load(GetPack("First"));
    EXPECT_FALSE(m_client->GetGame()->GetRenderingOptions().shadows);
    m_client.reset();
    options = m_dataFolder.Read("VRNClient.cfg");
    EXPECT_NE(options.find("RenderLevel=1\nForcedFailsafe=0\n"), std::string::npos) << options;
}

}  // namespace Corvane::ClientCore

/// Without a display, nothing maximizes windows.
extern "C" [[gnu::visibility("default")]] void SDL_MaximizeWindow(SDL_Window*) {
    Corvane::ClientCore::s_isMaximized = true;
}
extern "C" [[gnu::visibility("default")]] uint32_t SDL_GetWindowFlags(SDL_Window* window) {
    static const auto next =
        reinterpret_cast<decltype(&SDL_GetWindowFlags)>(dlsym(RTLD_NEXT, "SDL_GetWindowFlags"));
    return next(window) | (Corvane::ClientCore::s_isMaximized ? SDL_WINDOW_MAXIMIZED : 0);
}
