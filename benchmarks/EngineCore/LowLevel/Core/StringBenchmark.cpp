#include "EngineCore/LowLevel/Core/String.h"

#include <benchmark/benchmark.h>

#include <memory>
#include <string>
#include <vector>

namespace Corvane::EngineCore {

namespace {

/// On the heap: beside the texts under test on the stack, reading it would wait for their writes.
std::vector<char> MakeSource(benchmark::State& state) {
    std::vector<char> source(size_t(state.range(0)), 'x');
    source.push_back(0);
    return source;
}

/// Makes a text from characters, copies it, and frees both.
template <typename Text>
void MakeCopyFree(benchmark::State& state) {
    const std::vector<char> source = MakeSource(state);
    const char* characters = source.data();
    for (auto _ : state) {
        benchmark::DoNotOptimize(characters);
        Text text(characters);
        benchmark::DoNotOptimize(text);
        Text copy(text);
        benchmark::DoNotOptimize(copy);
    }
}

/// Copies into a text that exists.
template <typename Text>
void Assign(benchmark::State& state) {
    const std::vector<char> source = MakeSource(state);
    Text text(source.data()), copy;
    for (auto _ : state) {
        benchmark::DoNotOptimize(text);
        copy = text;
        benchmark::DoNotOptimize(copy);
    }
}

/// As a list of names does: many texts are held at once.
template <typename Text>
void FillAndFreeList(benchmark::State& state) {
    const std::vector<char> source = MakeSource(state);
    constexpr int kCount = 1000;
    const auto texts = std::make_unique<Text[]>(kCount);
    for (auto _ : state) {
        for (int i = 0; i < kCount; ++i) texts[i] = Text(source.data());
        for (int i = 0; i < kCount; ++i) texts[i] = Text();
    }
    state.SetItemsProcessed(state.iterations() * kCount);
}

template <typename Text>
void AppendCharacters(benchmark::State& state) {
    for (auto _ : state) {
        Text text;
        for (int i = 0; i < state.range(0); ++i) text += 'x';
        benchmark::DoNotOptimize(text);
    }
}

void Lengths(benchmark::internal::Benchmark* benchmark) {
    for (const int length : {4, 12, 15, 24, 40, 60}) benchmark->Arg(length);
}

BENCHMARK(MakeCopyFree<String>)->Apply(Lengths);
BENCHMARK(MakeCopyFree<std::string>)->Apply(Lengths);
BENCHMARK(Assign<String>)->Apply(Lengths);
BENCHMARK(Assign<std::string>)->Apply(Lengths);
BENCHMARK(FillAndFreeList<String>)->Apply(Lengths);
BENCHMARK(FillAndFreeList<std::string>)->Apply(Lengths);
BENCHMARK(AppendCharacters<String>)->Arg(10)->Arg(1000);
BENCHMARK(AppendCharacters<std::string>)->Arg(10)->Arg(1000);

}  // namespace

}  // namespace Corvane::EngineCore
