#include "EngineCore/HighLevel/AI/AIStack.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "EngineCore/External/LUA/LUAMemoryWrapper.h"
#include "EngineCore/HighLevel/AI/AIController.h"
#include "EngineCore/HighLevel/AI/ScriptWatch.h"
#include "EngineCore/HighLevel/ScriptAPI/AINativeAPI.h"
#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "tests/Support/AITest.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/SamplePlugin.h"

namespace Corvane::EngineCore {

namespace {

class AIStackTest : public Testing::AITest {
protected:
    AIStackTest() : m_stack(*m_game->GetAIStack()), m_controller(nullptr, nullptr) {}

    /// The text of a global variable.
    std::string GetGlobal(const char* name) {
        lua_State* lua = m_stack.GetLuaState();
        lua_getglobal(lua, name);
        const std::string text = lua_tostring(lua, -1) ? lua_tostring(lua, -1) : luaL_typename(lua, -1);
        lua_pop(lua, 1);
        return text;
    }

    /// Replaces the text of a script with compiled code.
    void Compile(Script* script, const char* text) {
        const auto append = [](lua_State*, const void* data, size_t size, void* code) {
            static_cast<std::string*>(code)->append(static_cast<const char*>(data), size);
            return 0;
        };
        lua_State* lua = m_stack.GetLuaState();
        std::string code;
        ASSERT_EQ(luaL_loadbuffer(lua, text, std::strlen(text), script->GetName().GetText()), 0);
        lua_dump(lua, append, &code);
        lua_pop(lua, 1);
        script->LoadByteCode(m_folder.Write("code.lub", code).c_str());
        script->SetText("");
    }

    AIStack& m_stack;
    AIController m_controller;
};

TEST_F(AIStackTest, AModelBecomesATableOfFunctions) {
    const Ref<AIModel> model = CreateModel("npc/Guard", {"idle"}, {"onInit"});
    model->AddVariable("nHealth", AIVariable::kNumber);
    model->AddFunction("jump", "", "return 'jumped'");
    // A script that fails takes nothing else with it.
    model->AddFunction("broken", "", "return return");
    Testing::LogCapture log;
    EXPECT_FALSE(m_stack.IsAIModelRegistered(model));
    EXPECT_TRUE(m_stack.RegisterAIModel(model));
    EXPECT_TRUE(m_stack.IsAIModelRegistered(model));

    m_stack.RunCommand(
        "names = {} for name, value in pairs(npc.Guard) do table = type(value) names[#names + 1] = name end");
    m_stack.RunCommand(
        "function sort(t) for i = 1, #t do for j = i + 1, #t do if t[j] < t[i] then t[i], t[j] = t[j], t[i] "
        "end "
        "end end end sort(names) text = '' for _, name in ipairs(names) do text = text .. name .. ' ' end");
    EXPECT_EQ(GetGlobal("text"),
              "getObject getUser idle idle_onEnter idle_onLeave idle_onLoop jump nHealth onInit postEvent "
              "postStateChange sendEvent sendStateChange setBaseVariable ");
    // Its functions see the ordinary globals.
    m_stack.RunCommand("jumped = npc.Guard.jump() npc.Guard.onInit()");
    EXPECT_EQ(GetGlobal("jumped"), "jumped");
    EXPECT_EQ(TakeTrace(), "onInit");

    EXPECT_FALSE(m_stack.RegisterAIModel(model));
    const auto lines = log.Take();
    const auto logged = [&](const char* text) {
        return std::count_if(lines.begin(), lines.end(),
                             [&](const auto& line) { return line.second.find(text) != std::string::npos; });
    };
    EXPECT_EQ(logged("Registered AIModel 'npc.Guard'"), 1);
    EXPECT_EQ(logged("Failed Registering AIModel 'npc.Guard'"), 1);
    EXPECT_EQ(logged("LUA Error ! Unable to load buffer"), 2);
    EXPECT_EQ(Kernel::GetInstance()->GetLastAIErrorScript(), model->GetFunctions().Get("broken")->script);
}

TEST_F(AIStackTest, PackagesHoldWhatTheModelsName) {
    static int (*const answer)(lua_State*) = [](lua_State* lua) {
        lua_pushnumber(lua, 42);
        return 1;
    };
    static const ScriptAPIFunction kFunctions[] = {{"getX", answer, nullptr, "", "", "", 0},
                                                   {"setX", answer, nullptr, "", "", "", 1}};
    static const ScriptAPIConstant kConstants[] = {{"kText", ScriptAPIConstant::kString, 0, "text", 0}};
    class Package : public ScriptAPIPackage {
        const char* GetName() const override { return "thing"; }
        uint32_t GetFunctionsCount() const override { return 2; }
        uint32_t GetConstantsCount() const override { return 1; }
        const ScriptAPIFunction* GetFunctionAt(uint32_t index) const override { return &kFunctions[index]; }
        const ScriptAPIConstant* GetConstantAt(uint32_t index) const override { return &kConstants[index]; }
    } package;
    Kernel::GetInstance()->GetScriptAPI()->RegisterPackage(&package);
    EXPECT_EQ(GetGlobal("thing"), "nil");

    const auto registerModel = [&](const char* name, const char* body) {
        const Ref<AIModel> model = CreateModel(name, {}, {"onInit"});
        const std::string text = std::string("function ") + name + ".onInit ( ) " + body + " end";
        Compile(model->GetHandler("onInit")->script, text.c_str());
        EXPECT_TRUE(m_stack.RegisterAIModel(model));
    };
    registerModel("First", "trace ( thing.getX ( ) )");
    m_stack.RunCommand("First.onInit ( ) trace ( thing.setX ) trace ( thing.kText )");
    EXPECT_EQ(TakeTrace(), "42 nil nil");
    registerModel("Second", "thing.setX ( thing.kText )");
    m_stack.RunCommand("trace ( thing.getX ) trace ( thing.setX ) trace ( thing.kText )");
    EXPECT_EQ(TakeTrace(), "function function text");

    // Models in a folder of that name lie beside its functions, also when scripts guard their globals.
    m_stack.RunCommand("setmetatable ( _G, { __newindex = error } )");
    EXPECT_TRUE(m_stack.RegisterAIModel(CreateModel("thing/Curve", {}, {})));
    EXPECT_TRUE(m_stack.RegisterAIModel(CreateModel("other/Curve", {}, {})));
    m_stack.RunCommand("trace ( thing.getX ) trace ( thing.Curve ) trace ( other.Curve )");
    EXPECT_EQ(TakeTrace(), "function table table");
}

TEST_F(AIStackTest, RunsScriptsThatLua50HasCompiled) {
    const Ref<AIModel> model = CreateModel("M", {}, {"onInit"});
    EXPECT_TRUE(m_stack.RegisterAIModel(model));
    Script* script = model->GetHandler("onInit")->script;
    EXPECT_TRUE(script->LoadByteCode(CORVANE_TEST_DATA "/Scripts/Lua50.lub"));
    EXPECT_TRUE(m_stack.RunScript(script, model));
    m_stack.RunCommand("trace ( result )");
    EXPECT_TRUE(TakeTrace().starts_with("32 33 250"));
}

TEST_F(AIStackTest, DamagedCodeIsRefused) {
    const Ref<AIModel> model = CreateModel("M", {}, {"onInit"});
    Script* script = model->GetHandler("onInit")->script;
    Compile(script, "function M.onInit ( ) end");
    const std::string code = m_folder.Read("code.lub");
    EXPECT_TRUE(m_stack.RegisterAIModel(model));

    std::string foreign = code;
    foreign[4] = 0x50;
    for (const std::string& damaged : {code.substr(0, code.size() / 2), foreign, std::string("text")}) {
        script->LoadByteCode(m_folder.Write("code.lub", damaged).c_str());
        Testing::LogCapture log;
        EXPECT_FALSE(m_stack.RunScript(script, model));
        const auto lines = log.Take();
        ASSERT_EQ(lines.size(), 1u);
        EXPECT_NE(lines[0].second.find("LUA Error ! Unable to load buffer"), std::string::npos);
    }
}

TEST_F(AIStackTest, TheGameGoesOnAfterAFailingScript) {
    m_act = [this] { m_stack.RunCommand("act ( )"); };
    const char* commands[] = {
        "error ( )",
        "error ( nil )",
        "error ( setmetatable ( { }, { __tostring = error } ) )",
        "local x = nil + 1",
        "missing ( )",
        // Recursion through Lua, its iterators, metamethods and coroutines, and through the engine.
        "local function f ( ) return 1 + f ( ) end f ( )",
        "local function f ( ) for _ in f do end end f ( )",
        "local t = setmetatable ( { }, { } ) getmetatable ( t ).__add = function ( a, b ) return a + b end t "
        "= t + t",
        "local function f ( ) return coroutine.wrap ( f ) ( ) + 1 end f ( )",
        "act ( ) error ( )",
        // Memory, in one block and in many.
        "local s = 'x' while true do s = s .. s end",
        "local t = { } while true do t = { t, t, t, t, t, t, t, t, t, t, t, t, t, t, t, t } end",
        // Its finalizer would run in the midst of any function that makes a text.
        "getmetatable ( newproxy ( true ) ).__gc = error",
    };
    for (const char* command : commands) {
        EXPECT_FALSE(m_stack.RunCommand(command)) << command;
        EXPECT_TRUE(m_stack.RunCommand("trace ( 'alive' )")) << command;
        EXPECT_EQ(TakeTrace(), "alive") << command;
    }
    EXPECT_TRUE(m_stack.RunCommand(""));
    EXPECT_FALSE(m_stack.RunCommand("return return"));
}

TEST_F(AIStackTest, CallsOfAllCoroutinesCountTogether) {
    // Each goes as deep as it can and then, through the engine, to the next one.
    m_act = [this] { m_stack.RunCommand("again ( )"); };
    EXPECT_TRUE(m_stack.RunCommand(
        "local function deep ( ) if not pcall ( deep ) then act ( ) end end "
        "again = function ( ) coroutine.wrap ( deep ) ( ) end again ( ) trace ( 'alive' )"));
    EXPECT_EQ(TakeTrace(), "alive");
}

TEST_F(AIStackTest, ScriptsThatRunOnCanBeEnded) {
    ScriptWatch::EndLongRuns(true);
    for (const char* command :
         {"while true do end", "\nlocal function f ( ) return f ( ) end f ( )",
          "\n\ncoroutine.wrap ( function ( ) while true do end end ) ( )",
          "\n\n\nwhile true do pcall ( function ( ) while true do end end ) end",
          "\n\n\n\nlocal function f ( ) while true do end end while true do xpcall ( f, f ) end"}) {
        Testing::LogCapture log;
        EXPECT_FALSE(m_stack.RunCommand(command));
        const auto lines = log.Take();
        ASSERT_EQ(lines.size(), 1u);
        EXPECT_THAT(lines[0].second, testing::ContainsRegex("Line [1-5].*: ended"));
    }
    ScriptWatch::EndLongRuns(false);
}

TEST_F(AIStackTest, FailingScriptsSayOnceWhatIsWrong) {
    const Ref<AIModel> model = CreateModel("M", {}, {"onInit"});
    Compile(model->GetHandler("onInit")->script, "\nfunction M.onInit ( ) local x = nil + 1 end");
    AIInstance* instance = m_controller.AddAIInstance(model);
    m_stack.SetupAIInstance(instance);
    Testing::LogCapture log;
    for (int i = 0; i < 3; ++i) EXPECT_FALSE(m_stack.CallFunction("onInit"));
    // Most models answer few events.
    EXPECT_FALSE(m_stack.CallFunction("onMissing"));
    const auto lines = log.Take();
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_NE(lines[0].second.find("M.onInit (line 2): attempt to perform arithmetic on a nil value"),
              std::string::npos)
        << lines[0].second;

    const auto getLastWarning = [&] {
        const auto warnings = log.Take();
        return warnings.empty() ? "" : warnings.back().second;
    };
    m_stack.RunCommand("error ( { } )");
    EXPECT_THAT(getLastWarning(), testing::HasSubstr("a table value"));
    model->AddFunction("jump", "", "return return");
    m_stack.RunScript(model->GetFunctions().Get("jump")->script, model);
    EXPECT_THAT(getLastWarning(), testing::ContainsRegex("M_Function_jump.*: unexpected symbol"));

    // A script that never says the same again neither fills the log nor hides what others say.
    m_stack.RunCommand("n = 0");
    for (int i = 0; i < 200; ++i) m_stack.RunCommand("n = n + 1 error ( n )");
    const auto noise = log.Take();
    EXPECT_LT(noise.size(), 200u);
    EXPECT_THAT(noise.back().second, testing::HasSubstr("left out"));
    m_stack.RunCommand("local x = nil + 1");
    EXPECT_THAT(getLastWarning(), testing::HasSubstr("attempt to perform arithmetic"));
    for (int i = 0; i < 3000; ++i) m_stack.RunCommand("n = n + 1 error ( n .. ': too late', 0 )");
    EXPECT_THAT(getLastWarning(), testing::HasSubstr("left out"));
}

TEST_F(AIStackTest, ScriptsMayUseUpTheMemory) {
    m_stack.RegisterScriptAPIPackage(&AIScriptAPI_String);
    std::vector<size_t> sizes;
    m_act = [&] { sizes.push_back(Memory::GetAllocSize()); };
    EXPECT_TRUE(m_stack.RunCommand(
        "local long, names, fill = string.rep ( 'xy', 1e7 ), { }, { } "
        "for i = 1, 60000 do names [ i ] = string.char ( i / 256, i % 256, 0 ) end "
        "for i = 18001, 60000 do names [ i ] = nil end collectgarbage ( ) "
        "local count, size = 0, 1e7 "
        "local function add ( ) fill [ count + 1 ] = string.rep ( 'x', size - count ) end "
        "while size > 2000 do "
        "if pcall ( add ) then count = count + 1 else collectgarbage ( ) size = size / 2 end end "
        // What the engine has made doesn't stay there when Lua has no room for it.
        "act ( ) trace ( tostring ( pcall ( string.reverse, long ) ) ) act ( ) "
        // Lua has a table of all texts, and with few of them in use a collection wants a smaller one.
        "for i = 1, 5000 do names [ i ] = nil end collectgarbage ( )"));
    EXPECT_EQ(TakeTrace(), "false");
    ASSERT_EQ(sizes.size(), 2u);
    EXPECT_LT(sizes[1], sizes[0] + 1000000);
}

TEST_F(AIStackTest, ThisIsTheModelWhoseScriptRuns) {
    AIInstance* inner = m_controller.AddAIInstance(CreateModel("npc/Inner", {}, {}));
    inner->GetModel()->AddHandler("go", "", true, "", "trace ( this.name ) this = nil");
    AIInstance* outer = m_controller.AddAIInstance(CreateModel("Outer", {}, {}));
    outer->GetModel()->AddHandler("go", "", true, "", "trace ( this.name ) act ( ) trace ( this.name )");
    m_stack.RegisterAIModel(inner->GetModel());
    m_stack.RegisterAIModel(outer->GetModel());
    m_stack.RunCommand("npc.Inner.name = 'inner' Outer.name = 'outer'");
    m_act = [&] { EXPECT_TRUE(inner->CallHandler("go")); };
    EXPECT_TRUE(outer->CallHandler("go"));
    EXPECT_TRUE(inner->CallHandler("go"));
    EXPECT_EQ(TakeTrace(), "outer inner outer inner");

    // Registered again, a model gets a table, whatever scripts have made of it.
    m_stack.RunCommand("Outer = 5 npc = nil");
    m_stack.UnregisterAIModel(inner->GetModel());
    m_stack.UnregisterAIModel(outer->GetModel());
    EXPECT_TRUE(outer->CallHandler("go"));
    EXPECT_EQ(TakeTrace(), "nil nil nil");
}

TEST_F(AIStackTest, ArgumentsReachTheFunction) {
    const Ref<Object> object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
    AIVariable arguments[40];
    arguments[0].SetNumberValue(1.5f);
    arguments[1].SetStringValue("text");
    arguments[2].SetBooleanValue(true);
    arguments[3].SetObjectValue(object);
    arguments[4].SetObjectValue(nullptr);
    arguments[5].SetType(AIVariable::kTable);
    arguments[39].SetStringValue("last");
    m_stack.RunCommand(
        "function show ( a, b, c, d, e, f, ... ) trace ( a ) trace ( b ) trace ( c ) trace ( d ) "
        "trace ( e ) trace ( f ) trace ( select ( '#', ... ) ) trace ( ( select ( 34, ... ) ) ) end");
    EXPECT_TRUE(m_stack.CallFunction("show", 40, arguments));
    EXPECT_EQ(TakeTrace(), "1.5 text boolean userdata nil nil 34 last");
    EXPECT_FALSE(m_stack.CallFunction("missing"));
}

TEST_F(AIStackTest, PluginsStayWhenTheLuaStateIsRebuilt) {
    Testing::SamplePlugin plugin;
    EXPECT_TRUE(m_stack.RegisterNativePlugin(&plugin));
    EXPECT_FALSE(m_stack.RegisterNativePlugin(&plugin));
    for (int i = 0; i < 2; ++i) {
        // More arguments than these are left out.
        m_stack.RunCommand(
            "trace ( sample.count ( 1, nil, { } ) ) trace ( sample.count ( unpack ( { }, 1, 40 ) ) ) "
            "trace ( sample.kAnswer ) trace ( ai.callNativePluginFunction ( 3 ) ) trace ( sample.fail ( ) )");
        EXPECT_EQ(TakeTrace(), "3 32 42 no value no value");
        EXPECT_TRUE(m_stack.Reinit());
        PublishFunctions();
    }
    // A function of a plug-in that is gone does nothing.
    m_stack.RunCommand("count = sample.count");
    m_stack.UnregisterAllNativePlugins();
    EXPECT_TRUE(m_stack.RunCommand("trace ( count ( 1 ) )"));
    EXPECT_EQ(TakeTrace(), "no value");
}

TEST_F(AIStackTest, LinkedPluginsReachTheCurrentEngineAPI) {
    VRNX::AIEngineAPI* api = Kernel::GetInstance()->GetNativeAPI();
    EXPECT_EQ(VRNX::__pVRNXEAPIMI, api);
    EXPECT_FALSE(m_stack.LoadNativeAPI(api));
    {
        AINativeAPI other;
        EXPECT_TRUE(m_stack.LoadNativeAPI(&other));
        EXPECT_EQ(VRNX::__pVRNXEAPIMI, &other);
    }
    EXPECT_TRUE(m_stack.LoadNativeAPI(api));
}

TEST_F(AIStackTest, CollectsGarbageWhenAPoolRunsLow) {
    m_stack.RunCommand("collectgarbage ( 1e6 )");
    const auto fill = [this](float load) {
        while (LUAMemoryWrapper_GetMemoryPoolsLoad() < load) m_stack.RunCommand("local t = { { }, { } }");
        return LUAMemoryWrapper_GetMemoryPoolsLoad();
    };
    const float load = fill(0.9f);
    m_stack.CallGC(false);
    EXPECT_EQ(LUAMemoryWrapper_GetMemoryPoolsLoad(), load);
    fill(0.96f);
    m_stack.CallGC(false);
    EXPECT_LT(LUAMemoryWrapper_GetMemoryPoolsLoad(), 0.5f);
    // Scripts may do it themselves.
    m_stack.RunCommand("collectgarbage ( 1e6 )");
    fill(0.9f);
    m_stack.RunCommand("collectgarbage ( )");
    EXPECT_LT(LUAMemoryWrapper_GetMemoryPoolsLoad(), 0.5f);
}

TEST_F(AIStackTest, GarbageOfLongTextsDoesNotPileUp) {
    m_stack.RunCommand(
        "used = { } for i = 1, 100000 do used [ i ] = i .. '' end "
        "local s = 'x' for i = 1, 20 do s = s .. s end "
        "for i = 1, 400 do local joined = s .. i end trace ( 'done' )");
    EXPECT_EQ(TakeTrace(), "done");
}

TEST_F(AIStackTest, CollectsNoGarbageForWhatIsInUse) {
    m_stack.RunCommand("used = { }");
    while (LUAMemoryWrapper_GetMemoryPoolsLoad() < 0.96f) m_stack.RunCommand("used [ # used + 1 ] = { }");
    m_stack.CallGC(false);
    m_stack.RunCommand("collectgarbage ( 1e6 ) for i = 1, 1000 do local t = { } end");
    const int count = m_stack.GetGCCount();
    m_stack.CallGC(false);
    EXPECT_EQ(m_stack.GetGCCount(), count);
    m_stack.RunCommand("for i = 1, 100000 do local t = { } end");
    m_stack.CallGC(false);
    EXPECT_LT(m_stack.GetGCCount(), count);
}

TEST_F(AIStackTest, ScriptsRunFilesOfTheGameOnly) {
    m_folder.Write("extra.lua", "return 5, ...");
    m_folder.Write("broken.lua", "return return");
    m_folder.Write("damaged.lua", std::string(LUA_SIGNATURE) + "x");
    m_stack.RunCommand("trace ( dofile ( 'extra.lua' ) ) trace ( select ( '#', dofile ( 'extra.lua' ) ) )");
    EXPECT_EQ(TakeTrace(), "5 1");
    m_stack.RunCommand("trace ( loadfile ( 'extra.lua' ) ( 6 ) )");
    EXPECT_EQ(TakeTrace(), "5");

    const std::string absolute = m_folder.GetPath() + "/extra.lua";
    for (const std::string& name : {std::string("missing.lua"), std::string("../extra.lua"), absolute,
                                    std::string("damaged.lua"), std::string("broken.lua")}) {
        m_stack.RunCommand(("trace ( loadfile ( '" + name + "' ) ) trace ( pcall ( dofile, '" + name +
                            "' ) and 'ran' or 'failed' )")
                               .c_str());
        EXPECT_EQ(TakeTrace(), "nil failed") << name;
    }
    // There is no terminal to read from.
    EXPECT_FALSE(m_stack.RunCommand("dofile ( )"));
    m_stack.RunCommand("local count, threshold = gcinfo ( ) trace ( tostring ( threshold >= count ) )");
    EXPECT_EQ(TakeTrace(), "true");
}

TEST_F(AIStackTest, DescribesCallStacks) {
    m_stack.AddCallstackDescr(1, 0.5f, '|');
    m_stack.AddCallstackDescr(2, "text", '|');
    EXPECT_EQ(m_stack.GetCallstackDescr(), "|1|0.500000|2|text");
    m_stack.ClearCallstackDescr();
    EXPECT_EQ(m_stack.GetCallstackDescr(), "");
}

}  // namespace

}  // namespace Corvane::EngineCore
