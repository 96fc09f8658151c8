#include "EngineCore/LowLevel/Core/StringPools.h"

#include <mutex>
#include <utility>

#include "EngineCore/LowLevel/Core/Memory.h"

namespace Corvane::EngineCore {

/// The batches that no thread holds, and the rest of the newest chunk, from which more are cut.
class StringPools::Pool {
public:
    constexpr explicit Pool(uint32_t blockSize) : m_blockSize(blockSize) {}

    void Give(Block* batch) {
        if (!batch) return;
        std::lock_guard lock(m_mutex);
        batch->nextBatch = std::exchange(m_batches, batch);
    }
    Block* Take() {
        std::lock_guard lock(m_mutex);
        if (m_batches) return std::exchange(m_batches, m_batches->nextBatch);
        if (m_uncut == 0 && !AddChunk()) return nullptr;
        Block* batch = nullptr;
        for (uint32_t i = 0; i < kBatchSize; ++i) {
            m_uncut -= m_blockSize;
            batch = new (m_chunk + m_uncut) Block{batch, nullptr};
        }
        return batch;
    }

private:
    // 8192, 4096 or 2048 blocks: a whole number of batches.
    static constexpr uint32_t kChunkSize = 128 * 1024;

    bool AddChunk() {
        m_chunk =
            static_cast<char*>(Memory::OptimizedMalloc(kChunkSize, Memory::kStrings, __FILE__, __LINE__));
        if (m_chunk) m_uncut = kChunkSize;
        return m_chunk != nullptr;
    }

    const uint32_t m_blockSize;
    std::mutex m_mutex;
    Block* m_batches = nullptr;
    char* m_chunk = nullptr;
    uint32_t m_uncut = 0;
};

constinit StringPools::Pool StringPools::m_pools[kPoolCount] = {Pool(16), Pool(32), Pool(64)};
constinit thread_local StringPools::Shelf StringPools::m_shelves[kPoolCount] = {};
constinit thread_local bool StringPools::m_threadEnded = false;

/// Gives the blocks of a thread back when the thread ends.
struct StringPools::ThreadEnd {
    ~ThreadEnd() {
        for (int i = 0; i < kPoolCount; ++i) {
            m_pools[i].Give(m_shelves[i].free);
            m_pools[i].Give(m_shelves[i].fullBatch);
            m_shelves[i] = {};
        }
        m_threadEnded = true;
    }
};

char* StringPools::GetFromBatch(int pool) {
    static thread_local ThreadEnd atThreadEnd;
    Shelf& shelf = m_shelves[pool];
    Block* batch = shelf.fullBatch ? std::exchange(shelf.fullBatch, nullptr) : m_pools[pool].Take();
    if (!batch) return nullptr;
    if (m_threadEnded) {
        m_pools[pool].Give(batch->next);
    } else {
        shelf.free = batch->next;
        shelf.room = 1;
    }
    return reinterpret_cast<char*>(batch);
}

void StringPools::ReleaseToNewBatch(int pool, Block* block) {
    static thread_local ThreadEnd atThreadEnd;
    block->next = nullptr;
    if (m_threadEnded) return m_pools[pool].Give(block);
    Shelf& shelf = m_shelves[pool];
    m_pools[pool].Give(shelf.fullBatch);
    shelf.fullBatch = shelf.free;
    shelf.free = block;
    shelf.room = kBatchSize - 1;
}

}  // namespace Corvane::EngineCore
