#include "EngineCore/LowLevel/Core/Memory.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>

#include "EngineCore/LowLevel/Core/Log.h"

#ifdef __SANITIZE_ADDRESS__
// The compiler ships the function without its header.
extern "C" size_t __sanitizer_get_allocated_size(const volatile void* block);
#endif

namespace Corvane::EngineCore {

namespace {

struct Counters {
    std::atomic<size_t> blocks;
    std::atomic<size_t> bytes;

    void Add(size_t size) {
        blocks.fetch_add(1, std::memory_order_relaxed);
        bytes.fetch_add(size, std::memory_order_relaxed);
    }
};

constinit Counters s_asked[256] = {};
constinit Counters s_givenBack = {};

// No machine has more; a sanitizer stops the program where the system's allocator gives null.
constexpr size_t kLargestBlock = size_t(1) << 39;

void LogExhausted(size_t size, const char* file, unsigned line) {
    // Not Log::ErrorF, which may need memory itself.
    char text[512];
    std::snprintf(text, sizeof(text), "Not enough memory for %zu bytes (%s:%u)", size, file ? file : "?",
                  line);
    Log::Error(Log::kGeneral, text);
}

size_t GetHeld(std::atomic<size_t> Counters::*counter) {
    // In this order a block that another thread frees meanwhile can't make the result negative.
    size_t held = -(s_givenBack.*counter).load();
    for (const Counters& counters : s_asked) held += counters.*counter;
    return held;
}

}  // namespace

void* Memory::OptimizedMalloc(size_t size, uint8_t category, const char* file, unsigned line) {
    void* block = size <= kLargestBlock ? std::malloc(size) : nullptr;
    if (!block) {
        LogExhausted(size, file, line);
        return nullptr;
    }
    s_asked[category].Add(size);
    return block;
}

void Memory::OptimizedFree(void* block, size_t size) {
    if (!block) return;
#ifdef __SANITIZE_ADDRESS__
    // A wrong size would falsify the counters for good.
    const size_t allocated = __sanitizer_get_allocated_size(block);
    if (allocated != std::max<size_t>(size, 1)) {
        std::fprintf(stderr, "A block of %zu bytes is freed as one of %zu bytes\n", allocated, size);
        std::abort();
    }
#endif
    s_givenBack.Add(size);
    std::free(block);
}

size_t Memory::GetAllocSize() {
    return GetHeld(&Counters::bytes);
}
size_t Memory::GetAllocCount() {
    return GetHeld(&Counters::blocks);
}

Memory::CategoryStatistics Memory::GetCategoryStatistics(uint8_t category) {
    return {s_asked[category].blocks, s_asked[category].bytes};
}

}  // namespace Corvane::EngineCore
