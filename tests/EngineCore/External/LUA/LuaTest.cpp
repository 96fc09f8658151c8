#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "EngineCore/External/LUA/Lua50.h"

namespace {

void* Allocate(void*, void* block, size_t, size_t newSize) {
    if (newSize > 0) return std::realloc(block, newSize);
    std::free(block);
    return nullptr;
}

class LuaTest : public testing::Test {
protected:
    void SetUp() override {
        L = lua_open(Allocate);
        ASSERT_NE(L, nullptr);
        luaopen_base(L);
        lua_settop(L, 0);
    }
    void TearDown() override { lua_close(L); }

    /// The text of the chunk's first result, or of the error that stopped it.
    std::string Run(const std::string& text, const char* chunkName = "test") {
        lua_settop(L, 0);
        if (luaL_loadbuffer(L, text.data(), text.size(), chunkName) == 0) lua_pcall(L, 0, 1, 0);
        const char* const result = lua_tostring(L, -1);
        return result ? result : "(no text)";
    }

    lua_State* L = nullptr;
};

TEST_F(LuaTest, NumbersAre32BitFloats) {
    EXPECT_EQ(Run("return 16777216 + 1 == 16777216 and 'float' or 'double'"), "float");
    EXPECT_EQ(Run("return 0.1"), "0.1");
    EXPECT_EQ(Run("return '2.5' * 2"), "5");
    EXPECT_EQ(Run("return 1234567"), "1.23457e+06");
    EXPECT_EQ(Run("return 999999 .. -123456 .. 0 .. -1000000"), "999999-1234560-1e+06");
    EXPECT_EQ(Run("return 1 / 0 .. -1 / 0"), "inf-inf");
}

TEST_F(LuaTest, RunsScriptsWrittenForLua50) {
    EXPECT_EQ(Run("local f = function(...) return arg.n .. arg[2] end return f('a', 'b')"), "2b");
    EXPECT_EQ(Run("return [[a [[b]] c]]"), "a [[b]] c");
    EXPECT_EQ(Run("local f = function(...) return select('#', unpack(arg)) end return f(1, nil, nil)"), "3");
    // A table stands for the loop over its fields; in a nested loop too, and when it may be called.
    EXPECT_EQ(Run("local t, s = setmetatable({'a', 'b'}, {__call = error}), '' "
                  "for i, v in t do for w in {c = 1} do s = s .. i .. v .. w end end return s"),
              "1ac2bc");
    EXPECT_EQ(Run("for _ in {} do return 'something' end return 'nothing'"), "nothing");
    // A numeric loop goes on from what the script makes of its variable.
    EXPECT_EQ(Run("local s = '' for i = 1, 5 do s = s .. i if i == 2 then i = 5 end end return s"), "12");
    EXPECT_EQ(Run("local s = '' for i = 9, 1, -2 do i = i - 1 s = s .. i end return s"), "852");
    EXPECT_EQ(
        Run("local s = '' for i = 1, 3 do local f = function() i = i + 1 end f() s = s .. i end return s"),
        "24");
    EXPECT_EQ(Run("for i = 1, 5 do i = {} end", "=C"), "C (Line 1): 'for' initial value must be a number");
    // Lists with written numbers keep their order.
    EXPECT_EQ(Run("local s = '' for i in {[1] = 'a', [2] = 'b', [3] = 'c'} do s = s .. i end return s"),
              "123");
    EXPECT_EQ(Run("return type(load)"), "nil");
    // A number ends where a word begins.
    EXPECT_EQ(Run("local s = 0 for i=1,2do s=s+1e1end return s"), "20");
}

TEST_F(LuaTest, OffersTheStringFunctionsOneByOne) {
    const struct {
        lua_CFunction function;
        const char* call;
        const char* result;
    } cases[] = {
        {lua_string_len, "f('abc')", "3"},
        {lua_string_sub, "f('abcd', 2, -2)", "bc"},
        {lua_string_char, "f(65, 66)", "AB"},
        {lua_string_rep, "f('ab', 3)", "ababab"},
        {lua_string_byte, "f('B')", "66"},
        {lua_string_dump, "loadstring(f(function() return 'dumped' end))()", "dumped"},
        {lua_string_find, "f('hello', 'l+')", "3"},
        {lua_string_gfind, "f('one two', '%a+')()", "one"},
        {lua_string_gsub, "f('hello', 'l', 'L')", "heLLo"},
    };
    for (const auto& c : cases) {
        lua_register(L, "f", c.function);
        EXPECT_EQ(Run(std::string("return ") + c.call), c.result) << c.call;
    }
}

TEST_F(LuaTest, HugeRequestsAreErrors) {
    EXPECT_EQ(Run("return select(2, pcall(unpack, {}, -2147483648, 2147483520))"),
              "too many results to unpack");
    lua_register(L, "find", lua_string_find);
    EXPECT_EQ(Run("local text, pattern = 'a', 'a?' "
                  "for i = 1, 18 do text, pattern = text .. text, pattern .. pattern end "
                  "return select(2, pcall(find, text, pattern))"),
              "pattern too complex");
    EXPECT_EQ(Run("return find('abc', 'a?b?c?')"), "1");
}

TEST_F(LuaTest, RunTimeErrorsNameTheirScript) {
    const std::string message = "attempt to call global 'missing' (a nil value)";
    const std::string longName(300, 'x');
    const struct {
        const char* chunkName;
        std::string position;
    } cases[] = {
        {"Player_Handler_onInit", "[Handler] Player.onInit (line 3): "},
        {"Player_Function_jump", "[Function] Player.jump (line 3): "},
        {"Player_State_idle_onLoop", "[State] Player.idle_onLoop (line 3): "},
        // The first kind in the order function, handler, state wins, wherever it stands.
        {"My_State_Handler_Function_x", "[Function] My_State_Handler.x (line 3): "},
        {"@Player_Function", "[Function] Player. (line 3): "},
        {"@scripts/Player_Handler_onInit", "[Handler] scripts/Player.onInit (line 3): "},
        {"=C", "C (Line 3): "},
        {nullptr, "?\"] (Line 3): "},
        {longName.c_str(), std::string(238, 'x') + "...\"] (Line 3): "},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Run("\n\nmissing()", c.chunkName), c.position + message);
    }
}

TEST_F(LuaTest, ErrorsRaisedByScriptsKeepLuasOwnPosition) {
    EXPECT_EQ(Run("\nerror('stop')", "Player_Handler_onInit"), "[string \"Player_Handler_onInit\"]:2: stop");
}

TEST_F(LuaTest, ThresholdZeroCollectsAtOnce) {
    Run("big = {} for i = 1, 20000 do big[i] = {} end");
    const int before = lua_getgccount(L);
    lua_setgcthreshold(L, 100 * 1024);
    EXPECT_EQ(lua_getgcthreshold(L), 100 * 1024);

    Run("big = nil");
    EXPECT_GE(lua_getgccount(L), before);
    lua_setgcthreshold(L, 0);
    EXPECT_LT(lua_getgccount(L), before / 4);
    EXPECT_GE(lua_getgcthreshold(L), lua_getgccount(L));
}

}  // namespace
