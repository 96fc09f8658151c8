#pragma once

#include <span>

#include "EngineCore/HighLevel/AI/AIInstance.h"
#include "EngineCore/HighLevel/ScriptAPI/VRNX.h"
#include "EngineCore/HighLevel/Scripting/ScriptAPI.h"
#include "EngineCore/LowLevel/Core/HashTable.h"

struct lua_State;

namespace Corvane::EngineCore {

/// A game's bridge to its one Lua state. No game state lives in Lua, so the Lua state can be thrown away and
/// rebuilt between frames.
class AIStack : public Allocated<Memory::kAI> {
public:
    /// A member of every model's table that is a function of the package "ai".
    struct ModelFunction {
        const char* name;
        const char* function;
        // As in `ScriptAPIFunction`.
        const char* results;
        const char* arguments;
    };
    static std::span<const ModelFunction> GetModelFunctions();

    AIStack();
    AIStack(const AIStack&) = delete;
    AIStack& operator=(const AIStack&) = delete;
    ~AIStack();

    /// The stack whose scripts or plug-ins are at work, or null.
    static AIStack* GetRunning() { return s_running; }

    /// Rebuilds the Lua state from nothing. False while scripts run, and without memory for a state.
    bool Reinit();
    /// Ends the outermost call: drops the temporary handles.
    void Reset();

    bool LoadScriptAPI(ScriptAPI* api);
    bool LoadNativeAPI(VRNX::AIEngineAPI* api);

    /// The instance for which functions are called from now on. They find its model's table as "this". A
    /// model's first call in a Lua state registers it.
    void SetupAIInstance(AIInstance* instance);
    /// Calls a function of the running instance's model, or a global one when there is no instance. False
    /// when it fails, and when there is none.
    bool CallFunction(const char* name, uint8_t argumentCount = 0, const AIVariable* arguments = nullptr);
    bool RunScript(Script* script, const AIModel* model);
    bool RunCommand(const char* text);

    /// Whether somebody writes scripts here and wants to know of calls and events that do nothing: the
    /// variable CORVANE_HINTS is set. Players of the game hear nothing of them.
    bool GivesHints() const { return m_givesHints; }
    /// Most of what scripts do wrong comes again in each frame.
    void WarnOnce(const String& text);

    void CallGC(bool forced);
    int GetGCCount() const;
    int GetGCThreshold() const;

    bool IsAIModelRegistered(const AIModel* model) const;
    bool RegisterAIModel(AIModel* model);
    void UnregisterAIModel(AIModel* model);
    void UnregisterAllAIModels();
    bool RegisterAIModelAPIDependencies(AIModel* model);
    bool RegisterScriptAPIPackage(const ScriptAPIPackage* package);

    /// Hands every engine function to the object under its identifier.
    static bool RegisterNativeAPICallbacks(VRNX::AIEngineAPI* api);
    bool RegisterNativePlugin(VRNX::Plugin* plugin);
    bool RegisterNativePluginAPIPackages(VRNX::Plugin* plugin);
    bool RegisterAllNativePluginsAPIPackages();
    void UnregisterAllNativePluginsAPIPackages();
    void UnregisterAllNativePlugins();
    /// The plug-in function that Lua knows by this index, or null.
    const VRNX::AIFunction* GetNativePluginFunction(uint32_t index) const;

    /// A text for hosts that report script call stacks.
    void AddCallstackDescr(int position, const Handle* handle, char separator);
    void AddCallstackDescr(int position, float value, char separator);
    void AddCallstackDescr(int position, const char* text, char separator);
    const String& GetCallstackDescr() const { return m_callstackDescription; }
    void ClearCallstackDescr() { m_callstackDescription.Empty(); }

    lua_State* GetLuaState() const { return m_lua; }

private:
    struct RegisteredModel {
        Ref<AIModel> model;
        const void* table;  ///< for Lua, whose registry keeps it
    };

    /// Runs code that works with the Lua state, and gives false when it raises an error. Errors leave the
    /// code with a jump: it must hold nothing that needs a destructor when it calls Lua.
    template <typename Function>
    bool Protect(Function function) {
        const auto run = [](lua_State* lua, void* data) { (*static_cast<Function*>(data))(lua); };
        return RunProtected(run, &function);
    }
    bool RunProtected(void (*run)(lua_State*, void*), void* data);
    /// Tells of the error that was just caught.
    void ReportError();
    /// The text as Lua keeps it, valid until the next call.
    const char* GetFunctionName(lua_State* lua, const char* name);

    static void OpenBaseLibrary(lua_State* lua);
    void CreateLuaState();
    void CloseLuaState();

    /// Registers the model unless this Lua state has it.
    const void* GetModelTable(AIModel* model);
    void PushNewModelTable(lua_State* lua, const AIModel* model);
    /// Adds what every model has, and access to its variables, to the table on top of the stack.
    static void AddModelMembers(lua_State* lua, const AIModel* model);
    /// Sets a field of the table on the stack to a function of the package "ai" that gets the value above the
    /// table as its first argument. Pops the value.
    static void SetBoundFunction(lua_State* lua, const char* name, const char* function);
    /// Adds a member to the table on top of the stack, unless this Lua state has it.
    void Publish(lua_State* lua, const ScriptAPIFunction* function);
    void Publish(lua_State* lua, const ScriptAPIConstant* constant);
    void PublishPluginPackage(lua_State* lua, const VRNX::AIPackage* package);

    static inline AIStack* s_running = nullptr;

    const void* m_runningTable = nullptr;  ///< of the running instance's model
    ScriptAPI* m_scriptAPI = nullptr;
    PointerHashTable<RegisteredModel, Memory::kAI> m_models;
    Array<VRNX::Plugin*, Memory::kAI> m_plugins;
    Array<const VRNX::AIFunction*, Memory::kAI> m_pluginFunctions;
    /// The functions and constants of packages that Lua has.
    PointerHashTable<uint8_t, Memory::kAI> m_registeredMembers;
    String m_callstackDescription;
    const bool m_givesHints;
    StringHashTable<uint8_t, Memory::kAI> m_reported;
    lua_State* m_lua = nullptr;
    /// Kilobytes in use after a collection that left one of the memory pools nearly full, otherwise 0.
    int m_crowdedGCCount = 0;
    // Kept by Lua's registry: the text "this", and the table of models that could not be registered.
    const char* m_thisName = nullptr;
    const void* m_emptyTable = nullptr;
    /// Names of functions that were called lately, also kept by Lua's registry.
    const char* m_functionNames[64] = {};
};

}  // namespace Corvane::EngineCore
