#include "EngineCore/HighLevel/XML/XMLNode.h"

#include <gtest/gtest.h>

#include <string>

namespace Corvane::EngineCore {
namespace {

/// An element with the children a, b and c.
class XMLNodeTest : public ::testing::Test {
protected:
    XMLNodeTest() {
        for (const char* name : {"a", "b", "c"}) m_node.AppendChild(name);
    }

    /// The names of the children; checks what links them.
    std::string GetNames() const {
        std::string names;
        uint32_t index = 0;
        for (const XMLNode* child = m_node.FirstChildElement(); child; child = child->NextSiblingElement()) {
            EXPECT_EQ(child->Parent(), &m_node);
            EXPECT_EQ(child->GetIndex(), index);
            EXPECT_EQ(child, m_node.GetChild(index++));
            names += child->GetName().GetText();
        }
        EXPECT_EQ(index, m_node.GetChildCount());
        return names;
    }

    XMLNode m_node;
};

TEST_F(XMLNodeTest, InsertsAndRemovesChildren) {
    XMLNode other;
    m_node.InsertBeforeChild(m_node.GetChild("a"), XMLNode::CreateNode("1"));
    m_node.InsertAfterChild(m_node.GetChild("a"), XMLNode::CreateNode("2"));
    m_node.InsertAfterChild(m_node.GetChild("c"), XMLNode::CreateNode("3"));
    m_node.InsertBeforeChild(&other, XMLNode::CreateNode("4"));
    m_node.InsertAfterChild(nullptr, XMLNode::CreateNode("5"));
    EXPECT_EQ(GetNames(), "1a2bc345");
    EXPECT_FALSE(m_node.RemoveChild(&other));
    EXPECT_TRUE(m_node.RemoveChild(m_node.GetChild("1")));
    m_node.RemoveChildAt(1);
    m_node.RemoveChildAt(6);
    EXPECT_EQ(GetNames(), "abc345");
    EXPECT_EQ(m_node.GetChild(6), nullptr);
    EXPECT_EQ(m_node.GetChild("d"), nullptr);
}

TEST_F(XMLNodeTest, FindsSiblingsByName) {
    m_node.AppendChild("a", "second");
    const XMLNode* first = m_node.FirstChildElement("a");
    EXPECT_STREQ(first->NextSiblingElement("a")->GetValue().GetText(), "second");
    EXPECT_EQ(first->NextSiblingElement("a")->NextSiblingElement(), nullptr);
    EXPECT_EQ(first->NextSiblingElement("A"), nullptr);
    EXPECT_EQ(m_node.NextSiblingElement(), nullptr);
}

TEST_F(XMLNodeTest, TakesNoChildrenBesideAValue) {
    m_node.SetValue("text");
    XMLNode source;
    XMLNode* refused = XMLNode::CreateNode("x");
    EXPECT_EQ(m_node.AppendChild(refused), nullptr);
    EXPECT_EQ(m_node.InsertBeforeChild(m_node.GetChild(0u), refused), nullptr);
    EXPECT_EQ(m_node.AppendChild("x"), nullptr);
    EXPECT_EQ(m_node.AppendChild(source), nullptr);
    EXPECT_EQ(m_node.InsertAfterChild(m_node.GetChild(0u), source), nullptr);
    EXPECT_EQ(GetNames(), "abc");
    m_node.SetValue("");
    EXPECT_EQ(m_node.AppendChild(refused), refused);
    EXPECT_EQ(m_node.GetChild("a")->AppendChild(refused), nullptr) << "it has an owner";
    EXPECT_EQ(GetNames(), "abcx");
}

TEST_F(XMLNodeTest, CopiesWholeBranches) {
    XMLNode* b = m_node.GetChild("b");
    b->AppendAttr("k", "v");
    b->AppendChild("inner")->AppendChild("innermost", "text");
    b->AppendChild("second");
    // Into the branch itself, too.
    XMLNode* copy = b->AppendChild(m_node);
    ASSERT_EQ(copy->GetChildCount(), 3u);
    XMLNode* copiedB = copy->GetChild("b");
    EXPECT_STREQ(copiedB->Attribute("k"), "v");
    EXPECT_EQ(copiedB->GetChildCount(), 2u);
    copiedB->GetChild("inner")->GetChild("innermost")->SetValue("changed");
    EXPECT_STREQ(b->GetChild("inner")->GetChild("innermost")->GetValue().GetText(), "text");
}

TEST_F(XMLNodeTest, KeepsAttributesOfTheSameName) {
    XMLAttr* first = m_node.AppendAttr("n", "1");
    XMLAttr* second = m_node.AppendAttr("n", "2");
    m_node.AppendAttr("m", nullptr);
    EXPECT_EQ(m_node.GetAttr("n"), first);
    EXPECT_STREQ(m_node.Attribute("m"), "");
    EXPECT_EQ(m_node.Attribute("N"), nullptr);
    EXPECT_TRUE(m_node.RemoveAttr(first));
    EXPECT_FALSE(m_node.RemoveAttr(first));
    EXPECT_EQ(m_node.GetAttr(0u), second);
    m_node.RemoveAttrAt(2);
    m_node.RemoveAttrAt(1);
    EXPECT_EQ(m_node.GetAttrCount(), 1u);
    EXPECT_EQ(m_node.GetAttr(1), nullptr);
}

}  // namespace
}  // namespace Corvane::EngineCore
