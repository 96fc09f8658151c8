#pragma once

#include <cstddef>

namespace Corvane::EngineCore {

/// Whether the bytes have the structure of a compiled chunk of this build of Lua, from its header to its end.
/// Lua checks the code itself when it loads a chunk, but makes room for whatever a damaged one announces.
bool IsIntactLuaChunk(const void* data, size_t size);

}  // namespace Corvane::EngineCore
