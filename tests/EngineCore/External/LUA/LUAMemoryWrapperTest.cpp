#include "EngineCore/External/LUA/LUAMemoryWrapper.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "EngineCore/LowLevel/Core/Memory.h"

namespace Corvane::EngineCore {

namespace {

class LUAMemoryWrapperTest : public testing::Test {
protected:
    LUAMemoryWrapperTest() { LUAMemoryWrapper_Init(); }
    ~LUAMemoryWrapperTest() override {
        EXPECT_EQ(LUAMemoryWrapper_GetMemoryPoolsLoad(), 0);
        LUAMemoryWrapper_Shutdown();
    }
};

TEST_F(LUAMemoryWrapperTest, BlocksKeepTheirBytesOnTheWayThroughPoolsAndHeap) {
    const size_t heldBefore = Memory::GetAllocSize();
    const size_t sizes[] = {32, 40, 600, 5000, 400, 192, 33, 4};
    char* block = nullptr;
    size_t oldSize = 0, valid = 0;
    for (const size_t size : sizes) {
        block = static_cast<char*>(LUAMemoryWrapper_realloc(block, oldSize, size));
        ASSERT_TRUE(block);
        valid = std::min(valid, size);
        for (size_t i = 0; i < valid; ++i)
            ASSERT_EQ(block[i], char(i)) << "after " << oldSize << " to " << size;
        for (size_t i = valid; i < size; ++i) block[i] = char(i);
        valid = oldSize = size;
        EXPECT_EQ(Memory::GetAllocSize() > heldBefore, size > 512);
    }
    LUAMemoryWrapper_free(block, oldSize);
    EXPECT_EQ(Memory::GetAllocSize(), heldBefore);
}

TEST_F(LUAMemoryWrapperTest, AnExhaustedPoolLeavesItsRequestsToTheHeap) {
    const size_t heldBefore = Memory::GetAllocSize();
    std::vector<void*> blocks;
    while (LUAMemoryWrapper_GetMemoryPoolsLoad() < 1) {
        blocks.push_back(LUAMemoryWrapper_realloc(nullptr, 0, 8));
        // The load at which games collect garbage.
        ASSERT_EQ(LUAMemoryWrapper_GetMemoryPoolsLoad() > 0.95f, blocks.size() >= 7783);
    }
    EXPECT_EQ(blocks.size(), 8192);
    EXPECT_EQ(Memory::GetAllocSize(), heldBefore);

    blocks.push_back(LUAMemoryWrapper_realloc(nullptr, 0, 8));
    ASSERT_TRUE(blocks.back());
    EXPECT_GT(Memory::GetAllocSize(), heldBefore);
    for (void* block : blocks) LUAMemoryWrapper_free(block, 8);
    EXPECT_EQ(Memory::GetAllocSize(), heldBefore);
}

TEST_F(LUAMemoryWrapperTest, MakingBlocksSmallerWorksWithoutMemory) {
    // Takes the heap's share in one block, and then what is left of it.
    constexpr size_t kMegabyte = 1 << 20;
    std::vector<std::pair<void*, size_t>> blocks;
    for (size_t size = 1024 * kMegabyte; size >= 1; size /= 2) {
        if (void* block = LUAMemoryWrapper_realloc(nullptr, 0, size + 512))
            blocks.emplace_back(block, size + 512);
    }
    EXPECT_FALSE(LUAMemoryWrapper_realloc(nullptr, 0, 300 + 512));

    auto& [block, size] = blocks.front();
    EXPECT_FALSE(LUAMemoryWrapper_realloc(block, size, size + 1));
    void* smaller = LUAMemoryWrapper_realloc(block, size, size - 1000);
    EXPECT_EQ(smaller, block);
    size -= 1000;
    for (const auto& [block, size] : blocks) LUAMemoryWrapper_free(block, size);
}

}  // namespace

}  // namespace Corvane::EngineCore
