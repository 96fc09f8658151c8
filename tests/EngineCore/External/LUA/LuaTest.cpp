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
