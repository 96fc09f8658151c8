#include "EngineCore/LowLevel/Core/Array.h"

#include <benchmark/benchmark.h>

#include "EngineCore/LowLevel/Core/Buffer.h"

namespace Corvane::EngineCore {

namespace {

/// One element after the other, as scripts and files bring them.
void AddToArray(benchmark::State& state) {
    for (auto _ : state) {
        Array<uint64_t> array;
        for (int64_t i = 0; i < state.range(0); ++i) array.Add(uint64_t(i));
        benchmark::DoNotOptimize(array.GetData());
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(AddToArray)->Arg(10'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

/// Two that grow side by side are in each other's way.
void AddToTwoBuffers(benchmark::State& state) {
    for (auto _ : state) {
        Buffer first, second;
        for (int64_t i = 0; i < state.range(0); ++i) {
            first.AddData(sizeof(i), &i);
            second.AddData(sizeof(i), &i);
        }
        benchmark::DoNotOptimize(first.GetData());
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(AddToTwoBuffers)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

}  // namespace

}  // namespace Corvane::EngineCore
