#pragma once

#include <map>
#include <vector>

#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "tests/Support/AITest.h"

namespace Corvane::Testing {

enum class ScriptSide { kLua, kNative };

/// Fixture of the tests of a script package. Each test runs twice: its calls reach the package's functions
/// once as those of scripts do, and once as those of plug-ins do.
///
///     struct TableTest : Testing::ScriptTest {
///         TableTest() : ScriptTest(AIScriptAPI_Table) {}
///     };
///     SCRIPT_TESTS(TableTest);
///
///     TEST_P(TableTest, KeepsTheOrder) {
///         AIVariable::Table table;
///         Name("t", &table);
///         Expect({
///             {"table.add ( t, 'a' )", ""},
///             {"table.add ( t, 5 )", ""},
///             {"table.getFirst ( t ), table.getSize ( t )", "'a', 2"},
///         });
///     }
///
/// Results read as in Lua; a handle by the name that its object has here, or as "handle". Functions that ask
/// who calls need a model at work: `Expect` may stand in `m_act`, which a handler with `act ( )` calls.
class ScriptTest : public AITest, public testing::WithParamInterface<ScriptSide> {
protected:
    struct Row {
        std::string call;
        std::string results;
    };

    explicit ScriptTest(const EngineCore::ScriptPackage& package) { Register(package); }

    /// One more package, for functions that work together.
    void Register(const EngineCore::ScriptPackage& package) {
        m_game->GetAIStack()->RegisterScriptAPIPackage(&package);
        if (GetParam() == ScriptSide::kNative) ReplaceByNatives(package);
    }

    /// Gives scripts a handle in a global variable. It is gone when a model's handler has returned.
    template <EngineCore::HasHandle T>
    void Name(const char* name, T* object) {
        using namespace EngineCore;
        const uint32_t handle = Handle::Create(Handle::Kind(kHandleKind<T>), object);
        lua_pushlightuserdata(GetLuaState(), reinterpret_cast<void*>(uintptr_t(handle)));
        lua_setglobal(GetLuaState(), name);
        m_names[object] = name;
    }

    void Expect(const std::vector<Row>& rows) {
        for (const Row& row : rows) EXPECT_EQ(Call(row.call), row.results) << row.call;
    }

    /// The results of one or more expressions, separated by commas.
    std::string Call(const std::string& expressions) {
        lua_State* lua = GetLuaState();
        lua_pushlightuserdata(lua, this);
        lua_pushcclosure(lua, TakeResults, 1);
        lua_setglobal(lua, "takeResults");
        m_results = "the script failed";
        m_game->GetAIStack()->RunCommand(("takeResults ( " + expressions + " )").c_str());
        return m_results;
    }

private:
    lua_State* GetLuaState() const { return m_game->GetAIStack()->GetLuaState(); }

    static int TakeResults(lua_State* lua) {
        ScriptTest* test = static_cast<ScriptTest*>(lua_touserdata(lua, lua_upvalueindex(1)));
        const EngineCore::ScriptCall call(lua);
        test->m_results.clear();
        for (uint32_t i = 1; i <= call.GetArgumentCount(); ++i)
            test->m_results += (i > 1 ? ", " : "") + test->Describe(call, i);
        return 0;
    }

    std::string Describe(const EngineCore::ScriptCall& call, uint32_t position) const {
        using EngineCore::ScriptCall;
        switch (call.GetType(position)) {
            case ScriptCall::kNil:
                return "nil";
            case ScriptCall::kBoolean:
                return call.GetBoolean(position) ? "true" : "false";
            case ScriptCall::kNumber:
                return call.GetText(position);
            case ScriptCall::kText:
                return std::string("'") + call.GetText(position) + "'";
            case ScriptCall::kHandle: {
                const EngineCore::Handle* handle = call.GetHandle(position);
                if (!handle) return "gone";
                const auto name = m_names.find(handle->target);
                return name == m_names.end() ? "handle" : name->second;
            }
            default:
                return "other";
        }
    }

    /// Puts functions that call the natives in the place of the package's own.
    void ReplaceByNatives(const EngineCore::ScriptPackage& package) {
        lua_State* lua = GetLuaState();
        lua_getglobal(lua, package.GetName());
        for (uint32_t i = 0; i < package.GetFunctionsCount(); ++i) {
            const EngineCore::ScriptAPIFunction* function = package.GetFunctionAt(i);
            if (!function->nativeFunction) continue;
            lua_pushlightuserdata(lua, reinterpret_cast<void*>(function->nativeFunction));
            lua_pushcclosure(lua, CallNative, 1);
            lua_setfield(lua, -2, function->name);
        }
        lua_pop(lua, 1);
    }

    static int CallNative(lua_State* lua) {
        const auto function =
            reinterpret_cast<VRNX::NativeFunction>(lua_touserdata(lua, lua_upvalueindex(1)));
        EngineCore::ScriptCall call(lua);
        std::vector<VRNX::AIVariable> arguments(call.GetArgumentCount()), results(256);
        for (uint32_t i = 0; i < arguments.size(); ++i) arguments[i] = call.GetValue(i + 1);
        const int count = function(int(arguments.size()), arguments.data(), results.data());
        for (int i = 0; i < count; ++i) call.PushValue(results[i]);
        return call.GetResultCount();
    }

    std::map<const EngineCore::ScriptTarget*, std::string> m_names;
    std::string m_results;
};

/// Runs the tests of a fixture on both sides.
#define SCRIPT_TESTS(Fixture)                                                                       \
    INSTANTIATE_TEST_SUITE_P(                                                                       \
        , Fixture,                                                                                  \
        testing::Values(Corvane::Testing::ScriptSide::kLua, Corvane::Testing::ScriptSide::kNative), \
        [](const auto& info) { return info.index == 0 ? "Lua" : "Native"; })

}  // namespace Corvane::Testing
