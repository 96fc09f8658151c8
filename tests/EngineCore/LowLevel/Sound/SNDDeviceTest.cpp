#include "EngineCore/LowLevel/Sound/SNDDevice.h"

#include <SDL.h>
#include <sndfile.h>

#include "EngineCore/LowLevel/Sound/SNDOggSource.h"
#include "tests/Support/SoundTest.h"

namespace Corvane::EngineCore {
namespace {

using testing::Each;
using Testing::GetLoudness;
using Testing::GetSharpestBend;
using Testing::MakeOgg;
using Testing::MakeOther;
using Testing::MakeWav;
using Testing::Samples;
using Testing::Tone;

constexpr double kPitch = 441;
constexpr int kSmooth = 600;
/// A tone begins all at once.
constexpr int kBeginning = 2100;

class SNDDeviceTest : public Testing::SoundTest {
protected:
    const Ref<SNDSound> tone = LoadSound("Tone", MakeWav(Tone(kPitch)));
};

TEST_F(SNDDeviceTest, PlaysWhatIsInTheFile) {
    const std::pair<const char*, std::string> kFiles[] = {
        {"WAV", MakeWav(Tone(kPitch))},
        {"WAV, stereo, 44100 Hz", MakeWav(Tone(kPitch), 44100, 2)},
        {"WAV, 8000 Hz", MakeWav(Tone(kPitch), 8000)},
        {"Ogg", MakeOgg(Tone(kPitch))},
        {"Ogg, stereo, 44100 Hz", MakeOgg(Tone(kPitch), 44100, 2)},
        {"FLAC", MakeOther(SF_FORMAT_FLAC | SF_FORMAT_PCM_16, Tone(kPitch))},
        {"MP3", MakeOther(SF_FORMAT_MPEG | SF_FORMAT_MPEG_LAYER_III, Tone(kPitch))},
    };
    for (const auto& [name, content] : kFiles) {
        SCOPED_TRACE(name);
        const bool isForSounds = content.starts_with("RIFF") || content.starts_with("OggS");
        const Ref<SNDSound> sound = LoadSound(name, content);
        const Ref<SNDMusic> music = LoadMusic(name, content);
        ASSERT_EQ(bool(sound), isForSounds);
        ASSERT_TRUE(music);
        EXPECT_NEAR(music->GetLength(), 1, 0.001);
        for (bool isMusic : {false, true}) {
            if (!isMusic && !isForSounds) continue;
            const SNDDevice::Channel channel =
                isMusic ? device.PlayMusic(music, 1) : device.PlaySound(sound, 1, false);
            EXPECT_LT(GetSharpestBend(Listen(0.3)), kBeginning);
            const Samples samples = Listen(0.5);
            EXPECT_LT(GetSharpestBend(samples), kSmooth);
            EXPECT_NEAR(GetLoudness(samples, kPitch), 0.5, 0.02);
            EXPECT_LT(GetLoudness(samples, kPitch * 1.02), 0.1);
            // A sound ends by itself, a music begins anew without a gap.
            const Samples end = Listen(0.6);
            if (isMusic) {
                EXPECT_LT(GetSharpestBend(end), kSmooth * 1.2);
            }
            EXPECT_EQ(channel->IsPlaying(), isMusic);
            channel->Stop();
            EXPECT_LT(GetSharpestBend(Listen(0.3)), kSmooth);
            EXPECT_THAT(Listen(0.2), Each(0));
        }
    }
}

TEST_F(SNDDeviceTest, ChangesWithoutClicks) {
    const SNDDevice::Channel channel = device.PlaySound(tone, 0.2f, true);
    const auto expectLoudness = [&](double loudness) {
        EXPECT_LT(GetSharpestBend(Listen(0.3)), kSmooth);
        EXPECT_NEAR(GetLoudness(Listen(0.5), kPitch), loudness, 0.01);
    };
    expectLoudness(0.1);
    channel->volume = 1;
    expectLoudness(0.5);
    device.SetVolumes(1, 0.5f, 1);
    expectLoudness(0.25);
    device.SetGameVolume(0);
    expectLoudness(0);
    device.SetGameVolume(1);
    expectLoudness(0.25);
    channel->SetPaused(true);
    expectLoudness(0);
    const float progress = channel->GetProgress();
    EXPECT_TRUE(channel->IsPaused() && channel->IsPlaying());
    Listen(0.3);
    EXPECT_EQ(channel->GetProgress(), progress);
    channel->SetPaused(false);
    expectLoudness(0.25);
    channel->volume = std::nanf("");
    expectLoudness(0);
    device.Reset();
    EXPECT_FALSE(channel->IsPlaying());
}

TEST_F(SNDDeviceTest, SoundsChangeTheirPitch) {
    const SNDDevice::Channel channel = device.PlaySound(tone, 1, true);
    // What is no pitch changes nothing.
    for (const float pitch : {1.5f, 0.5f, 3.0f, 0.0f, -1.0f, std::nanf(""), 1.0f}) {
        channel->SetPitch(pitch);
        EXPECT_LT(GetSharpestBend(Listen(0.3)), kSmooth * 9) << pitch;
        EXPECT_NEAR(GetLoudness(Listen(0.5), kPitch * (pitch > 0 ? pitch : 3)), 0.5, 0.01) << pitch;
    }
    channel->SetLooping(false);
    channel->SetPitch(1e9f);
    ListenLater(0.1);
    EXPECT_FALSE(channel->IsPlaying());
}

TEST_F(SNDDeviceTest, PitchesGlide) {
    const std::unique_ptr<SNDSource> engine = tone->CreateSource();
    int16_t samples[SNDSource::kBlock];
    const auto read = [&](float speed) {
        engine->speed = speed;
        engine->Read(samples, SNDSource::kBlock);
        return engine->GetProgress() * SNDSource::kFrequency / SNDSource::kBlock;
    };
    // It begins at its own.
    EXPECT_NEAR(read(2), 2, 0.01);
    EXPECT_NEAR(read(4), 2 + 3, 0.01);
    EXPECT_NEAR(read(4), 2 + 3 + 4, 0.01);
    // So does one that isn't heard: the layers of a music stay together.
    const std::unique_ptr<SNDSource> layer = tone->CreateSource();
    for (float speed : {2, 4, 4}) {
        layer->speed = speed;
        layer->Skip(SNDSource::kBlock);
    }
    EXPECT_NEAR(layer->GetProgress(), engine->GetProgress(), 0.0001);
    // What begins anew doesn't glide.
    engine->SetProgress(0);
    EXPECT_NEAR(read(2), 2, 0.01);
}

TEST_F(SNDDeviceTest, GoesOnFromAnotherPlace) {
    // The pitch tells the place.
    const auto wave = [](double time) { return Tone(time < 0.5 ? kPitch : 2 * kPitch)(time); };
    const std::string ogg = MakeOgg(wave);
    const Ref<SNDSound> sound = LoadSound("Sound", ogg);
    const Ref<SNDMusic> music = LoadMusic("Music", ogg);
    const Ref<SNDMusic> other = LoadMusic("Other", MakeOther(SF_FORMAT_FLAC | SF_FORMAT_PCM_16, wave));
    EXPECT_NEAR(sound->GetLength(), 1, 0.001);
    for (int kind = 0; kind < 3; ++kind) {
        SCOPED_TRACE(kind);
        const SNDDevice::Channel channel =
            kind == 0 ? device.PlaySound(sound, 1, true) : device.PlayMusic(kind == 1 ? music : other, 1);
        Listen(0.3);
        for (const bool isPaused : {false, true}) {
            for (const auto& [progress, pitch] : {std::pair(0.55f, 2 * kPitch), std::pair(0.05f, kPitch)}) {
                channel->SetPaused(isPaused);
                if (isPaused) ListenLater(0.1);
                channel->SetProgress(progress);
                EXPECT_EQ(channel->GetProgress(), progress);
                channel->SetPaused(false);
                EXPECT_LT(GetSharpestBend(Listen(0.2)), kSmooth * 4);
                EXPECT_NEAR(GetLoudness(Listen(0.2), pitch), 0.5, 0.01);
            }
        }
        channel->Stop();
        ListenLater(0.1);
    }
}

/// Nothing is lost where the pieces meet that are decoded, nor at the end, where the last may be a whole one.
TEST_F(SNDDeviceTest, MusicsAreAsLongAsTheirFiles) {
    for (const int frequency : {8000, 11025, 22050, 44100, 48000}) {
        for (const int length : {512, 1024, 3 * frequency + 1}) {
            SCOPED_TRACE(testing::Message() << length << " samples at " << frequency);
            const double seconds = double(length) / frequency;
            const auto source =
                LoadMusic("Music", MakeWav(Tone(kPitch), frequency, 1, seconds))->CreateSource();
            Samples samples(4 * SNDSource::kFrequency);
            EXPECT_NEAR(source->Read(samples.data(), uint32_t(samples.size())),
                        seconds * SNDSource::kFrequency, 1);
            EXPECT_EQ(source->Read(samples.data(), uint32_t(samples.size())), 0u);
        }
    }
}

TEST_F(SNDDeviceTest, PlaysMusicsThatDoNotSayTheirLength) {
    std::string file = MakeOther(SF_FORMAT_FLAC | SF_FORMAT_PCM_16, Tone(kPitch));
    // 36 bits count the samples.
    file[21] = char(file[21] & 0xF0);
    file.replace(22, 4, 4, '\0');
    const Ref<SNDMusic> music = LoadMusic("Music", file);
    ASSERT_TRUE(music);
    EXPECT_EQ(music->GetLength(), 0);
    const SNDDevice::Channel channel = device.PlayMusic(music, 1);
    channel->SetProgress(1);
    // It begins anew, too.
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(GetLoudness(ListenLater(0.5), kPitch), 0.5, 0.02);
    EXPECT_EQ(channel->GetProgress(), 0);
}

TEST_F(SNDDeviceTest, SoundsFadeWithTheirDistance) {
    device.SetListener({10, 0, 0});
    struct Row {
        SNDChannel::Placement placement;
        double share;
    };
    const Row rows[] = {
        {{{10, 0, 0}, 1, 1}, 1},    {{{10.5f, 0, 0}, 1, 1}, 1}, {{{12, 0, 0}, 1, 1}, 0.5},
        {{{10, 4, 0}, 1, 1}, 0.25}, {{{10, 0, -4}, 1, 2}, 0.5}, {{{10, 0, -4}, 0.5f, 2}, 2 / 3.0},
        {{{90, 0, 0}, 0, 1}, 1},    {{{90, 0, 0}, -1, 1}, 1},   {{{90, 0, 0}, 1, -5}, 1},
    };
    const SNDDevice::Channel channel = device.PlaySound(tone, 1, true, rows[0].placement);
    Listen(0.3);
    for (const Row& row : rows) {
        SCOPED_TRACE(&row - rows);
        channel->placement = row.placement;
        EXPECT_LT(GetSharpestBend(Listen(0.3)), kSmooth);
        EXPECT_NEAR(GetLoudness(Listen(0.3), kPitch), row.share / 2, 0.01);
    }
    channel->placement = rows[2].placement;
    device.SetListener({12, 0, 0});
    EXPECT_NEAR(GetLoudness(ListenLater(0.3), kPitch), 0.5, 0.01);
    // The next game may have no camera.
    device.Reset();
    device.PlaySound(tone, 1, true, {{}, 1, 1});
    EXPECT_NEAR(GetLoudness(ListenLater(0.3), kPitch), 0.5, 0.01);
}

TEST_F(SNDDeviceTest, ASoundMayEndInTheMiddleOfAWave) {
    const auto wave = [](double time) { return std::min(time * 40, 0.8); };
    const Ref<SNDSound> cut = LoadSound("Cut", MakeWav(wave, 22050, 1, 0.1));
    device.PlaySound(cut, 1, false);
    const Samples samples = Listen(0.5);
    EXPECT_EQ(*std::max_element(samples.begin(), samples.end()), 26214);
    EXPECT_LT(GetSharpestBend(samples), 2000);
    EXPECT_EQ(samples.back(), 0);
}

TEST_F(SNDDeviceTest, AShortSoundIsAsLoudAsALongOne) {
    const Ref<SNDSound> tick = LoadSound("Tick", MakeWav([](double) { return 0.9; }, 22050, 1, 0.002));
    device.PlaySound(tick, 1, false);
    const Samples samples = Listen(0.5);
    EXPECT_EQ(*std::max_element(samples.begin(), samples.end()), 29490);
}

TEST_F(SNDDeviceTest, SoundsRepeatWithoutClicks) {
    for (const auto& make : {MakeWav, MakeOgg}) {
        for (int frequency : {8000, 22050, 32000, 44100, 48000}) {
            SCOPED_TRACE(frequency);
            const Ref<SNDSound> sound = LoadSound("Loop", make(Tone(kPitch), frequency, 2, 1));
            const SNDDevice::Channel channel = device.PlaySound(sound, 1, true);
            const Samples samples = ListenLater(2);
            EXPECT_LT(GetSharpestBend(samples), kSmooth);
            EXPECT_NEAR(GetLoudness(samples, kPitch), 0.5, 0.01);
            channel->Stop();
            ListenLater(0.1);
        }
    }
}

TEST_F(SNDDeviceTest, ASoundThatIsNotDecodedYetIsHeardFromItsBeginning) {
    const auto play = [this](const SNDSound* sound) {
        device.PlaySound(sound, 1, false);
        Samples samples;
        do samples = Listen(0.05);
        while (samples.back() == 0);
        samples.erase(samples.begin(), std::find_if(samples.begin(), samples.end(), [](int s) { return s; }));
        device.Reset();
        ListenLater(0.1);
        return samples;
    };
    const std::string file = MakeOgg(Tone(kPitch), 44100, 2, 5);
    const Samples whole = play(LoadSound("Whole", file));
    folder.Write(GetPath(Resource::kSound, "Early"), file);
    const Samples early = play(factory.Get<SNDSound>(Resource::kSound, "Early"));
    const size_t count = std::min(whole.size(), early.size());
    EXPECT_EQ(Samples(whole.begin(), whole.begin() + count), Samples(early.begin(), early.begin() + count));
}

TEST_F(SNDDeviceTest, HighNotesDontComeBackAsLowOnes) {
    const Ref<SNDMusic> music = LoadMusic("High", MakeOgg(Tone(14000), 44100));
    device.PlayMusic(music, 1);
    EXPECT_LT(GetLoudness(ListenLater(0.5), 22050 - 14000), 0.005);
    device.Reset();
    device.PlaySound(LoadSound("High", MakeWav(Tone(14000), 44100)), 1, true);
    EXPECT_LT(GetLoudness(ListenLater(0.5), 22050 - 14000), 0.005);
}

TEST_F(SNDDeviceTest, PlaysAsManySoundsAsItCan) {
    SNDDevice::Channel last;
    for (uint32_t i = 0; i < SNDDevice::kMaxSounds; ++i) {
        last = device.PlaySound(tone, 0.02f, true);
        ASSERT_TRUE(last);
    }
    EXPECT_FALSE(device.PlaySound(tone, 1, false));
    EXPECT_NEAR(GetLoudness(ListenLater(0.3), kPitch), 0.31, 0.1);
    EXPECT_TRUE(device.PlayMusic(LoadMusic("Music", MakeWav(Tone(300))), 1));
    last->Stop();
    EXPECT_TRUE(device.PlaySound(tone, 1, false));
    EXPECT_FALSE(device.PlaySound(nullptr, 1, false));
    EXPECT_FALSE(device.PlayMusic(nullptr, 1));

    // The quietest of the least important ones makes room.
    device.Reset();
    std::vector<SNDDevice::Channel> channels;
    for (uint32_t i = 0; i < SNDDevice::kMaxSounds; ++i)
        channels.push_back(device.PlaySound(tone, i == 7 ? 0.01f : 0.02f, false, {}, i < 5 ? 0.8f : 0.3f));
    EXPECT_FALSE(device.PlaySound(tone, 1, false, {}, 0.3f));
    EXPECT_TRUE(channels[7]->IsPlaying());
    EXPECT_TRUE(device.PlaySound(tone, 1, false, {}, 0.4f));
    for (uint32_t i = 0; i < SNDDevice::kMaxSounds; ++i) EXPECT_EQ(channels[i]->IsPlaying(), i != 7) << i;

    // A loop only falls silent, and is heard again afterwards.
    device.Reset();
    const SNDDevice::Channel loop = device.PlaySound(tone, 1, true, {}, 0.3f);
    SNDDevice::Channel layer;
    for (uint32_t i = 1; i < SNDDevice::kMaxSounds; ++i) layer = device.PlaySound(tone, 0, true);
    ListenLater(0.3);
    const SNDDevice::Channel shot = device.PlaySound(tone, 0, true);
    EXPECT_TRUE(loop->IsPlaying());
    EXPECT_LT(GetSharpestBend(Listen(0.3)), kSmooth);
    EXPECT_THAT(Listen(0.3), Each(0));
    shot->Stop();
    EXPECT_LT(GetSharpestBend(Listen(0.3)), kSmooth);
    EXPECT_NEAR(GetLoudness(ListenLater(0.3), kPitch), 0.5, 0.02);
    // Two layers of a music are still together.
    EXPECT_NEAR(std::remainder(loop->GetProgress() - layer->GetProgress(), 1), 0, 0.1);
    // One that begins without room is heard later, too.
    const SNDDevice::Channel late = device.PlaySound(tone, 1, true, {}, 0.2f);
    ASSERT_TRUE(late);
    loop->volume = 0;
    ListenLater(0.3);
    EXPECT_THAT(Listen(0.3), Each(0));
    loop->Stop();
    EXPECT_LT(GetSharpestBend(Listen(0.3)), kBeginning);
    EXPECT_NEAR(GetLoudness(ListenLater(0.3), kPitch), 0.5, 0.02);

    // Of equal loops, one that is much louder is heard. Others don't take turns.
    device.Reset();
    SNDDevice::Channel nearest;
    for (uint32_t i = 0; i <= SNDDevice::kMaxSounds; ++i) nearest = device.PlaySound(tone, 0.02f, true);
    for (const float volume : {0.03f, 0.05f, 0.015f}) {
        nearest->volume = volume;
        device.Update();
        EXPECT_EQ(nearest->isWaiting, volume == 0.03f) << volume;
    }
    // One that is paused makes none silent.
    const SNDDevice::Channel paused = device.PlaySound(tone, 1, true);
    for (const bool isPaused : {true, false}) {
        paused->SetPaused(isPaused);
        device.Update();
        EXPECT_EQ(paused->isWaiting, isPaused);
    }

    // Sounds of a single frame, by the thousands.
    device.Reset();
    for (int i = 0; i < 10000; ++i) device.PlaySound(tone, 1, true)->Stop();
    EXPECT_THAT(ListenLater(0.1), Each(0));
}

TEST_F(SNDDeviceTest, PlaysWhatIsNoResource) {
    const std::string file = MakeOgg(Tone(kPitch));
    const auto content = std::make_shared<Buffer>();
    content->AddData(uint32_t(file.size()), file.data());
    for (uint32_t i = 0; i < SNDDevice::kMaxSounds; ++i) device.PlaySound(tone, 0, true);
    const SNDDevice::Channel channel = device.PlaySource(SNDOggSource::Create(content), 1);
    ASSERT_TRUE(channel);
    device.PlayMusic(LoadMusic("Music", MakeWav(Tone(300))), 0);
    device.SetVolumes(1, 0.5f, 1);
    EXPECT_NEAR(GetLoudness(ListenLater(0.3), kPitch), 0.25, 0.01);
    ListenLater(0.6);
    device.Update();
    EXPECT_FALSE(channel->IsPlaying());
    EXPECT_FALSE(device.PlaySource(nullptr, 1));
}

TEST_F(SNDDeviceTest, ResourcesMayGoBeforeAndAfterTheDevice) {
    const auto loadMusic = [this] { return LoadMusic("Music", MakeOgg(Tone(kPitch), 44100)); };
    Ref<SNDSound> sound = LoadSound("Sound", MakeWav(Tone(kPitch)));
    Ref<SNDMusic> music = loadMusic();
    const SNDDevice::Channel channels[] = {device.PlaySound(sound, 1, true), device.PlayMusic(music, 1)};
    Listen(0.4);
    sound = nullptr;
    music = nullptr;
    for (const SNDDevice::Channel& channel : channels) EXPECT_FALSE(channel->IsPlaying());
    EXPECT_LT(GetSharpestBend(Listen(0.3)), kSmooth * 2);
    EXPECT_THAT(Listen(0.2), Each(0));

    // Those that hold a channel may outlive them all.
    music = loadMusic();
    const SNDDevice::Channel others[] = {device.PlaySound(tone, 1, true), device.PlayMusic(music, 1)};
    Listen(0.2);
    Shutdown();
    for (const SNDDevice::Channel& channel : others) {
        EXPECT_FALSE(channel->IsPlaying());
        channel->SetLooping(false);
    }
    EXPECT_FALSE(device.PlaySound(tone, 1, true));
    EXPECT_FALSE(device.PlayMusic(music, 1));
}

TEST_F(SNDDeviceTest, IsSilentWithoutASoundCard) {
    Shutdown();
    log.Take();
    SetVariable("SDL_AUDIODRIVER", "none of this name");
    EXPECT_FALSE(device.Init());
    EXPECT_THAT(log.Take(), testing::ElementsAre(testing::Pair(0, testing::StartsWith("No sound: "))));
    EXPECT_FALSE(device.PlaySound(tone, 1, true));
    const Ref<SNDSound> silent = LoadSound("Silent", MakeWav(Tone(kPitch)));
    EXPECT_TRUE(silent);
    device.Update();
    // Somebody plugs one in.
    setenv("SDL_AUDIODRIVER", "disk", 1);
    EXPECT_TRUE(device.Init());
    EXPECT_TRUE(device.Init());
    EXPECT_TRUE(LoadSound("Later", MakeWav(Tone(kPitch))));
    EXPECT_TRUE(device.PlaySound(tone, 1, true));
    EXPECT_FALSE(device.PlaySound(silent, 1, true));
}

/// Changes a byte of the code books, in a file that is otherwise sound.
static std::string BreakOgg(std::string file, size_t position) {
    file[file.find("\5vorbis") + position] ^= 0x10;
    Testing::UpdateCheckSums(file);
    return file;
}

TEST_F(SNDDeviceTest, SurvivesBrokenCodeBooks) {
    const std::string file = MakeOgg(Tone(kPitch));
    for (size_t position = 20; position < 2000; position += 60) {
        const std::string content = BreakOgg(file, position);
        device.PlaySound(LoadSound("Broken", content), 1, true);
        const Ref<SNDMusic> music = LoadMusic("Broken", content);
        for (const float progress : {0.0f, 0.5f}) {
            const SNDDevice::Channel channel = device.PlayMusic(music, 1);
            if (channel && progress > 0) channel->SetProgress(progress);
            Listen(0.1);
        }
    }
}

TEST_F(SNDDeviceTest, RefusesDamagedFiles) {
    // A sample a second: the next block would be an hour.
    std::string slow = MakeOgg(Tone(kPitch));
    slow.replace(slow.find("\1vorbis") + 12, 4, "\1\0\0\0", 4);
    Testing::UpdateCheckSums(slow);
    for (const std::string& content :
         {std::string("no sound at all"), std::string(5000, '\0'), std::string("OggS"), std::string("RIFF"),
          MakeWav(Tone(kPitch), 22050, 1, 0), MakeWav(Tone(kPitch)).substr(0, 40),
          MakeWav(Tone(10), 90, 1, 500), slow}) {
        EXPECT_FALSE(LoadSound("Damaged", content));
        EXPECT_FALSE(LoadMusic("Damaged", content));
    }
    // What is there of a truncated or scratched file may be heard, and does no harm.
    for (const std::string& whole : {MakeOgg(Tone(kPitch)), MakeWav(Tone(kPitch))}) {
        for (size_t i = 1; i < 30; ++i) {
            std::string scratched = whole;
            for (size_t j = i * 7; j < whole.size(); j += whole.size() / i)
                scratched[j] = char(scratched[j] ^ 0x55);
            for (const std::string& content : {whole.substr(0, whole.size() * i / 30), scratched}) {
                const Ref<SNDSound> sound = LoadSound("Damaged", content);
                const Ref<SNDMusic> music = LoadMusic("Damaged", content);
                device.PlaySound(sound, 1, true);
                device.PlayMusic(music, 1);
                Listen(0.05);
            }
        }
    }
}

TEST_F(SNDDeviceTest, SharesNothingWithAHost) {
    device.PlaySound(tone, 1, true);
    SetVariable("SDL_DISKAUDIOFILE", folder / "host");
    ASSERT_EQ(SDL_InitSubSystem(SDL_INIT_AUDIO), 0);
    SDL_AudioSpec format = {};
    format.freq = 44100;
    format.format = AUDIO_F32SYS;
    format.channels = 2;
    ASSERT_EQ(SDL_OpenAudio(&format, nullptr), 0);
    EXPECT_NEAR(GetLoudness(ListenLater(0.5), kPitch), 0.5, 0.01);
    SDL_CloseAudio();
    SDL_QuitSubSystem(SDL_INIT_AUDIO);
    EXPECT_NEAR(GetLoudness(ListenLater(0.5), kPitch), 0.5, 0.01);
}

TEST_F(SNDDeviceTest, WarnsOfBigSounds) {
    for (int extra : {0, 1}) {
        std::string content = MakeWav(Tone(kPitch), 22050, 1, 2);
        content.resize(102400 + extra);
        log.Take();
        EXPECT_TRUE(LoadSound("Big", content));
        const std::vector<Testing::LogCapture::Line> kWarning = {
            {3, "Loading a big sound file : 'Big' (102401 bytes)"}};
        EXPECT_EQ(log.Take(), extra ? kWarning : std::vector<Testing::LogCapture::Line>());
    }
}

}  // namespace
}  // namespace Corvane::EngineCore
