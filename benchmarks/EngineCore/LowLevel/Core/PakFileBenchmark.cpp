#include "EngineCore/LowLevel/Core/PakFile.h"

#include <benchmark/benchmark.h>
#include <unistd.h>
#include <zlib.h>

#include <filesystem>
#include <random>
#include <string>

#include "EngineCore/LowLevel/Core/Compressor.h"
#include "EngineCore/LowLevel/Core/PakFileWriter.h"

namespace Corvane::EngineCore {

namespace {

/// A mesh or a script, more or less: numbers that resemble each other, and names that come again.
Buffer MakeContent(uint32_t size) {
    std::mt19937 random;
    std::string text;
    while (text.size() < size) {
        text += "vertex" + std::to_string(random() % 500) + " " + std::to_string(random() % 100000) + "\n";
    }
    Buffer content;
    content.AddData(size, text.data());
    return content;
}

void ReadPackEntry(benchmark::State& state) {
    const auto size = uint32_t(state.range(0));
    const std::string path =
        std::filesystem::temp_directory_path() / ("corvane-pack-" + std::to_string(getpid()));
    PakFileWriter writer;
    writer.AddEntry("entry", MakeContent(size));
    PakFile pack;
    String gameName;
    if (!writer.Write(path.c_str(), "") || !pack.LoadPakFile(path.c_str(), gameName, "")) {
        state.SkipWithError("no pack");
    }
    std::filesystem::remove(path);

    Buffer content;
    const String name = "entry";
    for (auto _ : state) {
        if (!pack.ReadEntry(name, content)) state.SkipWithError("not read");
        benchmark::DoNotOptimize(content.GetData());
    }
    state.SetBytesProcessed(int64_t(state.iterations()) * size);
}

/// A game's folder with many small scripts and sounds.
void WritePack(benchmark::State& state) {
    const Buffer content = MakeContent(100);
    const std::string path =
        std::filesystem::temp_directory_path() / ("corvane-pack-" + std::to_string(getpid()));
    for (auto _ : state) {
        PakFileWriter writer;
        for (int64_t i = 0; i < state.range(0); ++i)
            writer.AddEntry(("Resources/Scripts/Script" + std::to_string(i) + ".lua").c_str(), content);
        if (!writer.Write(path.c_str(), "")) state.SkipWithError("not written");
    }
    std::filesystem::remove(path);
}

/// The least that reading a compressed entry can cost.
void ZlibUncompress(benchmark::State& state) {
    const auto size = uint32_t(state.range(0));
    Buffer content = MakeContent(size);
    Buffer packed;
    Compressor::CompressZLIB(content.GetData(), size, packed);
    for (auto _ : state) {
        uLongf written = size;
        if (uncompress(content.GetData(), &written, packed.GetData(), packed.GetSize()) != Z_OK) {
            state.SkipWithError("not inflated");
        }
        benchmark::DoNotOptimize(content.GetData());
    }
    state.SetBytesProcessed(int64_t(state.iterations()) * size);
}

}  // namespace

BENCHMARK(ReadPackEntry)->RangeMultiplier(16)->Range(1 << 10, 4 << 20);
BENCHMARK(WritePack)->Arg(20'000)->Unit(benchmark::kMillisecond);
BENCHMARK(ZlibUncompress)->RangeMultiplier(16)->Range(1 << 10, 4 << 20);

}  // namespace Corvane::EngineCore
