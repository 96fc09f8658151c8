#include "EngineCore/LowLevel/Core/Memory.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdio>
#include <cstdlib>

#include "EngineCore/LowLevel/Core/Log.h"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#include <sanitizer/lsan_interface.h>

// The compiler ships the function without its header.
extern "C" size_t __sanitizer_get_allocated_size(const volatile void* block);

/// Holds for every sanitized program. By default, the sanitizer guesses where a library's thread-local data
/// lie, and once in some hundred runs, its search for leaks crashes over a wrong guess. It finds those data
/// without, too. And memory may run out, as without a sanitizer.
__attribute__((visibility("default"))) const char* __asan_default_options() {
    return "intercept_tls_get_addr=0:allocator_may_return_null=1";
}

/// Newer graphics drivers keep some blocks until the program ends.
__attribute__((visibility("default"))) const char* __lsan_default_suppressions() {
    return "leak:libgallium";
}
#endif

namespace Corvane::EngineCore {

namespace {

struct Counters {
    std::atomic<size_t> blocks;
    std::atomic<size_t> bytes;

    void Add(size_t size, std::memory_order order) {
        blocks.fetch_add(1, order);
        bytes.fetch_add(size, order);
    }
};

/// Each thread counts in a place of its own, as long as there are no more threads than places: processors
/// that write to the same memory wait for each other.
struct alignas(64) Place {
    Counters asked[256];
    Counters givenBack;
};
constinit Place s_places[32] = {};

Place& GetOwnPlace() {
    static constinit std::atomic<size_t> threadCount = 0;
    static constinit thread_local Place* own = nullptr;
    if (!own) own = &s_places[threadCount++ % std::size(s_places)];
    return *own;
}

// No machine has more.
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
    size_t held = 0;
    for (const Place& place : s_places) held -= place.givenBack.*counter;
    for (const Place& place : s_places) {
        for (const Counters& counters : place.asked) held += counters.*counter;
    }
    return held;
}

/// What is taken for a block. The room, of at most a sixteenth, lets blocks grow by small steps without being
/// moved at each.
size_t GetRoom(size_t size) {
    const size_t step = std::max<size_t>(std::bit_floor(size) / 16, 1);
    return std::max<size_t>((size + step - 1) / step * step, 1);
}

#ifdef __SANITIZE_ADDRESS__
/// Lets the sanitizer guard the room behind the block.
void GuardRoom(void* block, size_t size) {
    __asan_unpoison_memory_region(block, size);
    __asan_poison_memory_region(static_cast<char*>(block) + size, GetRoom(size) - size);
}

/// A wrong size would falsify the counters for good.
void CheckSize(void* block, size_t size) {
    const size_t room = GetRoom(size);
    const bool isGuarded = room == size || __asan_address_is_poisoned(static_cast<char*>(block) + size);
    if (__sanitizer_get_allocated_size(block) == room && isGuarded && !__asan_region_is_poisoned(block, size))
        return;
    std::fprintf(stderr, "A block is given back as one of %zu bytes, which it has not\n", size);
    std::abort();
}
#else
void GuardRoom(void*, size_t) {}
void CheckSize(void*, size_t) {}
#endif

}  // namespace

void* Memory::OptimizedMalloc(size_t size, uint8_t category, const char* file, unsigned line) {
    return OptimizedRealloc(nullptr, 0, size, category, file, line);
}

void* Memory::OptimizedRealloc(void* block, size_t oldSize, size_t newSize, uint8_t category,
                               const char* file, unsigned line) {
    if (block) CheckSize(block, oldSize);
    const bool isPossible = newSize <= kLargestBlock;
    const bool hasRoom = block && isPossible && GetRoom(newSize) == GetRoom(oldSize);
    void* moved = hasRoom ? block : isPossible ? std::realloc(block, GetRoom(newSize)) : nullptr;
    if (!moved) {
        LogExhausted(newSize, file, line);
        return nullptr;
    }
    GuardRoom(moved, newSize);
    Counters& asked = GetOwnPlace().asked[category];
    if (block)
        asked.bytes.fetch_add(newSize - oldSize, std::memory_order_relaxed);
    else
        asked.Add(newSize, std::memory_order_relaxed);
    return moved;
}

void Memory::OptimizedFree(void* block, size_t size) {
    if (!block) return;
    CheckSize(block, size);
    // Whoever sees that it was given back sees that it was asked for.
    GetOwnPlace().givenBack.Add(size, std::memory_order_release);
    std::free(block);
}

size_t Memory::GetAllocSize() {
    return GetHeld(&Counters::bytes);
}
size_t Memory::GetAllocCount() {
    return GetHeld(&Counters::blocks);
}

Memory::CategoryStatistics Memory::GetCategoryStatistics(uint8_t category) {
    CategoryStatistics sum = {};
    for (const Place& place : s_places) {
        sum.blocks += place.asked[category].blocks;
        sum.bytes += place.asked[category].bytes;
    }
    return sum;
}

}  // namespace Corvane::EngineCore
