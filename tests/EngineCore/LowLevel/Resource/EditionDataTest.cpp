#include "EngineCore/LowLevel/Resource/EditionData.h"

#include <gtest/gtest.h>

#include <string>

#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {

namespace {

using std::string_literals::operator""s;

std::string MakeFile(const std::string& content, const std::string& tag = "NcX") {
    return "\3\0\0\0"s + tag + '\1' + content;
}

}  // namespace

TEST(EditionDataTest, SetsOnlyEntriesThatExist) {
    EditionData data;
    EXPECT_FALSE(data.SetEntryValueAsUInt32("a", 7));
    EXPECT_FALSE(data.IsModified());
    EXPECT_TRUE(data.AddEntry("a"));
    EXPECT_TRUE(data.IsModified());
    EXPECT_TRUE(data.SetEntryValueAsUInt32("a", 7));
    EXPECT_FALSE(data.AddEntry("a"));

    uint32_t value = 1;
    EXPECT_TRUE(data.GetEntryValueAsUInt32("a", value));
    EXPECT_EQ(value, 7u);
    EXPECT_FALSE(data.GetEntryValueAsUInt32("b", value));
    EXPECT_EQ(value, 7u);
}

TEST(EditionDataTest, ReadsNumbersFromTheBytesOfOthers) {
    EditionData data;
    data.AddEntry("a");
    uint8_t small = 9;
    uint32_t large = 9;
    EXPECT_TRUE(data.GetEntryValueAsUInt8("a", small));
    EXPECT_EQ(small, 0);
    data.SetEntryValueAsInt8("a", -1);
    EXPECT_TRUE(data.GetEntryValueAsUInt8("a", small));
    EXPECT_TRUE(data.GetEntryValueAsUInt32("a", large));
    EXPECT_EQ(small, 255);
    EXPECT_EQ(large, 255u);
    data.SetEntryValueAsFloat32("a", 1);
    EXPECT_TRUE(data.GetEntryValueAsUInt32("a", large));
    EXPECT_EQ(large, 0x3F800000u);

    // A text is no number, and a number no text.
    String text = "old";
    EXPECT_FALSE(data.GetEntryValueAsString("a", text));
    EXPECT_EQ(text, "old");
    data.SetEntryValueAsString("a", "new");
    EXPECT_FALSE(data.GetEntryValueAsUInt32("a", large));
}

TEST(EditionDataTest, SavesShorterKeysFirst) {
    const Testing::TemporaryFolder folder;
    EditionData data;
    data.AddEntry("aa");
    data.AddEntry("b");
    data.SetEntryValueAsFloat32("aa", 1);
    data.SetEntryValueAsUInt8("b", 5);
    EXPECT_TRUE(data.Save((folder / "a.edf").c_str()));
    EXPECT_FALSE(data.IsModified());
    EXPECT_EQ(folder.Read("a.edf"),
              MakeFile("\2\0\0\0\7\0\0\0\1\0\0\0b\2\5\x0B\0\0\0\2\0\0\0aa\x08\0\0\x80\x3F"s));
}

TEST(EditionDataTest, LoadsEveryTypeItSaves) {
    const Testing::TemporaryFolder folder;
    const String path = (folder / "a.edf").c_str();
    EditionData data;
    for (const char* key : {"none", "text", "i16", "u32", "texts", "u16s", "floats"}) data.AddEntry(key);
    data.SetEntryValueAsString("text", "Grüße");
    data.SetEntryValueAsInt16("i16", -300);
    data.SetEntryValueAsUInt32("u32", 0xFFFFFFFF);
    data.SetEntryValueAsArrayOfString("texts", {"a", "", "a text that needs a buffer"});
    data.SetEntryValueAsArrayOfUInt16("u16s", {1, 65535});
    data.SetEntryValueAsArrayOfFloat32("floats", {0.5f});
    ASSERT_TRUE(data.Save(path));

    EditionData loaded;
    ASSERT_TRUE(loaded.Load(path));
    EXPECT_FALSE(loaded.IsModified());
    EXPECT_EQ(loaded.GetEntries().GetCount(), 7u);
    for (uint32_t i = 0; i < 7; ++i) {
        EXPECT_EQ(loaded.GetEntries().GetKeyAt(i), data.GetEntries().GetKeyAt(i));
        EXPECT_EQ(loaded.GetEntries().GetValueAt(i).index(), data.GetEntries().GetValueAt(i).index());
    }
    String text;
    int16_t number;
    Array<String> texts = {"gone"};
    Array<uint16_t> numbers;
    EXPECT_TRUE(loaded.GetEntryValueAsString("text", text));
    EXPECT_TRUE(loaded.GetEntryValueAsInt16("i16", number));
    EXPECT_TRUE(loaded.GetEntryValueAsArrayOfString("texts", texts));
    EXPECT_TRUE(loaded.GetEntryValueAsArrayOfUInt16("u16s", numbers));
    EXPECT_EQ(text, "Grüße");
    EXPECT_EQ(number, -300);
    ASSERT_EQ(texts.GetCount(), 3u);
    EXPECT_EQ(texts[2], "a text that needs a buffer");
    ASSERT_EQ(numbers.GetCount(), 2u);
    EXPECT_EQ(numbers[1], 65535);
}

TEST(EditionDataTest, SkipsUnknownTypesAndRepeatedKeys) {
    const Testing::TemporaryFolder folder;
    const std::string first = "\7\0\0\0\1\0\0\0a\2\1"s, unknown = "\x0A\0\0\0\1\0\0\0b\x0C????"s;
    const std::string again = "\7\0\0\0\1\0\0\0a\2\2"s, last = "\7\0\0\0\1\0\0\0c\2\3"s;
    const std::string content = "\4\0\0\0"s + first + unknown + again + last;
    const String path = folder.Write("a.edf", MakeFile(content, "NcI")).c_str();
    EditionData data;
    ASSERT_TRUE(data.Load(path));
    EXPECT_EQ(data.GetEntries().GetCount(), 3u);
    uint8_t value;
    EXPECT_TRUE(data.GetEntryValueAsUInt8("a", value));
    EXPECT_EQ(value, 1);
    EXPECT_TRUE(data.GetEntryValueAsUInt8("b", value));
    EXPECT_EQ(value, 0);
    EXPECT_TRUE(data.GetEntryValueAsUInt8("c", value));
    EXPECT_EQ(value, 3);

    // The tag stays that of the file.
    ASSERT_TRUE(data.Save(path));
    EXPECT_EQ(folder.Read("a.edf").substr(4, 3), "NcI");
}

TEST(EditionDataTest, DamagedFilesLeaveNothing) {
    const Testing::TemporaryFolder folder;
    const std::string entry = "\7\0\0\0\1\0\0\0a\2\1"s;
    const std::string files[] = {
        "",
        MakeFile("\1\0\0\0"s + entry, "Ncx"),
        MakeFile("\2\0\0\0"s + entry),
        MakeFile("\xFF\xFF\xFF\xFF"s + entry),
        MakeFile("\1\0\0\0\x0B\0\0\0\1\0\0\0a\x13\xFF\xFF\xFF\xFF?"s),
        MakeFile("\1\0\0\0\xFF\xFF\xFF\x7F\xFF\xFF\xFF\xFF"s),
    };
    for (const std::string& file : files) {
        EditionData data;
        data.AddEntry("old");
        EXPECT_FALSE(data.Load(folder.Write("a.edf", file).c_str()));
        EXPECT_TRUE(data.GetEntries().IsEmpty());
    }
}

TEST(EditionDataTest, RefusesAnEmptyPath) {
    Testing::LogCapture log;
    EditionData data;
    EXPECT_FALSE(data.Save(""));
    EXPECT_FALSE(data.Load(""));
    const auto lines = log.Take();
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_EQ(lines[0], std::pair(3, "Trying to save an edition file with no file name"s));
    EXPECT_EQ(lines[1], std::pair(3, "Trying to load a edition file with an empty name"s));
}

}  // namespace Corvane::EngineCore
