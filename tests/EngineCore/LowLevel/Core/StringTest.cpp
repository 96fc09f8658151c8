#include "EngineCore/LowLevel/Core/String.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <thread>
#include <vector>

#include "EngineCore/LowLevel/Core/Array.h"

namespace Corvane::EngineCore {

namespace {

/// Lengths around every change of storage: inside the object, 32 and 64 bytes, the heap.
constexpr uint32_t kLengths[] = {0, 1, 3, 4, 7, 8, 9, 15, 16, 31, 32, 63, 64, 1000};

std::string MakeText(uint32_t length) {
    std::string text;
    for (uint32_t i = 0; i < length; ++i) text += char('a' + i % 26);
    return text;
}

std::string ToStd(const String& text) {
    return std::string(text.GetText(), text.GetLength());
}

}  // namespace

TEST(String, KeepsItsTextWhereverItLies) {
    for (const uint32_t length : kLengths) {
        SCOPED_TRACE(length);
        const std::string expected = MakeText(length);
        String text(expected.c_str());
        EXPECT_EQ(ToStd(text), expected);
        EXPECT_EQ(text.GetText()[length], 0);
        EXPECT_EQ(text.GetSize(), length ? length + 1 : 0);
        EXPECT_EQ(text.IsEmpty(), length == 0);

        const String copy(text);
        String moved(std::move(text));
        EXPECT_TRUE(text.IsEmpty());
        EXPECT_EQ(copy, moved);
        EXPECT_EQ(copy, expected.c_str());

        for (const uint32_t oldLength : kLengths) {
            String assigned(MakeText(oldLength).c_str());
            assigned = copy;
            EXPECT_EQ(ToStd(assigned), expected);
            String moveAssigned(MakeText(oldLength).c_str());
            moveAssigned = String(copy);
            EXPECT_EQ(ToStd(moveAssigned), expected);
        }
    }
    EXPECT_TRUE(String(nullptr).IsEmpty());
}

TEST(String, TakesPiecesOfItself) {
    for (const uint32_t length : {6u, 14u, 20u, 70u}) {
        SCOPED_TRACE(length);
        const std::string source = MakeText(length);
        String text(source.c_str());
        text = text.GetText() + 2;
        EXPECT_EQ(ToStd(text), source.substr(2));
        text = text;
        text += text;
        EXPECT_EQ(ToStd(text), source.substr(2) + source.substr(2));
        text.InsertData(text.GetText() + 1, 1);
        EXPECT_EQ(text.GetLength(), 4 * (length - 2) - 1);
        text = source.c_str();
        text.Format("<%s|%s>", text.GetText(), text.GetText());
        EXPECT_EQ(ToStd(text), "<" + source + "|" + source + ">");
        text = source.c_str();
        text = ConstString(text.GetText() + 3);
        EXPECT_EQ(ToStd(text), source.substr(3));
        text.SplitAfterLastSlash(text, text);
    }
}

// A borrowed text may disappear before what was made from it.
TEST(ConstString, IsNeverSharedWithCopies) {
    for (const uint32_t length : {4u, 40u}) {
        std::string source = MakeText(length);
        const std::string expected = source;
        ConstString view(source.c_str());
        EXPECT_EQ(view.GetText(), source.c_str());
        const String copy(view);
        const String moved(std::move(view));
        String assigned("x");
        assigned = ConstString(source.c_str());
        ConstString changed(source.c_str());
        changed.ToUpper();
        ConstString grown(source.c_str());
        grown += "!";
        EXPECT_EQ(source, expected);
        source.assign(length, '#');
        EXPECT_EQ(ToStd(copy), expected);
        EXPECT_EQ(ToStd(moved), expected);
        EXPECT_EQ(ToStd(assigned), expected);
        EXPECT_EQ(ToStd(grown), expected + "!");
        EXPECT_EQ(changed.GetText()[0], 'A');
    }
    EXPECT_EQ(ConstString(nullptr), String());
    EXPECT_EQ(ConstString(""), String());
}

TEST(String, Edits) {
    String text;
    std::string expected;
    for (int i = 0; i < 200; ++i) {
        text += char('a' + i % 26);
        expected += char('a' + i % 26);
    }
    EXPECT_EQ(ToStd(text), expected);
    EXPECT_EQ(ToStd(text.RemoveData(10, 180)), expected.substr(0, 10) + expected.substr(190));
    text = "head tail";
    EXPECT_EQ(text.InsertData("and ", 5), "head and tail");
    EXPECT_EQ(text.InsertData("!", 99), "head and tail!");
    EXPECT_EQ(text.InsertData("the long way to the ", 9), "head and the long way to the tail!");
    EXPECT_EQ(text.RemoveData(4, String::kToEnd), "head");
    EXPECT_EQ(text.RemoveData(4, 1), "head");
    EXPECT_EQ(text.RemoveData(0, 4).GetSize(), 0u);
    EXPECT_EQ(String("a/b.pvr").ReplaceEndChars("dds"), "a/b.dds");
    EXPECT_EQ(String("ab").ReplaceEndChars("dds"), "ab");
    EXPECT_EQ(String("text \t ").TrimRight(" \t"), "text");
    EXPECT_EQ(String("  ").TrimRight(" "), "");
    EXPECT_EQ(String("A-b-C").Replace('-', '/'), "A/b/C");
    EXPECT_EQ(String("MiXed 1").ToLower(), "mixed 1");
    EXPECT_EQ(String("MiXed 1").ToUpper(), "MIXED 1");
    EXPECT_EQ(String("a") + "b" + 'c', "abc");
    EXPECT_EQ(String("hello").Left(2), "he");
    EXPECT_EQ(String("hello").Mid(3), "lo");
    EXPECT_EQ(String("hello").Mid(5, 1), "");
    EXPECT_EQ(String("x").Format("%s%05d", "a", 42), "a00042");
    EXPECT_EQ(String().Format("%*d", 5000, 1).GetLength(), 5000u);
}

TEST(String, SplitsAfterTheLastSlash) {
    String head("old"), tail("old");
    EXPECT_FALSE(String("name").SplitAfterLastSlash(head, tail));
    EXPECT_EQ(head + tail, "oldold");
    EXPECT_TRUE(String("a/b/name").SplitAfterLastSlash(head, tail));
    EXPECT_EQ(head, "a/b/");
    EXPECT_EQ(tail, "name");
    EXPECT_TRUE(String("a/b/").SplitAfterLastSlash(head, tail, true));
    EXPECT_EQ(head, "a/b");
    EXPECT_EQ(tail, "");
    EXPECT_EQ(String("a/b").TrimAfterLastSlash(), "a/");
    EXPECT_EQ(String("a/b").TrimAfterLastSlash(true), "a");
    EXPECT_EQ(String("ab").TrimAfterLastSlash(), "");
}

TEST(String, IsFloat) {
    const struct {
        const char* text;
        bool isFloat;
        float number;
    } cases[] = {
        {"0", true, 0},      {"42", true, 42},         {"-3.25", true, -3.25f}, {"+.5", true, 0.5f},
        {"1e3", true, 1000}, {"2.5E-2", true, 0.025f}, {"1e+2", true, 100},     {"0012", true, 12},
        {"", false, 0},      {" 1", false, 0},         {"1 ", false, 0},        {"1,5", false, 0},
        {"0x10", false, 0},  {"nan", false, 0},        {"1-2", false, 0},
    };
    for (const auto& c : cases) {
        float number = 0;
        EXPECT_EQ(String(c.text).IsFloat(number), c.isFloat) << c.text;
        EXPECT_FLOAT_EQ(number, c.number) << c.text;
    }
    float number = 1;
    EXPECT_TRUE(String("-").IsFloat(number));
    EXPECT_TRUE(number == 0 && std::signbit(number));
}

// Arrays move their elements bit for bit, and texts are freed on other threads than the one that made them.
TEST(String, LivesInArraysAndOnSeveralThreads) {
    std::vector<Array<String>> lists(8);
    const auto forEachList = [&](auto work) {
        std::vector<std::thread> threads;
        for (size_t i = 0; i < lists.size(); ++i) threads.emplace_back([&, i] { work(i); });
        for (std::thread& thread : threads) thread.join();
    };
    forEachList([&](size_t i) {
        for (uint32_t n = 0; n < 2000; ++n) lists[i].Add(String(MakeText(uint32_t(i) + n % 70).c_str()));
    });
    forEachList([&](size_t i) {
        const size_t other = (i + 1) % lists.size();
        for (uint32_t n = 0; n < 2000; ++n) {
            ASSERT_EQ(ToStd(lists[other][n]), MakeText(uint32_t(other) + n % 70));
        }
        lists[other].RemoveAll(true);
        String text;
        for (int n = 0; n < 2000; ++n) text += "more";
        EXPECT_EQ(text.GetLength(), 8000u);
    });
}

}  // namespace Corvane::EngineCore
