#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <filesystem>

#include "tests/Support/TemporaryFolder.h"

namespace Corvane {

namespace {

/// Runs the player itself, as its user does.
class MainTest : public testing::Test {
protected:
    MainTest() { setenv("XDG_DATA_HOME", (m_folder / "data").c_str(), true); }
    ~MainTest() override { unsetenv("XDG_DATA_HOME"); }

    /// Gives the exit status.
    int Run(const std::string& program, const std::string& arguments, const std::string& meanwhile = "") {
        // Without a display, no message box waits for somebody who runs the tests.
        const std::string command = "env -u DISPLAY -u WAYLAND_DISPLAY SDL_VIDEODRIVER=offscreen '" +
                                    program + "' " + arguments + " >'" + (m_folder / "out") + "' 2>'" +
                                    (m_folder / "errors") + "' & " + meanwhile + " wait $!";
        const int status = std::system(command.c_str());
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }

    /// Ends the player as the system does when it ends, once the game has begun.
    int Play(const std::string& program, const std::string& arguments) {
        const std::string log = m_folder / "data/corvane/VRNClient.log";
        return Run(program, arguments,
                   "until grep -qs Registered.AIModel '" + log + "'; do sleep 0.1; done; kill $!;");
    }

    /// Makes a pack of one script, that of the user.
    void Build(const std::string& pack, const std::string& script) {
        m_folder.Write("Wrong/Main.lua", script);
        const std::string game = m_folder / "game";
        ASSERT_EQ(Run(CORVANE_GAME_BUILDER, "'" + (m_folder / "Wrong") + "' '" + game + "'"), 0)
            << m_folder.Read("errors");
        ASSERT_EQ(Run(CORVANE_PACKER, "'" + game + "' '" + pack + "'"), 0) << m_folder.Read("errors");
    }

    const Testing::TemporaryFolder m_folder;
};

}  // namespace

TEST_F(MainTest, SaysInOneSentenceWhatIsWrong) {
    m_folder.Write("noise.qmk", "noise");
    EXPECT_EQ(Run(CORVANE_PROGRAM, "'" + (m_folder / "noise.qmk") + "'"), 1);
    const std::string errors = m_folder.Read("errors");
    EXPECT_TRUE(errors.starts_with("corvane: The pack '" + (m_folder / "noise.qmk") + "'")) << errors;
    EXPECT_EQ(std::count(errors.begin(), errors.end(), '\n'), 1);
    const std::string log = m_folder.Read("data/corvane/VRNClient.log");
    EXPECT_NE(log.find(errors.substr(9)), std::string::npos) << log;
    EXPECT_EQ(Run(CORVANE_PROGRAM, "a b"), 2);
}

TEST_F(MainTest, RefusesToPlayUnseen) {
    const std::string command =
        "env -u SDL_VIDEODRIVER -u DISPLAY -u WAYLAND_DISPLAY XDG_RUNTIME_DIR=/nowhere '" +
        std::string(CORVANE_PROGRAM) + "' '" + CORVANE_SAMPLE_PACK + "' 2>'" + (m_folder / "errors") + "'";
    const int status = std::system(("timeout 60 " + command).c_str());
    EXPECT_EQ(WEXITSTATUS(status), 1);
    EXPECT_NE(m_folder.Read("errors").find("There is no display"), std::string::npos)
        << m_folder.Read("errors");
}

TEST_F(MainTest, GoesOnWithoutWhatIsDamaged) {
    std::filesystem::copy_file(CORVANE_SAMPLE_PACK, m_folder / "VRNMain.qmk");
    std::string pack = m_folder.Read("VRNMain.qmk");
    // Within its last file, the scene.
    pack[pack.size() - 30] ^= 1;
    m_folder.Write("VRNMain.qmk", pack);
    m_folder.Write("data/corvane/VRNClient.cfg", "noise");
    EXPECT_EQ(Play(CORVANE_PROGRAM, "'" + (m_folder / "VRNMain.qmk") + "'"), 0);
    const std::string errors = m_folder.Read("errors");
    EXPECT_EQ(std::count(errors.begin(), errors.end(), '\n'), 3) << errors;
    EXPECT_NE(errors.find("' of pack 'HarbourLight' is damaged\n"), std::string::npos) << errors;
    EXPECT_NE(errors.find("Cannot open scene file '"), std::string::npos) << errors;
    EXPECT_NE(errors.find("/VRNClient.cfg'\n"), std::string::npos) << errors;
}

TEST_F(MainTest, PlaysOnWithoutASoundCard) {
    EXPECT_EQ(Play("/usr/bin/env' SDL_AUDIODRIVER=alsa ALSA_CONFIG_PATH=/dev/null '" CORVANE_PROGRAM,
                   "'" CORVANE_SAMPLE_PACK "'"),
              0);
    const std::string errors = m_folder.Read("errors");
    EXPECT_TRUE(errors.starts_with("corvane: No sound: ")) << errors;
    EXPECT_EQ(std::count(errors.begin(), errors.end(), '\n'), 1) << errors;
}

TEST_F(MainTest, TellsWhatScriptsDoWrong) {
    const std::string pack = m_folder / "Wrong.qmk";
    ASSERT_NO_FATAL_FAILURE(Build(pack,
                                  "function Main.fail ( )\n"
                                  "    error ( \"no luck\" )\n"
                                  "end\n"
                                  "function Main.onInit ( )\n"
                                  "    log.message ( \"all is well\" )\n"
                                  "    log.warning ( \"have a care\" )\n"
                                  "    application.setCurrentUserScene ( \"Nowhere\" )\n"
                                  "    user.sendEvent ( this.getUser ( ), \"Main\", \"onFail\" )\n"
                                  "    nothing.happens ( )\n"
                                  "end\n"
                                  "function Main.onFail ( )\n"
                                  "    hud.newTemplateInstance ( this.getUser ( ), \"Nothing\", \"\" )\n"
                                  "    hud.callAction ( this.getUser ( ), \"Wave\" )\n"
                                  "    this.fail ( )\n"
                                  "end\n"));
    const std::string log = m_folder / "data/corvane/VRNClient.log";
    EXPECT_EQ(Run(CORVANE_PROGRAM, "'" + pack + "'",
                  "for i in $(seq 300); do grep -qs luck '" + log + "' && break; sleep 0.1; done; kill $!;"),
              0);
    const std::string errors = m_folder.Read("errors");
    for (const char* text : {"corvane: have a care\n", "corvane: The game has no scene 'Nowhere'",
                             "Cannot load Resource 'Nothing'", "action 'Wave' not found",
                             "(line 9): attempt to index", "no luck"})
        EXPECT_NE(errors.find(text), std::string::npos) << errors;
    EXPECT_EQ(errors.find("all is well"), std::string::npos) << errors;
}

TEST_F(MainTest, EndsThoughAScriptDoesNot) {
    const std::string pack = m_folder / "Wrong.qmk";
    const std::string log = m_folder / "data/corvane/VRNClient.log";
    const auto end = [&](const std::string& loop, const std::string& kill) {
        Build(pack,
              "function Main.onInit ( )\n"
              "    log.message ( \"for ever\" )\n    " +
                  loop + "\nend\n");
        return Run(
            CORVANE_PROGRAM, "'" + pack + "'",
            "for i in $(seq 300); do grep -qs 'for ever' '" + log + "' && break; sleep 0.1; done; " + kill);
    };
    // As when its terminal closes.
    EXPECT_EQ(end("while true do end", "kill -HUP $!;"), 0);
    const std::string errors = m_folder.Read("errors");
    EXPECT_NE(errors.find("[Handler] Main.onInit (line 3): ended"), std::string::npos) << errors;

    // 128 and the signal's number. An impatient user asks again and again.
    std::filesystem::remove(log);
    EXPECT_EQ(
        end("local function run ( ) while true do end end while true do pcall ( run ) end",
            "for i in $(seq 100); do kill $! || break; sleep 0.1; done 2>/dev/null; kill -9 $! 2>/dev/null;"),
        128 + SIGTERM);
}

TEST_F(MainTest, SavesThoughNobodyHearsItAnyMore) {
    const std::string pack = m_folder / "Wrong.qmk", out = m_folder / "out";
    Build(pack,
          "function Main.onInit ( )\n    print ( 1 )\nend\n"
          "function Main.onApplicationWillQuit ( )\n    print ( 2 )\n    log.message ( \"saved\" )\nend\n");
    std::filesystem::remove(out);
    ASSERT_EQ(mkfifo(out.c_str(), 0600), 0);
    EXPECT_EQ(Run(CORVANE_PROGRAM, "'" + pack + "'", "head -1 '" + out + "' >/dev/null; kill $!;"), 0);
    EXPECT_NE(m_folder.Read("data/corvane/VRNClient.log").find("saved"), std::string::npos);
}

TEST_F(MainTest, EndsThoughTheSoundDeviceStandsStill) {
    // Nobody reads what it plays, and the pipe is soon full.
    const std::string pipe = m_folder / "pipe";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    const int reader = open(pipe.c_str(), O_RDONLY | O_NONBLOCK);
    const std::string driver = std::getenv("SDL_AUDIODRIVER") ? std::getenv("SDL_AUDIODRIVER") : "dummy";
    setenv("SDL_AUDIODRIVER", "disk", true);
    setenv("SDL_DISKAUDIOFILE", pipe.c_str(), true);
    setenv("SDL_DISKAUDIODELAY", "0", true);
    EXPECT_EQ(Play(CORVANE_PROGRAM, std::string("'") + CORVANE_SAMPLE_PACK + "'"), 0);
    unsetenv("SDL_DISKAUDIOFILE");
    unsetenv("SDL_DISKAUDIODELAY");
    setenv("SDL_AUDIODRIVER", driver.c_str(), true);
    close(reader);
}

TEST_F(MainTest, PlaysThePackBesideIt) {
    const std::string program = m_folder / "corvane";
    std::filesystem::copy_file(CORVANE_PROGRAM, program);
    std::filesystem::copy_file(CORVANE_SAMPLE_PACK, m_folder / "VRNMain.qmk");

    EXPECT_EQ(Play(program, ""), 0);
    const std::string log = m_folder.Read("data/corvane/VRNClient.log");
    EXPECT_NE(log.find("Unregistered AIModel 'Main'"), std::string::npos) << m_folder.Read("errors");
    EXPECT_EQ(log.find("renderer not set"), std::string::npos) << log;

    // Under another name it has a folder of its own.
    std::filesystem::rename(program, m_folder / "Game");
    EXPECT_EQ(Run(m_folder / "Game", "--help"), 0);
    EXPECT_NE(m_folder.Read("out").find(m_folder / "data/Game/VRNClient.log"), std::string::npos)
        << m_folder.Read("out");
}

}  // namespace Corvane
