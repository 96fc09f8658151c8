#include "EngineCore/HighLevel/AI/AIStack.h"

#include <benchmark/benchmark.h>

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/Kernel/Kernel.h"

// What the check for garbage costs at the end of a frame, by the number of AI models in use.

namespace Corvane::EngineCore {

namespace {

void CheckForGarbage(benchmark::State& state) {
    Kernel* kernel = Kernel::GetInstance();
    kernel->Init(Kernel::Mode::kRuntime);
    Ref<Game> game = Ref<Game>::Adopt(kernel->GetGameFactory()->CreateGame("Bench"));
    kernel->SetCurrentGame(game);
    for (int i = 0; i < state.range(0); ++i) {
        const String name = String().Format("Model%d", i);
        const auto model = Ref<AIModel>::Adopt(static_cast<AIModel*>(
            Resource::GetFactory()->CreatePersistantResource(Resource::kAIModel, name)));
        for (const char* handler : {"onInit", "onHit", "onActivate", "onDeactivate", "onEnterFrame"})
            model->AddHandler(handler, "", false, "", "local t = { } t.x = 1 return t");
        for (const char* variable : {"nHealth", "nSpeed", "hTarget", "sName", "tItems", "bAlive"})
            model->AddVariable(variable, AIVariable::kNumber);
        game->GetAIStack()->RegisterAIModel(model);
    }
    for (auto _ : state) game->GetAIStack()->CallGC(false);
    kernel->SetCurrentGame(nullptr);
    game = nullptr;
    kernel->Shutdown();
}
BENCHMARK(CheckForGarbage)->Arg(10)->Arg(50)->Arg(200);

}  // namespace

}  // namespace Corvane::EngineCore
