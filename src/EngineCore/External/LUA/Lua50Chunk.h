#pragma once

#include <cstddef>
#include <string>

namespace Corvane::EngineCore {

/// Makes a chunk of this build from one that Lua 5.0 has compiled, on a little-endian machine of 32 or 64
/// bits. False for all others and for damaged ones. Whether the code is sound is for Lua to check, as with
/// every chunk.
bool TranslateLua50Chunk(const void* data, size_t size, std::string& result);

}  // namespace Corvane::EngineCore
