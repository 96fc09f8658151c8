#include "EngineCore/Kernel/Kernel.h"

#include <benchmark/benchmark.h>

#include "benchmarks/EngineCore/Kernel/RunningGame.h"

namespace Corvane::EngineCore {

namespace {

/// The kernel's frame sleeps to the least frame time; this is what it does otherwise.
void EmptyGameFrame(benchmark::State& state) {
    const RunningGame game;
    for (auto _ : state) game->RunOneFrame();
}
BENCHMARK(EmptyGameFrame);

}  // namespace

}  // namespace Corvane::EngineCore
