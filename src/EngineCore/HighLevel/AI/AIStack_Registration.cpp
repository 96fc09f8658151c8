#include "EngineCore/HighLevel/AI/AIStack.h"

#include <strings.h>

#include <algorithm>
#include <cctype>
#include <string>
#include <string_view>

#include "EngineCore/External/LUA/Lua50.h"
#include "EngineCore/HighLevel/AI/AIEvent.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptCall.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

constexpr AIStack::ModelFunction kModelFunctions[] = {
    {"getObject", "getLinkedObject", "hObject", ""},
    {"getUser", "getLinkedUser", "hUser", ""},
    {"sendEvent", "sendEvent", "", "sEvent, ..."},
    {"postEvent", "postEvent", "", "nDelay, sEvent, ..."},
    {"postStateChange", "postStateChange", "", "nDelay, sState"},
    {"sendStateChange", "sendStateChange", "", "sState"},
};

template <typename T>
uintptr_t GetKey(const T* pointer) {
    return reinterpret_cast<uintptr_t>(pointer);
}

// Scripts may give metatables to the globals and to any table in them. Nothing here asks those.

/// Pops a value and makes it a field of the table below it.
void SetField(lua_State* lua, const char* name) {
    lua_pushstring(lua, name);
    lua_insert(lua, -2);
    lua_rawset(lua, -3);
}

/// Pushes the global table of that name, made when it is missing.
void PushGlobalTable(lua_State* lua, const char* name) {
    lua_pushstring(lua, name);
    lua_rawget(lua, LUA_GLOBALSINDEX);
    if (lua_istable(lua, -1)) return;
    lua_pop(lua, 1);
    lua_newtable(lua);
    lua_pushstring(lua, name);
    lua_pushvalue(lua, -2);
    lua_rawset(lua, LUA_GLOBALSINDEX);
}

void PushAIFunction(lua_State* lua, const char* name) {
    PushGlobalTable(lua, "ai");
    lua_pushstring(lua, name);
    lua_rawget(lua, -2);
    lua_remove(lua, -2);
    if (!lua_iscfunction(lua, -1)) luaL_error(lua, "the package \"ai\" has no function \"%s\"", name);
}

/// Functions of models in a namespace were defined with that as their globals. Gives the ordinary ones to
/// those in the table on top of the stack.
void GiveGlobalsToMembers(lua_State* lua) {
    lua_pushnil(lua);
    while (lua_next(lua, -2)) {
        lua_pushvalue(lua, LUA_GLOBALSINDEX);
        lua_setfenv(lua, -2);
        lua_pop(lua, 1);
    }
}

int CallWithFirstArgument(lua_State* lua) {
    lua_pushvalue(lua, lua_upvalueindex(1));
    lua_insert(lua, 1);
    return lua_tocfunction(lua, lua_upvalueindex(2))(lua);
}

int SetBaseVariable(lua_State* lua) {
    // A value that is left out is nil here, which clears a reference to an object.
    lua_settop(lua, 2);
    return lua_tocfunction(lua, lua_upvalueindex(1))(lua);
}

/// Whether somebody may have meant the event by that name: it has other capitals, or lacks one of its words.
bool IsLike(std::string_view name, std::string_view event) {
    const auto isSame = [&](const std::string& text) {
        return text.size() == name.size() && strncasecmp(text.data(), name.data(), name.size()) == 0;
    };
    if (isSame(std::string(event))) return true;
    // "onMove" and the like are names that games choose themselves.
    if (std::count_if(event.begin(), event.end(), isupper) < 3) return false;
    constexpr const char* kCapitals = "ABCDEFGHIJKLMNOPQRSTUVWXYZ";
    for (size_t end, start = event.find_first_of(kCapitals); start < event.size(); start = end) {
        end = std::min(event.find_first_of(kCapitals, start + 1), event.size());
        if (isSame(std::string(event).erase(start, end - start))) return true;
    }
    return false;
}

/// Tells of handlers whose names are nearly those of the engine's events.
void HintAtEvents(AIStack& stack, const AIModel& model) {
    for (uint32_t i = 0; i < model.GetHandlers().GetCount(); ++i) {
        const String& name = model.GetHandlers().GetKeyAt(i);
        if (!AIModel::IsValidCustomHandlerName(name)) continue;
        for (const AIEvent& event : kAIEvents) {
            if (model.GetHandler(ConstString(event.name)) || !IsLike(name.GetText(), event.name)) continue;
            stack.WarnOnce(String().Format("AI model '%s' handles '%s', but the event is '%s'",
                                           model.GetName().GetText(), name.GetText(), event.name));
        }
    }
}

String GetFullName(const AIModel* model) {
    String name;
    if (!model->GetNamespace().IsEmpty()) (name += model->GetNamespace()) += '.';
    return name += model->GetLuaName();
}

}  // namespace

std::span<const AIStack::ModelFunction> AIStack::GetModelFunctions() {
    return kModelFunctions;
}

void AIStack::SetBoundFunction(lua_State* lua, const char* name, const char* function) {
    PushAIFunction(lua, function);
    lua_pushcclosure(lua, CallWithFirstArgument, 2);
    SetField(lua, name);
}

bool AIStack::IsAIModelRegistered(const AIModel* model) const {
    return m_models.Contains(GetKey(model));
}

const void* AIStack::GetModelTable(AIModel* model) {
    const RegisteredModel* registered = m_models.Get(GetKey(model));
    if (!registered && RegisterAIModel(model)) registered = m_models.Get(GetKey(model));
    return registered ? registered->table : m_emptyTable;
}

bool AIStack::RegisterAIModel(AIModel* model) {
    if (!RegisterAIModelAPIDependencies(model)) return false;
    if (model->GetLuaName().IsEmpty()) model->ComputeLuaNameAndNamespaces();

    const void* table = nullptr;
    int reference = 0;
    const bool hasTable = Protect([&](lua_State* lua) {
        PushNewModelTable(lua, model);
        table = lua_topointer(lua, -1);
        reference = luaL_ref(lua, LUA_REGISTRYINDEX);
    });
    if (!hasTable) return false;

    // What fails below is missing from the table, and the rest works.
    const auto changeTable = [&](auto change) {
        Protect([&](lua_State* lua) {
            lua_rawgeti(lua, LUA_REGISTRYINDEX, reference);
            change(lua);
        });
    };
    changeTable([model](lua_State* lua) { AddModelMembers(lua, model); });
    const auto run = [&](Script* script) {
        if (script) RunScript(script, model);
    };
    for (const AIFunction& function : model->GetFunctions().GetValues()) run(function.script);
    const auto& states = model->GetStates();
    for (uint32_t i = 0; i < states.GetCount(); ++i) {
        for (Script* script : states.GetValueAt(i).scripts) run(script);
        changeTable([&](lua_State* lua) {
            const String& name = states.GetKeyAt(i);
            lua_pushlstring(lua, name.GetText(), name.GetLength());
            SetBoundFunction(lua, name.GetText(), "sendStateChange");
        });
    }
    for (const AIHandler& handler : model->GetHandlers().GetValues()) run(handler.script);
    changeTable(GiveGlobalsToMembers);
    CallGC(false);
    if (m_givesHints) HintAtEvents(*this, *model);

    const bool added = m_models.Add(GetKey(model), {model, table});
    const String name = GetFullName(model);
    if (added)
        Log::MessageF(Log::kScripting, "Registered AIModel '%s'", name.GetText());
    else
        Log::WarningF(Log::kScripting, "Failed Registering AIModel '%s'", name.GetText());
    return added;
}

void AIStack::PushNewModelTable(lua_State* lua, const AIModel* model) {
    // It may be that of a package, whose functions all scripts need.
    const bool isRoot = model->GetNamespace().IsEmpty();
    PushGlobalTable(lua, (isRoot ? model->GetLuaName() : model->GetNamespace()).GetText());
    if (isRoot) return;
    lua_newtable(lua);
    lua_pushstring(lua, model->GetLuaName().GetText());
    lua_pushvalue(lua, -2);
    lua_rawset(lua, -4);
}

void AIStack::AddModelMembers(lua_State* lua, const AIModel* model) {
    const auto& variables = model->GetVariables();
    for (uint32_t i = 0; i < variables.GetCount(); ++i) {
        const String& name = variables.GetKeyAt(i);
        lua_pushlstring(lua, name.GetText(), name.GetLength());
        SetBoundFunction(lua, name.GetText(), "setget");
    }
    for (const ModelFunction& member : kModelFunctions) {
        PushAIFunction(lua, member.function);
        SetField(lua, member.name);
    }
    PushAIFunction(lua, "setBaseVariable");
    lua_pushcclosure(lua, SetBaseVariable, 1);
    SetField(lua, "setBaseVariable");
}

void AIStack::UnregisterAIModel(AIModel* model) {
    if (!IsAIModelRegistered(model)) return;
    Log::MessageF(Log::kScripting, "Unregistered AIModel '%s'", model->GetName().GetText());
    m_models.Remove(GetKey(model));
}

void AIStack::UnregisterAllAIModels() {
    while (!m_models.IsEmpty()) UnregisterAIModel(m_models.GetValueAt(0).model);
    Log::Message(Log::kScripting, "Unregistered All AIModels");
}

void AIStack::Publish(lua_State* lua, const ScriptAPIFunction* function) {
    if (!function->name || m_registeredMembers.Contains(GetKey(function))) return;
    ScriptCall::PushFunction(lua, *function, m_givesHints);
    SetField(lua, function->name);
    m_registeredMembers.AddEmpty(GetKey(function));
}

void AIStack::Publish(lua_State* lua, const ScriptAPIConstant* constant) {
    if (!constant->name || m_registeredMembers.Contains(GetKey(constant))) return;
    switch (constant->kind) {
        case ScriptAPIConstant::kNumber:
            lua_pushnumber(lua, constant->number);
            break;
        case ScriptAPIConstant::kString:
            lua_pushstring(lua, constant->text);
            break;
        default:
            lua_pushnil(lua);
    }
    SetField(lua, constant->name);
    m_registeredMembers.AddEmpty(GetKey(constant));
}

bool AIStack::RegisterAIModelAPIDependencies(AIModel* model) {
    if (!m_scriptAPI || !model || !model->RebuildAPIDependencies(m_scriptAPI)) return false;

    const bool succeeded = Protect([&](lua_State* lua) {
        const auto publish = [&](const ScriptAPIPackage* package, const auto* member) {
            PushGlobalTable(lua, package->GetName());
            Publish(lua, member);
            lua_pop(lua, 1);
        };
        for (const auto& dependency : model->GetFunctionDependencies().GetValues()) {
            publish(dependency.package, dependency.function);
        }
        for (const auto& dependency : model->GetConstantDependencies().GetValues()) {
            publish(dependency.package, dependency.constant);
        }
    });
    CallGC(false);
    return succeeded;
}

bool AIStack::RegisterScriptAPIPackage(const ScriptAPIPackage* package) {
    if (!package) return false;
    const bool succeeded = Protect([&](lua_State* lua) {
        PushGlobalTable(lua, package->GetName());
        for (uint32_t i = 0; i < package->GetFunctionsCount(); ++i) Publish(lua, package->GetFunctionAt(i));
        for (uint32_t i = 0; i < package->GetConstantsCount(); ++i) Publish(lua, package->GetConstantAt(i));
    });
    CallGC(false);
    return succeeded;
}

bool AIStack::LoadScriptAPI(ScriptAPI* api) {
    m_scriptAPI = api;
    // The other packages come with the models that use them.
    if (api && !api->GetPackages().IsEmpty()) RegisterScriptAPIPackage(api->GetPackages()[0]);
    return true;
}

}  // namespace Corvane::EngineCore
