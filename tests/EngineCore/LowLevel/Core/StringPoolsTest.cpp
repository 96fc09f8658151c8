#include "EngineCore/LowLevel/Core/StringPools.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>
#include <vector>

#include "EngineCore/LowLevel/Core/Memory.h"

namespace Corvane::EngineCore {

namespace {

/// Blocks of every pool, each filled with a value of its own.
class Blocks {
public:
    explicit Blocks(uint32_t count) : m_blocks(count) {
        for (uint32_t i = 0; i < count; ++i) {
            m_blocks[i] = StringPools::Get(GetSize(i));
            std::memset(m_blocks[i], int(i % 251), GetSize(i));
        }
    }
    /// Whether nobody else wrote to the blocks. Releases them.
    bool CheckAndRelease() {
        bool isIntact = true;
        for (uint32_t i = 0; i < m_blocks.size(); ++i) {
            const std::vector<char> expected(GetSize(i), char(i % 251));
            isIntact &= std::memcmp(m_blocks[i], expected.data(), expected.size()) == 0;
            StringPools::Release(GetSize(i), m_blocks[i]);
        }
        return isIntact;
    }

private:
    static uint32_t GetSize(uint32_t index) { return index % StringPools::kLargestBlock + 1; }

    std::vector<char*> m_blocks;
};

}  // namespace

TEST(StringPools, BlocksAreDistinctAndUsedAgain) {
    // More than a chunk of each size.
    constexpr uint32_t kCount = 40000;
    EXPECT_TRUE(Blocks(kCount).CheckAndRelease());
    const size_t held = Memory::GetAllocSize();
    EXPECT_TRUE(Blocks(kCount).CheckAndRelease());
    EXPECT_EQ(Memory::GetAllocSize(), held);
}

TEST(StringPools, ThreadsPassBlocksOn) {
    const auto runRound = [] {
        std::vector<Blocks> blocks(4, Blocks(0));
        const auto onThreads = [&](auto work) {
            std::vector<std::thread> threads;
            for (size_t i = 0; i < blocks.size(); ++i) threads.emplace_back([&, i] { work(i); });
            for (std::thread& thread : threads) thread.join();
        };
        onThreads([&](size_t i) {
            for (int n = 0; n < 20; ++n) EXPECT_TRUE(Blocks(300).CheckAndRelease());
            blocks[i] = Blocks(1000);
        });
        onThreads([&](size_t i) { EXPECT_TRUE(blocks[(i + 1) % blocks.size()].CheckAndRelease()); });
    };
    runRound();
    // Threads that end take no blocks with them.
    const size_t held = Memory::GetAllocSize();
    for (int i = 0; i < 15; ++i) runRound();
    EXPECT_LE(Memory::GetAllocSize(), held + 3 * 128 * 1024);
}

}  // namespace Corvane::EngineCore
