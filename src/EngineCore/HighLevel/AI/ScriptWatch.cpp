#include "EngineCore/HighLevel/AI/ScriptWatch.h"

#include "EngineCore/External/LUA/Lua50.h"
#include "EngineCore/HighLevel/AI/AIStack.h"

namespace Corvane::EngineCore {

void ScriptWatch::Start() {
    lua_watchlongruns(Look);
}

void ScriptWatch::Look(lua_State* lua, lua_Debug*) {
    using namespace std::chrono_literals;
    AIStack* stack = AIStack::GetRunning();
    if (!stack) return;
    const auto now = std::chrono::steady_clock::now();
    if (s_start == decltype(now)()) s_start = now;
    const bool isEnded = s_endsLongRuns && now - s_start > 1s;
    if (!isEnded && now - s_start < 5s) return;

    lua_pushplace(lua);
    if (isEnded) {
        lua_pushliteral(lua, "ended, as it runs on while the game is to close");
        lua_concat(lua, 2);
        lua_error(lua);
    }
    stack->WarnOnce(String(lua_tostring(lua, -1)) + "this has been running for seconds");
    s_start = now;
}

}  // namespace Corvane::EngineCore
