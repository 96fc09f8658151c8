#pragma once

#include <cstddef>
#include <cstdint>
#include <new>
#include <type_traits>
#include <utility>

namespace Corvane::EngineCore {

/// The engine's allocator. It counts what is held; the owner of a block passes its size back. Any thread may
/// call all of it, also for blocks of other threads.
class Memory {
public:
    /// Owners of blocks, for statistics.
    enum Category : uint8_t {
        kGeneral = 0,
        kAI = 11,
        kAnimations = 12,
        kDynamics = 13,
        kMeshes = 14,
        kMessages = 15,
        kNavigation = 16,
        kNetwork = 17,
        kSectoring = 18,
        kShaders = 19,
        kSounds = 20,
        kStrings = 21,
        kTerrain = 22,
        kTextures = 23,
    };

    /// What a category asked for since the start; blocks given back are not subtracted.
    struct CategoryStatistics {
        size_t blocks;
        size_t bytes;
    };

    /// A block of `size` bytes, or null when memory is exhausted. `file` and `line` name the caller in the
    /// log.
    static void* OptimizedMalloc(size_t size, uint8_t category, const char* file, unsigned line);
    /// Changes a block's size and gives where it lies now, or null, with the old block as it was. A null
    /// block is a new one. Cheap in any number of small steps.
    static void* OptimizedRealloc(void* block, size_t oldSize, size_t newSize, uint8_t category,
                                  const char* file, unsigned line);
    static void OptimizedFree(void* block, size_t size);

    /// An array of constructed elements that knows its count, or null.
    template <typename T>
    static T* AllocArray(size_t count, uint8_t category = kGeneral);
    template <typename T>
    static void FreeArray(T*& elements);

    /// Bytes and blocks held at this moment.
    static size_t GetAllocSize();
    static size_t GetAllocCount();

    static CategoryStatistics GetCategoryStatistics(uint8_t category);

private:
    static constexpr size_t kArrayHeaderSize = alignof(std::max_align_t);
};

/// Base that sends `new` and `delete` of a class through the engine's allocator. `new` gives null without
/// memory.
template <uint8_t Category>
struct Allocated {
    static void* operator new(size_t size) noexcept {
        return Memory::OptimizedMalloc(size, Category, nullptr, 0);
    }
    static void* operator new(size_t, void* place) noexcept { return place; }
    static void operator delete(void* block, size_t size) { Memory::OptimizedFree(block, size); }
    static void operator delete(void*, void*) noexcept {}
};

template <typename T>
T* Memory::AllocArray(size_t count, uint8_t category) {
    static_assert(alignof(T) <= kArrayHeaderSize);
    if (count > (SIZE_MAX - kArrayHeaderSize) / sizeof(T)) return nullptr;
    auto* header = static_cast<char*>(
        OptimizedMalloc(kArrayHeaderSize + count * sizeof(T), category, __FILE__, __LINE__));
    if (!header) return nullptr;
    *reinterpret_cast<size_t*>(header) = count;
    T* elements = reinterpret_cast<T*>(header + kArrayHeaderSize);
    for (size_t i = 0; i < count; ++i) new (elements + i) T();
    return elements;
}

template <typename T>
void Memory::FreeArray(T*& elements) {
    if (!elements) return;
    char* header = reinterpret_cast<char*>(elements) - kArrayHeaderSize;
    const size_t count = *reinterpret_cast<size_t*>(header);
    for (size_t i = count; i-- > 0;) elements[i].~T();
    OptimizedFree(header, kArrayHeaderSize + count * sizeof(T));
    elements = nullptr;
}

}  // namespace Corvane::EngineCore
