#include "EngineCore/HighLevel/Game/MessageManager.h"

#include <benchmark/benchmark.h>

#include <vector>

#include "benchmarks/EngineCore/Kernel/RunningGame.h"

// What the bus itself costs: nobody listens.

namespace Corvane::EngineCore {

namespace {

void SendAndFlushMessages(benchmark::State& state) {
    const RunningGame game;
    MessageManager& messages = *game->GetMessageManager();
    for (auto _ : state) {
        for (int64_t i = 0; i < state.range(0); ++i) {
            messages.PushMessageArgument("onTouched");
            messages.PushMessageArgument(float(i));
            messages.SendAIMessage(game->GetCurrentPlayer(), "NobodyListens", MessageManager::kUserEvent);
        }
        messages.FlushAIMessages();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(SendAndFlushMessages)->Arg(1000)->Arg(10000);

/// Delays in no order, all of which pass within a hundred frames.
void DelayMessages(benchmark::State& state) {
    const RunningGame game;
    MessageManager& messages = *game->GetMessageManager();
    for (auto _ : state) {
        for (int64_t i = 0; i < state.range(0); ++i) {
            messages.PushMessageArgument("onTimer");
            messages.PostAIMessage(game->GetCurrentPlayer(), "NobodyListens", MessageManager::kUserEvent,
                                   float(i * 7919 % 100) / 100);
        }
        for (int frame = 0; frame < 100; ++frame) {
            messages.UpdateDelayedMessages(0.01f);
            messages.FlushAIMessages();
        }
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(DelayMessages)->Arg(1000)->Arg(10000);

/// Each object has one message waiting when all are destroyed.
void DestroyObjectsWithMessages(benchmark::State& state) {
    const RunningGame game;
    MessageManager& messages = *game->GetMessageManager();
    for (auto _ : state) {
        state.PauseTiming();
        std::vector<uint32_t> ids;
        for (int64_t i = 0; i < state.range(0); ++i) {
            const Object* object = game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
            messages.PushMessageArgument("onHit");
            messages.PushMessageArgument(object);
            messages.SendAIMessage(object, "NobodyListens", MessageManager::kObjectEvent);
            ids.push_back(object->GetID());
        }
        state.ResumeTiming();
        for (const uint32_t id : ids) game->DestroyRuntimeObject(id, true, true);
        game->RunOneFrame();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(DestroyObjectsWithMessages)->Arg(100)->Arg(1000);

}  // namespace

}  // namespace Corvane::EngineCore
