#pragma once

#include <cstdint>

namespace Corvane::EngineCore {

/// Pools of 16-, 32- and 64-byte blocks. Each thread keeps some free blocks at hand, so that few requests
/// need a lock. Any thread may release a block.
class StringPools {
public:
    static constexpr uint32_t kLargestBlock = 64;

    /// A block of at least `size` bytes, or null. `size` is at most `kLargestBlock`.
    static char* Get(uint32_t size) {
        Shelf& shelf = m_shelves[GetPool(size)];
        Block* block = shelf.free;
        if (!block) return GetFromBatch(GetPool(size));
        shelf.free = block->next;
        ++shelf.room;
        return reinterpret_cast<char*>(block);
    }
    static void Release(uint32_t size, char* buffer) {
        Shelf& shelf = m_shelves[GetPool(size)];
        auto* block = reinterpret_cast<Block*>(buffer);
        if (shelf.room == 0) return ReleaseToNewBatch(GetPool(size), block);
        block->next = shelf.free;
        shelf.free = block;
        --shelf.room;
    }

private:
    static constexpr int kPoolCount = 3;
    /// Blocks pass between the threads and the pools in batches of this many.
    static constexpr uint32_t kBatchSize = 64;

    struct Block {
        Block* next;
        /// In the first block of a batch: the next batch of the pool.
        Block* nextBatch;
    };
    /// The free blocks of one thread: a batch in use, and a full one or none, so that a thread that gets and
    /// releases in turn never goes to the pool each time.
    struct Shelf {
        Block* free;
        uint32_t room;
        Block* fullBatch;
    };
    class Pool;
    struct ThreadEnd;

    static int GetPool(uint32_t size) { return size <= 16 ? 0 : size <= 32 ? 1 : 2; }
    static char* GetFromBatch(int pool);
    static void ReleaseToNewBatch(int pool, Block* block);

    static Pool m_pools[kPoolCount];
    static constinit thread_local Shelf m_shelves[kPoolCount];
    static constinit thread_local bool m_threadEnded;
};

}  // namespace Corvane::EngineCore
