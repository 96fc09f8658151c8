#include "EngineCore/HighLevel/ScriptAPI/VRNX.h"

#include <gtest/gtest.h>

#include <string>

#include "tests/Support/LogCapture.h"
#include "tests/Support/SamplePlugin.h"

namespace VRNX {

namespace {

AIVariable Text(const char* text) {
    AIVariable variable;
    variable.type = AIVariable::kString;
    variable.text = text;
    return variable;
}

TEST(VRNXTest, ValuesConvert) {
    const struct {
        const char* text;
        float number;
    } numbers[] = {{"2.5", 2.5f}, {" 12.5 \n", 12.5f}, {"-1e3", -1000}, {"12abc", 0}, {"", 0},
                   {" ", 0},      {nullptr, 0}};
    for (const auto& c : numbers)
        EXPECT_EQ(Text(c.text).GetNumberValue(), c.number) << (c.text ? c.text : "null");

    float untouched = 7;
    EXPECT_FALSE(AIVariable::StringToFloat("1 2", &untouched));
    EXPECT_EQ(untouched, 7);

    EXPECT_STREQ(AIVariable::Number(0.5f).GetStringValue(), "0.5");
    EXPECT_STREQ(AIVariable::Number(1234567).GetStringValue(), "1.23457e+06");
    EXPECT_STREQ(Text(nullptr).GetStringValue(), "");
    EXPECT_EQ(AIVariable().GetStringValue(), nullptr);
    EXPECT_EQ(AIVariable().GetNumberValue(), 0);
}

TEST(VRNXTest, TheStringPoolIsARing) {
    constexpr unsigned kSize = AIVariable::iStringPoolSize;
    // Fills the pool from its start, whatever was in it.
    char* start = AIVariable::GetStringPoolBuffer(kSize);
    ASSERT_TRUE(start);
    EXPECT_EQ(AIVariable::GetStringPoolBuffer(kSize - 50), start);
    EXPECT_EQ(AIVariable::GetStringPoolBuffer(100), start);
    EXPECT_EQ(AIVariable::GetStringPoolBufferAndCopy("next"), start + 100);
    EXPECT_STREQ(start + 100, "next");
    EXPECT_STREQ(AIVariable::GetStringPoolBufferAndCopy(4, "next"), "nex");
    EXPECT_EQ(AIVariable::GetStringPoolBufferAndCopy(nullptr), nullptr);

    Corvane::Testing::LogCapture log;
    EXPECT_EQ(AIVariable::GetStringPoolBuffer(kSize + 1), nullptr);
    const auto lines = log.Take();
    ASSERT_EQ(lines.size(), 1);
    EXPECT_NE(lines[0].second.find("StringPool overflow: 524289 bytes requested, only 524288 available"),
              std::string::npos);
}

TEST(VRNXTest, IdentifiersAreThoseThatPluginsWereBuiltWith) {
    static_assert(GetFunctionIdentifier("animation", "setCurrentClip") == 0x0C0B94C3);
    static_assert(GetFunctionIdentifier("object", "setTranslation") == 0x5316485F);
    static_assert(GetFunctionIdentifier("object", "getHashCode") == 0x7AB8B1B2);
    static_assert(GetFunctionIdentifier("cache", "createFile") == 0x8561FEF1);
    static_assert(GetFunctionIdentifier("pixelmap", "getPixels") == 0x7E5B591F);
}

TEST(VRNXTest, KeepsPluginsThatAreLinkedIn) {
    const unsigned count = GetStaticallyLinkedPluginCount();
    // The list keeps it to the end.
    static Corvane::Testing::SamplePlugin plugin;
    ASSERT_TRUE(RegisterStaticallyLinkedPlugin(&plugin, "first"));
    EXPECT_EQ(GetStaticallyLinkedPluginCount(), count + 1);
    EXPECT_EQ(GetStaticallyLinkedPluginAt(count), &plugin);
    EXPECT_STREQ(GetStaticallyLinkedPluginNameAt(count), "first");
    EXPECT_EQ(GetStaticallyLinkedPluginAt(count + 1), nullptr);
    EXPECT_EQ(GetStaticallyLinkedPluginNameAt(count + 1), nullptr);
}

}  // namespace

}  // namespace VRNX
