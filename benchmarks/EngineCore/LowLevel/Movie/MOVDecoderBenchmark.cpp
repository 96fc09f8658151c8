#include "EngineCore/LowLevel/Movie/MOVDecoder.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <memory>
#include <vector>

#include "tests/Support/MovieFiles.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {
namespace {

/// Waves of colours that wander over a film of 1280 by 720.
uint32_t GetColor(int picture, int x, int y) {
    const auto wave = [picture](int place) { return uint32_t(std::abs((place + 7 * picture) % 510 - 255)); };
    return wave(x) << 16 | wave(x + y) << 8 | wave(2 * y);
}

struct Film {
    Film() {
        folder.Write("film.ogg", Testing::MakeMovieFile({.width = 1280, .height = 720, .color = GetColor}));
        file.file.OpenForLoad((folder / "film.ogg").c_str());
        Begin();
    }
    void Begin() {
        file.Rewind();
        decoder.reset(new MOVDecoder(file, false));
        decoder->ReadHeaders();
        decoder->DecodePicture();
    }

    const Testing::TemporaryFolder folder;
    MOVFile file;
    std::unique_ptr<MOVDecoder> decoder;
};

void DecodePicture(benchmark::State& state) {
    Film film;
    for (auto _ : state) {
        if (film.decoder->DecodePicture() == MOVDecoder::Progress::kDone) continue;
        state.PauseTiming();
        film.Begin();
        state.ResumeTiming();
    }
}
BENCHMARK(DecodePicture)->Unit(benchmark::kMillisecond);

void ConvertPicture(benchmark::State& state) {
    Film film;
    std::vector<uint8_t> texels(1280 * 720 * 4);
    for (auto _ : state) film.decoder->ConvertPicture(texels.data());
}
BENCHMARK(ConvertPicture)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace Corvane::EngineCore
