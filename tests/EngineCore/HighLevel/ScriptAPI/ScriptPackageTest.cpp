#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"

#include <gtest/gtest.h>

#include <string>

#include "EngineCore/External/LUA/Lua50.h"
#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"
#include "tests/Support/SamplePlugin.h"

namespace Corvane::EngineCore {

namespace {

XMLAttr testAttribute;
XMLAttr* const attribute = &testAttribute;
XMLObject testDocument;
XMLObject* const document = &testDocument;

/// A type of the package's own: a script names it by an attribute and a number from 0 to 2.
struct Corner {
    static constexpr const char* kLetters = "hn";
    float size;
};
Corner corners[] = {{10}, {11}, {12}};

Corner* ReadArgument(ArgumentType<Corner&>, const ScriptCall& call, uint32_t& position) {
    const XMLAttr* owner = ReadArgument(ArgumentType<XMLAttr*>(), call, position);
    const uint32_t index = ReadArgument(ArgumentType<uint32_t>(), call, position);
    return owner && index < std::size(corners) ? &corners[index] : nullptr;
}

/// A value that may be missing: a number of at least 1.
struct Count {
    static constexpr const char* kLetters = "n";
    uint32_t value;
};
std::optional<Count> ReadArgument(ArgumentType<Count>, const ScriptCall& call, uint32_t& position) {
    const uint32_t value = ReadArgument(ArgumentType<uint32_t>(), call, position);
    return value ? std::optional(Count{value}) : std::nullopt;
}
void PushResult(ScriptCall& call, Count count) {
    call.Push(count.value);
}

enum class Mode : uint8_t { kFirst, kSecond };

std::tuple<float, float, float> Turn(float radians, float part, float level) {
    return {radians + 3.1415927f, part / 2, level};
}
Vector2 Half(const Vector2& v) {
    EXPECT_LE(v.x, 1);
    return v * 0.5f;
}

float Add(float a, float b) {
    return a + b;
}

constexpr auto Describe = [](const String& name, bool flag, int32_t number) {
    return String().Format("%s %d %d", name.GetText(), flag, number);
};

constexpr ScriptFunction kFunctions[] = {
    {"add", "nSum", "nA, nB", Call<Add>},
    {"describe", "sText", "sName, bFlag, nNumber", Describe},
    {"describeOld", "sText", "sName, bFlag, nNumber", Describe, kInternal},
    {"getText", "sText", "sText", [](const char* text) { return text; }},
    {"getUnsigned", "n, n, n, k", "n, n, n, k",
     [](uint32_t a, uint16_t b, uint8_t c, Mode d) { return std::tuple(a, b, c, d); }},
    {"scale", "x, y, z", "x, y, z, nFactor", [](const Vector3& v, float factor) { return v * factor; }},
    {"getColors", "r, g, b, r, g, b, a", "r, g, b, r, g, b, a",
     [](GFXColor a, ByteColor b) { return std::tuple(a, b); }},
    {"getAttribute", "hAttribute", "bExists", [](bool exists) { return exists ? attribute : nullptr; }},
    {"getDocument", "hXML", "", [] { return document; }},
    {"isAttribute", "bYes", "hAttribute", [](XMLAttr& argument) { return &argument == attribute; }},
    {"hasAttribute", "bYes", "hAttribute", [](const XMLAttr* argument) { return argument != nullptr; }},
    {"getSize", "x, y, nScale", "hAttribute", [](XMLAttr&) { return std::tuple(Vector2(2, 3), 4); },
     Else<1, 1, -1>},
    {"getCornerSize", "nSize", "hAttribute, nCorner, nFactor",
     [](const Corner& corner, float factor) { return corner.size * factor; }, Else<-1>},
    {"double", "nCount", "nCount", [](Count count) { return Count{2 * count.value}; }, Else<-1>},
    {"greet", "sText", "sName, sGreeting, nX, nY",
     [](const char* name, std::optional<const char*> greeting, std::optional<Vector2> place) {
         return String().Format("%s %s %g", greeting.value_or("Hello"), name, place ? place->y : -1);
     }},
    {"turn", "nAngle, nPart, nLevel", "nAngle, nPart, nLevel",
     CallAs<Turn, std::tuple<Degrees, Percent, ByteLevel>(Degrees, Percent, ByteLevel)>},
    {"half", "x, y", "x, y", CallAs<Half, InUnit<PercentUnit, Vector2>(InUnit<PercentUnit, Vector2>)>},
    {"findPoint", "x, y, z", "bFound",
     [](bool found) { return found ? std::optional(Vector3(1, 2, 3)) : std::nullopt; }},
    {"findName", "x, y, sName", "bFound",
     [](bool found) {
         using Found = std::tuple<Vector2, const char*>;
         return found ? std::optional<Found>({{1, 2}, "x"}) : std::nullopt;
     }},
    {"findSize", "nSize", "bFound", [](bool found) { return found ? std::optional(2.5f) : std::nullopt; },
     Else<1>},
    {"setAttribute", "", "hAttribute", [](XMLAttr&) {}},
    {"reverse", "...", "...",
     [](ScriptCall& call) {
         for (uint32_t i = call.GetArgumentCount(); i > 0; --i) call.PushValue(call.GetValue(i));
     }},
    {"getAnswer", "nAnswer", "", [] { return 7; }, NativeIdentifier{77}, "Has an identifier of its own"},
};
constexpr ScriptConstant kConstants[] = {{"kFirst", 0}, {"kHidden", 5, kInternal}, {"kSecond", 1}};
constexpr PublicConstants kPublicConstants(kConstants);
constexpr ScriptFunction kPluginFunctions[] = {{"getSecret", "n", "", [] { return 42; }}};

constinit ScriptPackage testPackage("test", kFunctions, kConstants, kPluginFunctions);

/// Calls the package's functions from scripts, and through a plug-in.
class ScriptPackageTest : public testing::Test {
protected:
    ScriptPackageTest() {
        stack.LoadScriptAPI(&api);
        stack.RegisterScriptAPIPackage(&testPackage);
        stack.RegisterNativePlugin(&plugin);
        testPackage.RegisterNatives(plugin.GetEngineAPI());
        stack.RunCommand(
            "function show(...) shown = '' for i = 1, select('#', ...) do local v = select(i, ...) "
            "shown = shown .. (type(v) == 'userdata' and 'handle' or tostring(v)) .. ';' end end");
    }

    /// The results of an expression, each followed by a semicolon.
    std::string Evaluate(const std::string& expression) {
        EXPECT_TRUE(stack.RunCommand(("show(" + expression + ")").c_str())) << expression;
        lua_getglobal(stack.GetLuaState(), "shown");
        const std::string shown = lua_tostring(stack.GetLuaState(), -1);
        lua_pop(stack.GetLuaState(), 1);
        stack.Reset();
        return shown;
    }

    AIScriptAPI api;
    Testing::SamplePlugin plugin;
    AIStack stack;
};

TEST_F(ScriptPackageTest, ArgumentsAndResultsFollowTheTypesOfTheBody) {
    const struct {
        const char* function;
        const char* arguments;
        const char* results;
    } cases[] = {
        {"add", "1, '2.5'", "3.5;"},
        {"add", "", "0;"},
        {"describe", "'x', 0, -3.7", "x 1 -3;"},
        {"describe", "7, nil, 1e20", "7 0 2147483647;"},
        {"describe", "{}, false, 0/0", " 0 0;"},
        {"getText", "", ";"},
        {"getUnsigned", "-3.7, 65537, 257, 1", "0;1;1;1;"},
        {"getUnsigned", "3.9, -1, 256, 300", "3;0;0;44;"},
        {"double", "2", "4;"},
        {"double", "0", "-1;"},
        {"greet", "'you'", "Hello you -1;"},
        {"greet", "'you', 'Bye', 1, 2", "Bye you 2;"},
        {"turn", "90, 50, 300", "270;25;255;"},
        {"half", "80, 10", "40;5;"},
        {"scale", "1, 2, 3, 2", "2;4;6;"},
        {"getColors", "1, 0, 2, 300, -5, 128, 255", "1;0;1;44;0;128;255;"},
        {"getAttribute", "true", "handle;"},
        {"getAttribute", "false", "nil;"},
        {"isAttribute", "test.getAttribute(true)", "true;"},
        {"isAttribute", "test.getDocument()", "false;"},
        {"isAttribute", "1", "false;"},
        {"hasAttribute", "test.getAttribute(true)", "true;"},
        {"hasAttribute", "'x'", "false;"},
        {"getSize", "test.getAttribute(true)", "2;3;4;"},
        {"getSize", "nil", "1;1;-1;"},
        {"getCornerSize", "test.getAttribute(true), 2, 0.5", "6;"},
        {"getCornerSize", "test.getAttribute(true), 3, 0.5", "-1;"},
        {"getCornerSize", "nil, 0, 1", "-1;"},
        {"findPoint", "true", "1;2;3;"},
        {"findPoint", "false", "nil;nil;nil;"},
        {"findName", "true", "1;2;x;"},
        {"findName", "false", "nil;nil;nil;"},
        {"findSize", "true", "2.5;"},
        {"findSize", "false", "1;"},
        {"setAttribute", "nil", ""},
        {"reverse", "1, 'a', true, nil", "nil;true;a;1;"},
    };
    for (const auto& c : cases) {
        const std::string function = c.function, arguments = c.arguments;
        EXPECT_EQ(Evaluate("test." + function + "(" + arguments + ")"), c.results) << function << arguments;
        EXPECT_EQ(Evaluate("sample.callEngine('test', '" + function + (*c.arguments ? "', " : "'") +
                           arguments + ")"),
                  c.results)
            << function << arguments;
    }
    EXPECT_EQ(Evaluate("test.getAttribute(true) == test.getAttribute(true)"), "false;");
}

TEST_F(ScriptPackageTest, TablesSayWhoGetsWhat) {
    EXPECT_EQ(Evaluate("test.kFirst, test.kHidden, test.kSecond"), "0;5;1;");
    const VRNX::AIConstants constants = kPublicConstants;
    ASSERT_EQ(constants.count, 2);
    EXPECT_EQ(constants[1].GetNumberValue(), 1);

    EXPECT_EQ(Evaluate("test.getSecret"), "nil;");
    EXPECT_EQ(Evaluate("sample.callEngine('test', 'getSecret')"), "42;");

    EXPECT_EQ(Evaluate("test.describeOld('x')"), "x 0 0;");
    const VRNX::AIEngineAPI& natives = *plugin.GetEngineAPI();
    EXPECT_FALSE(natives.GetCallback(VRNX::GetFunctionIdentifier("test", "describeOld")));
    EXPECT_FALSE(natives.GetCallback(VRNX::GetFunctionIdentifier("test", "getAnswer")));
    VRNX::AIVariable answer;
    ASSERT_TRUE(natives.GetCallback(77));
    EXPECT_EQ(natives.GetCallback(77)(0, nullptr, &answer), 1);
    EXPECT_EQ(answer.number, 7);
    EXPECT_EQ(Evaluate("test.getAnswer()"), "7;");
}

TEST_F(ScriptPackageTest, ScriptsTakeMoreResultsThanLuaExpects) {
    EXPECT_EQ(Evaluate("select('#', test.reverse(unpack({}, 1, 3000)))"), "3000;");
}

}  // namespace

}  // namespace Corvane::EngineCore
