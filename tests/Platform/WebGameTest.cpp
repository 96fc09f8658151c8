#include <SDL.h>
#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <optional>
#include <thread>

#include "ClientCore/Engine/SystemInfo.h"
#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/Kernel/Kernel.h"
#include "EngineCore/LowLevel/Graphics/GFXMovie.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"
#include "EngineCore/LowLevel/Sound/SNDDevice.h"
#include "EngineCore/LowLevel/Video/VIDDevice.h"
#include "Platform/VRNClient.h"
#include "tests/Support/FakeCamera.h"
#include "tests/Support/GLTest.h"
#include "tests/Support/MovieFiles.h"
#include "tests/Support/TemporaryFolder.h"
#include "tests/Support/WebServer.h"

namespace Corvane {

using namespace EngineCore;

namespace {

using Testing::WebServer;

/// What the player has asked its user.
std::vector<std::string> s_questions;
/// What the user answers.
int s_button = 0;

std::string ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

/// Plays the sample game from a web server.
class WebGameTest : public Testing::GLTest {
protected:
    WebGameTest() {
        m_server.emplace([this](const WebServer::Request& request) {
            ++m_requestCount;
            if (request.Begins("GET /Photo.tga")) return WebServer::Answer("200 OK", m_photo);
            if (request.Begins("GET /Film.ogg")) {
                const size_t half = m_film.size() / 2;
                if (request.Has("Range: bytes=" + std::to_string(half) + "-"))
                    return WebServer::Answer("206 Partial Content", m_film.substr(half),
                                             "Content-Range: bytes " + std::to_string(half) + "-" +
                                                 std::to_string(m_film.size() - 1) + "/" +
                                                 std::to_string(m_film.size()) + "\r\n");
                const std::string answer = WebServer::Answer("200 OK", m_film, "ETag: \"2\"\r\n");
                return m_sendsHalf ? answer.substr(0, answer.size() - (m_film.size() - half)) : answer;
            }
            if (request.Has("If-None-Match: \"1\"")) return std::string("HTTP/1.1 304 Not Modified\r\n\r\n");
            const std::string answer = WebServer::Answer("200 OK", m_pack, "ETag: \"1\"\r\n");
            ++m_packCount;
            return m_sendsHalf ? answer.substr(0, answer.size() - m_pack.size() / 2) : answer;
        });
        m_url = m_server->GetURL("/HarbourLight.qmk");
    }
    void TearDown() override {
        VRNClient_Shutdown();
        GLTest::TearDown();
    }

    static void RunUntil(const std::function<bool()>& isDone) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
        while (!isDone() && !VRNClient_Stopped() && std::chrono::steady_clock::now() < end) {
            if (!VRNClient_RunOneFrame()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }
    static Game* GetGame() { return Kernel::GetInstance()->GetGameFactory()->GetFirstGame(); }
    /// What the player says when it doesn't play.
    std::string Play() {
        VRNClient_Shutdown();
        VRNClient_Init((m_folder / "data/").c_str());
        VRNClient_SetGraphicContainer(GetWindow()->GetSDLWindow(), 0, 0, kWidth, kHeight);
        VRNClient_LoadPack(m_url.c_str(), nullptr, nullptr);
        RunUntil([] { return GetGame() && GetGame()->GetCurrentPlayerScene(); });
        return VRNClient_GetError() ? VRNClient_GetError() : "";
    }

    const Testing::TemporaryFolder m_folder;
    const std::string m_pack = ReadFile(CORVANE_SAMPLE_PACK);
    std::string m_photo;
    std::string m_film;
    std::atomic<int> m_requestCount = 0;
    std::atomic<int> m_packCount = 0;
    std::atomic<bool> m_sendsHalf = false;
    std::optional<WebServer> m_server;
    std::string m_url;
};

}  // namespace

TEST_F(WebGameTest, StartsWhateverTheCacheHolds) {
    EXPECT_EQ(Play(), "");
    EXPECT_EQ(m_packCount, 1);
    EXPECT_EQ(Play(), "");
    EXPECT_EQ(m_packCount, 1);
    EXPECT_EQ(m_requestCount, 2);

    const std::string name =
        std::string("data/Cache/") + ClientCore::SystemInfo::ComputeKeyFileName(m_url.c_str()).GetText();
    const std::string file = m_folder.Read(name);
    ASSERT_TRUE(file.ends_with(m_pack));
    std::string damaged = file;
    // Within its last file, the scene.
    damaged[damaged.size() - 30] ^= 1;
    const std::string kBadFiles[] = {file.substr(0, file.size() / 2), damaged, "noise", ""};
    int packCount = 1;
    for (const std::string& bad : kBadFiles) {
        m_folder.Write(name, bad);
        EXPECT_EQ(Play(), "");
        EXPECT_EQ(m_packCount, ++packCount);
        EXPECT_TRUE(m_folder.Read(name) == file);
    }

    m_server.reset();
    EXPECT_EQ(Play(), "");
    for (const std::string& bad : kBadFiles) {
        m_folder.Write(name, bad);
        EXPECT_EQ(Play(), "The pack '" + m_url + "' could not be downloaded: its server doesn't answer.");
    }
}

TEST_F(WebGameTest, TellsHowMuchHasCome) {
    m_sendsHalf = true;
    EXPECT_EQ(VRNClient_GetLoadingProgress(), 1);
    VRNClient_Init((m_folder / "data/").c_str());
    VRNClient_LoadPack(m_url.c_str(), nullptr, nullptr);
    RunUntil([] { return VRNClient_GetLoadingProgress() > 0.49f && VRNClient_GetLoadingProgress() < 1; });
    EXPECT_NEAR(VRNClient_GetLoadingProgress(), 0.5f, 0.01f);
    EXPECT_FALSE(GetGame());
    m_sendsHalf = false;
    EXPECT_EQ(Play(), "");
    EXPECT_EQ(VRNClient_GetLoadingProgress(), 1);
}

TEST_F(WebGameTest, ShowsATextureThatArrivesMeanwhile) {
    m_photo = std::string("\0\0\2\0\0\0\0\0\0\0\0\0\2\0\2\0\x18\0", 18) + std::string(12, '\x80');
    ASSERT_EQ(Play(), "");
    const Kernel::CurrentGame current(GetGame());
    const auto find = [] { return Resource::GetFactory()->Get<GFXTexture>(Resource::kTexture, "Photo"); };
    EXPECT_FALSE(find());
    AIStack& scripts = *GetGame()->GetAIStack();
    scripts.RegisterScriptAPIPackage(&AIScriptAPI_Cache);
    // It continues the game's own address.
    scripts.RunCommand("cache.addFile ( 'Photo.tga', 'Photo.tga' )");
    RunUntil([] { return Kernel::GetInstance()->GetCacheFileStatus("Photo.tga") == 1; });
    const auto texture = find();
    ASSERT_TRUE(texture);
    EXPECT_EQ(texture->GetWidth(), 2);
}

TEST_F(WebGameTest, PlaysAMovieWhileItArrives) {
    // Long enough that its first half has pictures to show.
    m_film = Testing::MakeMovieFile({.width = 128,
                                     .height = 128,
                                     .pictureCount = 150,
                                     .rate = 50,
                                     .color = [](int picture, int x, int y) {
                                         return uint32_t((x * y * (picture + 3)) * 2654435761u >> 8);
                                     }});
    m_photo = "photo";
    ASSERT_EQ(Play(), "");
    const Kernel::CurrentGame current(GetGame());
    Kernel* kernel = Kernel::GetInstance();
    m_sendsHalf = true;
    kernel->AddCacheFile("Film.ogg", "Film.ogg", "", true);
    const auto movie = Resource::GetFactory()->Get<GFXMovie>(Resource::kMovie, "Film");
    ASSERT_TRUE(movie);
    movie->Play();
    RunUntil([&] { return movie->GetPlaybackCursor() > 0.5f; });
    EXPECT_GT(movie->GetPlaybackCursor(), 0.5f);
    EXPECT_NEAR(kernel->GetCacheFileStatus("Film.ogg"), 0.5f, 0.01f);
    EXPECT_EQ(movie->GetTexture()->GetWidth(), 128);

    // There is one channel, which the next file takes over.
    kernel->PauseCacheFileReceive("Film.ogg");
    kernel->AddCacheFile("Photo.tga", "Photo.tga", "", false);
    RunUntil([&] { return kernel->GetCacheFileStatus("Photo.tga") == 1; });
    m_sendsHalf = false;
    kernel->ResumeCacheFileReceive("Film.ogg");
    RunUntil([&] { return movie->GetPlaybackProgress() == 1; });
    EXPECT_EQ(kernel->GetCacheFileStatus("Film.ogg"), 1);
    EXPECT_GT(movie->GetPlaybackCursor(), 2.9f);
}

TEST_F(WebGameTest, AsksBeforeItSeesOrHearsAnybody) {
    const Testing::FakeCamera camera(V4L2_PIX_FMT_YUYV, 16, 16);
    const auto canSee = [] { return VIDDevice::GetInstance()->CaptureStart(); };
    const auto canHear = [] { return SNDDevice::GetInstance()->EnableAudioCapture(true); };
    const std::string site = m_server->GetURL("");
    for (s_button = 0; s_button <= 1; ++s_button) {
        s_questions.clear();
        ASSERT_EQ(Play(), "");
        EXPECT_EQ(canSee(), s_button);
        EXPECT_EQ(canHear(), s_button);
        EXPECT_THAT(s_questions, testing::ElementsAre(testing::HasSubstr("'" + site + "'")));
    }

    // Without a window nobody can be asked.
    s_questions.clear();
    ASSERT_EQ(Play(), "");
    VRNClient_SetGraphicContainer(nullptr, 0, 0, 0, 0);
    EXPECT_FALSE(canHear());

    m_url = CORVANE_SAMPLE_PACK;
    ASSERT_EQ(Play(), "");
    EXPECT_TRUE(canSee());
    EXPECT_TRUE(canHear());
    EXPECT_THAT(s_questions, testing::IsEmpty());
}

}  // namespace Corvane

/// The program's own definition comes before the library's.
extern "C" [[gnu::visibility("default")]] int SDL_ShowMessageBox(const SDL_MessageBoxData* box, int* button) {
    Corvane::s_questions.push_back(box->message);
    *button = Corvane::s_button;
    return 0;
}
