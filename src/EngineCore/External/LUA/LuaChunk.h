#pragma once

#include <cstddef>

struct lua_State;

namespace Corvane::EngineCore {

/// Whether the bytes have the structure of a compiled chunk of this build of Lua, from its header to its end.
/// Lua checks the code itself when it loads a chunk, but makes room for whatever a damaged one announces.
bool IsIntactLuaChunk(const void* data, size_t size);

/// Loads a compiled chunk, of this build or of Lua 5.0, as `luaL_loadbuffer` does: what it pushes is the
/// function, or the message when it gives false.
bool LoadLuaChunk(lua_State* lua, const void* data, size_t size, const char* name);

}  // namespace Corvane::EngineCore
