#include "EngineCore/HighLevel/Scripting/Script.h"

#include <gmock/gmock.h>

#include <string>

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {

namespace {

using namespace std::string_literals;
using testing::ElementsAre;

class ScriptTest : public testing::Test {
protected:
    ScriptTest() {
        m_factory.SetCreator<Script>(Resource::kScript);
        EngineEnvironment::Edit().workPath = m_folder.GetPath().c_str();
    }
    ~ScriptTest() override { EngineEnvironment::Edit() = {}; }

    Ref<Script> Get(const char* name) { return m_factory.Get<Script>(Resource::kScript, name); }

    const Testing::TemporaryFolder m_folder;
    ResourceFactory m_factory;
};

template <typename Strings>
std::vector<std::string> ToTexts(const Strings& strings) {
    std::vector<std::string> texts;
    for (const String& string : strings) texts.push_back(string.GetText());
    return texts;
}

}  // namespace

TEST_F(ScriptTest, OnlyTheEditorLoadsTexts) {
    m_folder.Write("Pack/Resources/Scripts/A.lua", "one two\nthree");
    m_folder.Write("Pack/Resources/Scripts/A.lub", "\x1bLua\0code"s);
    const Ref<Script> played = Get("Pack/A");
    EXPECT_TRUE(played->GetText().IsEmpty());
    EXPECT_EQ(played->GetByteCode().GetSize(), 9u);

    EngineEnvironment::Edit().mode = EngineEnvironment::Mode::kEditor;
    ASSERT_TRUE(played->Reload());
    EXPECT_EQ(played->GetText(), "one two\nthree");
    EXPECT_EQ(played->GetByteCode().GetSize(), 9u);

    Testing::LogCapture log;
    const Ref<Script> missing = Get("Missing");
    ASSERT_TRUE(missing);
    EXPECT_TRUE(missing->GetText().IsEmpty());
    EXPECT_TRUE(missing->GetByteCode().IsEmpty());
    EXPECT_THAT(log.Take(), testing::IsEmpty());
}

TEST_F(ScriptTest, SavesItsText) {
    m_folder.Write("Resources/Scripts/A.lua", "old");
    const Ref<Script> script = Get("A");
    script->SetText("function A.f ( ) end");
    ASSERT_TRUE(script->Save());
    EXPECT_FALSE(script->HasBeenModified());
    EXPECT_EQ(m_folder.Read("Resources/Scripts/A.lua"), "function A.f ( ) end");

    // A file lies where the folder should be.
    EngineEnvironment::Edit().workPath = (m_folder / "Resources/Scripts/A.lua/").c_str();
    script->SetText("other");
    Testing::LogCapture log;
    EXPECT_FALSE(script->Save());
    EXPECT_THAT(log.Take(), testing::Contains(testing::Pair(3, "Could not save script 'A'")));
    EXPECT_TRUE(script->HasBeenModified());
}

TEST_F(ScriptTest, FindsTextsInByteCode) {
    m_folder.Write("Resources/Scripts/A.lub", "\x04\x07\0object\0\x04get_X\0object\0\x01.x2\0tail"s);
    const Ref<Script> script = Get("A");
    StringHashTable<uint32_t> strings;
    EXPECT_EQ(script->FindStringsInByteCode(strings), 3u);
    EXPECT_TRUE(strings.Contains("object") && strings.Contains("getX") && strings.Contains("x2"));

    const uint32_t none = 0xFFFFFFFF;
    EXPECT_EQ(script->FindTextInByteCode("object", 0, -1), 3u);
    EXPECT_EQ(script->FindTextInByteCode("object", 4, -1), 13u);
    EXPECT_EQ(script->FindTextInByteCode("object", 4, 18), none);
    EXPECT_EQ(script->FindTextInByteCode("object", 1000, -1), none);
}

TEST_F(ScriptTest, ReadsTheDefinitionOfItsFunction) {
    const struct {
        const char* text;
        const char* table;
        const char* name;
        std::vector<std::string> parameters;
    } cases[] = {
        {"function Player.jump ( nHeight )\nend", "Player", "jump", {"nHeight"}},
        {"function Player.jump(a, _b2,c)", "Player", "jump", {"a", "_b2", "c"}},
        {"function P.f ( ... )", "P", "f", {}},
        {"-- This function jumps. (Or not.)\n--[[function X.y(z)]]function Player.jump()",
         "Player",
         "jump",
         {}},
        {"function Player", "", "", {}},
        {"", "", "", {}},
    };
    for (const auto& c : cases) {
        String name;
        Array<String> parameters;
        EXPECT_EQ(Script::FindFunctionMetatable(c.text, name), *c.table != 0);
        EXPECT_EQ(name, c.table);
        EXPECT_EQ(Script::FindFunctionName(c.text, name), *c.name != 0);
        EXPECT_EQ(name, c.name);
        EXPECT_EQ(Script::FindFunctionParameters(c.text, parameters), !c.parameters.empty());
        EXPECT_EQ(ToTexts(parameters), c.parameters);
    }
    const Ref<Script> script = Get("A");
    EXPECT_FALSE(script->ReplaceFunctionName("run"));
    script->SetText("-- A function.\nfunction Player.jump ( x ) jump() end");
    EXPECT_TRUE(script->ReplaceFunctionName("run"));
    EXPECT_TRUE(script->ReplaceFunctionMetatable("Enemy"));
    EXPECT_EQ(script->GetText(), "-- A function.\nfunction Enemy.run ( x ) jump() end");
}

TEST_F(ScriptTest, FindsLocalVariables) {
    Array<String> names;
    EXPECT_TRUE(
        Script::FindLocalVariables("local a , b = 1, 2\nlocal\ta\nlocal function f(x) end\n"
                                   "for i, v in t do local_x = 'local c' end -- local d",
                                   names));
    EXPECT_THAT(ToTexts(names), ElementsAre("a", "b", "f", "i"));
    EXPECT_FALSE(Script::FindLocalVariables("", names));
    EXPECT_TRUE(names.IsEmpty());
}

TEST_F(ScriptTest, CountsReturnedValues) {
    const struct {
        const char* text;
        uint32_t count;
    } cases[] = {
        {"if x then return end\nreturn a, f(b, c)\nreturn\n", 2},
        {"return {1, 2}, 'a, b' -- one, two", 2},
        {"return\na, b", 0},
        {"my_return (a) returned = 1", 0},
        {"return nil", 1},
    };
    for (const auto& c : cases) {
        uint32_t count;
        EXPECT_EQ(Script::FindFunctionReturns(c.text, count), c.count > 0) << c.text;
        EXPECT_EQ(count, c.count) << c.text;
    }
}

TEST_F(ScriptTest, TellsEmptyBodies) {
    const struct {
        const char* text;
        bool isKnown, isEmpty;
    } cases[] = {
        {"-- (Nothing.)\nfunction P.f ( a )\n\t\n  -- nothing\n--[[ send() ]]\n\t\nend\n-- end", true, true},
        {"function P.f ( a )\n  x = 1\nend", true, false},
        {"", false, false},
        {"end ( )", false, false},
    };
    for (const auto& c : cases) {
        bool isEmpty;
        EXPECT_EQ(Script::FindIfBodyIsEmpty(c.text, isEmpty), c.isKnown) << c.text;
        EXPECT_EQ(isEmpty, c.isEmpty) << c.text;
    }
}

TEST_F(ScriptTest, StripsCommentsAndBlanks) {
    const struct {
        const char* text;
        const char* stripped;
    } cases[] = {
        {"local  a  =  1 -- set", "local a=1"},
        {"a = 1 -- one\n\t b = 2\r\n", "a=1\nb=2\n"},
        {"x --[[ one\ntwo ]] = 'a -- b' .. \"\\\" --\" .. [[ -- ]]", "x\n='a -- b'..\"\\\" --\"..[[ -- ]]"},
        {"path = 'C:\\\\' -- a path", "path='C:\\\\'"},
        // Without a blank these would mean something else.
        {"local--[[x]]a = b - - c .. 1 .. 2", "local a=b- -c..1 ..2"},
    };
    for (const auto& c : cases) EXPECT_EQ(Script::BuildStrippedText(c.text), c.stripped) << c.text;
}

}  // namespace Corvane::EngineCore
