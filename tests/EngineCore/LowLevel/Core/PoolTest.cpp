#include "EngineCore/LowLevel/Core/Pool.h"

#include <gtest/gtest.h>

namespace Corvane::EngineCore {

namespace {

struct Counted {
    static inline int alive = 0;
    explicit Counted(int value) : value(value) { ++alive; }
    ~Counted() { --alive; }
    int value;
};

}  // namespace

TEST(Pool, HandsOutItsBlocks) {
    Pool<Counted> pool;
    EXPECT_EQ(pool.New(0), nullptr);
    ASSERT_TRUE(pool.Create(3));
    Counted* objects[] = {pool.New(1), pool.New(2), pool.New(3)};
    EXPECT_EQ(pool.New(4), nullptr);
    EXPECT_EQ(objects[0]->value + objects[1]->value + objects[2]->value, 6);

    EXPECT_TRUE(pool.Delete(objects[1]));
    EXPECT_FALSE(pool.Delete(objects[1]));
    EXPECT_EQ(Counted::alive, 2);
    // The block that was freed last comes first.
    EXPECT_EQ(pool.New(5), objects[1]);

    Counted stranger(6);
    EXPECT_FALSE(pool.Delete(&stranger));
    EXPECT_FALSE(pool.Delete(nullptr));
    EXPECT_FALSE(pool.Delete(reinterpret_cast<Counted*>(reinterpret_cast<char*>(objects[0]) + 4)));
    EXPECT_EQ(pool.GetUsedCount(), 3u);
    pool.Destroy();
    EXPECT_EQ(Counted::alive, 1);
    EXPECT_FALSE(pool.Delete(objects[0]));
}

}  // namespace Corvane::EngineCore
