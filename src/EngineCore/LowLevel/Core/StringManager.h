#pragma once

#include <cstdint>

namespace Corvane::EngineCore {

/// Text buffers for every thread: pools of 16-, 32- and 64-byte blocks, and heap blocks for what is longer or
/// finds its pool full.
class StringManager {
public:
    /// A buffer of at least `size` characters, or null.
    static char* GetBuffer(uint32_t size);
    /// Takes the buffer back and clears the caller's pointer. `size` is what was asked for.
    static void ReleaseBuffer(uint32_t size, char*& buffer);
};

}  // namespace Corvane::EngineCore
