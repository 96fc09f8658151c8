#include "EngineCore/HighLevel/XML/XMLObject.h"

#include <gtest/gtest.h>

#include <fstream>
#include <string>

namespace Corvane::EngineCore {
namespace {

std::string Write(const XMLNode& node) {
    Buffer text;
    node.GetXML(text);
    return std::string(reinterpret_cast<const char*>(text.GetData()), text.GetSize());
}

std::string Write(const XMLObject& object) {
    String text;
    object.DumpToString(text);
    EXPECT_EQ(Write(object.GetDocument()), text.GetText());
    return text.GetText();
}

std::string Repeat(const std::string& text, int count) {
    std::string result;
    while (count-- > 0) result += text;
    return result;
}

TEST(XMLObject, WritesItsLayout) {
    XMLObject object;
    XMLNode* game = object.GetDocument().AppendChild("game");
    game->AppendAttr("name", "A & \"B\"");
    game->AppendAttr("empty", "");
    game->AppendAttr("", "");
    XMLNode* list = game->AppendChild("list");
    list->AppendChild("item", "1 < 2");
    list->AppendChild("none");
    list->SetValue("late");
    game->AppendChild("last")->AppendAttr("x", "y");
    EXPECT_EQ(Write(object),
              "\r\n<game name='A & \"B\"' empty=\"\" >"
              "\r\n\t<list>"
              "\r\n\t\t<item>1 < 2</item>"
              "\r\n\t\t<none/>late"
              "\r\n\t</list>"
              "\r\n\t<last x=\"y\" />"
              "\r\n</game>");
    EXPECT_EQ(Write(*list->GetChild(0u)), "\r\n<item>1 < 2</item>");
}

TEST(XMLObject, ReadsWhatAnyoneWrites) {
    const struct {
        const char *text, *written;
    } cases[] = {
        {"<a/>", "\r\n<a/>"},
        {"\xEF\xBB\xBF\n <a  b = 'c'\n e=\"f>g\"\t></a >\n", "\r\n<a b=\"c\" e=\"f>g\" />"},
        {"<?xml version=\"1.0\"?><!DOCTYPE a [<!ENTITY b \"c\">]><!-- <x> --><a/>",
         "\r\n<?xml version=\"1.0\"?>\r\n<!DOCTYPE a [<!ENTITY b \"c\">]>\r\n<!-- <x> -->\r\n<a/>"},
        {"<a b='\"' c=\"'\"/>", "\r\n<a b='\"' c=\"'\" />"},
        {"<a b=\"&quot;\">&lt;&#65;&amp;</a>", "\r\n<a b=\"&quot;\" >&lt;&#65;&amp;</a>"},
        {"<a><![CDATA[<b>]]</c>]]></a>", "\r\n<a>\r\n\t<![CDATA[<b>]]</c>]]>\r\n</a>"},
        // Blanks belong to a text, but not to the layout around elements.
        {"<a> b\n</a>", "\r\n<a> b\n</a>"},
        {"<a>  </a>", "\r\n<a>  </a>"},
        {"<a>\n\t</a>", "\r\n<a/>"},
        {"<a> <b/> </a>", "\r\n<a>\r\n\t<b/>\r\n</a>"},
        {"<a>one <b/> two\n</a>", "\r\n<a>\r\n\t<b/>one two\r\n</a>"},
    };
    for (const auto& c : cases) {
        XMLObject object;
        ASSERT_TRUE(object.CreateFromString(c.text)) << object.GetDocument().GetErrorText().GetText();
        const std::string written = Write(object);
        EXPECT_EQ(written, c.written);
        EXPECT_TRUE(object.CreateFromString(written.c_str()));
        EXPECT_EQ(Write(object), written) << "changes when read again";
    }
}

TEST(XMLObject, KnowsTheTypesOfItsNodes) {
    XMLObject object;
    ASSERT_TRUE(object.CreateFromString("<?p?><!--c--><!DOCTYPE d><a>v<![CDATA[s]]></a>"));
    const XMLDoc& document = object.GetDocument();
    EXPECT_EQ(document.GetType(), XMLNode::kDocument);
    ASSERT_EQ(document.GetChildCount(), 4u);
    EXPECT_EQ(document.GetChild(0u)->GetType(), XMLNode::kProcessingInstruction);
    EXPECT_EQ(document.GetChild(1)->GetType(), XMLNode::kComment);
    EXPECT_STREQ(document.GetChild(1)->GetValue().GetText(), "c");
    EXPECT_EQ(document.GetChild(2)->GetType(), XMLNode::kDocumentType);
    const XMLNode* root = document.RootElement();
    EXPECT_EQ(root, document.GetChild("a"));
    EXPECT_STREQ(root->GetValue().GetText(), "v");
    EXPECT_EQ(root->FirstChildElement()->GetType(), XMLNode::kCDATA);
}

TEST(XMLObject, RefusesDamagedTexts) {
    const char* const texts[] = {
        "no element", "  \n",     "<!-- only -->",  "<a>",          "<a",           "<a b",
        "<a b>",      "<a b=",    "<a b=c/>",       "<a b=\"c",     "<a></b>",      "</a>",
        "<a/></a>",   "<a/>text", "<a><b></a></b>", "<!-- ",        "<![CDATA[ ]>", "<?xml ?",
        "<",          "<>",       "<!DOCTYPE [",    "<!DOCTYPE [>", "<a/ >",
    };
    for (const char* text : texts) {
        XMLObject object;
        ASSERT_TRUE(object.CreateFromString("<old/>"));
        EXPECT_FALSE(object.CreateFromString((std::string("<!--\n-->") + text).c_str())) << text;
        EXPECT_TRUE(object.IsEmpty()) << text;
        EXPECT_TRUE(object.GetDocument().HasError());
        EXPECT_TRUE(object.GetDocument().GetErrorText().BeginsBy("line ")) << text;
    }

    XMLObject object;
    EXPECT_FALSE(object.CreateFromString("<a>\n<b>\n</a>"));
    EXPECT_STREQ(object.GetDocument().GetErrorText().GetText(),
                 "line 3: an end tag does not fit its element");
    // What is built after a failure is a good document.
    object.GetDocument().AppendChild("xml");
    EXPECT_EQ(Write(object), "\r\n<xml/>");
    EXPECT_FALSE(object.CreateFromString(nullptr));
    EXPECT_FALSE(object.CreateFromString(""));
    EXPECT_EQ(Write(object), "\r\n<xml/>");
}

TEST(XMLObject, DepthCostsNoStack) {
    const int depth = XMLDoc::kMaxDepth;
    XMLObject object;
    EXPECT_TRUE(object.CreateFromString((Repeat("<a>", depth) + Repeat("</a>", depth)).c_str()));
    EXPECT_FALSE(object.CreateFromString((Repeat("<a>", depth + 1) + Repeat("</a>", depth + 1)).c_str()));
    EXPECT_FALSE(object.CreateFromString(Repeat("<a>", 1000000).c_str()));

    // Scripts may nest as they like.
    XMLNode* node = &object.GetDocument();
    for (int i = 0; i < 300000; ++i) node = node->AppendChild("a");
    XMLObject copy(object);
    object.Empty();
    int copied = 0;
    for (node = &copy.GetDocument(); node; node = node->GetChild(0u)) ++copied;
    EXPECT_EQ(copied, 300001);
}

TEST(XMLObject, ReadsFiles) {
    const std::string path = ::testing::TempDir() + "XMLObjectTest.xml";
    XMLObject object;
    std::ofstream(path, std::ios::binary) << "<a>b</a>";
    EXPECT_TRUE(object.CreateFromFile(path.c_str()));
    EXPECT_EQ(Write(object), "\r\n<a>b</a>");
    std::ofstream(path, std::ios::binary) << "<a>b</a";
    EXPECT_FALSE(object.CreateFromFile(path.c_str()));
    EXPECT_TRUE(object.GetDocument().HasError());
    std::remove(path.c_str());
    EXPECT_FALSE(object.CreateFromFile(path.c_str()));
    EXPECT_FALSE(object.GetDocument().HasError());
    EXPECT_TRUE(object.IsEmpty());
}

}  // namespace
}  // namespace Corvane::EngineCore
