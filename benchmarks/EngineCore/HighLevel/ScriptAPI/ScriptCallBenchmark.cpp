#include "EngineCore/HighLevel/ScriptAPI/ScriptCall.h"

#include <benchmark/benchmark.h>

#include "EngineCore/External/LUA/Lua50.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"

// What it costs a script to call a function with a handle and three numbers: a plain function for Lua that
// reads these arguments, and one of a package, which also finds the object.

namespace Corvane::EngineCore {

namespace {

Vector3 lastPosition;

int SetPositionPlainly(lua_State* lua) {
    benchmark::DoNotOptimize(lua_touserdata(lua, 1));
    lastPosition = {lua_tonumber(lua, 2), lua_tonumber(lua, 3), lua_tonumber(lua, 4)};
    return 0;
}

void SetPosition(XMLObject& document, const Vector3& position) {
    benchmark::DoNotOptimize(&document);
    lastPosition = position;
}

constexpr ScriptFunction kFunctions[] = {
    {"setPosition", "", "hXMLObject, x, y, z", Call<SetPosition>},
    {"getDocument", "hXMLObject", "",
     [] {
         static XMLObject document;
         return &document;
     }},
};
constinit ScriptPackage package("bench", kFunctions);

void CallThousandTimes(benchmark::State& state, lua_CFunction function) {
    AIStack stack;
    stack.RegisterScriptAPIPackage(&package);
    lua_pushcfunction(stack.GetLuaState(), function);
    lua_setglobal(stack.GetLuaState(), "call");
    stack.RunCommand(
        "function run() local call, h = call, bench.getDocument() for i = 1, 1000 do call(h, 1, 2, 3) end "
        "end");
    for (auto _ : state) {
        stack.CallFunction("run");
        stack.Reset();
    }
    state.SetItemsProcessed(state.iterations() * 1000);
}

BENCHMARK_CAPTURE(CallThousandTimes, PlainFunction, SetPositionPlainly);
BENCHMARK_CAPTURE(CallThousandTimes, PackageFunction, kFunctions[0].luaFunction);

}  // namespace

}  // namespace Corvane::EngineCore
