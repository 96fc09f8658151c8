#include "EngineCore/HighLevel/AI/AIStack.h"

#include <algorithm>
#include <cstdlib>

#include "EngineCore/External/LUA/LUAMemoryWrapper.h"
#include "EngineCore/External/LUA/Lua50.h"
#include "EngineCore/External/LUA/LuaChunk.h"
#include "EngineCore/HighLevel/AI/ScriptWatch.h"
#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptCall.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

void* Allocate(void*, void* block, size_t oldSize, size_t newSize) {
    if (newSize > 0) return LUAMemoryWrapper_realloc(block, oldSize, newSize);
    LUAMemoryWrapper_free(block, oldSize);
    return nullptr;
}

int Panic(lua_State*) {
    Log::Error(Log::kScripting, "Panic in LUA !");
    return 0;
}

/// A function of Lua finds room for `LUA_MINSTACK` values; these leave some of it for the call itself.
constexpr uint8_t kSafeArgumentCount = LUA_MINSTACK / 2;

void PushArgument(lua_State* lua, const AIVariable& argument) {
    switch (argument.GetType()) {
        case AIVariable::kNumber:
            return lua_pushnumber(lua, argument.GetNumberValue());
        case AIVariable::kString: {
            const String& text = argument.GetStringValue();
            return lua_pushlstring(lua, text.GetText(), text.GetLength());
        }
        case AIVariable::kBoolean:
            return lua_pushboolean(lua, argument.GetBooleanValue());
        case AIVariable::kObject:
            if (Object* object = argument.GetObjectValue()) {
                const uint32_t handle = Handle::Create(Handle::kObject, object);
                return lua_pushlightuserdata(lua, ScriptCall::ToUserData(handle));
            }
            break;
        default:
            // Messages carry nothing else.
            break;
    }
    lua_pushnil(lua);
}

bool LoadChunk(lua_State* lua, const Script* script) {
    const Buffer& code = script->GetByteCode();
    const String& text = script->GetText();
    const char* name = script->GetName().GetText();
    if (code.GetSize() == 0) return luaL_loadbuffer(lua, text.GetText(), text.GetLength(), name) == 0;
    return LoadLuaChunk(lua, code.GetData(), code.GetSize(), name);
}

}  // namespace

AIStack::AIStack() : m_givesHints(std::getenv("CORVANE_HINTS")) {
    Reinit();
}

AIStack::~AIStack() {
    UnregisterAllAIModels();
    CloseLuaState();
    Handle::RemoveAll(true);
}

void AIStack::CreateLuaState() {
    m_lua = lua_open(Allocate);
    if (!m_lua) return;
    lua_atpanic(m_lua, Panic);
    ScriptWatch::Start();
    // Each collection goes to its end. In small steps it falls behind a script that joins long texts.
    lua_gc(m_lua, LUA_GCSETSTEPMUL, 0);
    const bool isComplete = Protect([this](lua_State* lua) {
        OpenBaseLibrary(lua);
        lua_pushliteral(lua, "this");
        m_thisName = lua_tostring(lua, -1);
        luaL_ref(lua, LUA_REGISTRYINDEX);
        lua_newtable(lua);
        m_emptyTable = lua_topointer(lua, -1);
        luaL_ref(lua, LUA_REGISTRYINDEX);
        // With this text Lua reports an error inside its error handling. Kept, it needs no memory then.
        lua_pushliteral(lua, "error in error handling");
        luaL_ref(lua, LUA_REGISTRYINDEX);
    });
    if (!isComplete) CloseLuaState();
}

void AIStack::CloseLuaState() {
    if (m_lua) lua_close(m_lua);
    m_lua = nullptr;
    m_runningTable = nullptr;
    std::fill(std::begin(m_functionNames), std::end(m_functionNames), nullptr);
}

bool AIStack::Reinit() {
    if (s_running == this) return false;

    UnregisterAllAIModels();
    m_registeredMembers.RemoveAll(false);
    m_reported.RemoveAll(true);
    UnregisterAllNativePluginsAPIPackages();
    CloseLuaState();
    CreateLuaState();
    if (!m_lua) return false;

    if (m_scriptAPI) LoadScriptAPI(m_scriptAPI);
    RegisterAllNativePluginsAPIPackages();
    CallGC(true);
    return true;
}

void AIStack::Reset() {
    m_runningTable = nullptr;
    Handle::RemoveAll();
    if (m_givesHints) ScriptCall::TellHandlesApart();
}

bool AIStack::RunProtected(void (*run)(lua_State*, void*), void* data) {
    if (!m_lua) return false;
    AIStack* outer = std::exchange(s_running, this);
    const int status = lua_protect(m_lua, run, data);
    s_running = outer;
    if (!outer) ScriptWatch::NoteReturn();
    if (status != 0) ReportError();
    // Lua doesn't collect garbage when memory is short, and nothing would work until it did.
    if (status == LUA_ERRMEM) CallGC(true);
    return status == 0;
}

void AIStack::ReportError() {
    lua_pushcaughterror(m_lua);
    if (lua_type(m_lua, -1) == LUA_TSTRING) {
        WarnOnce(lua_tostring(m_lua, -1));
    } else {
        const AIInstance* instance = AIInstance::GetRunningInstance();
        WarnOnce(String().Format("AI model '%s' raised an error that is no text but a %s value",
                                 instance ? instance->GetModel()->GetName().GetText() : "",
                                 luaL_typename(m_lua, -1)));
    }
    lua_pop(m_lua, 1);
}

void AIStack::WarnOnce(const String& text) {
    // Some have numbers in them that are always new. So each place in the scripts has a share of its own; the
    // text begins with it.
    constexpr uint8_t kMaxCount = 100;
    // When even the places are always new, they share one in the end.
    constexpr uint32_t kMostTexts = 5000;
    const int placeLength = m_reported.GetCount() < kMostTexts ? text.FindFirst(": ") : 0;
    const String place = text.Left(uint32_t(std::max(placeLength, 0)));
    m_reported.Add(place, 0);
    const uint8_t* count = m_reported.Get(place);
    if (!count || *count == kMaxCount || !m_reported.Add(text, 0)) return;
    Log::Warning(Log::kScripting, text.GetText());
    if (++*m_reported.Get(place) == kMaxCount)
        Log::Warning(Log::kScripting, "More warnings like this one are left out");
}

void AIStack::SetupAIInstance(AIInstance* instance) {
    m_runningTable = instance ? GetModelTable(instance->GetModel()) : nullptr;
    // A script that goes on after a call into another one still means itself by "this".
    if (instance && s_running == this)
        Protect([this](lua_State* lua) { lua_pushglobaltable(lua, m_runningTable, m_thisName); });
}

const char* AIStack::GetFunctionName(lua_State* lua, const char* name) {
    // Lua finds its text by all characters, which for a long name takes longer than the call itself.
    const size_t length = std::strlen(name);
    const size_t slot = (length + name[0] + name[length / 2] * 4) % std::size(m_functionNames);
    const char*& known = m_functionNames[slot];
    if (!known || std::strcmp(known, name) != 0) {
        lua_pushlstring(lua, name, length);
        const char* text = lua_tostring(lua, -1);
        // Positive numbers are those of `luaL_ref`.
        lua_rawseti(lua, LUA_REGISTRYINDEX, -1 - int(slot));
        known = text;
    }
    return known;
}

bool AIStack::CallFunction(const char* name, uint8_t argumentCount, const AIVariable* arguments) {
    bool isThere = false;
    const bool succeeded = Protect([&](lua_State* lua) {
        if (argumentCount > kSafeArgumentCount) luaL_checkstack(lua, argumentCount, "too many arguments");
        if (m_runningTable)
            lua_pushglobaltable(lua, m_runningTable, m_thisName);
        else
            lua_pushvalue(lua, LUA_GLOBALSINDEX);
        lua_rawgetfield(lua, GetFunctionName(lua, name));
        isThere = !lua_isnil(lua, -1);
        if (!isThere) return;
        for (uint8_t i = 0; i < argumentCount; ++i) PushArgument(lua, arguments[i]);
        lua_call(lua, argumentCount, 0);
    });
    return succeeded && isThere;
}

bool AIStack::RunScript(Script* script, const AIModel* model) {
    if (script->GetByteCode().GetSize() == 0 && script->GetText().IsEmpty()) return true;

    bool succeeded = false;
    Protect([&](lua_State* lua) {
        if (!LoadChunk(lua, script)) {
            return Log::WarningF(Log::kScripting, "LUA Error ! Unable to load buffer: %s",
                                 lua_tostring(lua, -1));
        }
        if (!model->GetNamespace().IsEmpty()) {
            // The chunk finds the model's table by its name alone.
            lua_pushstring(lua, model->GetNamespace().GetText());
            lua_rawget(lua, LUA_GLOBALSINDEX);
            luaL_checktype(lua, -1, LUA_TTABLE);
            lua_setfenv(lua, -2);
        }
        lua_call(lua, 0, 0);
        succeeded = true;
    });
    if (!succeeded) EngineServices::GetInstance()->SetLastAIErrorScript(script);
    return succeeded;
}

bool AIStack::RunCommand(const char* text) {
    if (!text || !*text) return true;

    bool succeeded = false;
    Protect([&](lua_State* lua) {
        if (luaL_loadbuffer(lua, text, std::strlen(text), nullptr) != 0) {
            return Log::Warning(Log::kScripting, lua_tostring(lua, -1));
        }
        lua_call(lua, 0, 0);
        succeeded = true;
    });
    return succeeded;
}

void AIStack::CallGC(bool forced) {
    // Few free blocks are left in one of the pools.
    constexpr float kMaxLoad = 0.95f;
    if (!forced && LUAMemoryWrapper_GetMemoryPoolsLoad() <= kMaxLoad) return;
    // What is still in use fills the pool by itself: it takes new garbage to make another collection worth
    // it.
    if (!forced && GetGCCount() < m_crowdedGCCount + m_crowdedGCCount / 4) return;
    if (m_lua) lua_setgcthreshold(m_lua, 0);
    m_crowdedGCCount = LUAMemoryWrapper_GetMemoryPoolsLoad() > kMaxLoad ? GetGCCount() : 0;
}

int AIStack::GetGCCount() const {
    return m_lua ? lua_getgccount(m_lua) : 0;
}
int AIStack::GetGCThreshold() const {
    return m_lua ? lua_getgcthreshold(m_lua) : 0;
}

void AIStack::AddCallstackDescr(int position, const Handle* handle, char separator) {
    m_callstackDescription +=
        String().Format("%c%i%c%p", separator, position, separator, static_cast<const void*>(handle));
}

void AIStack::AddCallstackDescr(int position, float value, char separator) {
    m_callstackDescription += String().Format("%c%i%c%f", separator, position, separator, value);
}

void AIStack::AddCallstackDescr(int position, const char* text, char separator) {
    m_callstackDescription += String().Format("%c%i%c", separator, position, separator);
    m_callstackDescription += text;
}

}  // namespace Corvane::EngineCore
