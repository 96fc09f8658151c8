#include "EngineCore/HighLevel/AI/AIStack.h"

#include "EngineCore/External/LUA/Lua50.h"
#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

bool AIStack::LoadNativeAPI(VRNX::AIEngineAPI* api) {
    if (!api || api == VRNX::__pVRNXEAPIMI) return false;
    RegisterNativeAPICallbacks(api);
    VRNX::__pVRNXEAPIMI = api;
    return true;
}

bool AIStack::RegisterNativeAPICallbacks(VRNX::AIEngineAPI* api) {
    uint32_t count = 0;
    for (const ScriptPackage* package : AIScriptAPI::GetEnginePackages())
        count += package->RegisterNatives(api);
    Log::MessageF(Log::kScripting, "Registered %d native API functions", count);
    return true;
}

bool AIStack::RegisterNativePlugin(VRNX::Plugin* plugin) {
    if (!m_plugins.AddIfNotPresent(plugin)) return false;
    if (!RegisterNativePluginAPIPackages(plugin)) return false;
    VRNX::AIEngineAPI* api = plugin->GetEngineAPI();
    return !api || RegisterNativeAPICallbacks(api);
}

bool AIStack::RegisterNativePluginAPIPackages(VRNX::Plugin* plugin) {
    const bool succeeded = Protect([&](lua_State* lua) {
        for (uint32_t i = 0; i < plugin->GetAIPackageCount(); ++i) {
            const VRNX::AIPackage* package = plugin->GetAIPackageAt(i);
            if (package && package->GetName() && *package->GetName()) PublishPluginPackage(lua, package);
        }
    });
    CallGC(true);
    return succeeded;
}

void AIStack::PublishPluginPackage(lua_State* lua, const VRNX::AIPackage* package) {
    lua_newtable(lua);
    for (uint32_t i = 0; i < package->GetAIFunctionCount(); ++i) {
        const VRNX::AIFunction* function = package->GetAIFunctionAt(i);
        if (!function) continue;
        lua_pushnumber(lua, lua_Number(m_pluginFunctions.Add(function)));
        SetBoundFunction(lua, function->name, "callNativePluginFunction");
    }
    for (uint32_t i = 0; i < package->GetAIConstantCount(); ++i) {
        const VRNX::AIConstant* constant = package->GetAIConstantAt(i);
        if (!constant) continue;
        ScriptCall(lua).PushValue(constant->value);
        lua_setfield(lua, -2, constant->name);
    }
    // Whatever metatable scripts have given to their globals.
    lua_pushstring(lua, package->GetName());
    lua_insert(lua, -2);
    lua_rawset(lua, LUA_GLOBALSINDEX);
}

bool AIStack::RegisterAllNativePluginsAPIPackages() {
    bool succeeded = true;
    for (VRNX::Plugin* plugin : m_plugins) succeeded &= RegisterNativePluginAPIPackages(plugin);
    return succeeded;
}

void AIStack::UnregisterAllNativePluginsAPIPackages() {
    m_pluginFunctions.RemoveAll(false);
}

void AIStack::UnregisterAllNativePlugins() {
    m_plugins.RemoveAll(false);
    UnregisterAllNativePluginsAPIPackages();
}

const VRNX::AIFunction* AIStack::GetNativePluginFunction(uint32_t index) const {
    return index < m_pluginFunctions.GetCount() ? m_pluginFunctions[index] : nullptr;
}

}  // namespace Corvane::EngineCore
