#include "EngineCore/HighLevel/AI/AIStack.h"

#include "EngineCore/External/LUA/Lua50.h"
#include "EngineCore/External/LUA/LuaChunk.h"
#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"

// Functions of Lua's base library that have another meaning in games.

namespace Corvane::EngineCore {

namespace {

/// As in Lua 5.0: the kilobytes in use at which the next collection starts, at once without a number.
int CollectGarbage(lua_State* lua) {
    lua_setgcthreshold(lua, luaL_optint(lua, 1, 0));
    return 0;
}

int GetGCInfo(lua_State* lua) {
    lua_pushnumber(lua, lua_Number(lua_getgccount(lua)));
    lua_pushnumber(lua, lua_Number(lua_getgcthreshold(lua)));
    return 2;
}

/// Pushes the code of one of the game's own files as a function. False with a message in its place.
bool PushFileFunction(lua_State* lua) {
    // Lua itself would read the terminal when there is no name, and any file of the machine.
    const char* name = luaL_checkstring(lua, 1);
    File file;
    const Game* game = EngineServices::GetInstance()->GetCurrentGame();
    const String path = game ? game->GetInnerPath(name) : String();
    if (path.IsEmpty() || !file.OpenForLoad(EngineEnvironment::Get().workPath + path)) {
        lua_pushfstring(lua, "cannot read %s", name);
        return false;
    }
    const char* code = reinterpret_cast<const char*>(file.GetStream().GetData());
    const bool isCompiled = file.GetSize() > 0 && code[0] == LUA_SIGNATURE[0];
    return isCompiled ? LoadLuaChunk(lua, code, file.GetSize(), name)
                      : luaL_loadbuffer(lua, code, file.GetSize(), name) == 0;
}

int LoadFile(lua_State* lua) {
    if (PushFileFunction(lua)) return 1;
    lua_pushnil(lua);
    lua_insert(lua, -2);
    return 2;
}

int RunFile(lua_State* lua) {
    if (!PushFileFunction(lua)) return lua_error(lua);
    const int before = lua_gettop(lua) - 1;
    lua_call(lua, 0, LUA_MULTRET);
    return lua_gettop(lua) - before;
}

}  // namespace

void AIStack::OpenBaseLibrary(lua_State* lua) {
    luaopen_base(lua);
    lua_register(lua, "collectgarbage", CollectGarbage);
    lua_register(lua, "gcinfo", GetGCInfo);
    lua_register(lua, "loadfile", LoadFile);
    lua_register(lua, "dofile", RunFile);
    // Its objects can have finalizers: scripts that would run whenever Lua makes a text, also in the midst of
    // an engine function that doesn't expect them.
    lua_pushnil(lua);
    lua_setglobal(lua, "newproxy");
}

}  // namespace Corvane::EngineCore
