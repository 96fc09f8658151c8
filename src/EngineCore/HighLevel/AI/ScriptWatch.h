#pragma once

#include <atomic>
#include <chrono>

struct lua_Debug;
struct lua_State;

namespace Corvane::EngineCore {

/// Notices scripts that never end: they say so, and can be ended.
class ScriptWatch {
public:
    /// Watches over all Lua states.
    static void Start();
    /// The scripts have returned to the engine.
    static void NoteReturn() { s_start = {}; }
    /// From now on, those are ended that run for longer than a second. Signal handlers may call it.
    static void EndLongRuns(bool areEnded) { s_endsLongRuns = areEnded; }

private:
    static void Look(lua_State* lua, lua_Debug* place);

    /// When scripts were first seen to run on, or last told so; 0 while there is nothing to tell.
    static inline std::chrono::steady_clock::time_point s_start;
    static inline std::atomic<bool> s_endsLongRuns = false;
};

}  // namespace Corvane::EngineCore
