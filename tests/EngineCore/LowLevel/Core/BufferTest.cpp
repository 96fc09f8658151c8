#include "EngineCore/LowLevel/Core/Buffer.h"

#include <gtest/gtest.h>

#include <string>

#include "EngineCore/LowLevel/Core/CommandBuffer.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {

namespace {

template <typename T = Buffer>
T Make(const std::string& text) {
    T buffer;
    buffer.AddData(uint32_t(text.size()), text.data());
    return buffer;
}

std::string GetText(const Buffer& buffer) {
    return {reinterpret_cast<const char*>(buffer.GetData()), buffer.GetSize()};
}

}  // namespace

TEST(BufferTest, EditsInTheMiddle) {
    Buffer buffer = Make("abcdef");
    EXPECT_TRUE(buffer.InsertDataAt(2, "XY", 3));
    EXPECT_EQ(GetText(buffer), "abcXYdef");
    EXPECT_FALSE(buffer.InsertDataAt(1, "Z", 9));
    Buffer twice = buffer;
    EXPECT_TRUE(twice.InsertDataAt(twice.GetSize(), twice.GetData(), 2));
    EXPECT_EQ(GetText(twice), "ababcXYdefcXYdef");
    EXPECT_TRUE(buffer.WriteDataAt(2, "12", 6));
    EXPECT_FALSE(buffer.WriteDataAt(2, "12", 7));
    EXPECT_EQ(GetText(buffer), "abcXYd12");
    buffer.RemoveMid(1, 6);
    EXPECT_EQ(GetText(buffer), "a12");
    buffer.RemoveLeft(1);
    EXPECT_EQ(GetText(buffer), "12");
    buffer.RemoveLeft(100);
    EXPECT_TRUE(buffer.IsEmpty());
}

TEST(BufferTest, RefusesMoreThanASizeCanSay) {
    Buffer buffer = Make("abc");
    EXPECT_FALSE(buffer.AddData(0xFFFFFFFF, nullptr));
    EXPECT_EQ(GetText(buffer), "abc");
}

TEST(BufferTest, FindsData) {
    const Buffer buffer = Make("one two one");
    EXPECT_EQ(buffer.FindData(3, "one"), 0u);
    EXPECT_EQ(buffer.FindData(3, "one", 1), 8u);
    EXPECT_EQ(buffer.FindData(3, "one", 9), Buffer::kNotFound);
    EXPECT_EQ(buffer.FindData(3, "one", 1000), Buffer::kNotFound);
}

TEST(BufferTest, AppliesAKeyFromAnyPhase) {
    const uint8_t key[] = {1, 2, 4};
    const std::string zeros(10, '\0');
    Buffer buffer = Make(zeros);
    buffer.ApplyKey(key, 3, 1, 9, 5);
    EXPECT_EQ(GetText(buffer), std::string("\0\4\1\2\4\1\2\4\1\0", 10));

    // Two parts, the second in phase, are the same as the whole.
    buffer.ApplyKey(key, 3, 1, 5, 2);
    buffer.ApplyKey(key, 3, 5, 1000, 6);
    EXPECT_EQ(GetText(buffer), std::string(9, '\0') + '\2');
}

TEST(BufferTest, LoadsPartsOfFiles) {
    const Testing::TemporaryFolder folder;
    const std::string path = folder.Write("file", "0123456789");
    const std::string empty = folder.Write("empty", "");
    const struct {
        const char* path;
        uint32_t offset;
        uint32_t size;
        bool loads;
        const char* content;
    } cases[] = {
        {path.c_str(), 0, 0, true, "0123456789"},
        {path.c_str(), 7, 0, true, "789"},
        {path.c_str(), 2, 3, true, "234"},
        // A piece of a given size may be cut off by the file's end, the rest of a file may not be missing.
        {path.c_str(), 8, 255, true, "89"},
        {path.c_str(), 10, 0, false, ""},
        {path.c_str(), 4000000000, 1, true, ""},
        {empty.c_str(), 0, 0, false, ""},
        {"/no/such/file", 0, 5, false, ""},
        {folder.GetPath().c_str(), 0, 5, false, ""},
        {nullptr, 0, 0, false, ""},
    };
    for (const auto& test : cases) {
        Buffer buffer = Make("old");
        EXPECT_EQ(buffer.LoadFromFile(test.path, test.offset, test.size), test.loads) << test.offset;
        EXPECT_EQ(GetText(buffer), test.content) << test.offset;
    }
}

TEST(CommandBufferTest, ReadsWhatItWrote) {
    CommandBuffer buffer;
    int target = 0;
    buffer.Write_uint8(0x1FF);
    buffer.Write_uint16(0x1234);
    buffer.Write_int32(-5);
    buffer.Write_string("text");
    buffer.Write_float(1.5f);
    buffer.Write_string(nullptr);
    buffer.Write_pointer(&target);

    EXPECT_EQ(buffer.Read_uint8(), 0xFF);
    EXPECT_EQ(buffer.Read_uint16(), 0x1234);
    EXPECT_EQ(buffer.Read_int32(), -5);
    EXPECT_STREQ(buffer.Read_string(), "text");
    EXPECT_EQ(buffer.Read_float(), 1.5f);
    EXPECT_STREQ(buffer.Read_string(), "");
    EXPECT_EQ(buffer.Read_pointer(), &target);
    EXPECT_TRUE(buffer.IsAtEnd());
}

TEST(CommandBufferTest, ReadsNothingPastTheEnd) {
    auto buffer = Make<CommandBuffer>("abc");
    EXPECT_EQ(buffer.Read_uint32(), 0u);
    EXPECT_TRUE(buffer.IsAtEnd());
    EXPECT_EQ(buffer.Read_uint8(), 0);
    EXPECT_EQ(buffer.Read_pointer(), nullptr);
    EXPECT_STREQ(buffer.Read_string(), "");
    buffer.SetReadOffset(0xFFFFFFFF);
    EXPECT_EQ(buffer.Read_uint8(), 0);

    // Texts whose length is a lie, or that lost their zero.
    for (const char* damaged : {"\xFF\xFF\xFF\xFFtext", "\4\0\0\0text", "\5\0\0\0text"}) {
        auto text = Make<CommandBuffer>(std::string(damaged, 8));
        EXPECT_STREQ(text.Read_string(), "");
        EXPECT_TRUE(text.IsAtEnd());
    }
}

}  // namespace Corvane::EngineCore
