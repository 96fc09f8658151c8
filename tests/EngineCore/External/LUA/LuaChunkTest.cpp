#include "EngineCore/External/LUA/LuaChunk.h"

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
#include <iterator>
#include <string>
#include <utility>

#include "EngineCore/External/LUA/LUAMemoryWrapper.h"
#include "EngineCore/External/LUA/Lua50.h"
#include "EngineCore/External/LUA/Lua50Chunk.h"

extern "C" {
#include <lobject.h>
#include <lopcodes.h>
}

namespace Corvane::EngineCore {

namespace {

void* Allocate(void*, void* block, size_t oldSize, size_t newSize) {
    if (newSize > 0) return LUAMemoryWrapper_realloc(block, oldSize, newSize);
    LUAMemoryWrapper_free(block, oldSize);
    return nullptr;
}

/// Uses what the compiler can write.
constexpr char kScript[] = R"lua(
    local up, count = "up", 0
    function add(a, b) count = count + 1 return a + b, a - b, a * b, a / b, a ^ 2, a % 3, -a end
    function old(...) return arg.n, arg[1] end
    function new(...) local a, b = ... return select("#", ...), a or b, ... end
    function tail(x) if x > 0 then return tail(x - 1) end return "done" .. x .. up end
    function lists()
        local t = {1, 2, 3, x = true, ["y z"] = false, add(1, 2)}
        local long = {1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16,17,18,19,20,21,22,23,24,25,26,27,28,
                      29,30,31,32,33,34,35,36,37,38,39,40,41,42,43,44,45,46,47,48,49,50,51,52,new(1, 2)}
        for i = 1, #t do t[i] = t[i] * 2 end
        for k, v in pairs(long) do t[k] = v end
        return t, long
    end
    function logic(a, b) return not a, a == b, a ~= b and a or b, (a and b) == nil end
    function closures()
        local fs, i = {}, 0
        while i < 3 do local j = i fs[#fs + 1] = function() j = j + 1 up = up .. j return j end i = i + 1 end
        for _, f in ipairs(fs) do f() end
        return fs[1]() + fs[2]()
    end
    object = {name = "n"}
    function object:method(a) self.name = self.name .. a return self end
    do local hidden = {} setmetatable(object, {__index = hidden, __call = function(o, x) return o.name, x end}) end
    object:method("m"):method(1)
    return object(1), add(4, 2), old(nil, 2), new("a", "b"), tail(5), lists(), logic(1, 2), closures()
)lua";

int Append(lua_State*, const void* data, size_t size, void* result) {
    static_cast<std::string*>(result)->append(static_cast<const char*>(data), size);
    return 0;
}

std::string Compile(const char* text) {
    lua_State* lua = lua_open(Allocate);
    std::string code;
    EXPECT_EQ(luaL_loadbuffer(lua, text, std::strlen(text), "=chunk"), 0) << lua_tostring(lua, -1);
    lua_dump(lua, Append, &code);
    lua_close(lua);
    return code;
}

/// What Lua 5.0 has made of Lua50.lua.
std::string ReadLua50Chunk(const char* name) {
    std::ifstream file(std::string(CORVANE_TEST_DATA "/Scripts/") + name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

void StopLongRun(lua_State* lua, lua_Debug*) {
    luaL_error(lua, "too long");
}

/// Runs a chunk, and afterwards the functions that it has left in the globals.
bool Execute(const std::string& code) {
    lua_State* lua = lua_open(Allocate);
    lua_cpcall(lua, luaopen_base, nullptr);
    lua_settop(lua, 0);
    lua_sethook(lua, StopLongRun, LUA_MASKCOUNT, 2000);
    const bool loaded = LoadLuaChunk(lua, code.data(), code.size(), "=chunk");
    if (loaded) {
        lua_pcall(lua, 0, LUA_MULTRET, 0);
        for (const char* name : {"add", "old", "new", "tail", "lists", "logic", "closures"}) {
            lua_settop(lua, 0);
            lua_getglobal(lua, name);
            lua_pushnumber(lua, 3);
            lua_pushstring(lua, "x");
            lua_pcall(lua, 2, 1, 0);
        }
    }
    lua_close(lua);
    return loaded;
}

TEST(LuaChunkTest, TakesWhatLuaWritesAndNothingElse) {
    const std::string code = Compile(kScript);
    EXPECT_TRUE(IsIntactLuaChunk(code.data(), code.size()));
    EXPECT_TRUE(Execute(code));

    for (size_t size = 0; size < code.size(); ++size)
        EXPECT_FALSE(IsIntactLuaChunk(code.data(), size)) << size;
    EXPECT_FALSE(IsIntactLuaChunk((code + '\0').data(), code.size() + 1));
    EXPECT_FALSE(IsIntactLuaChunk(kScript, sizeof(kScript)));

    // The fifth byte is Lua's version.
    std::string foreign = code;
    foreign[4] = 0x50;
    EXPECT_FALSE(IsIntactLuaChunk(foreign.data(), foreign.size()));
}

TEST(LuaChunkTest, DamagedCodeIsRefusedOrHarmless) {
    for (const auto& [code, step] : {std::pair(Compile(kScript), 3), {ReadLua50Chunk("Lua50.lub"), 11}}) {
        uint32_t loaded = 0;
        for (size_t bit = 0; bit < code.size() * 8; bit += step) {
            std::string damaged = code;
            damaged[bit / 8] ^= char(1 << bit % 8);
            loaded += Execute(damaged);
        }
        // Most of a chunk is names, numbers and lines, which may be anything.
        EXPECT_GT(loaded, 0);
    }
}

/// The text that a chunk returns, or that of the error that stopped it.
std::string GetResult(const std::string& code) {
    lua_State* lua = lua_open(Allocate);
    lua_cpcall(lua, luaopen_base, nullptr);
    lua_sethook(lua, StopLongRun, LUA_MASKCOUNT, 2000);
    if (LoadLuaChunk(lua, code.data(), code.size(), "=chunk")) lua_pcall(lua, 0, 1, 0);
    const char* text = lua_tostring(lua, -1);
    const std::string result = text ? text : "(no text)";
    lua_close(lua);
    return result;
}

TEST(LuaChunkTest, RunsWhatLua50HasCompiled) {
    for (const char* name : {"Lua50.lub", "Lua50Wide.lub"}) {
        const std::string code = ReadLua50Chunk(name);
        // As Lua 5.0 has it.
        EXPECT_EQ(GetResult(code),
                  "32 33 250 7 8 nil 999 4000 no false 3 3 1 0 0 0 2 2 3 4 3 4 6 8 nil 1 x 2 y 1 150 2 150 ")
            << name;

        std::string result;
        for (size_t size = 0; size < code.size(); ++size)
            EXPECT_FALSE(TranslateLua50Chunk(code.data(), size, result)) << size;
        EXPECT_FALSE(TranslateLua50Chunk((code + '\0').data(), code.size() + 1, result));
        // The bytes before the code say how it is made: here, how long an instruction is.
        std::string foreign = code;
        foreign[8] = 2;
        EXPECT_FALSE(TranslateLua50Chunk(foreign.data(), foreign.size(), result));
    }
}

TEST(LuaChunkTest, ForgedInstructionsTakeNothingOver) {
    const struct {
        const char* script;
        const char* result;
        Instruction genuine, forged;
        const char* forgedResult;
    } cases[] = {
        // A function keeps the register in which it is called itself, and puts a text there.
        {"local a, b, c, kept local function call() end "
         "local function write() kept = 'text' call() return kept end local result = write() return result",
         "text", CREATE_ABC(OP_MOVE, 0, 3, 0), CREATE_ABC(OP_MOVE, 0, 6, 0), "text"},
        // The end of a loop becomes a text, then its step.
        {"for i = 1, 3 do local text = 'text' end return 'done'", "done", CREATE_ABx(OP_LOADK, 4, 2),
         CREATE_ABx(OP_LOADK, 1, 2), "chunk (Line 1): 'for' initial value must be a number"},
        {"for i = 1, 3 do local text = 'text' end return 'done'", "done", CREATE_ABx(OP_LOADK, 4, 2),
         CREATE_ABx(OP_LOADK, 2, 2), "chunk (Line 1): 'for' initial value must be a number"},
        // A register without a value shows what Lua had there while it loaded code.
        {"local f = loadstring('') local a, b, c return type(c)", "nil", CREATE_ABC(OP_LOADNIL, 1, 3, 0),
         CREATE_ABC(OP_LOADNIL, 1, 1, 0), "nil"},
    };
    for (const auto& c : cases) {
        std::string code = Compile(c.script);
        EXPECT_EQ(GetResult(code), c.result);
        const std::string genuine(reinterpret_cast<const char*>(&c.genuine), sizeof(c.genuine));
        const size_t position = code.find(genuine);
        ASSERT_NE(position, std::string::npos) << c.script;
        std::memcpy(&code[position], &c.forged, sizeof(c.forged));
        EXPECT_EQ(GetResult(code), c.forgedResult) << c.script;
    }
}

TEST(LuaChunkTest, TextsThatAreMissingAreNoConstants) {
    // A text is stored with its size; the empty one has its terminating zero.
    std::string code = Compile("x = ''");
    const std::string emptyText = {LUA_TSTRING, 1, 0, 0, 0, 0, 0, 0, 0, 0};
    const size_t position = code.find(emptyText);
    ASSERT_NE(position, std::string::npos);
    code.replace(position, emptyText.size(), {LUA_TSTRING, 0, 0, 0, 0, 0, 0, 0, 0});
    EXPECT_TRUE(IsIntactLuaChunk(code.data(), code.size()));
    EXPECT_FALSE(Execute(code));
}

}  // namespace

}  // namespace Corvane::EngineCore
