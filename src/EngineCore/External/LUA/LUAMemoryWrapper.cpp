#include "EngineCore/External/LUA/LUAMemoryWrapper.h"

#include <algorithm>
#include <cstring>

#include "EngineCore/LowLevel/Core/Pool.h"

namespace {

using namespace Corvane::EngineCore;

/// Many times what the scripts of a game need. It stops a script that runs wild before the machine is full.
constexpr size_t kMaxHeapBytes = 256u << 20;

template <size_t Size>
struct LUAMemoryBlock {
    // Leaves the bytes alone: Lua writes them itself.
    LUAMemoryBlock() {}

    alignas(std::max_align_t) unsigned char bytes[Size];
};

template <size_t Size>
using LUAMemoryPool = Pool<LUAMemoryBlock<Size>, Memory::kAI>;

// Sizes in which Lua's tables of 64-bit machines come.
LUAMemoryPool<32> pool32;
LUAMemoryPool<64> pool64;
LUAMemoryPool<192> pool192;
LUAMemoryPool<512> pool512;
bool poolsExist = false;

void* AllocateFromPool(size_t size) {
    if (size <= 32) return pool32.New();
    if (size <= 64) return pool64.New();
    if (size <= 192) return pool192.New();
    if (size <= 512) return pool512.New();
    return nullptr;
}

template <size_t Size>
bool FreeTo(LUAMemoryPool<Size>& pool, void* block, size_t size) {
    return size <= Size && pool.Delete(static_cast<LUAMemoryBlock<Size>*>(block));
}

/// Blocks from the heap remember their size: one that could not be exchanged for a smaller one keeps its own.
struct alignas(std::max_align_t) HeapHeader {
    size_t size;
};
size_t heapBytes = 0;

void* AllocateFromHeap(size_t size) {
    if (size > kMaxHeapBytes - heapBytes) return nullptr;
    void* place = Memory::OptimizedMalloc(sizeof(HeapHeader) + size, Memory::kAI, __FILE__, __LINE__);
    if (!place) return nullptr;
    heapBytes += size;
    return new (place) HeapHeader{size} + 1;
}

void FreeToHeap(void* block) {
    HeapHeader* header = static_cast<HeapHeader*>(block) - 1;
    heapBytes -= header->size;
    Memory::OptimizedFree(header, sizeof(HeapHeader) + header->size);
}

template <size_t Size>
float GetLoad(const LUAMemoryPool<Size>& pool) {
    return pool.GetCapacity() ? float(pool.GetUsedCount()) / float(pool.GetCapacity()) : 0;
}

}  // namespace

void LUAMemoryWrapper_Init() {
    if (poolsExist) return;
    poolsExist = true;
    pool32.Create(8192);
    pool64.Create(8192);
    pool192.Create(8192);
    pool512.Create(1024);
}

void LUAMemoryWrapper_Shutdown() {
    if (!poolsExist) return;
    poolsExist = false;
    pool32.Destroy();
    pool64.Destroy();
    pool192.Destroy();
    pool512.Destroy();
}

float LUAMemoryWrapper_GetMemoryPoolsLoad() {
    return std::max({GetLoad(pool32), GetLoad(pool64), GetLoad(pool192), GetLoad(pool512)});
}

bool LUAMemoryWrapper_HasPlentyFor(size_t size) {
    // Lua may want a longer table of its texts at the same time.
    return heapBytes < kMaxHeapBytes / 2 && size < kMaxHeapBytes / 2 - heapBytes;
}

void* LUAMemoryWrapper_realloc(void* block, size_t oldSize, size_t newSize) {
    void* result = AllocateFromPool(newSize);
    if (!result) result = AllocateFromHeap(newSize);
    if (!result) return newSize <= oldSize ? block : nullptr;

    if (block) {
        std::memcpy(result, block, std::min(oldSize, newSize));
        LUAMemoryWrapper_free(block, oldSize);
    }
    return result;
}

void LUAMemoryWrapper_free(void* block, size_t oldSize) {
    if (!block) return;
    // The larger pools are asked as well, for blocks that could not be exchanged for smaller ones.
    if (FreeTo(pool32, block, oldSize) || FreeTo(pool64, block, oldSize) || FreeTo(pool192, block, oldSize) ||
        FreeTo(pool512, block, oldSize)) {
        return;
    }
    FreeToHeap(block);
}
