#pragma once

#include "EngineCore/HighLevel/AI/AIInstance.h"
#include "EngineCore/HighLevel/ScriptAPI/VRNX.h"
#include "EngineCore/HighLevel/Scripting/ScriptAPI.h"
#include "EngineCore/LowLevel/Core/HashTable.h"

struct lua_State;

namespace Corvane::EngineCore {

/// What scripts and plug-ins hold in place of an engine object: its index, counted from 1, in the running game's list.
struct Handle {
    enum Kind : uint32_t {
        kObject = 2,
        kUser = 3,
        kScene = 4,
        kHUDComponent = 5,
        kHUDAction = 6,
        kHUDTimer = 7,
        kTable = 8,
        kServer = 9,  ///< the pointer is the server's identifier
        kSession = 10,  ///< the pointer is the session's identifier
        kHashTable = 11,
        kXMLObject = 12,
        kXMLElement = 13,
        kXMLAttribute = 14,
        kPixelMap = 15,
        kMesh = 16,
    };

    Kind kind;
    void* pointer;
};

/// A game's bridge to its one Lua state. No game state lives in Lua, so the Lua state can be thrown away and rebuilt
/// between frames.
class AIStack : public Allocated<Memory::kAI> {
public:
    AIStack();
    AIStack(const AIStack&) = delete;
    AIStack& operator=(const AIStack&) = delete;
    ~AIStack();

    /// Rebuilds the Lua state from nothing.
    bool Reinit();
    /// Ends the outermost call: empties the Lua stack and drops the temporary handles.
    void Reset();

    bool LoadScriptAPI(ScriptAPI* api);
    bool LoadNativeAPI(VRNX::AIEngineAPI* api);

    void SetupAIInstance(AIInstance* instance);
    bool CallFunction(const Array<String, Memory::kAI>& namespaces, const char* modelName, const char* functionName,
                      uint8_t argumentCount, const AIVariable* arguments);
    bool RunScript(Script* script, const AIModel* model);
    bool RunCommand(const char* text);

    /// Valid until the outermost call returns.
    uint32_t CreateTemporaryHandle(Handle::Kind kind, void* object);
    /// The object behind a handle of this kind, or null.
    void* GetHandlePointer(uint32_t handle, Handle::Kind kind) const;
    const Handle* GetHandle(uint32_t handle) const;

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
    AIInstance* m_runningInstance = nullptr;
    ScriptAPI* m_scriptAPI = nullptr;
    VRNX::AIEngineAPI* m_engineAPI = nullptr;
    Array<Handle, Memory::kAI> m_handles;
    PointerHashTable<Ref<AIModel>, Memory::kAI> m_models;
    StringHashTable<String, Memory::kAI> m_rootTableNames;
    Array<VRNX::Plugin*, Memory::kAI> m_plugins;
    Array<const VRNX::AIFunction*, Memory::kAI> m_pluginFunctions;
    PointerHashTable<uint8_t, Memory::kAI> m_registeredMembers;  ///< packages, functions and constants that Lua has
    String m_callstackDescription;
    lua_State* m_lua = nullptr;
};

}  // namespace Corvane::EngineCore
