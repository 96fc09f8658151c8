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

/// Runs code that may raise errors, like `lua_pcall` but without a function of Lua around it. The stack is as
/// before afterwards, also when there was an error.
int lua_protect(lua_State* L, void (*code)(lua_State*, void*), void* data);
/// Pushes the value of the error that `lua_protect` has just caught.
void lua_pushcaughterror(lua_State* L);
/// Raises the error that Lua raises when it gets no memory.
void lua_memoryerror(lua_State* L);

/// Lua calls this function again and again while scripts run, after some ten thousand rounds of their loops.
/// It may raise an error.
void lua_watchlongruns(lua_Hook watch);

/// Pushes the place in the script that runs, or calls the running function, as it stands in front of error
/// messages.
void lua_pushplace(lua_State* L);

/// The address of a light user data among the arguments of a running function; null for everything else.
void* lua_tolightuserdata(lua_State* L, int position);

// Every call into a script uses these. Each does at once what takes several calls of Lua's interface. Names
// are texts of Lua, from `lua_tostring`, and tables are from `lua_topointer`; the caller sees to it that Lua
// keeps them.

/// Pushes a field of the table on top of the stack, without metamethods.
void lua_rawgetfield(lua_State* L, const char* name);
/// Pushes a table and makes it the value of a global variable.
void lua_pushglobaltable(lua_State* L, const void* table, const char* name);

// Functions of Lua's string library, by their names in Lua 5.0.

int lua_string_len(lua_State* L);
int lua_string_sub(lua_State* L);
int lua_string_char(lua_State* L);
int lua_string_rep(lua_State* L);
int lua_string_byte(lua_State* L);
int lua_string_dump(lua_State* L);
int lua_string_find(lua_State* L);
int lua_string_gfind(lua_State* L);
int lua_string_gsub(lua_State* L);
}

#undef lua_open

/// A state without libraries, or null. `allocator` is told the old size of each block.
inline lua_State* lua_open(lua_Alloc allocator) {
    return lua_newstate(allocator, nullptr);
}
