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

/// Runs code that may raise errors, like `lua_pcall` but without a function of Lua around it. After an error
/// its message is on the stack.
int lua_protect(lua_State* L, void (*code)(lua_State*, void*), void* data);

// Every call into a script uses these. Each does at once what takes several calls of Lua's interface.

/// Pushes a field of the table on top of the stack, without metamethods.
void lua_rawgetfield(lua_State* L, const char* name);
/// Pushes a value and makes it that of a global variable. The registry holds the value and the variable's
/// name.
void lua_pushglobalref(lua_State* L, int value, int name);
}

#undef lua_open

/// A state without libraries, or null. `allocator` is told the old size of each block.
inline lua_State* lua_open(lua_Alloc allocator) {
    return lua_newstate(allocator, nullptr);
}
