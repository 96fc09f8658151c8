#include "EngineCore/LowLevel/Core/Memory.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>
#include <vector>

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint8_t kTestCategory = 200;

struct Counted {
    static inline int alive = 0;
    Counted() { ++alive; }
    ~Counted() { --alive; }
    int value = 7;
};

}  // namespace

TEST(Memory, CountsWhatIsHeldOnAllThreads) {
    const size_t size = Memory::GetAllocSize(), count = Memory::GetAllocCount();
    const auto before = Memory::GetCategoryStatistics(kTestCategory);
    void* kept = Memory::OptimizedMalloc(100, kTestCategory, __FILE__, __LINE__);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([] {
            for (int n = 0; n < 1000; ++n) {
                Memory::OptimizedFree(Memory::OptimizedMalloc(10, kTestCategory, __FILE__, __LINE__), 10);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(Memory::GetAllocSize(), size + 100);
    EXPECT_EQ(Memory::GetAllocCount(), count + 1);
    Memory::OptimizedFree(kept, 100);
    EXPECT_EQ(Memory::GetAllocSize(), size);
    EXPECT_EQ(Memory::GetAllocCount(), count);
    EXPECT_EQ(Memory::GetCategoryStatistics(kTestCategory).blocks - before.blocks, 4001u);
    EXPECT_EQ(Memory::GetCategoryStatistics(kTestCategory).bytes - before.bytes, 40100u);
}

TEST(Memory, BlocksChangeTheirSize) {
    const size_t size = Memory::GetAllocSize(), count = Memory::GetAllocCount();
    const auto resize = [](void* block, size_t oldSize, size_t newSize) {
        return static_cast<char*>(
            Memory::OptimizedRealloc(block, oldSize, newSize, kTestCategory, __FILE__, __LINE__));
    };
    char* block = nullptr;
    int moves = 0;
    for (size_t i = 0; i < 100'000; ++i) {
        char* grown = resize(block, i, i + 1);
        ASSERT_NE(grown, nullptr);
        grown[i] = char(i);
        moves += grown != block;
        block = grown;
    }
    EXPECT_LT(moves, 400);
    EXPECT_EQ(Memory::GetAllocSize(), size + 100'000);
    EXPECT_EQ(resize(block, 100'000, SIZE_MAX), nullptr);
    block = resize(block, 100'000, 1000);
    for (size_t i = 0; i < 1000; ++i) ASSERT_EQ(block[i], char(i));
    Memory::OptimizedFree(block, 1000);
    EXPECT_EQ(Memory::GetAllocSize(), size);
    EXPECT_EQ(Memory::GetAllocCount(), count);
}

TEST(Memory, ArraysKnowTheirCount) {
    const size_t size = Memory::GetAllocSize();
    Counted* elements = Memory::AllocArray<Counted>(5);
    EXPECT_EQ(Counted::alive, 5);
    EXPECT_EQ(elements[4].value, 7);
    Memory::FreeArray(elements);
    EXPECT_EQ(elements, nullptr);
    EXPECT_EQ(Counted::alive, 0);
    EXPECT_EQ(Memory::GetAllocSize(), size);
    Memory::FreeArray(elements);
}

// The callback may need memory itself, which must not end in an endless chain of errors.
TEST(Memory, GivesNullWhenThereIsTooLittle) {
    int errors = 0;
    Log::SetCallback([&](int, const char* text) {
        ++errors;
        EXPECT_NE(strstr(text, "MemoryTest.cpp"), nullptr) << text;
        EXPECT_EQ(Memory::OptimizedMalloc(SIZE_MAX / 2, kTestCategory, __FILE__, __LINE__), nullptr);
    });
    EXPECT_EQ(Memory::OptimizedMalloc(SIZE_MAX / 2, kTestCategory, __FILE__, __LINE__), nullptr);
    Log::SetCallback(nullptr);
    EXPECT_EQ(errors, 1);
    EXPECT_EQ(Memory::AllocArray<uint64_t>(SIZE_MAX / 4), nullptr);
}

}  // namespace Corvane::EngineCore
