#include "EngineCore/Kernel/Kernel.h"

#include <benchmark/benchmark.h>

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"

namespace Corvane::EngineCore {

namespace {

/// A kernel that runs a game with nothing in it, and no graphics.
class RunningGame {
public:
    RunningGame() {
        Kernel* kernel = Kernel::GetInstance();
        kernel->Init(Kernel::Mode::kRuntime);
        m_game = Ref<Game>::Adopt(kernel->GetGameFactory()->CreateGame("Benchmark"));
        m_game->Run();
    }
    ~RunningGame() {
        m_game = nullptr;
        Kernel::GetInstance()->Shutdown();
    }
    Game* operator->() const { return m_game; }

private:
    Ref<Game> m_game;
};

/// The kernel's frame sleeps to the least frame time; this is what it does otherwise.
void EmptyGameFrame(benchmark::State& state) {
    const RunningGame game;
    for (auto _ : state) game->RunOneFrame();
}
BENCHMARK(EmptyGameFrame);

void SendAndFlushMessages(benchmark::State& state) {
    const RunningGame game;
    MessageManager& messages = *game->GetMessageManager();
    for (auto _ : state) {
        for (int i = 0; i < 1000; ++i) {
            messages.PushMessageArgument("onTouched");
            messages.PushMessageArgument(float(i));
            messages.SendAIMessage(game->GetCurrentPlayer(), "NobodyListens", MessageManager::kUserEvent);
        }
        messages.FlushAIMessages();
    }
    state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(SendAndFlushMessages);

}  // namespace

}  // namespace Corvane::EngineCore
