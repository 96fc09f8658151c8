#include "EngineCore/LowLevel/Movie/MOVDecoder.h"

#include <gmock/gmock.h>

#include "tests/Support/MovieFiles.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {
namespace {

using Progress = MOVDecoder::Progress;
using Testing::MakeMovieFile;
using Testing::Movie;

class MOVDecoderTest : public testing::Test {
protected:
    /// Null when the file is refused.
    std::unique_ptr<MOVDecoder> Open(const std::string& content) {
        folder.Write("film.ogg", content);
        file = std::make_unique<MOVFile>();
        EXPECT_TRUE(file->file.OpenForLoad((folder / "film.ogg").c_str()));
        auto decoder = std::unique_ptr<MOVDecoder>(new MOVDecoder(*file, true));
        return decoder->ReadHeaders() == Progress::kDone ? std::move(decoder) : nullptr;
    }

    const Testing::TemporaryFolder folder;
    std::unique_ptr<MOVFile> file;
};

/// White, black and four pure colours, in blocks that fit the coarsest colours.
uint32_t GetTestColor(int picture, int x, int y) {
    constexpr uint32_t kColors[] = {0xFFFFFF, 0x000000, 0x00FF00, 0xFF0000, 0x0000FF, 0x808080};
    return kColors[(x / 16 + y / 16 * 4 + picture) % 6];
}

TEST_F(MOVDecoderTest, ShowsEveryPictureAsItWasMade) {
    const Movie movies[] = {
        {.color = GetTestColor},
        {.format = TH_PF_422, .color = GetTestColor},
        {.format = TH_PF_444, .color = GetTestColor},
        {.width = 73, .height = 41, .rate = 60, .format = TH_PF_444, .color = GetTestColor},
        {.width = 50, .height = 34, .rate = 1, .left = 6, .top = 4, .color = GetTestColor},
        {.width = 1, .height = 1, .pictureCount = 1, .color = GetTestColor},
    };
    for (const Movie& movie : movies) {
        SCOPED_TRACE(&movie - movies);
        const auto decoder = Open(MakeMovieFile(movie));
        ASSERT_TRUE(decoder);
        ASSERT_EQ(decoder->GetWidth(), movie.width);
        ASSERT_EQ(decoder->GetHeight(), movie.height);
        EXPECT_EQ(decoder->GetSoundFrequency(), 0);
        std::vector<uint8_t> texels(size_t(movie.width) * movie.height * 4);
        for (int picture = 0; picture < movie.pictureCount; ++picture) {
            ASSERT_EQ(decoder->DecodePicture(), Progress::kDone);
            EXPECT_DOUBLE_EQ(decoder->GetPictureStart(), double(picture) / movie.rate);
            decoder->ConvertPicture(texels.data());
            int difference = 0;
            for (int y = 0; y < movie.height; ++y) {
                for (int x = 0; x < movie.width; ++x) {
                    const uint8_t* texel = &texels[size_t((movie.height - 1 - y) * movie.width + x) * 4];
                    const uint32_t color = GetTestColor(picture, x, y) << 8 | 255;
                    for (int i = 0; i < 4; ++i)
                        difference += std::abs(int(color >> (24 - 8 * i) & 255) - texel[i]);
                }
            }
            EXPECT_LT(difference / double(texels.size()), 2) << "picture " << picture;
        }
        EXPECT_EQ(decoder->DecodePicture(), Progress::kOver);
        EXPECT_DOUBLE_EQ(decoder->GetPictureEnd(), double(movie.pictureCount) / movie.rate);
    }
}

TEST_F(MOVDecoderTest, SoundBeginsWhereItBelongs) {
    for (double start : {0.0, 0.5}) {
        const Movie movie = {
            .pictureCount = 30,
            .color = GetTestColor,
            .sound = [](double time) { return time < 0.1 ? 0 : Testing::Tone(441)(time); },
            .soundStart = start,
            .soundSeconds = 3,
        };
        const auto decoder = Open(MakeMovieFile(movie));
        ASSERT_TRUE(decoder);
        EXPECT_EQ(decoder->GetSoundFrequency(), 44100);
        ASSERT_EQ(decoder->DecodePicture(), Progress::kDone);
        Array<float> samples;
        while (decoder->DecodeSound(samples) == Progress::kDone) {
        }
        EXPECT_EQ(samples.GetCount(), uint32_t((3 + start) * 44100));
        const float* first = std::find_if(samples.begin(), samples.end(), [](float s) { return s > 0.2f; });
        EXPECT_NEAR(double(first - samples.begin()) / 44100, start + 0.1, 0.005);
        // The pictures that lay between the sound are still there.
        int pictureCount = 1;
        while (decoder->DecodePicture() == Progress::kDone) ++pictureCount;
        EXPECT_EQ(pictureCount, movie.pictureCount);
    }
}

TEST_F(MOVDecoderTest, SoundWithoutTimesComesInPieces) {
    std::string film =
        MakeMovieFile({.color = GetTestColor, .sound = Testing::Tone(441), .soundSeconds = 20});
    const std::string stream = film.substr(film.find("\1vorbis") - 14, 4);
    for (size_t page = 0; (page = film.find("OggS", page)) != film.npos; page += 4) {
        if (film.compare(page + 14, 4, stream) == 0) film.replace(page + 6, 8, 8, '\xFF');
    }
    Testing::UpdateCheckSums(film);
    const auto decoder = Open(film);
    ASSERT_TRUE(decoder);
    Array<float> samples;
    EXPECT_EQ(decoder->DecodeSound(samples), Progress::kDone);
    EXPECT_LT(samples.GetCount(), 10u * 44100);
    while (decoder->DecodeSound(samples) == Progress::kDone) {
    }
    EXPECT_NEAR(samples.GetCount(), 20 * 44100, 2048);
}

TEST_F(MOVDecoderTest, GoesOnBehindALostPage) {
    const Movie movie = {
        .pictureCount = 60, .color = GetTestColor, .sound = Testing::Tone(441), .soundSeconds = 2.4};
    const std::string film = MakeMovieFile(movie);
    std::vector<size_t> pages;
    for (size_t page = film.find("OggS"); page != film.npos; page = film.find("OggS", page + 1))
        pages.push_back(page);
    // The last page of the sound stands at the end, behind the last one with pictures.
    const size_t lost = pages[pages.size() - 3];
    const auto decoder = Open(film.substr(0, lost) + film.substr(pages[pages.size() - 2]));
    ASSERT_TRUE(decoder);
    int pictureCount = 0;
    while (decoder->DecodePicture() == Progress::kDone) ++pictureCount;
    EXPECT_EQ(pictureCount, movie.pictureCount - 1);
}

TEST_F(MOVDecoderTest, RefusesWhatIsNoFilm) {
    const std::string film = MakeMovieFile({.color = GetTestColor});
    // The size stands in the first header, with a check sum for its page.
    std::string huge = film;
    huge[28 + 10] = huge[28 + 12] = '\x7F';
    Testing::UpdateCheckSums(huge);
    for (const std::string& content : {std::string("no film"), std::string(100000, 'O'),
                                       Testing::MakeOgg(Testing::Tone(441)), huge, film.substr(0, 200)}) {
        EXPECT_FALSE(Open(content));
    }
    // With a sound that no device could play, it is silent.
    const std::string whole = MakeMovieFile({.color = GetTestColor, .sound = Testing::Tone(441)});
    std::string slow = whole;
    slow.replace(slow.find("\1vorbis") + 12, 4, "\1\0\0\0", 4);
    Testing::UpdateCheckSums(slow);
    const auto silent = Open(slow);
    EXPECT_TRUE(silent && silent->GetSoundFrequency() == 0);
    // Of a damaged one, what is there may be seen, and does no harm.
    std::vector<uint8_t> texels(64 * 48 * 4);
    Array<float> samples;
    for (size_t i = 1; i < 40; ++i) {
        std::string scratched = whole;
        for (size_t j = i * 7; j < whole.size(); j += whole.size() / i)
            scratched[j] = char(scratched[j] ^ 0x55);
        for (const std::string& content : {whole.substr(0, whole.size() * i / 40), scratched}) {
            const auto decoder = Open(content);
            while (decoder && decoder->DecodePicture() == Progress::kDone)
                decoder->ConvertPicture(texels.data());
            if (decoder && decoder->GetSoundFrequency()) decoder->DecodeSound(samples);
        }
    }
}

}  // namespace
}  // namespace Corvane::EngineCore
