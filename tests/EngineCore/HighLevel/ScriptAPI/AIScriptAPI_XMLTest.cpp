#include "EngineCore/HighLevel/XML/XMLObject.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

class AIScriptAPI_XMLTest : public Testing::ScriptTest {
protected:
    AIScriptAPI_XMLTest() : ScriptTest(AIScriptAPI_XML) { Name("x", &m_xml); }

    XMLObject m_xml;
};
SCRIPT_TESTS(AIScriptAPI_XMLTest);

TEST_P(AIScriptAPI_XMLTest, WalksThroughADocument) {
    Expect({{"xml.createFromString ( x, '<a k=\"1\" k=\"2\"><b>hi</b><c/><b>ho</b></a>' )", "true"}});
    m_game->GetAIStack()->RunCommand("root = xml.getRootElement ( x ) c = xml.getElementChildAt ( root, 1 )");
    Expect({
        {"xml.getElementName ( root ), xml.getElementChildCount ( root )", "'a', 3"},
        {"xml.getElementAttributeCount ( root )", "2"},
        {"xml.getAttributeValue ( xml.getElementAttributeWithName ( root, 'k' ) )", "'1'"},
        {"xml.getAttributeValue ( xml.getElementAttributeAt ( root, 1 ) )", "'2'"},
        {"xml.getElementAttributeAt ( root, 2 )", "nil"},
        {"xml.getElementValue ( xml.getElementFirstChild ( root ) )", "'hi'"},
        {"xml.getElementName ( xml.getElementFirstChildWithName ( root, 'c' ) )", "'c'"},
        {"xml.getElementName ( xml.getElementFirstChildWithName ( root, nil ) )", "'b'"},
        {"xml.getElementValue ( xml.getElementNextSiblingWithName ( c, 'b' ) )", "'ho'"},
        {"xml.getElementNextSibling ( xml.getElementNextSibling ( c ) )", "nil"},
        {"xml.getElementName ( xml.getElementParent ( c ) ), xml.getElementParent ( root )", "'a', nil"},
    });
}

TEST_P(AIScriptAPI_XMLTest, BuildsADocument) {
    Expect({{"xml.empty ( x )", ""}});
    m_game->GetAIStack()->RunCommand("root = xml.getRootElement ( x )");
    const auto names = [&] {
        std::string text;
        const XMLNode* root = m_xml.GetDocument().RootElement();
        for (uint32_t i = 0; i < root->GetChildCount(); ++i) text += root->GetChild(i)->GetName().GetText();
        return text;
    };
    for (const char* call :
         {"appendElementChild ( root, 'a' )", "appendElementChild ( root, 'b' )",
          "appendElementChild ( root, 'c' )", "insertElementChildAt ( root, 0, 'd', 'v' )",
          "insertElementChildAt ( root, 1, 'e' )", "insertElementChildAt ( root, 9, 'f' )"})
        EXPECT_EQ(Call(std::string("xml.") + call), "handle") << call;
    EXPECT_EQ(names(), "daebcf");
    Expect({
        {"xml.appendElementChild ( xml.getElementFirstChild ( root ), 'x' )", "nil"},
        {"xml.appendElementChildElement ( root, nil )", "nil"},
        {"xml.removeElementChildAt ( root, 99 )", ""},
        {"xml.removeElementChildAt ( root, 0 )", ""},
        {"xml.removeElementChild ( root, xml.getElementFirstChild ( root ) )", ""},
    });
    EXPECT_EQ(names(), "ebcf");
    EXPECT_EQ(Call("xml.insertElementChildElementAt ( root, 0, xml.getElementChildAt ( root, 3 ) )"),
              "handle");
    EXPECT_EQ(names(), "febcf");
    Expect({
        {"xml.setAttributeValue ( xml.appendElementAttribute ( root, 'k', '1' ), '2' )", ""},
        {"xml.getAttributeValue ( xml.getElementAttributeWithName ( root, 'k' ) )", "'2'"},
        {"xml.removeElementAttribute ( root, xml.getElementAttributeAt ( root, 0 ) )", ""},
        {"xml.getElementAttributeCount ( root )", "0"},
        // Refused texts leave something to begin with.
        {"xml.createFromString ( x, '' )", "false"},
        {"xml.getElementChildCount ( xml.getRootElement ( x ) )", "5"},
        {"xml.createFromString ( x, '<a>' )", "false"},
        {"xml.getElementName ( xml.getRootElement ( x ) )", "'xml'"},
        // The old root is gone.
        {"xml.getElementName ( root )", "''"},
    });
}

TEST_P(AIScriptAPI_XMLTest, TravelsThroughTheCache) {
    Expect({
        {"xml.send ( x, 'http://a.com' ), xml.receive ( x, 'http://a.com' )", "false, false"},
        {"xml.getSendStatus ( nil ), xml.getReceiveStatus ( nil )", "-1, -1"},
    });
    Kernel::HostServices& host = Kernel::GetInstance()->GetHostServices();
    std::string asked;
    host.createCacheFile = [](const String&, const Buffer&) { return true; };
    host.addCacheFile = [&](const String&, const String& url, const String& header, bool) {
        asked = std::string(url.GetText()) + header.GetText();
    };
    host.getCacheFileStatus = [](const String&) { return 1.0f; };
    Expect({
        {"xml.receive ( x, 'http://a.com', '?b' )", "true"},
        // Nothing has come that could be read.
        {"xml.getReceiveStatus ( x )", "-3"},
    });
    EXPECT_EQ(asked, "http://a.com?b");
    host = {};
}

}  // namespace

}  // namespace Corvane::EngineCore
