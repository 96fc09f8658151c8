#pragma once

#include <cstdint>

namespace Corvane::EngineCore {

/// Text buffers for every thread: blocks of the string pools, and heap blocks for what is longer.
class StringManager {
public:
    /// A buffer of at least `size` characters, or null.
    static char* GetBuffer(uint32_t size);
    /// Takes the buffer back and clears the caller's pointer. `size` is what was asked for.
    static void ReleaseBuffer(uint32_t size, char*& buffer);
};

}  // namespace Corvane::EngineCore
