#pragma once

#include <cstddef>

/// The memory of every Lua state: pools of small blocks, and the engine's allocator for what is larger or
/// finds its pool exhausted. Main thread only.
extern "C" {
/// Makes the pools. Without them every block comes from the engine's allocator.
void LUAMemoryWrapper_Init();
void LUAMemoryWrapper_Shutdown();

/// The part of its blocks that the fullest pool has handed out, 0 to 1.
float LUAMemoryWrapper_GetMemoryPoolsLoad();
/// Whether Lua will surely get as much, whatever else it wants meanwhile.
bool LUAMemoryWrapper_HasPlentyFor(size_t size);

/// A new block for a null one. Null when memory is exhausted, and the old block stays as it was; making a
/// block smaller never fails.
void* LUAMemoryWrapper_realloc(void* block, size_t oldSize, size_t newSize);
void LUAMemoryWrapper_free(void* block, size_t oldSize);
}
