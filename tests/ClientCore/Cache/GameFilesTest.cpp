#include "ClientCore/Cache/GameFiles.h"

#include <cstdlib>

#include "Platform/Host/Host.h"
#include "tests/Support/AITest.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

class GameFilesTest : public Testing::AITest {
protected:
    GameFilesTest() {
        setenv("HOME", (m_folder / "home").c_str(), true);
        setenv("XDG_CONFIG_HOME", (m_folder / "config").c_str(), true);
        m_folder.Write("config/user-dirs.dirs", "XDG_PICTURES_DIR=\"$HOME/Bilder\"\n");
    }
    ~GameFilesTest() override {
        setenv("HOME", m_home.c_str(), true);
        unsetenv("XDG_CONFIG_HOME");
    }

    bool Export(const char* uri, const std::string& content) {
        Buffer data;
        data.AddData(uint32_t(content.size()), content.data());
        return GameFiles::Export(*m_game, uri, data);
    }
    std::string Read(const char* uri) {
        const std::string path = GameFiles::Find(*m_game, uri).GetText();
        return path.starts_with(m_folder.GetPath()) ? m_folder.Read(path.substr(m_folder.GetPath().size()))
                                                    : path;
    }

    const std::string m_home = std::getenv("HOME") ? std::getenv("HOME") : "";
};

}  // namespace

TEST_F(GameFilesTest, ExportsBelowTheUsersFolders) {
    const std::string folder = "/corvane_tests/Test/";
    EXPECT_TRUE(Export("file://score.txt", "1"));
    EXPECT_TRUE(Export("file://score.txt", "2"));
    EXPECT_EQ(m_folder.Read("home/Documents" + folder + "score.txt"), "2");
    EXPECT_EQ(Read("file://score.txt"), "2");
    EXPECT_TRUE(Export("file:///etc/../../shot.JPG", "3"));
    EXPECT_EQ(m_folder.Read("home/Bilder" + folder + "shot.JPG"), "3");
    EXPECT_TRUE(Export("file://Plugins/Evil/..hidden", "4"));
    EXPECT_EQ(m_folder.Read("home/Documents" + folder + "hidden"), "4");
    for (const char* uri : {"file://", "file://a/", "file://..", "/"}) EXPECT_FALSE(Export(uri, "5")) << uri;

    // A game from the web that calls itself the same.
    m_game->SetPackPath("https://games.test/a.qmk");
    m_game->SetInstalled(false);
    EXPECT_TRUE(Export("file://score.txt", "5"));
    EXPECT_EQ(Read("file://score.txt"), "5");
    m_game->SetPackPath("a.qmk");
    m_game->SetInstalled(true);
    EXPECT_EQ(Read("file://score.txt"), "2");

    // The user's own work, or what the user has made of the game's.
    m_folder.Write("home/Documents" + folder + "mine.txt", "mine");
    m_folder.Write("home/Documents" + folder + "score.txt", "mine");
    EXPECT_FALSE(Export("file://mine.txt", "6"));
    EXPECT_FALSE(Export("file://score.txt", "6"));
    EXPECT_EQ(Read("score.txt"), "mine");
}

TEST_F(GameFilesTest, NativeCodeComesOnlyWithInstalledGames) {
    std::filesystem::create_directories(m_folder / "Cache/Game");
    std::filesystem::create_symlink(m_folder / "Cache/Game", m_folder / "Link");
    // The program lies where its games export to.
    std::filesystem::create_directories(m_folder / "home/Documents");
    std::filesystem::create_symlink(Host::GetProgramFolder(), m_folder / "home/Documents/corvane_tests");
    const struct {
        std::string pack;
        bool isFromUser;
    } kCases[] = {
        {m_folder / "a.qmk", true},
        {m_folder / "Games/a.qmk", true},
        {m_folder / "Cached/a.qmk", true},
        {"a.qmk", true},
        {"https://h/a.qmk", false},
        {m_folder / "Cache/a.qmk", false},
        {m_folder / "Games/../Screenshots/x/a.qmk", false},
        {m_folder / "Link/a.qmk", false},
        {Host::GetDocumentsFolder() + "Test/a.qmk", false},
        {Host::GetPicturesFolder() + "a.qmk", false},
        {Host::GetDocumentsFolder() + "a.qmk", true},
        {Host::GetProgramFolder() + "Test/a.qmk", false},
    };
    for (const auto& game : kCases)
        EXPECT_EQ(GameFiles::IsFromUser(game.pack.c_str()), game.isFromUser) << game.pack;
}

}  // namespace Corvane::ClientCore
