#include "EngineCore/HighLevel/Scene/OceanWaves.h"

#include <benchmark/benchmark.h>

namespace Corvane::EngineCore {

/// A frame of a sea whose grid has so many points on a side.
static void RunOceanWaves(benchmark::State& state) {
    OceanWaves waves;
    waves.Create(uint32_t(state.range(0)), 4, {1, 0});
    for (auto _ : state) waves.Run(0.02f);
}
BENCHMARK(RunOceanWaves)->RangeMultiplier(2)->Range(32, 256)->Unit(benchmark::kMicrosecond);

}  // namespace Corvane::EngineCore
