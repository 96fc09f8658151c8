#include <sys/prctl.h>
#include <sys/wait.h>

#include <chrono>
#include <csignal>
#include <functional>
#include <thread>

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "EngineCore/HighLevel/Scene/SceneOcean.h"
#include "EngineCore/HighLevel/Terrain/Terrain.h"
#include "EngineCore/LowLevel/Graphics/GFXMovie.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"
#include "tests/Support/FreePort.h"
#include "tests/Support/InputEvents.h"
#include "tests/Support/PackTest.h"
#include "tests/Support/SoundTest.h"

namespace Corvane {

using namespace EngineCore;

namespace {

using Testing::Picture;

/// One scene with everything that a game can have.
class FairTest : public Testing::PackTest {
protected:
    FairTest() : PackTest(CORVANE_FAIR_PACK) {}

    /// Runs frames until the condition holds. False after two minutes.
    static bool RunUntil(const std::function<bool()>& condition) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(2);
        while (!condition()) {
            if (std::chrono::steady_clock::now() > end) return false;
            VRNClient_RunOneFrame();
        }
        return true;
    }
    static Vector3 GetPlace(const String& tag) {
        return GetObject(tag)->GetTransform().GetTranslation(Space::kGlobal);
    }

    static float GetFilmCursor() {
        return static_cast<GFXMovie*>(Resource::GetFactory()->SearchResource(Resource::kMovie, "Film"))
            ->GetPlaybackCursor();
    }
    static void PressFilmButton() {
        const Testing::InputEvents events(GetWindow()->GetSDLWindow());
        events.Click(kWidth * 9 / 10, kHeight * 93 / 100);
        Run(0.2f);
    }

    /// Without time, only what is changed by hand is another in the next picture.
    static void StopTime() {
        GetScene()->SetPaused(true);
        GetGame().GetFrameTimer().SetFrameTimeFactor(0);
        GetScene()->GetTerrain()->GetVegetationLayers()[0].windAmplitude = 0;
        PressFilmButton();
        Draw();
    }
    static Picture Draw() {
        for (int i = 0; i < 2; ++i) VRNClient_RunOneFrame();
        return ReadPixels();
    }
    /// How many pixels differ clearly.
    static int CountChanges(const Picture& a, const Picture& b) {
        int count = 0;
        for (size_t i = 0; i < a.pixels.size(); ++i) {
            int difference = 0;
            for (const int shift : {8, 16, 24})
                difference += std::abs(int(a.pixels[i] >> shift & 0xFF) - int(b.pixels[i] >> shift & 0xFF));
            count += difference > 24;
        }
        return count;
    }
    /// The pixel that shows a place of the world.
    static uint32_t At(const Picture& picture, const Vector3& place) {
        Vector3 point;
        GetObject("Camera")->GetCameraAttributes()->ProjectPoint(point, place);
        return picture.At(int((point.x + 1) / 2 * kWidth), int((point.y + 1) / 2 * kHeight));
    }
};

/// With two players, of whom this one has ears.
class FairMeetingTest : public FairTest, protected Testing::SoundOutput {
protected:
    void TearDown() override {
        if (SNDDevice::GetInstance()) SoundOutput::Shutdown();
        FairTest::TearDown();
    }

    /// Another player, who sees nothing: this test once more, in a process of its own. It learns the port
    /// from a variable.
    class Guest {
    public:
        explicit Guest(int port) : m_process(fork()) {
            if (m_process != 0) return;
            // Nobody plays on when the test is ended from outside.
            prctl(PR_SET_PDEATHSIG, SIGTERM);
            setenv(kPort, std::to_string(port).c_str(), true);
            const std::string filter = std::string("--gtest_filter=FairMeetingTest.") +
                                       ::testing::UnitTest::GetInstance()->current_test_info()->name();
            execl("/proc/self/exe", "guest", filter.c_str(), nullptr);
            _exit(1);
        }
        Guest(const Guest&) = delete;
        Guest& operator=(const Guest&) = delete;
        ~Guest() {
            kill(m_process, SIGTERM);
            waitpid(m_process, nullptr, 0);
        }

    private:
        const pid_t m_process;
    };
    static constexpr const char* kPort = "CORVANE_FAIR_PORT";

    void Meet(int port) {
        const VRNClient_Value value = {VRNCLIENT_NUMBER, float(port), nullptr};
        VRNClient_SendEvent("Main", "onMeet", &value, 1);
        EXPECT_TRUE(RunUntil([] { return GetText("Fair.Players") == "Players: 2"; }));
    }
    /// Says one tone for a minute.
    void PlayAsGuest() {
        static volatile std::sig_atomic_t s_hasEnded = false;
        std::signal(SIGTERM, [](int) { s_hasEnded = true; });
        SetMicrophone(Testing::Tone(kVoice), 11025, 300);
        VRNClient_SetGraphicContainer(nullptr, 0, 0, 0, 0);
        Meet(std::atoi(std::getenv(kPort)));
        Testing::InputEvents(GetWindow()->GetSDLWindow()).Click(kWidth / 2, kHeight / 2);
        while (!s_hasEnded) {
            VRNClient_RunOneFrame();
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
    }
    /// Higher than all tones of the music.
    static constexpr double kVoice = 2500;
};

}  // namespace

TEST_F(FairTest, ShowsAllThatIsThere) {
    Run(2);
    Terrain& terrain = *GetScene()->GetTerrain();
    EXPECT_TRUE(RunUntil([&] { return terrain.GetLoadingProgress() == 1; }));
    StopTime();
    const Picture whole = Draw();
    EXPECT_EQ(CountChanges(Draw(), whole), 0);

    // What sectors hide from here can't be seen anyway.
    SceneSectorManager& sectors = *GetScene()->GetSectorManager();
    const SceneSectorPVS* visibleSectors = sectors.GetVisibleSectors(GetPlace("Camera"));
    ASSERT_TRUE(visibleSectors);
    EXPECT_FALSE(visibleSectors->IsSectorVisible(GetObject("Treasure")->GetSector()));
    sectors.SetPVSComputationArea({});
    EXPECT_EQ(CountChanges(Draw(), whole), 0);

    const auto hide = [](const char* tag) {
        return [tag](bool isHidden) { GetObject(tag)->SetStatus(Object::kStatusVisible, !isHidden); };
    };
    const struct {
        const char* name;
        std::function<void(bool)> hide;
    } kParts[] = {
        {"house", hide("House0")},
        {"film", hide("Screen")},
        {"mirror", hide("Mirror")},
        // It hangs behind the camera.
        {"what the mirror shows", hide("Balloon")},
        {"somebody who walks", hide("Guest1")},
        {"bird", hide("Gull")},
        {"liquid", hide("Water")},
        {"smoke", hide("Smoke")},
        {"shadows",
         [](bool) { GetObject("Sun")->GetLightAttributes()->flags ^= ObjectLightAttributes::kCastsShadows; }},
        {"grass",
         [&](bool isHidden) {
             terrain.GetVegetationLayers()[0].flags = isHidden * TerrainVegetationLayer::kHidden;
         }},
        {"interface",
         [](bool isHidden) {
             HUDTree::Get(GetGame().GetCurrentPlayer())
                 ->GetElements()
                 .FindByTag("Fair.Title")
                 ->SetFlag(HUDElement::kVisible, !isHidden);
         }},
        // It stays away.
        {"sea", [](bool) { GetScene()->GetOcean()->DestroyOcean(); }},
    };
    for (const auto& part : kParts) {
        part.hide(true);
        const Picture without = Draw();
        Save(without, std::string(".") + part.name);
        EXPECT_GT(CountChanges(without, whole), 40) << part.name;
        part.hide(false);
    }
}

TEST_F(FairTest, RepeatsItsFilmUntilTheButtonStopsIt) {
    EXPECT_TRUE(RunUntil([] { return GetFilmCursor() > 1; }));
    EXPECT_TRUE(RunUntil([] { return GetFilmCursor() < 1; }));
    PressFilmButton();
    const float cursor = GetFilmCursor();
    Run(1);
    EXPECT_EQ(GetFilmCursor(), cursor);
    EXPECT_FALSE(GetObject("Ball0")) << "the click was the button's";
    PressFilmButton();
    EXPECT_TRUE(RunUntil([&] { return GetFilmCursor() != cursor; }));
}

TEST_F(FairMeetingTest, IsAliveForTwoPlayers) {
    if (std::getenv(kPort)) return PlayAsGuest();
    const Testing::FreePort port;
    const Guest guest(port.GetNumber());
    Meet(port.GetNumber());

    bool hearsMusic = false;
    EXPECT_TRUE(RunUntil([&] {
        const Testing::Samples heard = Listen(0.3);
        hearsMusic |= Testing::GetLoudness(heard, 440) > 0.01;
        return Testing::GetLoudness(heard, kVoice) > 0.01;
    }));
    EXPECT_TRUE(hearsMusic);

    // The guest throws a ball, which comes to rest on the square. People find their way around the fountain.
    EXPECT_TRUE(RunUntil([] { return GetObject("Ball0"); }));
    const Vector3 before = GetPlace("Guest0"), fountain = GetPlace("Fountain");
    for (int i = 0; i < 5 * kFramesPerSecond; ++i) {
        VRNClient_RunOneFrame();
        EXPECT_GT(GetPlace("Guest0").DistTo(fountain), 1.2f);
    }
    EXPECT_GT(GetPlace("Guest0").DistTo(before), 0.5f);
    EXPECT_NEAR(GetPlace("Ball0").y, GetPlace("Square").y + 0.5f, 0.1f);

    // Below an orange sky, the sea of the film is violet.
    const Picture picture = ReadPixels();
    const Vector3 screen = GetPlace("Screen");
    EXPECT_GT(At(picture, screen + Vector3(1.5f, 1, 0)) >> 24, 0xC0u);
    EXPECT_LT(At(picture, screen + Vector3(0, -1, 0)) >> 24, 0x90u);
}

}  // namespace Corvane
