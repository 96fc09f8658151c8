#include "EngineCore/LowLevel/Core/Queue.h"

#include <gtest/gtest.h>

namespace Corvane::EngineCore {

TEST(Queue, GivesTheOldestFirst) {
    Queue<int> queue;
    EXPECT_FALSE(queue.Push(1));
    queue.Pop();
    ASSERT_TRUE(queue.Create(3));
    int pushed = 0, popped = 0;
    // Several times round the ring.
    for (int i = 0; i < 10; ++i) {
        while (queue.Push(pushed)) ++pushed;
        EXPECT_TRUE(queue.IsFull());
        EXPECT_EQ(queue[2], pushed - 1);
        for (int n = 0; n < 2; ++n) {
            EXPECT_EQ(queue[0], popped++);
            queue.Pop();
        }
    }
    EXPECT_EQ(queue.GetCount(), 1u);
    queue.Empty();
    queue.Pop();
    EXPECT_EQ(queue.GetCount(), 0u);
    EXPECT_TRUE(queue.Push(5));
    EXPECT_EQ(queue[0], 5);
}

}  // namespace Corvane::EngineCore
