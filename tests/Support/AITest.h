#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <initializer_list>
#include <memory>
#include <string>

#include "EngineCore/External/LUA/Lua50.h"
#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/Kernel/Kernel.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::Testing {

/// Fixture of tests that run AI models, in a game of their own that is the kernel's current one.
///
/// Scripts have two functions more: `trace ( value )` notes a value, and `act ( )` calls back into the test.
class AITest : public testing::Test {
protected:
    explicit AITest(EngineCore::Kernel::Mode mode = EngineCore::Kernel::Mode::kRuntime) {
        using namespace EngineCore;
        Kernel* kernel = Kernel::GetInstance();
        kernel->Init(mode);
        kernel->SetWorkPath(m_folder.GetPath().c_str());
        // Scripts are saved in a folder that is there.
        m_folder.Write("Resources/Scripts/x", "");
        m_game = Ref<Game>::Adopt(kernel->GetGameFactory()->CreateGame("Test"));
        m_current = std::make_unique<Kernel::CurrentGame>(m_game);
        PublishFunctions();
    }
    ~AITest() override {
        m_current.reset();
        m_game = nullptr;
        EngineCore::Kernel::GetInstance()->Shutdown();
    }

    /// Needed again when the game's Lua state is rebuilt.
    void PublishFunctions() {
        const auto publish = [this](const char* name, lua_CFunction function) {
            lua_State* lua = m_game->GetAIStack()->GetLuaState();
            lua_pushlightuserdata(lua, this);
            lua_pushcclosure(lua, function, 1);
            lua_setglobal(lua, name);
        };
        publish("trace", [](lua_State* lua) {
            std::string& trace = GetTest(lua)->m_trace;
            const char* text = lua_tostring(lua, 1);
            trace +=
                (trace.empty() ? "" : " ") + std::string(text ? text : lua_typename(lua, lua_type(lua, 1)));
            return 0;
        });
        publish("act", [](lua_State* lua) {
            // It may set the next one.
            const std::function<void()> act = GetTest(lua)->m_act;
            act();
            return 0;
        });
    }
    /// What the scripts have noted since the last call.
    std::string TakeTrace() { return std::exchange(m_trace, {}); }

    /// A model with these states, the first one being the initial one, and handlers. All of them note their
    /// names.
    EngineCore::Ref<EngineCore::AIModel> CreateModel(const char* name,
                                                     std::initializer_list<const char*> states,
                                                     std::initializer_list<const char*> handlers) {
        using namespace EngineCore;
        const auto model = Ref<AIModel>::Adopt(static_cast<AIModel*>(
            Resource::GetFactory()->CreatePersistantResource(Resource::kAIModel, name)));
        const auto trace = [](const std::string& text) { return String(("trace('" + text + "')").c_str()); };
        for (const std::string state : states) {
            model->AddState(state.c_str(), "", trace(state + "_onEnter"), trace(state + "_onLoop"),
                            trace(state + "_onLeave"));
        }
        for (const char* handler : handlers) model->AddHandler(handler, "", false, "", trace(handler));
        uint32_t initialState;
        if (states.size() && model->GetStates().SearchIndex(*states.begin(), initialState))
            model->SetStateAsInitial(initialState);
        return model;
    }

    const TemporaryFolder m_folder;
    EngineCore::Ref<EngineCore::Game> m_game;
    std::function<void()> m_act;

private:
    static AITest* GetTest(lua_State* lua) {
        return static_cast<AITest*>(lua_touserdata(lua, lua_upvalueindex(1)));
    }

    std::unique_ptr<EngineCore::Kernel::CurrentGame> m_current;
    std::string m_trace;
};

}  // namespace Corvane::Testing
