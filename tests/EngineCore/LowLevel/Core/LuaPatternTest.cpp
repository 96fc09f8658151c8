#include "EngineCore/LowLevel/Core/LuaPattern.h"

#include <gtest/gtest.h>

#include <memory>
#include <random>
#include <string>

extern "C" {
#include <lauxlib.h>
#include <lua.h>
#include <lualib.h>
}

namespace Corvane::EngineCore {

namespace {

constexpr int kNoMatch = -1, kBadPattern = -2;

struct Result {
    int start, end;
    bool operator==(const Result&) const = default;
};

Result Find(const std::string& text, const std::string& pattern) {
    LuaPattern matcher(pattern.c_str(), text.data(), text.data() + text.size());
    const char *start, *end;
    if (matcher.Find(text.data(), start, end)) return {int(start - text.data()), int(end - text.data())};
    return matcher.GetError() ? Result{kBadPattern, 0} : Result{kNoMatch, 0};
}

/// Lua's own answer.
Result FindWithLua(lua_State* lua, const std::string& text, const std::string& pattern) {
    lua_getglobal(lua, "string");
    lua_getfield(lua, -1, "find");
    lua_pushlstring(lua, text.data(), text.size());
    lua_pushstring(lua, pattern.c_str());
    Result result = {kBadPattern, 0};
    if (lua_pcall(lua, 2, 2, 0) == 0) {
        result = {kNoMatch, 0};
        if (!lua_isnil(lua, -2)) result = {int(lua_tonumber(lua, -2)) - 1, int(lua_tonumber(lua, -1))};
    }
    lua_settop(lua, 0);
    return result;
}

}  // namespace

TEST(LuaPattern, AgreesWithLua) {
    const std::unique_ptr<lua_State, decltype(&lua_close)> lua(luaL_newstate(), &lua_close);
    luaL_openlibs(lua.get());
    const char* const pieces[] = {
        "a",    "b",   "1",    " ",    ".",      "%a", "%d",       "%S",   "%w",   "%p", "%",  "%%",    "%z",
        "(",    ")",   "()",   "%1",   "%2",     "^",  "$",        "*",    "+",    "-",  "?",  "[",     "]",
        "[ab]", "[^a", "[]b]", "%b()", "%f[%a]", "%f", "[a-c%d-]", "(a*)", "(.-)", "%X", "%]", "[%]x]", "%b"};
    const char characters[] = {'a', 'b', 'c', '1', ' ', '(', ')', ']', '-', '\0', '\xE9', 'A'};
    std::mt19937 random(1);
    int matches = 0;
    for (int i = 0; i < 100000; ++i) {
        std::string text, pattern;
        for (size_t n = random() % 10; n > 0; --n) text += characters[random() % std::size(characters)];
        for (size_t n = random() % 6; n > 0; --n) pattern += pieces[random() % std::size(pieces)];
        // Lua takes a text without any of these literally, even a closing bracket.
        if (pattern.find_first_of("^$*+?.([%-") == std::string::npos) continue;
        const Result expected = FindWithLua(lua.get(), text, pattern);
        const Result result = Find(text, pattern);
        ASSERT_EQ(result.start, expected.start) << '"' << pattern << "\" in \"" << text << '"';
        ASSERT_EQ(result.end, expected.end) << '"' << pattern << "\" in \"" << text << '"';
        matches += result.start >= 0;
    }
    EXPECT_GT(matches, 5000);
}

TEST(LuaPattern, NamesErrors) {
    std::string manyCaptures;
    for (int i = 0; i < 33; ++i) manyCaptures += "()";
    std::string deep;
    for (int i = 0; i < 100000; ++i) deep += "a?";
    const struct {
        std::string pattern;
        const char* error;
    } cases[] = {
        {"%1", "invalid capture index"},
        {"(%1)", "invalid capture index"},
        {"a)", "invalid capture index"},
        {"%b(", "unbalanced pattern"},
        {"%fa", "missing `[' or `(' after `%f' in pattern"},
        {"(a", "malformed pattern (missing `)')"},
        {"[a", "malformed pattern (missing `]')"},
        {"%", "malformed pattern (ends with `%')"},
        {manyCaptures, "too many captures"},
        {deep, "pattern too complex"},
    };
    const std::string text = "a";
    for (const auto& c : cases) {
        LuaPattern matcher(c.pattern.c_str(), text.data(), text.data() + text.size());
        const char *start, *end;
        EXPECT_FALSE(matcher.Find(text.data(), start, end));
        EXPECT_STREQ(matcher.GetError(), c.error);
    }
}

}  // namespace Corvane::EngineCore
