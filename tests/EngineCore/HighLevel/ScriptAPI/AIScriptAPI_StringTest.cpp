#include "tests/Support/LogCapture.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

struct AIScriptAPI_StringTest : Testing::ScriptTest {
    AIScriptAPI_StringTest() : ScriptTest(AIScriptAPI_String) {}
};
SCRIPT_TESTS(AIScriptAPI_StringTest);

TEST_P(AIScriptAPI_StringTest, SearchesAndCuts) {
    Expect({
        {"string.isEmpty ( '' ), string.isEmpty ( nil ), string.isEmpty ( 'a' )", "true, true, false"},
        {"string.getLength ( 'hello' ), string.getLength ( nil )", "5, 0"},
        {"string.getByte ( 'abc', -1 ), string.getByte ( 'abc', 3 ), string.getByte ( '\\233', 0 )",
         "97, -1, -23"},
        {"string.replace ( 'a-b-c', '-', '' ), string.replace ( 'abc', '', 'x' )", "'abc', 'abc'"},
        {"string.contains ( 'hello', 'ell' ), string.contains ( 'x', nil ), string.contains ( nil, 'x' )",
         "true, true, false"},
        {"string.findFirst ( 'abcabc', 'bc', 2 ), string.findFirst ( 'abc', 'x', 0 )", "4, -1"},
        {"string.findFirstMatching ( 'key=value', '%w+', 3 )", "4, 5"},
        {"string.findFirstMatching ( 'key', '%d', 0 )", "-1, 0"},
        {"string.getSubString ( 'hello', -3, 2 ), string.getSubString ( 'hello', 3, 10 )", "'ll', 'lo'"},
        {"string.getSubString ( 'hello', 5, 1 ), string.getSubString ( 'hello', 0, 0 )", "'', ''"},
        {"string.getSubString ( 'hello', -99, 2 )", "'he'"},
        {"string.lower ( 'aBc' ), string.upper ( 'aBc' ), string.reverse ( 'abc' )", "'abc', 'ABC', 'cba'"},
        {"string.compare ( 'a', 'b' ), string.compare ( 'b', 'a' ), string.compare ( nil, '' )", "-1, 1, 0"},
        {"string.len ( 'abc' ), string.sub ( 'hello', 2, 3 ), string.rep ( 'ab', 2 )", "3, 'el', 'abab'"},
    });
}

TEST_P(AIScriptAPI_StringTest, ExplodesIntoATable) {
    AIVariable::Table table;
    Name("t", &table);
    const auto explode = [&](const std::string& text) {
        table.RemoveAll(true);
        std::string pieces = Call("string.explode ( '" + text + "', t, ',' )");
        for (const AIVariable& piece : table) pieces += std::string("|") + piece.GetStringValue().GetText();
        return pieces;
    };
    EXPECT_EQ(explode("a,,b"), "true|a||b");
    EXPECT_EQ(explode(",a,"), "true||a");
    EXPECT_EQ(explode("abc"), "false");
    EXPECT_EQ(explode(""), "false");
    EXPECT_EQ(Call("string.explode ( 'a,b', nil, ',' )"), "false");
}

TEST_P(AIScriptAPI_StringTest, ReadsNumbers) {
    Expect({
        {"string.toNumber ( '0x1F' ), string.toNumber ( '1e3' ), string.toNumber ( '0xFFFFFFFFFF' )",
         "31, 1000, 4.29497e+09"},
        {"string.toNumber ( '0X1F' )", ""},
        {"string.toNumber ( ' 1' )", ""},
        {"string.toNumber ( '' )", ""},
    });
}

TEST_P(AIScriptAPI_StringTest, Encodes) {
    Expect({
        {"string.crc32 ( '' ), string.crc32 ( 'hello' )", "'00000000', '3610a686'"},
        {"string.md5 ( 'hello' )", "'5d41402abc4b2a76b9719d911017c592'"},
        {"string.sha1 ( 'hello' )", "'aaf4c61ddcc5e8a2dabede0f3b482cd9aea9434d'"},
        {"string.hmacsha1 ( 'what do ya want for nothing?', 'Jefe' )",
         "'effcdf6ae5eb2fa2d27416d5f184df9c259a7c79'"},
        {"string.encodeBase64 ( 'hello', false ), string.encodeBase64 ( '68656c6c6f', true )",
         "'aGVsbG8=', 'aGVsbG8='"},
        {"string.encodeBase64 ( '686', true ), string.encodeBase64 ( '', false )", "'', ''"},
        {"string.decodeURL ( string.encodeURL ( 'a b&c' ) )", "'a b&c'"},
        {"string.decodeHTML ( string.encodeHTML ( '<Zoë>' ) )", "'<Zoë>'"},
    });
}

TEST_P(AIScriptAPI_StringTest, Formats) {
    Testing::LogCapture log;
    Expect({
        {"string.format ( '%%' ), string.format ( nil )", "'%', ''"},
        {"string.format ( '%5.2f|%d|%x|%X|%c', 3.14159, 3.7, -1, 255, 65 )", "' 3.14|3|0|FF|A'"},
        {"string.format ( '%d %d', 1 )", "'1 0'"},
        {"string.format ( '%.3s|%5s|%s|%s', 'abcdef', 'ab', nil, 5 )", "'abc|   ab||5'"},
        {"string.getLength ( string.format ( '%99s', string.rep ( 'x', 150 ) ) )", "150"},
    });
    EXPECT_TRUE(log.Take().empty());
    // What is no item takes its value all the same.
    Expect({{"string.format ( '%q%d|%', 1, 2 )", "'2|'"}});
    EXPECT_EQ(log.Take().back().second, "invalid option to `format'");
    Expect({{"string.format ( '%999d' )", "'d'"}});
    EXPECT_EQ(log.Take().size(), 2u);
    Expect({{"string.format ( '%-------------------d|', 1 )", "'|'"}});
    EXPECT_EQ(log.Take().back().second, "invalid format (too long)");
}

}  // namespace

}  // namespace Corvane::EngineCore
