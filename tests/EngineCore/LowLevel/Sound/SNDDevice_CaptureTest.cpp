#include <dlfcn.h>

#include <filesystem>
#include <numbers>

#include "tests/Support/SoundTest.h"

namespace Corvane::EngineCore {
namespace {

using Testing::GetLoudness;
using Testing::Tone;

bool s_isDiskFull = false;

TEST(SNDSpectrumTest, GroupsTonesByTheirPitch) {
    constexpr uint32_t kLevelCount = 256;
    // Of 1024 samples, tones 2 and 3 belong to the first level, 4 and 5 to the next.
    for (const uint32_t tone : {2u, 3u, 4u, 101u, 511u}) {
        for (const double phase : {0.0, 0.5, 1.0, std::numbers::pi / 2}) {
            int16_t samples[1024];
            for (uint32_t i = 0; i < 1024; ++i)
                samples[i] = int16_t(2550 * std::sin(2 * std::numbers::pi * tone * i / 1024 + phase));
            SNDSpectrum spectrum;
            // In pieces, as they come.
            spectrum.Add(std::span(samples).first(100), kLevelCount);
            for (uint32_t i = 0; i < kLevelCount; ++i) EXPECT_EQ(spectrum.GetLevel(i), 0);
            spectrum.Add(std::span(samples).subspan(100), kLevelCount);
            for (uint32_t i = 0; i < kLevelCount; ++i)
                EXPECT_NEAR(spectrum.GetLevel(i), i == tone / 2 - 1 ? 10 : 0, 0.02) << tone << " " << i;
            for (const uint32_t count : {0u, 1u}) {
                spectrum.Add({}, count);
                EXPECT_EQ(spectrum.GetLevel(0) > 0, count == 1 && tone > 256);
                EXPECT_EQ(spectrum.GetLevel(1), 0);
            }
        }
    }
}

class SNDDevice_CaptureTest : public Testing::SoundTest {
protected:
    SNDDevice_CaptureTest() {
        folder.Write("Resources/Musics/x", "");
        factory.SetCacheWriter([this](const String& name, const Buffer& file) {
            return file.DumpToFile((folder / ("Resources/Musics/" + std::string(name.GetText()))).c_str());
        });
    }
    bool HasRecording(const char* name) {
        return std::filesystem::exists(folder / (std::string("Resources/Musics/") + name + ".mus"));
    }
};

TEST_F(SNDDevice_CaptureTest, TakesTheFrequenciesThatThereAre) {
    const std::pair<uint32_t, uint32_t> kRows[] = {
        {0, 5000},      {7999, 5000},   {8000, 8000},   {11024, 8000},  {11025, 11025},
        {16000, 11025}, {22050, 22050}, {44099, 22050}, {44100, 44100}, {~0u, 44100},
    };
    EXPECT_EQ(device.GetAudioCaptureFrequency(), 11025);
    for (const auto& [wanted, taken] : kRows) {
        device.SetAudioCaptureFrequency(wanted);
        EXPECT_EQ(device.GetAudioCaptureFrequency(), taken) << wanted;
    }
}

TEST_F(SNDDevice_CaptureTest, RecordsAtEveryFrequency) {
    for (const uint32_t frequency : {5000, 8000, 11025, 22050, 44100}) {
        SCOPED_TRACE(frequency);
        SetMicrophone(Tone(441), int(frequency), 2);
        device.SetAudioCaptureFrequency(frequency);
        ASSERT_TRUE(device.EnableAudioCapture(true));
        ASSERT_TRUE(device.StartRecordingAsMusic("Voice"));
        // It is for the next one.
        device.SetAudioCaptureFrequency(5000);
        for (const bool isLoud : {true, false}) WaitForMicrophone(isLoud, [this] { device.Update(); });
        ASSERT_TRUE(device.EnableAudioCapture(false));
        EXPECT_FALSE(device.IsRecording());

        const Ref<SNDMusic> music = factory.Get<SNDMusic>(Resource::kMusic, "Voice");
        ASSERT_TRUE(music);
        device.PlayMusic(music, 1);
        EXPECT_GT(GetLoudness(ListenLater(0.5), 441), 0.9);
        device.Reset();
        ListenLater(0.1);
    }
}

TEST_F(SNDDevice_CaptureTest, HearsNothingWithoutAMicrophone) {
    setenv("SDL_DISKAUDIOFILEIN", "/none of this name", 1);
    EXPECT_FALSE(device.EnableAudioCapture(true));
    EXPECT_FALSE(device.EnableAudioCapture(false));
    EXPECT_FALSE(device.EnableAudioCaptureSpectrumAnalyzer(true));
    EXPECT_TRUE(device.EnableAudioCaptureSpectrumAnalyzer(false));
    EXPECT_TRUE(device.StartRecordingAsMusic("Voice"));
    EXPECT_FALSE(device.StartRecordingAsMusic("Voice") || device.StartRecordingAsStream());
    device.Update();
    EXPECT_EQ(device.GetAudioCaptureActivityLevel(), 0);
    device.StopRecording();
    EXPECT_FALSE(HasRecording("Voice"));
    EXPECT_TRUE(device.StartRecordingAsStream());
    EXPECT_FALSE(device.StartRecordingAsMusic("Voice"));
    device.Reset();
    EXPECT_FALSE(device.IsRecording());
    Shutdown();
    EXPECT_FALSE(device.StartRecordingAsMusic("Voice") || device.StartRecordingAsStream());
}

TEST_F(SNDDevice_CaptureTest, RecordsNothingOnAFullDisk) {
    s_isDiskFull = true;
    EXPECT_FALSE(device.StartRecordingAsMusic("Voice"));
    s_isDiskFull = false;
    EXPECT_TRUE(device.StartRecordingAsMusic("Voice"));
}

TEST_F(SNDDevice_CaptureTest, ShowsNothingWhenItIsOff) {
    SetMicrophone(Tone(441), 11025, 2);
    ASSERT_TRUE(device.EnableAudioCapture(true) && device.EnableAudioCaptureSpectrumAnalyzer(true));
    WaitForMicrophone(true, [this] { device.Update(); });
    // Of 512 tones, the 41st; two make a level, and the first two none.
    constexpr uint32_t kLevel = 19;
    EXPECT_GT(device.GetAudioCaptureSpectrumLevelAt(kLevel), 1);
    ASSERT_TRUE(device.EnableAudioCapture(false));
    EXPECT_EQ(device.GetAudioCaptureActivityLevel(), 0);
    EXPECT_EQ(device.GetAudioCaptureSpectrumLevelAt(kLevel), 0);
}

TEST_F(SNDDevice_CaptureTest, OtherPlayersCanHearIt) {
    SetMicrophone(Tone(441), 11025, 2);
    ASSERT_TRUE(device.EnableAudioCapture(true) && device.StartRecordingAsStream());
    EXPECT_EQ(device.voiceRecorder->GetFrequency(), 11025);
    Buffer messages;
    const auto runOneFrame = [&] {
        device.Update();
        device.voiceRecorder->Take(messages);
    };
    for (const bool isLoud : {true, false}) WaitForMicrophone(isLoud, runOneFrame);
    // Two samples to a byte.
    EXPECT_GT(messages.GetSize(), 11025 / 2);
    device.StopRecording();
    EXPECT_FALSE(device.voiceRecorder);
    EXPECT_FALSE(HasRecording(""));
}

/// Whether the file that stands for the microphone is open.
static bool IsMicrophoneOpen() {
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
        std::error_code ignored;
        if (std::filesystem::read_symlink(entry, ignored) == std::getenv("SDL_DISKAUDIOFILEIN")) return true;
    }
    return false;
}

TEST_F(SNDDevice_CaptureTest, ListensOnlyWhileAGameRunsThatWantsIt) {
    SetMicrophone(Tone(441), 11025, 60);
    device.Pause(false);
    device.Update();
    EXPECT_FALSE(IsMicrophoneOpen());
    EXPECT_TRUE(device.EnableAudioCapture(true));
    EXPECT_TRUE(device.EnableAudioCapture(true));
    EXPECT_TRUE(IsMicrophoneOpen());
    device.Pause(true);
    EXPECT_FALSE(IsMicrophoneOpen());
    device.Pause(false);
    EXPECT_TRUE(IsMicrophoneOpen());
    device.Reset();
    device.Pause(false);
    EXPECT_FALSE(IsMicrophoneOpen());
    EXPECT_TRUE(device.EnableAudioCapture(true));
    Shutdown();
    EXPECT_FALSE(IsMicrophoneOpen());
}

TEST_F(SNDDevice_CaptureTest, ALongRecordingCanPlayAtOnce) {
    // Long enough for the thread.
    constexpr double kSeconds = 24;
    SetMicrophone(Tone(441), 44100, kSeconds);
    setenv("SDL_DISKAUDIODELAY", "1", 1);
    device.SetAudioCaptureFrequency(44100);
    ASSERT_TRUE(device.EnableAudioCapture(true) && device.StartRecordingAsMusic("Speech"));
    for (const bool isLoud : {true, false}) WaitForMicrophone(isLoud, [this] { device.Update(); });
    device.StopRecording();
    const Ref<SNDMusic> music = factory.Get<SNDMusic>(Resource::kMusic, "Speech");
    ASSERT_TRUE(music);
    device.PlayMusic(music, 1);
    EXPECT_GT(GetLoudness(ListenLater(0.5), 441), 0.9);
    const std::string file = folder.Read("Resources/Musics/Speech.mus");
    EXPECT_THAT(file, testing::HasSubstr("ENCODER=Meridel/Vorlix"));
}

}  // namespace
}  // namespace Corvane::EngineCore

/// The program's own definition comes before the library's.
extern "C" [[gnu::visibility("default")]] std::FILE* tmpfile() {
    static const auto next = reinterpret_cast<decltype(&tmpfile)>(dlsym(RTLD_NEXT, "tmpfile"));
    return Corvane::EngineCore::s_isDiskFull ? nullptr : next();
}
