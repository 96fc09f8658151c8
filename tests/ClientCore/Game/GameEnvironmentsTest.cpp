#include "ClientCore/Game/GameEnvironments.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <filesystem>
#include <thread>

#include "ClientCore/Game/GameManager.h"
#include "ClientCore/Network/NetworkManager.h"
#include "tests/Support/AITest.h"
#include "tests/Support/LogCapture.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

/// While it lives, files can't grow, or no more can be opened.
class Shortage {
public:
    explicit Shortage(__rlimit_resource_t resource) : m_resource(resource) {
        getrlimit(resource, &m_limit);
        const rlimit none = {0, m_limit.rlim_max};
        setrlimit(resource, &none);
    }
    ~Shortage() {
        setrlimit(m_resource, &m_limit);
        std::signal(SIGXFSZ, m_handler);
    }

private:
    const __rlimit_resource_t m_resource;
    rlimit m_limit;
    void (*const m_handler)(int) = std::signal(SIGXFSZ, SIG_IGN);
};

class GameEnvironmentsTest : public Testing::AITest {
protected:
    GameEnvironmentsTest() {
        m_environments.SetRoot((m_folder / "Saves/").c_str());
        m_manager.SetGame(m_game);
        m_game->Run();
    }

    GamePlayer& GetUser() { return *m_game->GetCurrentPlayer(); }
    void SetNumber(const char* name, float number) {
        GetUser().AddEnvironmentVariable(name)->SetNumberValue(number);
    }
    /// Tells 5 lives.
    void Login() {
        m_game->SetCurrentPlayerEnvironmentURL("http://127.0.0.1:1/");
        m_environments.SetAccountID(12);
        m_environments.GetXML().CreateFromString(
            "<a><VE i=\"12\" n=\"One\"><V t=\"1\" n=\"lives\">5</V></VE></a>");
        m_manager.RunOneFrame();
    }
    /// The user's variables and their numbers.
    std::string GetNumbers() {
        std::string numbers;
        const GamePlayer::Environment& variables = GetUser().GetEnvironment();
        for (uint32_t i = 0; i < variables.GetCount(); ++i) {
            numbers += variables.GetKeyAt(i).GetText() +
                       ("=" + std::to_string(int(variables.GetValueAt(i).GetNumberValue())) + " ");
        }
        return numbers;
    }

    GameManager m_manager;
    GameEnvironments& m_environments = m_manager.GetEnvironments();
};

}  // namespace

TEST_F(GameEnvironmentsTest, SavesAndRestoresEnvironments) {
    SetNumber("lives", 3);
    SetNumber("score", 10);
    GetUser().SetEnvironmentTitle("Easy");
    GetUser().SetEnvironmentName("One");
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    EXPECT_TRUE(std::filesystem::exists(m_folder / "Saves/Test/One.qms"));

    SetNumber("lives", 1);
    SetNumber("score", 20);
    SetNumber("new", 5);
    GetUser().SetEnvironmentTitle("Hard");
    EXPECT_TRUE(m_game->LoadCurrentPlayerEnvironment("One"));
    EXPECT_EQ(GetNumbers(), "new=5 lives=3 score=10 ");
    EXPECT_EQ(GetUser().GetEnvironmentTitle(), "Easy");
    EXPECT_FALSE(m_game->LoadCurrentPlayerEnvironment("Two"));

    // Of single variables the others stay, in the file as with the user.
    GetUser().SetEnvironmentName("One");
    SetNumber("lives", 8);
    SetNumber("score", 30);
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironmentVariable("sc*"));
    SetNumber("score", 0);
    EXPECT_TRUE(m_game->LoadCurrentPlayerEnvironmentVariable("score"));
    EXPECT_EQ(GetNumbers(), "new=5 lives=8 score=30 ");
    GetUser().RemoveEnvironmentVariable("score");
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironmentVariable("score"));
    EXPECT_TRUE(m_game->LoadCurrentPlayerEnvironment("One"));
    EXPECT_EQ(GetNumbers(), "new=5 lives=3 ");
    // No server can bring it back.
    SavedEnvironment file;
    EXPECT_EQ(file.Load((m_folder / "Saves/Test/One.qms").c_str()), SavedEnvironment::kThere);
    EXPECT_FALSE(file.unsent.Contains("score"));
}

TEST_F(GameEnvironmentsTest, GivesEachEnvironmentAFileInItsFolder) {
    const char* names[] = {"",    ".",   "..", "../../Saves", "/etc/passwd", "a/b",
                           "a_b", "A_b", "_",  "é",           "a%2Fb"};
    for (const char* name : names) EXPECT_TRUE(m_environments.Save(&GetUser(), name)) << name;
    std::filesystem::directory_iterator files(m_folder / "Saves/Test");
    EXPECT_EQ(size_t(std::distance(files, {})), std::size(names));
    EXPECT_EQ(size_t(std::distance(std::filesystem::directory_iterator(m_folder / "Saves"), {})), 1u);

    // Names longer than a file may have.
    for (const char last : {'a', 'b'}) {
        const String name = (std::string(300, 'x') + last).c_str();
        SetNumber("score", float(last));
        EXPECT_TRUE(m_environments.Save(&GetUser(), name));
        SetNumber("score", 0);
        EXPECT_TRUE(m_environments.Load(&GetUser(), name));
        EXPECT_EQ(GetNumbers(), "score=" + std::to_string(last) + " ");
    }
}

TEST_F(GameEnvironmentsTest, KeepsGamesOfOneNameApart) {
    const struct {
        std::string pack;
        bool isInstalled;
    } games[] = {
        {"/games/a.qmk", true},
        {"https://games.test/chess/a.qmk", false},
        {"http://games.test/chess/a.qmk", false},
        {"https://games.test:81/chess/a.qmk", false},
        {"https://other.test/games.test/a.qmk", false},
        {"https://other.test", false},
        {"https://another.test", false},
        {m_folder / "Documents/a.qmk", false},
    };
    const auto open = [&](const std::string& pack, bool isInstalled) {
        m_game->SetPackPath(pack.c_str());
        m_game->SetInstalled(isInstalled);
        GetUser().RemoveAllEnvironmentVariables();
    };
    for (const auto& game : games) {
        open(game.pack, game.isInstalled);
        EXPECT_EQ(m_environments.Load(&GetUser(), "One"), game.pack == "https://other.test") << game.pack;
        SetNumber("score", float(&game - games));
        EXPECT_TRUE(m_environments.Save(&GetUser(), "One"));
    }
    EXPECT_TRUE(std::filesystem::exists(m_folder / "Saves/Test/One.qms"));
    // The site counts, not the pack's place there.
    open("https://Games.test/b.qmk", false);
    EXPECT_TRUE(m_environments.Load(&GetUser(), "One"));
    EXPECT_EQ(GetNumbers(), "score=1 ");
}

TEST_F(GameEnvironmentsTest, AnEnvironmentBelongsToItsAccount) {
    // Makes the account's own environment what it is given.
    const auto play = [&](uint32_t account, float score) {
        m_environments.SetAccountID(account);
        GetUser().RemoveAllEnvironmentVariables();
        m_environments.Load(&GetUser(), "One");
        const std::string found = GetNumbers();
        SetNumber("score", score);
        EXPECT_TRUE(m_environments.Save(&GetUser(), "One", "score"));
        return found;
    };
    SetNumber("lives", 3);
    EXPECT_TRUE(m_environments.Save(&GetUser(), "One"));
    // Without an environment server there is one for all.
    EXPECT_EQ(play(12, 0), "lives=3 ");
    EXPECT_EQ(play(0, 1), "lives=3 score=0 ");
    m_game->SetCurrentPlayerEnvironmentURL("http://127.0.0.1:1/");
    // Whoever has none goes on with what was played without a login.
    EXPECT_EQ(play(12, 2), "lives=3 score=1 ");
    EXPECT_EQ(play(13, 3), "lives=3 score=1 ");
    EXPECT_EQ(play(12, 4), "lives=3 score=2 ");
    // Without a network nobody can log in, and the last one plays on.
    EXPECT_EQ(play(0, 5), "lives=3 score=4 ");
    m_game->SetCurrentPlayerEnvironmentURL("");
    EXPECT_EQ(play(0, 6), "lives=3 score=5 ");
    m_game->SetCurrentPlayerEnvironmentURL("http://127.0.0.1:1/");
    EXPECT_EQ(play(13, 7), "lives=3 score=3 ");
    EXPECT_EQ(play(12, 8), "lives=3 score=6 ");
}

TEST_F(GameEnvironmentsTest, AnotherAccountBeginsWithItsOwn) {
    SetNumber("level", 1);
    Login();
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    m_environments.SetAccountID(13);
    EXPECT_EQ(GetNumbers(), "level=1 ");
    SetNumber("score", 10);
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    m_environments.SetAccountID(12);
    EXPECT_EQ(GetNumbers(), "level=1 lives=5 ");

    // What a game begins with before anybody logs in is nobody's.
    m_manager.SetGame(nullptr);
    m_environments.SetAccountID(0);
    m_manager.SetGame(m_game);
    m_environments.SetAccountID(13);
    EXPECT_EQ(GetNumbers(), "level=1 lives=5 ");
    EXPECT_TRUE(m_game->LoadCurrentPlayerEnvironment("One"));
    EXPECT_EQ(GetNumbers(), "level=1 lives=5 score=10 ");

    // Somebody who has saved nothing was here last.
    m_environments.SetAccountID(14);
    m_manager.SetGame(nullptr);
    m_environments.SetAccountID(0);
    m_manager.SetGame(m_game);
    GetUser().RemoveAllEnvironmentVariables();
    EXPECT_FALSE(m_game->LoadCurrentPlayerEnvironment("One"));
    SetNumber("score", 1);
    m_environments.SetAccountID(13);
    EXPECT_EQ(GetNumbers(), "level=1 score=10 ");
}

TEST_F(GameEnvironmentsTest, EverybodyBeginsWithTheFirstValues) {
    SetNumber("score", 0);
    EXPECT_FALSE(m_game->LoadCurrentPlayerEnvironment("One"));
    SetNumber("gold", 100);
    SetNumber("score", 10);
    Login();
    SetNumber("gold", 70);
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    m_environments.SetAccountID(13);
    EXPECT_EQ(GetNumbers(), "gold=100 score=0 ");
}

TEST_F(GameEnvironmentsTest, WhatAnAccountHasSoldOfAGuestsIsGone) {
    GetUser().SetEnvironmentName("One");
    SetNumber("sword", 1);
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    Login();
    GetUser().RemoveEnvironmentVariable("sword");
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    m_environments.SetAccountID(13);
    EXPECT_EQ(GetNumbers(), "sword=1 ");
    m_environments.SetAccountID(12);
    EXPECT_EQ(GetNumbers(), "lives=5 ");
}

TEST_F(GameEnvironmentsTest, AnAccountKeepsWhatItPlaysWhenItsFileIsDeleted) {
    GetUser().SetEnvironmentName("One");
    SetNumber("gold", 1);
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    Login();
    SetNumber("gold", 50);
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    std::filesystem::remove_all(m_folder / "Saves/Test/_12");
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    EXPECT_TRUE(m_game->LoadCurrentPlayerEnvironment("One"));
    EXPECT_EQ(GetNumbers(), "gold=50 lives=5 ");
}

TEST_F(GameEnvironmentsTest, WhatAGuestSellsWithoutANetworkStaysSold) {
    GetUser().SetEnvironmentName("One");
    SetNumber("sword", 1);
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    const SavedEnvironment::Variables server = GetUser().GetEnvironment();
    const auto hear = [&] {
        return m_environments.TakeFromServer(m_environments.GetPath("One"), server, {"*"});
    };
    EXPECT_FALSE(hear());
    GetUser().RemoveEnvironmentVariable("sword");
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    EXPECT_TRUE(hear());
    EXPECT_EQ(GetNumbers(), "");
}

TEST_F(GameEnvironmentsTest, WhatAGameIsGivenStaysForAll) {
    m_environments.GetXML().CreateFromString("<a><VE i=\"0\"><V t=\"1\" n=\"pack\">7</V></VE></a>");
    m_manager.RunOneFrame();
    Login();
    EXPECT_EQ(GetNumbers(), "pack=7 lives=5 ");
    m_environments.SetAccountID(13);
    EXPECT_EQ(GetNumbers(), "pack=7 ");
}

TEST_F(GameEnvironmentsTest, PlayersOfOneFolderWaitForEachOther) {
    EXPECT_TRUE(m_environments.Save(&GetUser(), "One"));
    const int folder = open((m_folder / "Saves/Test").c_str(), O_RDONLY);
    ASSERT_EQ(flock(folder, LOCK_EX), 0);
    std::atomic<bool> hasEnded = false;
    std::thread other([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        hasEnded = true;
        close(folder);
    });
    EXPECT_TRUE(m_environments.Save(&GetUser(), "One"));
    EXPECT_TRUE(hasEnded);
    other.join();

    // One that hangs stops nobody.
    const int hungFolder = open((m_folder / "Saves/Test").c_str(), O_RDONLY);
    ASSERT_EQ(flock(hungFolder, LOCK_EX), 0);
    SetNumber("lives", 3);
    EXPECT_TRUE(m_environments.Save(&GetUser(), "One"));
    close(hungFolder);
}

TEST_F(GameEnvironmentsTest, PlayersOfOneFolderKeepEachOthersProgress) {
    for (const char* name : {"gold", "sword", "wood"}) SetNumber(name, 1);
    EXPECT_TRUE(m_environments.Save(&GetUser(), "One"));
    const String path = m_environments.GetPath("One").own;
    SavedEnvironment other;
    EXPECT_EQ(other.Load(path), SavedEnvironment::kThere);
    other.variables.Get("gold")->SetNumberValue(7);
    other.variables.Remove("sword");
    other.variables.Add("tin", *other.variables.Get("wood"));
    EXPECT_TRUE(other.Save(path));
    SetNumber("wood", 2);
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(m_environments.Save(&GetUser(), "One"));
    EXPECT_TRUE(m_environments.Load(&GetUser(), "One"));
    EXPECT_EQ(GetNumbers(), "tin=1 gold=7 wood=2 ");

    other.variables.Add("sword", *other.variables.Get("wood"));
    EXPECT_TRUE(other.Save(path));
    GetUser().RemoveAllEnvironmentVariables();
    EXPECT_TRUE(m_environments.Save(&GetUser(), "One"));
    EXPECT_TRUE(m_environments.Load(&GetUser(), "One"));
    EXPECT_EQ(GetNumbers(), "") << "a new game";

    EXPECT_FALSE(m_environments.Load(&GetUser(), "Two"));
    EXPECT_TRUE(other.Save(m_environments.GetPath("Two").own));
    SetNumber("wood", 3);
    EXPECT_TRUE(m_environments.Save(&GetUser(), "Two"));
    EXPECT_TRUE(m_environments.Load(&GetUser(), "Two"));
    EXPECT_EQ(GetNumbers(), "tin=1 gold=7 wood=3 sword=1 ");
}

TEST_F(GameEnvironmentsTest, WritesSingleVariablesOnceAFrame) {
    SetNumber("lives", 3);
    SetNumber("score", 10);
    GetUser().SetEnvironmentName("One");
    const auto hasFile = [&] { return std::filesystem::exists(m_folder / "Saves/Test/One.qms"); };
    const auto getStatus = [&](const char* name) {
        return GetUser().GetEnvironment().Get(name)->GetStatus();
    };
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironmentVariable("lives"));
    // It counts as it is when it is saved.
    SetNumber("lives", 2);
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironmentVariable("score"));
    EXPECT_FALSE(hasFile());
    EXPECT_EQ(getStatus("lives"), kSaving);
    m_environments.WriteAll();
    EXPECT_TRUE(hasFile());
    EXPECT_EQ(getStatus("lives"), kReady);
    EXPECT_TRUE(m_game->LoadCurrentPlayerEnvironment("One"));
    EXPECT_EQ(GetNumbers(), "lives=3 score=10 ");

    // Nothing is lost when the game ends first.
    SetNumber("lives", 7);
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironmentVariable("lives"));
    m_manager.SetGame(nullptr);
    m_manager.SetGame(m_game);
    SetNumber("lives", 0);
    EXPECT_TRUE(m_game->LoadCurrentPlayerEnvironment("One"));
    EXPECT_EQ(GetNumbers(), "lives=7 score=10 ");
}

TEST_F(GameEnvironmentsTest, WhatANewDeviceBeginsWithGivesWayToTheServers) {
    GetUser().SetEnvironmentName("One");
    SetNumber("lives", 3);
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    // The answer comes in the frame that saves once more.
    SetNumber("lives", 2);
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironmentVariable("lives"));
    SavedEnvironment::Variables server;
    server.AddEmpty("lives");
    server.Get("lives")->SetNumberValue(9);
    m_environments.TakeFromServer(m_environments.GetPath("One"), server, {"*"});
    m_environments.WriteAll();
    EXPECT_EQ(GetNumbers(), "lives=9 ");
    EXPECT_TRUE(m_game->LoadCurrentPlayerEnvironment("One"));
    EXPECT_EQ(GetNumbers(), "lives=9 ");
}

TEST_F(GameEnvironmentsTest, AnOpenGameDoesNotUndoWhatItHasMissed) {
    GetUser().SetEnvironmentName("One");
    SetNumber("lives", 3);
    SetNumber("score", 10);
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    GetUser().SetEnvironmentName("Two");
    SavedEnvironment::Variables server;
    for (const char* name : {"lives", "score", "sword"}) {
        server.AddEmpty(name);
        server.Get(name)->SetNumberValue(9);
    }
    m_environments.TakeFromServer(m_environments.GetPath("One"), server, {"*"});
    EXPECT_EQ(GetNumbers(), "lives=3 score=10 ");
    GetUser().SetEnvironmentName("One");
    SetNumber("score", 11);
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    EXPECT_TRUE(m_game->LoadCurrentPlayerEnvironment("One"));
    EXPECT_EQ(GetNumbers(), "lives=9 score=11 sword=9 ");

    // What another device has sold can be bought again.
    GetUser().SetEnvironmentName("Two");
    *server.Get("sword") = AIVariable();
    m_environments.TakeFromServer(m_environments.GetPath("One"), server, {"*"});
    EXPECT_TRUE(m_game->LoadCurrentPlayerEnvironment("One"));
    EXPECT_EQ(GetNumbers(), "lives=9 score=11 ");
    SetNumber("sword", 9);
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    GetUser().RemoveAllEnvironmentVariables();
    EXPECT_TRUE(m_game->LoadCurrentPlayerEnvironment("One"));
    EXPECT_EQ(GetNumbers(), "lives=9 score=11 sword=9 ");
}

TEST_F(GameEnvironmentsTest, AGameHearsOfEachVariableHowItsLastSaveEnds) {
    NetworkManager network(m_manager);
    m_game->SetCurrentPlayerEnvironmentURL("http://127.0.0.1:1/");
    m_game->SetCurrentPlayerEnvironmentMethod(1);
    const auto expect = [&](VariableStatus lives, VariableStatus score) {
        EXPECT_EQ(GetUser().GetEnvironment().Get("lives")->GetStatus(), lives);
        EXPECT_EQ(GetUser().GetEnvironment().Get("score")->GetStatus(), score);
    };
    SetNumber("lives", 3);
    SetNumber("score", 10);
    EXPECT_TRUE(m_environments.Save(&GetUser(), "One"));
    EXPECT_TRUE(m_environments.Save(&GetUser(), "Two", "lives"));
    m_environments.WriteAll();
    expect(kSaving, kSaving);
    const GameEnvironments::Path path = m_environments.GetPath("One");
    EXPECT_FALSE(m_environments.TakeFromServer(path, GetUser().GetEnvironment(), {"*"}));
    m_environments.EndTransfer(path, kSaving);
    expect(kSaving, kReady);
    // The server refuses this one.
    m_environments.EndTransfer(m_environments.GetPath("Two"), kSaving);
    expect(kNone, kReady);
}

TEST_F(GameEnvironmentsTest, NothingHappensToAFileThatCannotBeReadForAMoment) {
    Login();
    SetNumber("lives", 7);
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    // The next game may begin in that moment, and knows nothing yet.
    for (const bool isNew : {false, true}) {
        if (isNew) {
            m_manager.SetGame(nullptr);
            m_manager.SetGame(m_game);
            GetUser().RemoveAllEnvironmentVariables();
        }
        {
            const Shortage shortage(RLIMIT_NOFILE);
            Login();
            EXPECT_EQ(GetNumbers(), isNew ? "" : "lives=7 ");
            SetNumber("score", 10);
            m_game->SaveCurrentPlayerEnvironmentVariable("score");
            m_environments.WriteAll();
            EXPECT_EQ(GetUser().GetEnvironment().Get("score")->GetStatus(), kNone);
        }
        m_manager.RunOneFrame();
        EXPECT_EQ(GetNumbers(), "lives=7 score=10 ");
        m_environments.WriteAll();
        EXPECT_TRUE(m_game->LoadCurrentPlayerEnvironment("One"));
        EXPECT_EQ(GetNumbers(), "lives=7 score=10 ");
        GetUser().RemoveEnvironmentVariable("score");
        EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    }
}

TEST_F(GameEnvironmentsTest, ALoginBringsNothingBack) {
    Login();
    EXPECT_EQ(GetNumbers(), "lives=5 ");
    GetUser().RemoveEnvironmentVariable("lives");
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    Login();
    EXPECT_EQ(GetNumbers(), "");
}

TEST_F(GameEnvironmentsTest, AnAccountIsKnownLaterThoughTheDiskWasFull) {
    const Testing::LogCapture log;
    {
        const Shortage shortage(RLIMIT_FSIZE);
        Login();
        m_environments.WriteAll();
    }
    SetNumber("lives", 3);
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    // The next day, without a network.
    m_manager.SetGame(nullptr);
    m_environments.SetAccountID(0);
    m_manager.SetGame(m_game);
    GetUser().RemoveAllEnvironmentVariables();
    EXPECT_TRUE(m_game->LoadCurrentPlayerEnvironment("One"));
    EXPECT_EQ(GetNumbers(), "lives=3 ");
}

TEST_F(GameEnvironmentsTest, KeepsEnvironmentsThatItCannotRead) {
    Testing::LogCapture log;
    SetNumber("lives", 3);
    GameEnvironments::Pattern pattern;
    for (const char* kept : {"Saves/Test/One.qms.old", "Saves/Test/One.qms.old2"}) {
        m_folder.Write("Saves/Test/One.qms", kept);
        EXPECT_TRUE(m_environments.Save(&GetUser(), "One", std::exchange(pattern, "lives")));
        m_environments.WriteAll();
        EXPECT_EQ(m_folder.Read(kept), kept);
        EXPECT_TRUE(m_environments.Load(&GetUser(), "One"));
        EXPECT_EQ(GetNumbers(), "lives=3 ");
    }
}

TEST_F(GameEnvironmentsTest, WhatCannotBeWrittenLeavesTheOldFile) {
    SetNumber("lives", 3);
    ASSERT_TRUE(m_environments.Save(&GetUser(), "One"));
    const std::string whole = m_folder.Read("Saves/Test/One.qms");
    SetNumber("lives", 4);
    // A full disk, and too many open files.
    for (const auto resource : {RLIMIT_FSIZE, RLIMIT_NOFILE}) {
        for (const std::string& old : {whole, std::string("damaged")}) {
            Testing::LogCapture log;
            m_folder.Write("Saves/Test/One.qms", old);
            {
                const Shortage shortage(resource);
                EXPECT_FALSE(m_environments.Save(&GetUser(), "One"));
            }
            EXPECT_EQ(m_folder.Read("Saves/Test/One.qms"), old);
            std::filesystem::directory_iterator files(m_folder / "Saves/Test");
            EXPECT_EQ(std::distance(files, {}), 1);
        }
    }
}

TEST_F(GameEnvironmentsTest, WhatTheDiskRefusesIsWrittenWhenTheGameEnds) {
    GetUser().SetEnvironmentName("One");
    SetNumber("lives", 3);
    SetNumber("score", 10);
    EXPECT_TRUE(m_game->SaveCurrentPlayerEnvironment());
    // The disk is away, and tells nothing of what it has.
    std::filesystem::rename(m_folder / "Saves", m_folder / "Away");
    m_folder.Write("Saves", "");
    SetNumber("lives", 4);
    m_game->SaveCurrentPlayerEnvironmentVariable("lives");
    m_environments.WriteAll();
    EXPECT_EQ(GetUser().GetEnvironment().Get("lives")->GetStatus(), kNone);
    // What it has is known all the same.
    EXPECT_TRUE(m_game->LoadCurrentPlayerEnvironment("One"));
    EXPECT_EQ(GetNumbers(), "lives=4 score=10 ");
    std::filesystem::remove(m_folder / "Saves");
    std::filesystem::rename(m_folder / "Away", m_folder / "Saves");
    m_manager.SetGame(nullptr);
    SavedEnvironment saved;
    EXPECT_EQ(saved.Load((m_folder / "Saves/Test/One.qms").c_str()), SavedEnvironment::kThere);
    EXPECT_EQ(saved.variables.Get("lives")->GetNumberValue(), 4);
    EXPECT_TRUE(saved.variables.Contains("score"));
    m_manager.SetGame(m_game);
}

TEST_F(GameEnvironmentsTest, ReadsWhatEarlierPlayersHaveSaved) {
    File file;
    Buffer content;
    AIVariable lives;
    lives.SetNumberValue(3);
    const String path = m_folder.Write("Saves/Test/One.qms", "").c_str();
    file.OpenForSave(path);
    file << "Easy"
         << "" << uint32_t(1) << "lives";
    lives.Save(file);
    content.Swap(file.GetStream());
    file << uint8_t('C') << uint8_t('V') << uint8_t('E') << uint8_t('N') << uint32_t(1) << content.GetSize();
    file.WriteCompressedBuffer(content.GetData(), content.GetSize());
    ASSERT_TRUE(file.Close());
    EXPECT_TRUE(m_environments.Load(&GetUser(), "One"));
    EXPECT_EQ(GetNumbers(), "lives=3 ");
}

TEST_F(GameEnvironmentsTest, RemovesWhatKilledPlayersHaveLeft) {
    const std::string old = m_folder.Write("Saves/Test/_12/One.qms.7-1.tmp", "x");
    const std::string fresh = m_folder.Write("Saves/Test/One.qms.8-1.tmp", "x");
    const std::string save = m_folder.Write("Saves/Test/One.qms", "x");
    for (const std::string& file : {old, save})
        std::filesystem::last_write_time(file,
                                         std::filesystem::last_write_time(file) - std::chrono::hours(2));
    m_environments.SetRoot((m_folder / "Saves/").c_str());
    EXPECT_FALSE(std::filesystem::exists(old));
    EXPECT_TRUE(std::filesystem::exists(fresh) && std::filesystem::exists(save));
    m_environments.SetRoot((m_folder / "Missing/").c_str());
}

TEST_F(GameEnvironmentsTest, DamagedEnvironmentsChangeNothing) {
    SetNumber("lives", 3);
    GetUser().AddEnvironmentVariable("name")->SetStringValue("somebody with a long name");
    ASSERT_TRUE(m_environments.Save(&GetUser(), "One"));
    const std::string file = m_folder.Read("Saves/Test/One.qms");
    SetNumber("lives", 1);

    std::string huge = file;
    huge.replace(8, 4, "\xFF\xFF\xFF\xFF");
    std::string newer = file;
    newer[4] = 9;
    std::string flipped = file;
    flipped[file.size() - 6] ^= 1;
    std::vector<std::string> damagedFiles = {huge, newer, flipped, "noise", std::string(1000, '\0')};
    for (size_t size = 0; size < file.size(); size += 3) damagedFiles.push_back(file.substr(0, size));
    Testing::LogCapture log;
    for (const std::string& damaged : damagedFiles) {
        m_folder.Write("Saves/Test/One.qms", damaged);
        EXPECT_FALSE(m_environments.Load(&GetUser(), "One"));
        EXPECT_EQ(GetUser().GetEnvironment().Get("lives")->GetNumberValue(), 1);
        EXPECT_EQ(log.Take().size(), 1u) << damaged.size();
    }
    m_folder.Write("Saves/Test/One.qms", file);
    EXPECT_TRUE(m_environments.Load(&GetUser(), "One"));
    EXPECT_EQ(GetUser().GetEnvironment().Get("lives")->GetNumberValue(), 3);
}

TEST_F(GameEnvironmentsTest, AppliesAnEnvironmentInXML) {
    GetUser().AddEnvironmentVariable("kept")->SetBooleanValue(true);
    const std::string id = std::to_string(m_game->GetCurrentPlayerID());
    const auto apply = [&](const std::string& text) {
        m_environments.GetXML().CreateFromString(text.c_str());
        m_manager.RunOneFrame();
        EXPECT_TRUE(m_environments.GetXML().IsEmpty());
    };
    apply("<answer><VE i=\"" + id +
          "\" n=\"Web\"><V t=\"1\" n=\"number\">3.500000</V>"
          "<V t=\"7\" n=\"odd\">x</V><Var type=\"BOOLEAN\" name=\"b\">1</Var><V t=\"2\" n=\"text\">a + b</V>"
          "<V t=\"4\" n=\"table\"><V t=\"3\" >true</V><V t=\"3\" >false</V></V></VE></answer>");
    const GamePlayer::Environment& variables = GetUser().GetEnvironment();
    EXPECT_EQ(GetUser().GetEnvironmentName(), "Web");
    EXPECT_EQ(variables.GetCount(), 5u);
    EXPECT_FLOAT_EQ(variables.Get("number")->GetNumberValue(), 3.5f);
    EXPECT_TRUE(variables.Get("b")->GetBooleanValue());
    EXPECT_EQ(variables.Get("text")->GetStringValue(), "a + b");
    ASSERT_EQ(variables.Get("table")->GetTableValue()->GetCount(), 2u);
    EXPECT_TRUE((*variables.Get("table")->GetTableValue())[0].GetBooleanValue());

    apply("<a><VE userId=\"" + id + "\" name=\"Empty\"></VE></a>");
    EXPECT_TRUE(variables.Contains("__Dummy__"));
    // Documents without an environment, and environments of unknown users.
    for (const char* text : {"<a/>", "<a><VE n=\"x\"/></a>", "<a><VE i=\"99\" n=\"x\"/></a>"}) apply(text);
    EXPECT_EQ(GetUser().GetEnvironmentName(), "Empty");
}

}  // namespace Corvane::ClientCore
