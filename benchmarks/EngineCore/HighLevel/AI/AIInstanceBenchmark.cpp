#include "EngineCore/HighLevel/AI/AIInstance.h"

#include <benchmark/benchmark.h>

#include "EngineCore/External/LUA/Lua50.h"
#include "EngineCore/HighLevel/AI/AIController.h"
#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/Kernel/Kernel.h"

// What it costs to call a handler with a number and an object: the Lua function alone, and all that an AI
// instance does around it.

namespace Corvane::EngineCore {

namespace {

constexpr const char* kText = "function Bench.onHit ( nForce, hObject ) return nForce end";

/// A game with an object and its AI model.
class HandlerCall {
public:
    HandlerCall() {
        Kernel* kernel = Kernel::GetInstance();
        kernel->Init(Kernel::Mode::kRuntime);
        m_game = Ref<Game>::Adopt(kernel->GetGameFactory()->CreateGame("Bench"));
        kernel->SetCurrentGame(m_game);

        const auto model = Ref<AIModel>::Adopt(static_cast<AIModel*>(
            Resource::GetFactory()->CreatePersistantResource(Resource::kAIModel, "Bench")));
        m_object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
        m_controller = std::make_unique<AIController>(m_object, nullptr);
        m_instance = m_controller->AddAIInstance(model);
        m_instance->CallHandler("onInit");
        m_game->GetAIStack()->RunCommand(kText);
        m_arguments[0].SetNumberValue(5);
        m_arguments[1].SetObjectValue(m_object);
    }
    ~HandlerCall() {
        m_controller.reset();
        m_object = nullptr;
        Kernel::GetInstance()->SetCurrentGame(nullptr);
        m_game = nullptr;
        Kernel::GetInstance()->Shutdown();
    }

    lua_State* GetLuaState() const { return m_game->GetAIStack()->GetLuaState(); }
    bool Call() { return m_instance->CallHandler("onHit", 2, m_arguments); }

private:
    Ref<Game> m_game;
    Ref<Object> m_object;
    std::unique_ptr<AIController> m_controller;
    AIInstance* m_instance;
    AIVariable m_arguments[2];
};

void CallLuaFunction(benchmark::State& state) {
    HandlerCall call;
    lua_State* lua = call.GetLuaState();
    lua_getglobal(lua, "Bench");
    lua_getfield(lua, -1, "onHit");
    for (auto _ : state) {
        lua_pushvalue(lua, -1);
        lua_pushnumber(lua, 5);
        lua_pushlightuserdata(lua, &call);
        if (lua_pcall(lua, 2, 0, 0) != 0) return state.SkipWithError("the function failed");
    }
    lua_pop(lua, 2);
}
BENCHMARK(CallLuaFunction);

void CallHandler(benchmark::State& state) {
    HandlerCall call;
    for (auto _ : state) {
        if (!call.Call()) return state.SkipWithError("the handler failed");
    }
}
BENCHMARK(CallHandler);

}  // namespace

}  // namespace Corvane::EngineCore
