#pragma once

// Lua 5.1 behind the calls of Lua 5.0 that it renamed or dropped. Include this in place of Lua's own headers.

extern "C" {
#include <lauxlib.h>
#include <lua.h>
#include <lualib.h>

/// Kilobytes in use at which the next collection starts.
int lua_getgcthreshold(lua_State* L);

/// Collects everything at once when `kilobytes` or more are in use, as with 0.
void lua_setgcthreshold(lua_State* L, int kilobytes);
}

#undef lua_open

/// A state without libraries, or null. `allocator` is told the old size of each block.
inline lua_State* lua_open(lua_Alloc allocator) {
    return lua_newstate(allocator, nullptr);
}
