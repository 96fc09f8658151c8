#include <benchmark/benchmark.h>

#include "EngineCore/LowLevel/Graphics/GFXGrass.h"
#include "benchmarks/EngineCore/LowLevel/Graphics/BenchmarkDevice.h"
#include "tests/Support/GLCalls.h"

namespace Corvane::EngineCore {

namespace {

/// A meadow of 12,000 cards, without the GL's own work.
void DrawGrass(benchmark::State& state) {
    GFXDevice* device = GetBenchmarkDevice();
    if (!device) return state.SkipWithError("no GL");
    const Ref<GFXTexture> texture = GFXTexture::Create();
    texture->CreateColor24(8, 8, GFXTexture::kStatic);
    Array<GFXEntityAnchor> cards;
    for (int i = 0; i < 12000; ++i) {
        cards.AddEmpty();
        cards.GetLast().placement.Translate({float(i % 100), 0, float(i / 100)});
        cards.GetLast().color = GFXColor(0xFFFFFFFF);
    }
    Testing::SilenceGL(true);
    const int callCount = Testing::GetGLCallCount();
    for (auto _ : state) {
        device->DrawGrassBegin(GFXDrawSettings::kNoFog);
        device->DrawGrass({.anchors = cards.GetData(), .count = cards.GetCount(), .texture = texture});
        device->DrawGrassEnd();
    }
    Testing::SilenceGL(false);
    state.counters["GL calls"] = double(Testing::GetGLCallCount() - callCount) / double(state.iterations());
}
BENCHMARK(DrawGrass)->Unit(benchmark::kMicrosecond);

}  // namespace

}  // namespace Corvane::EngineCore
