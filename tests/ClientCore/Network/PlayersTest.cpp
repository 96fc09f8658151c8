#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <memory>
#include <thread>

#include "tests/Support/FreePort.h"
#include "tests/Support/SoundTest.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane {

namespace {

/// Plays the game Catch in processes of their own, as on as many devices.
class PlayersTest : public testing::Test {
protected:
    using Clock = std::chrono::steady_clock;

    PlayersTest() {
        std::filesystem::create_directory(m_folder / m_port);
        std::filesystem::copy_file(CORVANE_CATCH_PACK, m_pack);
    }

    class Player {
    public:
        Player(const PlayersTest& test, const std::string& name)
            : m_folder(test.m_folder),
              m_end(test.m_end),
              m_log(name + "/corvane/VRNClient.log"),
              m_sound(name + "/sound"),
              m_process(fork()) {
            if (m_process != 0) return;
            // Nobody plays on when the test is ended from outside.
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            setenv("SDL_VIDEODRIVER", "offscreen", true);
            setenv("XDG_DATA_HOME", (m_folder / name).c_str(), true);
            if (std::filesystem::exists(m_folder / (name + "/microphone"))) {
                setenv("SDL_AUDIODRIVER", "disk", true);
                setenv("SDL_DISKAUDIOFILEIN", (m_folder / (name + "/microphone")).c_str(), true);
                setenv("SDL_DISKAUDIOFILE", (m_folder / m_sound).c_str(), true);
            }
            execl(CORVANE_PROGRAM, CORVANE_PROGRAM, test.m_pack.c_str(), nullptr);
            _exit(1);
        }
        Player(const Player&) = delete;
        Player& operator=(const Player&) = delete;
        ~Player() {
            Send(SIGKILL);
            waitpid(m_process, nullptr, 0);
        }

        void Send(int signal) const { kill(m_process, signal); }

        /// Whether the game logs this, behind what was found before.
        bool Says(const std::string& text) {
            while (Clock::now() < m_end) {
                const size_t found = m_folder.Read(m_log).find(text + "\n", m_position);
                if (found != std::string::npos) {
                    m_position = found + text.size();
                    return true;
                }
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
            }
            ADD_FAILURE() << "not said: " << text << "\n" << m_folder.Read(m_log);
            return false;
        }
        /// Whether a ball comes back from another player from now on.
        bool PlaysWith(const char* user) {
            m_position = m_folder.Read(m_log).size();
            return Says(std::string("Ball from ") + user);
        }
        /// Whether a voice of this pitch comes out of the loudspeaker, and nothing of another pitch.
        bool Hears(double pitch, double otherPitch) const {
            // So short that a voice counts, too, which is a little higher while it catches up.
            Testing::Samples samples(512);
            const size_t size = samples.size() * sizeof(int16_t);
            while (Clock::now() < m_end) {
                const std::string sound = m_folder.Read(m_sound);
                const size_t end = sound.size() / size * size;
                if (end > 0) std::memcpy(samples.data(), &sound[end - size], size);
                if (Testing::GetLoudness(samples, pitch) > 0.25)
                    return Testing::GetLoudness(samples, otherPitch) < 0.01;
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
            }
            return false;
        }

    private:
        const Testing::TemporaryFolder& m_folder;
        const Clock::time_point m_end;
        const std::string m_log;
        const std::string m_sound;
        const pid_t m_process;
        size_t m_position = 0;
    };

    /// A player of this name says the same all the time.
    void GiveMicrophone(const std::string& name, double pitch) const {
        constexpr int kFrequency = 11025;
        std::string second, speech;
        for (int i = 0; i < kFrequency; ++i) {
            const auto sample = int16_t(Testing::Tone(pitch)(double(i) / kFrequency) * 32767);
            second.append(reinterpret_cast<const char*>(&sample), sizeof(sample));
        }
        for (int i = 0; i < 270; ++i) speech += second;
        m_folder.Write(name + "/microphone", speech);
    }

    const Testing::TemporaryFolder m_folder;
    /// All steps share the time: on a busy machine any of them may take long.
    const Clock::time_point m_end = Clock::now() + std::chrono::seconds(270);
    const Testing::FreePort m_freePort;
    const std::string m_port = std::to_string(m_freePort.GetNumber());
    const std::string m_pack = m_folder / (m_port + "/Catch.qmk");
};

}  // namespace

TEST_F(PlayersTest, ComeAndGo) {
    auto host = std::make_unique<Player>(*this, "host");
    ASSERT_TRUE(host->Says("Joined Default as 0"));
    Player first(*this, "first");
    ASSERT_TRUE(first.Says("Joined Default as 6"));
    EXPECT_TRUE(host->Says("Here is 6"));
    auto second = std::make_unique<Player>(*this, "second");
    ASSERT_TRUE(second->Says("Joined Default as 7"));
    EXPECT_TRUE(first.Says("Here is 7"));
    EXPECT_TRUE(host->PlaysWith("6") && host->PlaysWith("7") && first.PlaysWith("0"));

    // One is frozen: the others play on, and so does it afterwards.
    second->Send(SIGSTOP);
    EXPECT_TRUE(host->PlaysWith("6") && host->PlaysWith("6"));
    second->Send(SIGCONT);
    EXPECT_TRUE(second->PlaysWith("0"));

    // One is killed, and comes back as somebody else.
    second = nullptr;
    EXPECT_TRUE(host->PlaysWith("6"));
    EXPECT_TRUE(first.Says("Gone is 7"));
    second = std::make_unique<Player>(*this, "second");
    EXPECT_TRUE(second->Says("Joined Default as 8"));
    EXPECT_TRUE(host->PlaysWith("8"));

    host->Send(SIGTERM);
    EXPECT_TRUE(first.Says("Gone is 0"));
    EXPECT_TRUE(first.Says("Alone"));
}

TEST_F(PlayersTest, HearEachOther) {
    constexpr double kHost = 441, kGuest = 1000;
    GiveMicrophone("host", kHost);
    GiveMicrophone("guest", kGuest);
    Player host(*this, "host");
    ASSERT_TRUE(host.Says("Joined Default as 0"));
    const Player guest(*this, "guest");
    EXPECT_TRUE(guest.Hears(kHost, kGuest));
    EXPECT_TRUE(host.Hears(kGuest, kHost));
}

}  // namespace Corvane
