#include "EngineCore/HighLevel/ScriptAPI/ScriptCall.h"

#include "EngineCore/External/LUA/LUAMemoryWrapper.h"
#include "EngineCore/External/LUA/Lua50.h"
#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptTypes.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

/// For arguments that were not given.
constexpr VRNX::AIVariable kMissing{};

/// Null for a function that isn't the engine's own, and for those that models offer under other names.
const ScriptPackage* FindPackage(const ScriptAPIFunction& function) {
    for (const ScriptPackage* package : AIScriptAPI::GetEnginePackages()) {
        if (package == &AIScriptAPI_AI) continue;
        for (uint32_t i = 0; i < package->GetFunctionsCount(); ++i)
            if (package->GetFunctionAt(i) == &function) return package;
    }
    return nullptr;
}

}  // namespace

template <typename Function>
bool ScriptCall::Protect(size_t size, Function function) const {
    // To be protected takes half as long as most texts do.
    if (LUAMemoryWrapper_HasPlentyFor(size)) {
        function(m_lua);
        return true;
    }
    const auto run = [](lua_State* lua, void* data) { (*static_cast<Function*>(data))(lua); };
    if (lua_protect(m_lua, run, &function) == 0) return true;
    m_lacksMemory = true;
    return false;
}

uint32_t ScriptCall::GetArgumentCount() const {
    return m_lua ? lua_gettop(m_lua) - m_resultCount : m_nativeCount;
}

const VRNX::AIVariable& ScriptCall::GetNative(uint32_t position) const {
    return position <= uint32_t(m_nativeCount) ? m_arguments[position - 1] : kMissing;
}

ScriptCall::Type ScriptCall::GetType(uint32_t position) const {
    if (!m_lua) {
        if (position > uint32_t(m_nativeCount)) return kOther;
        switch (m_arguments[position - 1].type) {
            case VRNX::AIVariable::kNil:
                return kNil;
            case VRNX::AIVariable::kBoolean:
                return kBoolean;
            case VRNX::AIVariable::kNumber:
                return kNumber;
            case VRNX::AIVariable::kString:
                return kText;
            case VRNX::AIVariable::kHandle:
                return kHandle;
        }
        return kOther;
    }
    switch (lua_type(m_lua, int(position))) {
        case LUA_TNIL:
            return kNil;
        case LUA_TBOOLEAN:
            return kBoolean;
        case LUA_TNUMBER:
            return kNumber;
        case LUA_TSTRING:
            return kText;
        case LUA_TLIGHTUSERDATA:
            return kHandle;
        default:
            return kOther;
    }
}

float ScriptCall::GetNumber(uint32_t position) const {
    return m_lua ? lua_tonumber(m_lua, int(position)) : GetNative(position).GetNumberValue();
}

bool ScriptCall::GetNumber(uint32_t position, float& number) const {
    if (m_lua) {
        if (!lua_isnumber(m_lua, int(position))) return false;
        number = lua_tonumber(m_lua, int(position));
        return true;
    }
    const VRNX::AIVariable& value = GetNative(position);
    if (value.type == VRNX::AIVariable::kString) return VRNX::AIVariable::StringToFloat(value.text, &number);
    if (value.type != VRNX::AIVariable::kNumber) return false;
    number = value.number;
    return true;
}

bool ScriptCall::GetBoolean(uint32_t position) const {
    if (m_lua) return lua_toboolean(m_lua, int(position));
    const VRNX::AIVariable& value = GetNative(position);
    return value.type == VRNX::AIVariable::kBoolean ? value.boolean : value.type != VRNX::AIVariable::kNil;
}

const char* ScriptCall::GetText(uint32_t position) const {
    if (!m_lua) return GetNative(position).GetStringValue();
    // A number becomes a text where it is.
    if (lua_type(m_lua, int(position)) == LUA_TNUMBER &&
        !Protect(0, [position](lua_State* lua) { lua_tostring(lua, int(position)); }))
        return nullptr;
    return lua_tostring(m_lua, int(position));
}

uint32_t ScriptCall::GetHandleIndex(uint32_t position) const {
    if (m_lua) {
        // A handle is the address of a light user data.
        return uint32_t(reinterpret_cast<uintptr_t>(lua_tolightuserdata(m_lua, int(position))));
    }
    const VRNX::AIVariable& value = GetNative(position);
    return value.type == VRNX::AIVariable::kHandle ? value.handle : 0;
}

const Handle* ScriptCall::GetHandle(uint32_t position) const {
    return Handle::Get(GetHandleIndex(position));
}

ScriptTarget* ScriptCall::GetObject(uint32_t position, Handle::Kind kind) const {
    const Handle* handle = GetHandle(position);
    if (handle && handle->kind == kind) return handle->target;
    if (handle) NoteOtherKind();
    return nullptr;
}

VRNX::AIVariable ScriptCall::GetValue(uint32_t position) const {
    VRNX::AIVariable value;
    switch (GetType(position)) {
        case kBoolean:
            value.type = VRNX::AIVariable::kBoolean;
            value.boolean = GetBoolean(position);
            break;
        case kNumber:
            return VRNX::AIVariable::Number(GetNumber(position));
        case kText:
            value.type = VRNX::AIVariable::kString;
            value.text = GetText(position);
            break;
        case kHandle:
            // A plug-in's may be an address, which is longer.
            if (!m_lua) return GetNative(position);
            value.type = VRNX::AIVariable::kHandle;
            value.handle = GetHandleIndex(position);
            break;
        default:
            break;
    }
    return value;
}

int ScriptCall::Finish() const {
    if (m_lacksMemory) lua_memoryerror(m_lua);
    return m_resultCount;
}

void ScriptCall::PushFunction(lua_State* lua, const ScriptAPIFunction& function, bool givesHints) {
    const ScriptPackage* package = givesHints ? FindPackage(function) : nullptr;
    if (!package) return lua_pushcfunction(lua, function.luaFunction);
    lua_pushlightuserdata(lua, const_cast<ScriptPackage*>(package));
    lua_pushlightuserdata(lua, const_cast<ScriptAPIFunction*>(&function));
    lua_pushcclosure(lua, CallWithHints, 2);
}

int ScriptCall::CallWithHints(lua_State* lua) {
    const auto* function = static_cast<const ScriptFunction*>(
        static_cast<ScriptAPIFunction*>(lua_touserdata(lua, lua_upvalueindex(2))));
    const ScriptCall call(lua);
    const uint32_t count = call.GetArgumentCount();
    for (uint32_t i = 1; i <= count; ++i) {
        const uint32_t handle = call.GetHandleIndex(i);
        if (handle && lua_touserdata(lua, int(i)) != ToUserData(handle))
            call.Hint(
                "got a handle that has ended with its event: keep objects in a table, or by their tags");
    }
    if (count < function->GetNeededArgumentCount())
        call.Hint("lacks arguments, which count as 0, false or nil");
    return function->luaFunction(lua);
}

bool ScriptCall::GivesHints() const {
    const AIStack* stack = AIStack::GetRunning();
    return m_lua && stack && stack->GivesHints();
}

void ScriptCall::Hint(const char* text) const {
    if (!GivesHints()) return;
    const auto* package = static_cast<ScriptPackage*>(lua_touserdata(m_lua, lua_upvalueindex(1)));
    const auto* function = static_cast<ScriptAPIFunction*>(lua_touserdata(m_lua, lua_upvalueindex(2)));
    lua_pushplace(m_lua);
    String line = lua_tostring(m_lua, -1);
    lua_pop(m_lua, 1);
    if (function) {
        line += String().Format("%s.%s ", package->GetName(), function->name);
        // Those that aren't documented may have no texts.
        if (*function->arguments) line += String().Format("( %s ) ", function->arguments);
    }
    AIStack::GetRunning()->WarnOnce(line += text);
}

void ScriptCall::HintAtMissingObject(uint32_t position) const {
    // Players' games call it again and again.
    if (!GivesHints()) return;
    const bool isThere = GetHandle(position), isPartMissing = isThere && !m_isOtherKind;
    // Scripts ask on purpose whether there is something: nil, false and "" are answers. A number is one when
    // an object lacks the part that it is about.
    const bool isAnswer =
        m_resultCount > 0 && (lua_type(m_lua, -m_resultCount) != LUA_TNUMBER || isPartMissing);
    if (isAnswer) return;
    const char* effect = m_resultCount > 0 ? "found" : "did";
    const char* state = !isThere        ? "is nil or gone"
                        : isPartMissing ? "lacks what it needs"
                                        : "is of another kind";
    Hint(String().Format("%s nothing: argument %u %s", effect, position, state).GetText());
}

lua_State* ScriptCall::AddLuaResult() {
    // A script function finds room for `LUA_MINSTACK` values; some of it is for what the functions here need.
    bool hasRoom = m_resultCount < LUA_MINSTACK / 2;
    if (!hasRoom) Protect(0, [&](lua_State* lua) { hasRoom = lua_checkstack(lua, 2); });
    if (!hasRoom) {
        if (!m_hasLostResults) Log::Error(Log::kScripting, "Too many results : the last ones are lost");
        m_hasLostResults = true;
        return nullptr;
    }
    ++m_resultCount;
    return m_lua;
}

void ScriptCall::PushNil() {
    if (!m_lua)
        AddNativeResult();
    else if (lua_State* lua = AddLuaResult())
        lua_pushnil(lua);
}

void ScriptCall::PushNumber(float number) {
    if (!m_lua)
        AddNativeResult() = VRNX::AIVariable::Number(number);
    else if (lua_State* lua = AddLuaResult())
        lua_pushnumber(lua, number);
}

void ScriptCall::PushBoolean(bool value) {
    if (!m_lua) {
        VRNX::AIVariable& result = AddNativeResult();
        result.type = VRNX::AIVariable::kBoolean;
        result.boolean = value;
    } else if (lua_State* lua = AddLuaResult()) {
        lua_pushboolean(lua, value);
    }
}

void ScriptCall::PushText(const char* text, uint32_t length) {
    if (!text) text = "";
    if (!m_lua) {
        VRNX::AIVariable& result = AddNativeResult();
        result.type = VRNX::AIVariable::kString;
        result.text = VRNX::AIVariable::GetStringPoolBufferAndCopy(length + 1, text);
    } else if (lua_State* lua = AddLuaResult()) {
        lua_pushnil(lua);
        Protect(length, [=](lua_State* lua) {
            lua_pushlstring(lua, text, length);
            lua_replace(lua, -2);
        });
    }
}

void ScriptCall::PushHandle(uint32_t handle) {
    VRNX::AIVariable value;
    value.type = VRNX::AIVariable::kHandle;
    value.handle = handle;
    PushValue(value);
}

void ScriptCall::PushValue(const VRNX::AIVariable& value) {
    if (!m_lua) {
        AddNativeResult() = value;
        return;
    }
    switch (value.type) {
        case VRNX::AIVariable::kNumber:
            return PushNumber(value.number);
        case VRNX::AIVariable::kString:
            return Push(value.text);
        case VRNX::AIVariable::kBoolean:
            return PushBoolean(value.boolean);
        case VRNX::AIVariable::kHandle:
            if (lua_State* lua = AddLuaResult()) {
                lua_pushlightuserdata(lua, ToUserData(value.handle));
            }
            return;
        default:
            return PushNil();
    }
}

void ScriptCall::PushVariable(const AIVariable& variable) {
    switch (variable.GetType()) {
        case AIVariable::kNumber:
            return Push(variable.GetNumberValue());
        case AIVariable::kString:
            return Push(variable.GetStringValue());
        case AIVariable::kBoolean:
            return Push(variable.GetBooleanValue());
        case AIVariable::kTable:
            return Push(variable.GetTableValue());
        case AIVariable::kObject:
            return Push(variable.GetObjectValue());
        case AIVariable::kHashTable:
            return Push(variable.GetHashTableValue());
        case AIVariable::kXMLObject:
            return Push(variable.GetXMLObjectValue());
        default:
            return PushNil();
    }
}

}  // namespace Corvane::EngineCore
