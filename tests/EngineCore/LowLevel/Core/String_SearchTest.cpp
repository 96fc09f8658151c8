#include "EngineCore/LowLevel/Core/String.h"

#include <gtest/gtest.h>

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint32_t kToEnd = String::kToEnd;

int GetSign(int value) {
    return value < 0 ? -1 : value > 0;
}

}  // namespace

TEST(String, Orders) {
    const struct {
        const char *a, *b;
        int fast, alphabetical, withoutCase;
    } cases[] = {
        {"", "", 0, 0, 0},       {"", "a", -1, -1, -1},   {"b", "a", 1, 1, 1},    {"b", "aa", -1, 1, 1},
        {"abc", "ABC", 1, 1, 0}, {"a", "ab", -1, -1, -1}, {"\xE9", "z", 1, 1, 1}, {"a_", "aB", 1, 1, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.a) + " " + c.b);
        const String a(c.a), b(c.b);
        EXPECT_EQ(GetSign(a.CompareFast(b)), c.fast);
        EXPECT_EQ(GetSign(b.CompareFast(a)), -c.fast);
        EXPECT_EQ(GetSign(a.Compare(b)), c.alphabetical);
        EXPECT_EQ(GetSign(a.Compare(b, false)), c.withoutCase);
        EXPECT_EQ(a == b, c.fast == 0);
    }
    EXPECT_TRUE(String("texture").BeginsBy("tex"));
    EXPECT_TRUE(String("texture").BeginsBy(""));
    EXPECT_FALSE(String("tex").BeginsBy("texture"));
    EXPECT_TRUE(String("a.dds").EndsBy(".dds"));
    EXPECT_FALSE(String("dds").EndsBy(".dds"));
}

TEST(String, Finds) {
    const struct {
        const char *text, *pattern;
        uint32_t start, end;
        bool caseSensitive, wholeWords;
        int first, last;
    } cases[] = {
        {"one two one", "one", 0, kToEnd, true, false, 0, 8},
        {"one two one", "one", 1, kToEnd, true, false, 8, 8},
        {"one two one", "one", 0, 10, true, false, 0, 0},
        {"one two one", "one", 1, 10, true, false, -1, -1},
        {"one two one", "ONE", 0, kToEnd, true, false, -1, -1},
        {"one two one", "ONE", 0, kToEnd, false, false, 0, 8},
        {"aaab", "aab", 0, kToEnd, true, false, 1, 1},
        {"cone one ones", "one", 0, kToEnd, true, true, 5, 5},
        // What lies outside of the range is no neighbour.
        {"cones", "one", 1, 4, true, true, 1, 1},
        {"abc", "c", 0, 4, true, false, -1, -1},
        {"abc", "c", 3, kToEnd, true, false, -1, -1},
        {"abc", "c", 2, 1, true, false, -1, -1},
        {"abc", "", 0, kToEnd, true, false, -1, -1},
        {"abc", nullptr, 0, kToEnd, true, false, -1, -1},
        {"", "a", 0, kToEnd, true, false, -1, -1},
        {"ab", "abc", 0, kToEnd, true, false, -1, -1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.text) + " | " + (c.pattern ? c.pattern : "null"));
        EXPECT_EQ(String(c.text).FindFirst(c.pattern, c.start, c.end, c.caseSensitive, c.wholeWords),
                  c.first);
        EXPECT_EQ(String(c.text).FindLast(c.pattern, c.start, c.end, c.caseSensitive, c.wholeWords), c.last);
    }
    EXPECT_EQ(String("key=value").FindFirstOf(":="), 3);
    EXPECT_EQ(String("key=value").FindFirstOf("E", 2, 99, false), 8);
    EXPECT_EQ(String("key=value").FindFirstOf("e", 2, 8), -1);
    EXPECT_EQ(String("key").FindFirstOf(nullptr), -1);
}

TEST(String, MatchesWildcards) {
    const struct {
        const char *text, *pattern;
        uint32_t start;
        bool caseSensitive, matches;
    } cases[] = {
        {"save_01", "save_*", 0, true, true},
        {"save_01", "*01", 0, true, true},
        {"save_01", "s*_*1", 0, true, true},
        {"save_01", "*", 0, true, true},
        {"save_01", "save_01**", 0, true, true},
        {"save_01", "SAVE*", 0, true, false},
        {"save_01", "SAVE*", 0, false, true},
        {"save_01", "save", 0, true, false},
        {"save_01", "ave*", 1, true, true},
        {"save_01", "*", 99, true, false},
        {"aab", "*ab", 0, true, true},
        {"abcabd", "*abd", 0, true, true},
        {"abcabd", "*abc", 0, true, false},
        {"", "*", 0, true, false},
        {"a", "", 0, true, false},
        {"a", nullptr, 0, true, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(String(c.text).Match(c.pattern, c.start, c.caseSensitive), c.matches)
            << c.text << " " << (c.pattern ? c.pattern : "null");
    }
}

TEST(String, ReplacesTexts) {
    EXPECT_EQ(String("a-b-c").Replace("-", ", "), "a, b, c");
    EXPECT_EQ(String("aaaa").Replace("aa", "b"), "bb");
    EXPECT_EQ(String("aaa").Replace("a", ""), "");
    EXPECT_EQ(String("abc").Replace("", "x"), "abc");
    EXPECT_EQ(String("abc").Replace("x", "y"), "abc");
    // The occurrence begins inside of one that fails.
    EXPECT_EQ(String("aab").Replace("ab", "X"), "aX");
    EXPECT_EQ(String("ababac").Replace("abac", "X"), "abX");
}

TEST(String, FindsLuaPatterns) {
    uint32_t start = 7, end = 7;
    EXPECT_TRUE(String("key = 42;").FindFirstMatching("%d+", start, end));
    EXPECT_EQ(start, 6u);
    EXPECT_EQ(end, 8u);
    EXPECT_TRUE(String("key = 42;").FindFirstMatching("%d+", start, end, 0, 7));
    EXPECT_EQ(end, 7u);
    EXPECT_TRUE(String("abab").FindFirstMatching("^ab", start, end, 2));
    EXPECT_EQ(start, 2u);

    std::string warning;
    Log::SetCallback([&](int category, const char* text) {
        EXPECT_EQ(category, Log::kGeneral);
        warning += text;
    });
    start = end = 7;
    EXPECT_FALSE(String("xab").FindFirstMatching("^ab", start, end));
    EXPECT_FALSE(String("ab").FindFirstMatching("a", start, end, 3));
    EXPECT_FALSE(String("").FindFirstMatching("a*", start, end));
    EXPECT_FALSE(String("ab").FindFirstMatching("", start, end));
    EXPECT_EQ(warning, "");
    EXPECT_FALSE(String("ab").FindFirstMatching("%1", start, end));
    EXPECT_EQ(warning, "invalid capture index");
    EXPECT_EQ(start, 7u);
    EXPECT_EQ(end, 7u);
    Log::SetCallback(nullptr);
}

}  // namespace Corvane::EngineCore
