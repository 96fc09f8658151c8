#include "EngineCore/LowLevel/Core/Unicode.h"

#include <gtest/gtest.h>

#include <cstring>

namespace Corvane::EngineCore {

TEST(Unicode, ConvertsEveryLengthBothWays) {
    const struct {
        uint32_t code;
        const char* text;
    } cases[] = {
        {0, ""},
        {0x7F, "\x7F"},
        {0x80, "\xC2\x80"},
        {0x7FF, "\xDF\xBF"},
        {0x800, "\xE0\xA0\x80"},
        {0x20AC, "\xE2\x82\xAC"},
        {0xFFFF, "\xEF\xBF\xBF"},
        {0x10000, "\xF0\x90\x80\x80"},
        {0x1FFFFF, "\xF7\xBF\xBF\xBF"},
        {0x200000, "\xF8\x88\x80\x80\x80"},
        {0x3FFFFFF, "\xFB\xBF\xBF\xBF\xBF"},
        {0x4000000, "\xFC\x84\x80\x80\x80\x80"},
        {0x7FFFFFFF, "\xFD\xBF\xBF\xBF\xBF\xBF"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.code);
        const auto* text = reinterpret_cast<const uint8_t*>(c.text);
        const uint32_t length = c.code ? uint32_t(std::strlen(c.text)) : 1;
        uint8_t bytes[Unicode::kMaxBytes + 1] = {};
        EXPECT_EQ(Unicode::UCS4toUTF8(c.code, bytes), length);
        EXPECT_STREQ(reinterpret_cast<char*>(bytes), c.text);
        uint32_t code = 1;
        EXPECT_EQ(Unicode::UTF8toUCS4(text, code), length);
        EXPECT_EQ(code, c.code);
        uint16_t narrow = 1;
        EXPECT_EQ(Unicode::UTF8toUCS2(text, narrow), length);
        EXPECT_EQ(narrow, c.code > 0xFFFF ? Unicode::kReplacement : c.code);
    }
    uint8_t bytes[Unicode::kMaxBytes];
    EXPECT_EQ(Unicode::UCS4toUTF8(0x80000000, bytes), 0u);
    EXPECT_EQ(Unicode::UCS2toUTF8(0x20AC, bytes), 3u);
}

TEST(Unicode, RefusesWhatIsNoCharacter) {
    // The last ones end too early.
    for (const char* text :
         {"\x80", "\xFE\x80", "\xFF", "\xC3", "\xC3(", "\xE2\x82", "\xFD\xBF\xBF\xBF\xBF"}) {
        uint32_t code = 1;
        EXPECT_EQ(Unicode::UTF8toUCS4(reinterpret_cast<const uint8_t*>(text), code), 0u);
        EXPECT_EQ(code, 0u);
    }
    EXPECT_EQ(Unicode::GetCharacterCount("a\xC3\xA9\xE2\x82\xAC"), 3u);
    EXPECT_EQ(Unicode::GetCharacterCount("\xC3(\xE9"), 3u);
    EXPECT_EQ(Unicode::GetCharacterCount(nullptr), 0u);
}

}  // namespace Corvane::EngineCore
