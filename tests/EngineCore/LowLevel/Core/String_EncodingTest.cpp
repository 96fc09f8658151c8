#include "EngineCore/LowLevel/Core/String.h"

#include <gtest/gtest.h>

#include <functional>

namespace Corvane::EngineCore {

namespace {

struct Case {
    const char *text, *expected;
};

void Check(String& (String::*convert)(), std::initializer_list<Case> cases) {
    for (const Case& c : cases) {
        String text(c.text);
        EXPECT_STREQ((text.*convert)().GetText(), c.expected) << c.text;
    }
}

}  // namespace

TEST(String, URLEncodes) {
    Check(&String::URLEncode,
          {{"a b&c=1", "a+b%26c%3D1"}, {"-_.~", "%2D%5F%2E%7E"}, {"\xC3\xA9", "%C3%A9"}, {"", ""}});
    Check(&String::URLDecode, {{"a+b%26c%3d1", "a b&c=1"},
                               {"100%", "100%"},
                               {"%4", "%4"},
                               {"%zz%41", "%zzA"},
                               {"a%00b", "ab"},
                               // Also at the very end.
                               {"a+", "a "},
                               {"+", " "},
                               {"", ""}});
}

TEST(String, HTMLEncodes) {
    Check(&String::HTMLEncode, {{"<a href=\"x\">", "&#60;a href=&#34;x&#34;&#62;"},
                                {"a    b", "a &#160; &#160;b"},
                                {" a", " a"},
                                {"a & b &#38; &lt;", "a & b &#38;#38; &lt;"},
                                {"\x80\x96\xE9\xD0", "&#8364;&#8211;&#233;\xD0"},
                                // What is UTF-8 stays so.
                                {"<Zoë> 漢", "&#60;Zoë&#62; 漢"}});
}

TEST(String, HTMLDecodes) {
    Check(&String::HTMLDecode, {{"&lt;b&gt;&nbsp;&quot;&amp;&quot;", "<b> \"&\""},
                                {"&eacute;&Aacute;&euro;", "\xE9\xC1\x80"},
                                {"&#233;&#8364;&#65;",
                                 "\xC3\xA9\xE2\x82\xAC"
                                 "A"},
                                {"x&#0;y&#;z", "xyz"},
                                {"a & b; &unknown; &", "a & b; &unknown; &"},
                                {"&amp;lt;", "&lt;"},
                                {"&lt &ltx; &;", "&lt &ltx; &;"},
                                {"&#99999999999;", "&#99999999999;"}});
}

}  // namespace Corvane::EngineCore
