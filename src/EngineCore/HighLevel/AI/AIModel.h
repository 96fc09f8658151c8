#pragma once

#include "EngineCore/HighLevel/AI/AIVariable.h"
#include "EngineCore/HighLevel/Scripting/Script.h"
#include "EngineCore/HighLevel/Scripting/ScriptAPI.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

struct AIVariableTemplate {
    AIVariable initialValue;
    String description;
    uint8_t designerViewType = 0;
    uint8_t designerFlags = 0;  ///< bit 0 hides the variable from designers
    String designerViewParams;

    AIVariableTemplate() { initialValue.SetType(AIVariable::kNumber); }
};

struct AIFunction {
    Ref<Script> script;
};

struct AIState {
    enum Callback : uint8_t { kOnEnter = 0, kOnLoop = 1, kOnLeave = 2, kCallbackCount = 3 };

    Ref<Script> scripts[kCallbackCount];
    /// Bit n: the body of callback n is empty.
    uint8_t flags = 0;

    bool IsEmpty(Callback callback) const { return flags >> callback & 1; }
};

struct AIHandler {
    enum Flags : uint8_t { kCustom = 2, kEmpty = 4 };

    Ref<Script> script;
    uint8_t flags = 0;

    /// Whether the engine's own events may call it.
    bool TakesBuiltInEvents() const { return !(flags & kCustom); }
};

/// The class of a piece of game logic: variables, functions, states and handlers. Instances run it for an object or a
/// user.
class AIModel : public Resource, public Allocated<Memory::kAI> {
public:
    struct FunctionDependency {
        const ScriptAPIPackage* package;
        const ScriptAPIFunction* function;
    };
    struct ConstantDependency {
        const ScriptAPIPackage* package;
        const ScriptAPIConstant* constant;
    };

    static bool Create(AIModel** out);

    void SetName(const String& name) override;
    /// The name of the model's table in Lua, and the tables around it.
    const String& GetLuaName() const { return m_luaName; }
    const Array<String, Memory::kAI>& GetNamespaces() const { return m_namespaces; }
    void ComputeLuaNameAndNamespaces();

    bool Load() override;
    bool Reload() override;
    bool Save() override;
    /// Copies the model's file and its scripts under a new name.
    bool Duplicate(const String& newName);
    bool HasBeenModified() const override;
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const override;
    /// The scripts that have something to run.
    bool SearchReferencedScripts(Array<Script*>& scripts) const;

    /// Members are addressed by name, or by position in the order of names.
    const StringHashTable<AIVariableTemplate>& GetVariables() const { return m_variables; }
    const StringHashTable<AIFunction>& GetFunctions() const { return m_functions; }
    const StringHashTable<AIState>& GetStates() const { return m_states; }
    const StringHashTable<AIHandler>& GetHandlers() const { return m_handlers; }
    const AIHandler* GetHandler(const String& name) const { return m_handlers.Get(name); }
    const String& GetInitialState() const { return m_initialState; }
    /// False for the names of the engine's own events.
    static bool IsValidCustomHandlerName(const String& name);

    /// Finds the members of script packages that the compiled code names.
    bool RebuildAPIDependencies(const ScriptAPI* api);
    const StringHashTable<FunctionDependency>& GetFunctionDependencies() const { return m_functionDependencies; }
    const StringHashTable<ConstantDependency>& GetConstantDependencies() const { return m_constantDependencies; }

    // Editing. Indices are positions in the order of names.
    bool AddVariable(const String& name, AIVariable::Type type);
    void SetVariableType(uint32_t index, AIVariable::Type type);
    void SetVariableNumberInitValue(uint32_t index, float value);
    void SetVariableBooleanInitValue(uint32_t index, bool value);
    void SetVariableStringInitValue(uint32_t index, const String& value);
    void SetVariableTableInitValue(uint32_t index, const AIVariable::Table& value);
    void SetVariableHashTableInitValue(uint32_t index, const AIVariable::VariableHashTable& value);
    void SetVariableXMLObjectInitValue(uint32_t index, const XMLObject& value);
    void SetVariableDescription(uint32_t index, const String& description);
    void SetVariableDesignerViewType(uint32_t index, uint8_t type);
    void SetVariableDesignerViewParams(uint32_t index, const String& params);
    void SetVariableExposedToDesigners(uint32_t index, bool exposed);
    void RemoveVariable(const String& name);
    void RemoveAllVariables();

    bool AddFunction(const String& name, const String& author, const String& body);
    void RemoveFunction(const String& name);
    void RemoveFunctionAt(uint32_t index);
    void RemoveAllFunctions();

    bool AddState(const String& name, const String& author, const String& onEnterBody, const String& onLoopBody,
                  const String& onLeaveBody);
    void RemoveState(const String& name);
    void RemoveStateAt(uint32_t index);
    void RemoveAllStates();
    void SetStateAsInitial(uint32_t index);

    bool AddHandler(const String& name, const String& parameters, bool custom, const String& author,
                    const String& body);
    void RemoveHandler(const String& name);
    void RemoveHandlerAt(uint32_t index);
    void RemoveAllHandlers();

    /// Marks the callbacks and handlers that have nothing to run.
    void Optimize();

private:
    AIModel();

    uint32_t m_word = 0;  ///< kept as stored in files
    String m_luaName;
    Array<String, Memory::kAI> m_namespaces;
    StringHashTable<AIVariableTemplate> m_variables;
    StringHashTable<AIFunction> m_functions;
    StringHashTable<AIState> m_states;
    StringHashTable<AIHandler> m_handlers;
    String m_initialState;
    StringHashTable<FunctionDependency> m_functionDependencies;
    StringHashTable<ConstantDependency> m_constantDependencies;
};

}  // namespace Corvane::EngineCore
