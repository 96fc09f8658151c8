#include "EngineCore/LowLevel/Movie/MOVMovie.h"

#include "EngineCore/LowLevel/Core/FileManager.h"
#include "EngineCore/LowLevel/Core/Timer.h"
#include "EngineCore/LowLevel/Movie/MOVPlayer.h"
#include "tests/Support/MovieFiles.h"
#include "tests/Support/SoundTest.h"
#include "tests/Support/TextureTest.h"

namespace Corvane::EngineCore {
namespace {

using Testing::GetLoudness;
using Testing::MakeMovieFile;
using Testing::Movie;

constexpr uint32_t kBlack = 0x000000FF;

/// Each picture is a little brighter than the one before.
uint32_t GetGrey(int picture, int, int) {
    return uint32_t(40 + 20 * picture) * 0x010101;
}

class MOVMovieTest : public Testing::TextureTest, protected Testing::SoundOutput {
protected:
    MOVMovieTest() { SetCreator<MOVMovie>(Resource::kMovie); }

    void Write(const char* name, const Movie& movie) {
        folder.Write(GetPath(Resource::kMovie, name), MakeMovieFile(movie));
    }
    Ref<GFXMovie> Load(const char* name) { return factory.Get<GFXMovie>(Resource::kMovie, name); }
    Ref<GFXMovie> Load(const Movie& movie) {
        Write("Film", movie);
        return Load("Film");
    }

    /// Runs frames until the condition holds. False after twenty seconds.
    bool RunUntil(const std::function<bool()>& condition) {
        for (int i = 0; i < 20000; ++i) {
            player.Update();
            if (condition()) return true;
            Thread::Sleep(1);
        }
        return false;
    }
    uint32_t GetColor(GFXMovie& movie) { return Draw(movie.GetTexture(), 1, 1).At(0, 0); }
    uint32_t GetAlpha(GFXMovie& movie) { return Draw(movie.GetTexture(), 1, 1, kAlpha).At(0, 0) >> 24; }
    static bool HasEnded(const GFXMovie& movie) { return movie.GetPlaybackProgress() == 1; }

    SNDDevice sound;
    MOVPlayer player;
};

TEST_F(MOVMovieTest, PlaysToItsLastPictureAndFromTheStart) {
    const Ref<GFXMovie> movie = Load({.pictureCount = 10, .rate = 50, .color = GetGrey});
    ASSERT_TRUE(movie);
    EXPECT_EQ(GetColor(*movie), kBlack);
    for (int run = 0; run < 3; ++run) {
        uint32_t last = 0;
        ASSERT_TRUE(RunUntil([&] {
            const uint32_t color = GetColor(*movie) >> 24;
            // A film that begins anew at once shows its end until then, and nothing black.
            if (run == 2) {
                EXPECT_GT(color, 30u);
            } else {
                EXPECT_GE(color, last);
            }
            last = color;
            return HasEnded(*movie);
        }));
        EXPECT_NEAR(last, 40 + 20 * 9, 3);
        EXPECT_GE(movie->GetPlaybackCursor(), 0.2f);
        movie->Play();
        player.Update();
        EXPECT_TRUE(HasEnded(*movie));

        movie->Stop();
        EXPECT_EQ(movie->GetPlaybackProgress(), 0);
        EXPECT_EQ(movie->GetPlaybackCursor(), 0);
        if (run == 0) {
            player.Update();
            EXPECT_EQ(GetColor(*movie), kBlack);
        }
        movie->Play();
    }
}

TEST_F(MOVMovieTest, SurfacesHaveSidesOfPowersOfTwo) {
    const Ref<GFXMovie> movie = Load({.pictureCount = 3, .rate = 50, .color = GetGrey});
    ASSERT_TRUE(movie);
    ASSERT_TRUE(RunUntil([&] { return HasEnded(*movie); }));
    for (const char* when : {"at first", "after the context was lost"}) {
        EXPECT_EQ(movie->GetTexture()->GetWidth(), 64);
        EXPECT_EQ(movie->GetTexture()->GetHeight(), 64);
        EXPECT_EQ(movie->GetTextureScale(), Vector2(1, 47.5f / 64));
        const Testing::Picture picture = Draw(movie->GetTexture(), 4, 4);
        EXPECT_EQ(picture.At(3, 2), GetColor(*movie)) << when;
        EXPECT_EQ(picture.At(3, 3), kBlack) << when;
        device->HandleGraphicContextLoss();
    }
}

TEST_F(MOVMovieTest, PausesAloneAndWithTheGame) {
    const Ref<GFXMovie> movie = Load({.pictureCount = 200, .rate = 200, .color = GetGrey});
    for (bool isGame : {false, true}) {
        ASSERT_TRUE(
            RunUntil([&, start = movie->GetPlaybackCursor()] { return movie->GetPlaybackCursor() > start; }));
        isGame ? player.Pause(true) : movie->Pause();
        const float cursor = movie->GetPlaybackCursor();
        for (int i = 0; i < 30; ++i) {
            Thread::Sleep(1);
            player.Update();
        }
        EXPECT_EQ(movie->GetPlaybackCursor(), cursor);
        isGame ? player.Pause(false) : movie->Play();
    }
}

TEST_F(MOVMovieTest, AColorCanBeTransparent) {
    const Ref<GFXMovie> movie = Load({
        .pictureCount = 2,
        .color = [](int, int, int) { return 0x00FF00u; },
    });
    movie->SetTransparentColor(GFXColor::FromBytes(0, 250, 5, 10));
    ASSERT_TRUE(RunUntil([&] { return HasEnded(*movie); }));
    EXPECT_EQ(GetAlpha(*movie), 0u);
    movie->SetTransparentColor({});
    EXPECT_EQ(GetAlpha(*movie), 255u);
    movie->SetTransparentColor(GFXColor::FromBytes(0, 230, 0, 10));
    EXPECT_EQ(GetAlpha(*movie), 255u);
}

TEST_F(MOVMovieTest, IsThereAgainAfterALostContext) {
    const Ref<GFXMovie> movie = Load({.pictureCount = 2, .color = GetGrey});
    ASSERT_TRUE(RunUntil([&] { return HasEnded(*movie); }));
    const uint32_t color = GetColor(*movie);
    EXPECT_NE(color, kBlack);
    GFXDeviceObject::RestoreAll();
    EXPECT_EQ(GetColor(*movie), color);
}

TEST_F(MOVMovieTest, MayGoWhileItIsDecoded) {
    Write("Film",
          {.width = 320, .height = 240, .pictureCount = 20, .color = GetGrey, .sound = Testing::Tone(441)});
    for (int i = 0; i < 50; ++i) {
        const Ref<GFXMovie> movies[] = {Load("Film"),
                                        player.OpenMovieFile(GetPath(Resource::kMovie, "Film").c_str())};
        if (i % 3 == 0) movies[1]->Stop();
        Thread::Sleep(unsigned(i % 4));
        player.Update();
    }
}

TEST_F(MOVMovieTest, IsHeardWhileItIsSeen) {
    ASSERT_TRUE(sound.Init());
    const Ref<GFXMovie> movie = Load({
        .pictureCount = 100,
        .rate = 10,
        .color = GetGrey,
        .sound = Testing::Tone(441),
        .soundSeconds = 10,
    });
    ASSERT_TRUE(movie);
    const auto listen = [&] {
        player.Update();
        return GetLoudness(ListenLater(0.1), 441);
    };
    const auto waitForSound = [&] { return RunUntil([&] { return listen() > 0.45; }); };
    ASSERT_TRUE(RunUntil([&] { return listen(), movie->GetPlaybackCursor() > 0; }));
    EXPECT_EQ(listen(), 0);
    movie->GetTexture();
    EXPECT_TRUE(waitForSound());
    player.Pause(true);
    EXPECT_EQ(listen(), 0);
    player.Pause(false);
    EXPECT_TRUE(waitForSound());

    // The sound waits until somebody listens, and the pictures wait for the sound.
    const float cursor = movie->GetPlaybackCursor();
    Timer timer;
    RunUntil([&] { return timer.Update(), timer.GetElapsed() > 1.5f; });
    EXPECT_LT(movie->GetPlaybackCursor() - cursor, 1);
    EXPECT_TRUE(RunUntil([&] { return listen(), HasEnded(*movie); }));
    EXPECT_EQ(listen(), 0);
    movie->Stop();
    movie->Play();
    EXPECT_TRUE(waitForSound());
    movie->Stop();
    EXPECT_EQ(listen(), 0);

    // A device that hears nothing for long doesn't hold the film. From the start, there is sound again.
    movie->Play();
    EXPECT_TRUE(waitForSound());
    EXPECT_TRUE(RunUntil([&] { return HasEnded(*movie); }));
    EXPECT_EQ(listen(), 0);
    movie->Stop();
    movie->Play();
    EXPECT_TRUE(waitForSound());
    SoundOutput::Shutdown();
}

TEST_F(MOVMovieTest, IsHeardAgainWhenTheDeviceIsBack) {
    ASSERT_TRUE(sound.Init());
    const Ref<GFXMovie> movie = Load({
        .pictureCount = 40,
        .rate = 5,
        .color = GetGrey,
        .sound = [](double time) { return Testing::Tone(time < 1 ? 441 : 882)(time); },
        .soundSeconds = 8,
    });
    ASSERT_TRUE(movie);
    movie->GetTexture();
    EXPECT_TRUE(RunUntil([&] { return GetLoudness(ListenLater(0.1), 441) > 0.45; }));
    EXPECT_TRUE(RunUntil([&] { return movie->GetPlaybackCursor() > 2; }));
    EXPECT_TRUE(RunUntil([&] {
        const Testing::Samples samples = ListenLater(0.1);
        EXPECT_LT(GetLoudness(samples, 441), 0.1) << "the sound of earlier pictures";
        return GetLoudness(samples, 882) > 0.45;
    }));
    EXPECT_GT(movie->GetPlaybackCursor(), 2);
    SoundOutput::Shutdown();
}

TEST_F(MOVMovieTest, LatePicturesLeaveNoGapsInTheSound) {
    folder.Write("late.ogg", MakeMovieFile({
                                 .pictureCount = 200,
                                 .rate = 50,
                                 .color = GetGrey,
                                 .sound = [](double) { return 0.5; },
                                 .soundSeconds = 4,
                             }));
    MOVStream stream;
    ASSERT_TRUE(stream.GetFile().OpenForLoad((folder / "late.ogg").c_str(), true, "", true));
    ASSERT_TRUE(stream.Begin(true));
    MOVStream::Picture picture;
    int shownCount = 0;
    for (int i = 0; i < 9; ++i) {
        // Pictures take so long that they are always late.
        ASSERT_TRUE(stream.DecodeNext());
        shownCount += stream.Take(60, picture);
        std::vector<float> samples(uint32_t(stream.GetSoundFrequency() * 0.4));
        ASSERT_TRUE(stream.ReadSound(0, samples.data(), uint32_t(samples.size())));
        EXPECT_EQ(std::count(samples.begin(), samples.end(), 0.0f), 0) << i;
    }
    EXPECT_EQ(shownCount, 2) << "some are shown, but not each";
    while (stream.DecodeNext()) stream.Take(60, picture);
    EXPECT_NEAR(picture.start, 199 / 50.0, 1e-6) << "as the last one is";
}

/// A film that arrives in pieces. At first, there is nothing.
struct Download {
    std::string content;
    std::atomic<bool> hasBegun = false;
    std::atomic<uint32_t> given = 0;

    static bool Open(String&, Buffer* data, float* progress, uint32_t&, uint32_t& size, void* owner) {
        auto& self = *static_cast<Download*>(owner);
        size = uint32_t(self.content.size());
        const uint32_t count = self.hasBegun.exchange(true) ? std::min(size / 10, size - self.given) : 0;
        data->AddData(count, self.content.data() + self.given);
        self.given += count;
        *progress = float(self.given) / float(size);
        return true;
    }
};

TEST_F(MOVMovieTest, PlaysWhileItArrives) {
    FileManager manager;
    Download download = {MakeMovieFile({.pictureCount = 10, .rate = 100, .color = GetGrey})};
    File::SetOpenCacheFileCallback(Download::Open, &download);
    Ref<GFXMovie> movie = Load("Film");
    EXPECT_TRUE(movie);
    if (movie) {
        EXPECT_TRUE(RunUntil([&] { return HasEnded(*movie); }));
        EXPECT_EQ(movie->GetBufferingProgress(), 1);
        EXPECT_NEAR(GetColor(*movie) >> 24, 40 + 20 * 9, 3);
    }
    movie = nullptr;
    File::SetOpenCacheFileCallback(nullptr, nullptr);
}

TEST_F(MOVMovieTest, OpensFilesAndTellsWhyNot) {
    const Movie film = {.pictureCount = 2, .color = GetGrey};
    folder.Write("Films/One.OGG", MakeMovieFile(film));
    folder.Write("Damaged.ogg", "no film");
    log.Take();
    EXPECT_TRUE(player.OpenMovieFile("Films/One.OGG"));
    EXPECT_FALSE(player.OpenMovieFile("ogg"));
    EXPECT_THAT(log.Take(), testing::IsEmpty());
    EXPECT_FALSE(player.OpenMovieFile("film.avi"));
    EXPECT_FALSE(player.OpenMovieFile("Damaged.ogg"));
    EXPECT_FALSE(player.OpenMovieFile("Missing.ogg"));
    using testing::Pair;
    EXPECT_THAT(log.Take(), testing::ElementsAre(
                                Pair(3, "Error while opening movie 'film.avi' : unsupported file extension."),
                                Pair(3, "Error while opening movie 'Damaged.ogg'"),
                                Pair(3, "Error while opening movie 'Missing.ogg'")));

    // One that plays in the game already begins anew on the whole screen.
    const Ref<GFXMovie> movie = Load(film);
    ASSERT_TRUE(RunUntil([&] { return HasEnded(*movie); }));
    const Ref<Resource> overlay = player.PlayOverlayMovie("Film", false);
    EXPECT_EQ(overlay.Get(), movie.Get());
    EXPECT_FALSE(player.HasOverlayMovieEnded(overlay));
    EXPECT_TRUE(RunUntil([&] { return player.HasOverlayMovieEnded(overlay); }));
    player.StopOverlayMovie(overlay);
    EXPECT_FALSE(player.PlayOverlayMovie("Missing", false));
}

}  // namespace
}  // namespace Corvane::EngineCore
