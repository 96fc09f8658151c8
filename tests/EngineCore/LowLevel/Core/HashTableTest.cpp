#include "EngineCore/LowLevel/Core/HashTable.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

namespace Corvane::EngineCore {

TEST(HashTable, KeepsStringsByLengthThenBytes) {
    StringHashTable<int> table;
    const char* const names[] = {"bb", "", "a", "ccc", "B", "aa", "a much longer name"};
    for (int i = 0; i < 7; ++i) EXPECT_TRUE(table.Add(names[i], i));
    EXPECT_FALSE(table.Add("aa", 99));
    EXPECT_FALSE(table.AddEmpty("aa"));
    const char* const sorted[] = {"", "B", "a", "aa", "bb", "ccc", "a much longer name"};
    for (uint32_t i = 0; i < 7; ++i) EXPECT_EQ(table.GetKeyAt(i), sorted[i]);
    EXPECT_EQ(*table.Get(ConstString("a much longer name")), 6);
    EXPECT_EQ(*table.Get("aa"), 5);
    EXPECT_EQ(table.Get("ab"), nullptr);
    uint32_t index;
    EXPECT_FALSE(table.SearchIndex("ab", index));
    EXPECT_EQ(index, 4u);
}

TEST(HashTable, TakesManyInAnyOrder) {
    IntegerHashTable<int> table;
    for (const uint32_t key : {5, 6, 20'000, 30'000}) table.Add(key, 0);
    Array<std::pair<uint32_t, int>> pairs;
    for (uint32_t key = 25'000; key-- > 0;) pairs.Add({key, int(2 * key)});
    // Of several, the first counts.
    for (uint32_t key = 0; key < 25'000; key += 100) pairs.Add({key, -1});
    table.AddAll(pairs);
    ASSERT_EQ(table.GetCount(), 25'001u);
    for (uint32_t i = 0; i < 25'000; ++i) {
        ASSERT_EQ(table.GetKeyAt(i), i);
        ASSERT_EQ(table.GetValueAt(i), i == 5 || i == 6 || i == 20'000 ? 0 : int(2 * i));
    }
    EXPECT_EQ(table.GetKeyAt(25'000), 30'000u);
}

TEST(HashTable, AgreesWithAMap) {
    std::mt19937 random(1);
    IntegerHashTable64<uint32_t> table;
    std::map<uint64_t, uint32_t> map;
    for (uint32_t i = 0; i < 20000; ++i) {
        // High words count, and no key is taken as a negative number.
        const uint64_t key = uint64_t(random() % 20) << 60 | random() % 50;
        if (random() % 3)
            ASSERT_EQ(table.Add(key, i), map.emplace(key, i).second);
        else
            ASSERT_EQ(table.Remove(key), map.erase(key) == 1);
    }
    ASSERT_EQ(table.GetCount(), map.size());
    uint32_t index = 0;
    for (const auto& [key, value] : map) {
        EXPECT_EQ(table.GetKeyAt(index), key);
        EXPECT_EQ(table.GetValueAt(index++), value);
    }
    IntegerHashTable64<uint32_t> copy;
    copy.Copy(table);
    table.RemoveAll(true);
    EXPECT_TRUE(table.IsEmpty());
    EXPECT_EQ(copy.GetCount(), map.size());
}

}  // namespace Corvane::EngineCore
