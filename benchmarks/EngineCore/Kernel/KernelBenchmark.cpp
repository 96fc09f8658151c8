#include "EngineCore/Kernel/Kernel.h"

#include <benchmark/benchmark.h>

#include <chrono>

#include "benchmarks/EngineCore/Kernel/RunningGame.h"

namespace Corvane::EngineCore {

namespace {

/// The kernel's frame sleeps to the least frame time; this is what it does otherwise.
void EmptyGameFrame(benchmark::State& state) {
    const RunningGame game;
    for (auto _ : state) game->RunOneFrame();
}
BENCHMARK(EmptyGameFrame);

/// Is there after 5 ms, as a photograph is that a thread decodes.
class SlowResource : public Resource {
public:
    SlowResource() : Resource(kTexture) {}
    bool FinishLoading() override { return Clock::now() >= m_end; }

private:
    using Clock = std::chrono::steady_clock;

    const Clock::time_point m_end = Clock::now() + std::chrono::milliseconds(5);
};

void WaitForPendingResource(benchmark::State& state) {
    const RunningGame game;
    Kernel* kernel = Kernel::GetInstance();
    for (auto _ : state) {
        Resource::GetFactory()->AddPendingResource(Ref<Resource>::Adopt(new SlowResource));
        kernel->WaitForPendingResources();
    }
}
BENCHMARK(WaitForPendingResource)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace

}  // namespace Corvane::EngineCore
