#pragma once

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/Kernel/Kernel.h"

namespace Corvane::EngineCore {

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

}  // namespace Corvane::EngineCore
