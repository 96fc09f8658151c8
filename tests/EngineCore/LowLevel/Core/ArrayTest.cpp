#include "EngineCore/LowLevel/Core/Array.h"

#include <gtest/gtest.h>

#include <vector>

#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

namespace {

std::vector<int> ToVector(const Array<int>& array) {
    return {array.begin(), array.end()};
}

}  // namespace

TEST(Array, GrowsByItsSteps) {
    Array<int> array;
    std::vector<uint32_t> capacities;
    for (int i = 0; i < 3000; ++i) {
        EXPECT_EQ(array.Add(i), uint32_t(i));
        if (capacities.empty() || capacities.back() != array.GetCapacity())
            capacities.push_back(array.GetCapacity());
    }
    EXPECT_EQ(capacities, (std::vector<uint32_t>{4, 8, 16, 32, 64, 128, 256, 512, 1024, 2048, 3072}));
    EXPECT_EQ(array[2999], 2999);
    array.RemoveAll(false);
    EXPECT_EQ(array.GetCapacity(), 3072u);
    // Single empty elements grow it by the same steps.
    array.RemoveAll(true);
    EXPECT_EQ(array.GetCapacity(), 0u);
    for (uint32_t i = 0; i < 17; ++i) EXPECT_EQ(array.AddEmpty(), i);
    EXPECT_EQ(array.GetCapacity(), 32u);
    EXPECT_EQ(array.AddEmpty(100), 17u);
    EXPECT_EQ(array[116], 0);
}

TEST(Array, InsertsAndRemoves) {
    Array<int> array = {1, 2, 3, 4, 5};
    EXPECT_TRUE(array.InsertAt(0, 0));
    EXPECT_TRUE(array.InsertAt(6, 6));
    EXPECT_FALSE(array.InsertAt(8, 9));
    array.RemoveAt(1, 2);
    EXPECT_EQ(ToVector(array), (std::vector<int>{0, 3, 4, 5, 6}));
    array.RemoveAt(3, 3);
    array.RemoveAt(4, uint32_t(-1));
    EXPECT_EQ(array.GetCount(), 5u);
    EXPECT_TRUE(array.Remove(4));
    EXPECT_FALSE(array.Remove(4));
    EXPECT_FALSE(array.AddIfNotPresent(5));
    EXPECT_TRUE(array.AddIfNotPresent(7));
    EXPECT_EQ(ToVector(array), (std::vector<int>{0, 3, 5, 6, 7}));
    EXPECT_EQ(array.Search(8), Array<int>::kNone);
}

TEST(Array, OwnsItsElements) {
    Array<String> array;
    for (int i = 0; i < 4; ++i) array.Add(String().Format("a text of %d and more", i));
    // The value lies in the array that moves.
    array.Add(array[0]);
    array.InsertAt(1, array[4]);
    EXPECT_EQ(array[1], "a text of 0 and more");
    Array<String> copy(array);
    array.RemoveAt(0, 2);
    copy[5] += "!";
    EXPECT_EQ(array.GetLast(), "a text of 0 and more");
    copy = copy;
    EXPECT_EQ(copy.GetCount(), 6u);
    const Array<String> moved(std::move(copy));
    EXPECT_EQ(moved[5], "a text of 0 and more!");
    EXPECT_TRUE(copy.IsEmpty());
}

TEST(Array, StaysAsItIsWithoutMemory) {
    struct Large {
        char bytes[1 << 20];
    };
    Array<Large> array;
    EXPECT_EQ(array.AddEmpty(0xFFFFFFFE), Array<Large>::kNone);
    EXPECT_FALSE(array.Reserve(0xFFFFFFFF));
    EXPECT_EQ(array.GetCapacity(), 0u);
}

}  // namespace Corvane::EngineCore
