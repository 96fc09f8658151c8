#pragma once

#include "EngineCore/HighLevel/AI/AIVariable.h"
#include "EngineCore/HighLevel/Scripting/Script.h"
#include "EngineCore/HighLevel/Scripting/ScriptAPI.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

struct AIVariableTemplate {
    /// In the designer flags.
    static constexpr uint8_t kHiddenFromDesigners = 1;

    AIVariable initialValue;
    String description;
    uint8_t designerViewType = 0;
    uint8_t designerFlags = 0;
    String designerViewParams;

    AIVariableTemplate() { initialValue.SetType(AIVariable::kNumber); }
};

struct AIFunction {
    Ref<Script> script;
};

struct AIState {
    enum Callback : uint8_t { kOnEnter = 0, kOnLoop = 1, kOnLeave = 2, kCallbackCount = 3 };
    /// What follows the state's name in the names of its functions.
    static constexpr const char* kCallbackNames[kCallbackCount] = {"_onEnter", "_onLoop", "_onLeave"};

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

/// The class of a piece of game logic: variables, functions, states and handlers. Instances run it for an
/// object or a user.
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

    static Ref<AIModel> Create();

    void SetName(const String& name) override;
    /// The name of the model's table in Lua.
    const String& GetLuaName() const { return m_luaName; }
    /// The global table that holds the model's own; empty when that is a global itself.
    const String& GetNamespace() const { return m_namespace; }
    void ComputeLuaNameAndNamespaces();

    bool Load() override;
    bool Reload() override;
    bool Save() override;
    /// Copies the model's file and its scripts under a new name.
    bool Duplicate(const String& newName) override;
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
    const StringHashTable<FunctionDependency>& GetFunctionDependencies() const {
        return m_functionDependencies;
    }
    const StringHashTable<ConstantDependency>& GetConstantDependencies() const {
        return m_constantDependencies;
    }

    // Editing. Indices are positions in the order of names.
    bool AddVariable(const String& name, AIVariable::Type type);
    void SetVariableType(uint32_t index, AIVariable::Type type) { EditInitialValue(index).SetType(type); }
    void SetVariableNumberInitValue(uint32_t index, float value) {
        EditInitialValue(index).SetNumberValue(value);
    }
    void SetVariableBooleanInitValue(uint32_t index, bool value) {
        EditInitialValue(index).SetBooleanValue(value);
    }
    void SetVariableStringInitValue(uint32_t index, const String& value) {
        EditInitialValue(index).SetStringValue(value);
    }
    void SetVariableTableInitValue(uint32_t index, const AIVariable::Table& value) {
        EditInitialValue(index).SetTableValue(value);
    }
    void SetVariableHashTableInitValue(uint32_t index, const AIVariable::VariableHashTable& value) {
        EditInitialValue(index).SetHashTableValue(value);
    }
    void SetVariableXMLObjectInitValue(uint32_t index, const XMLObject& value) {
        EditInitialValue(index).SetXMLObjectValue(value);
    }
    void SetVariableDescription(uint32_t index, const String& text) {
        EditVariable(index).description = text;
    }
    void SetVariableDesignerViewType(uint32_t index, uint8_t type) {
        EditVariable(index).designerViewType = type;
    }
    void SetVariableDesignerViewParams(uint32_t index, const String& text) {
        EditVariable(index).designerViewParams = text;
    }
    void SetVariableExposedToDesigners(uint32_t index, bool exposed);
    void RemoveVariable(const String& name) { Remove(m_variables, name); }
    void RemoveAllVariables() { RemoveAll(m_variables); }

    bool AddFunction(const String& name, const String& author, const String& body);
    void RemoveFunction(const String& name) { Remove(m_functions, name); }
    void RemoveFunctionAt(uint32_t index) { RemoveAt(m_functions, index); }
    void RemoveAllFunctions() { RemoveAll(m_functions); }

    bool AddState(const String& name, const String& author, const String& onEnterBody,
                  const String& onLoopBody, const String& onLeaveBody);
    void RemoveState(const String& name) { Remove(m_states, name); }
    void RemoveStateAt(uint32_t index) { RemoveAt(m_states, index); }
    void RemoveAllStates() { RemoveAll(m_states); }
    void SetStateAsInitial(uint32_t index) { m_initialState = m_states.GetKeyAt(index); }

    bool AddHandler(const String& name, const String& parameters, bool custom, const String& author,
                    const String& body);
    void RemoveHandler(const String& name) { Remove(m_handlers, name); }
    void RemoveHandlerAt(uint32_t index) { RemoveAt(m_handlers, index); }
    void RemoveAllHandlers() { RemoveAll(m_handlers); }

    /// Marks the callbacks and handlers that have nothing to run.
    void Optimize();

private:
    AIModel();

    /// For a change: marks the model as modified.
    AIVariableTemplate& EditVariable(uint32_t index) {
        SetFlag(kModified, true);
        return m_variables.GetValueAt(index);
    }
    AIVariable& EditInitialValue(uint32_t index) { return EditVariable(index).initialValue; }
    template <typename T>
    void RemoveAt(StringHashTable<T>& members, uint32_t index) {
        members.RemoveAt(index);
        SetFlag(kModified, true);
    }
    template <typename T>
    void Remove(StringHashTable<T>& members, const String& name) {
        if (members.Remove(name)) SetFlag(kModified, true);
    }
    template <typename T>
    void RemoveAll(StringHashTable<T>& members) {
        members.RemoveAll(true);
        SetFlag(kModified, true);
    }

    void CollectScripts(Array<Script*>& scripts, bool withEmptyOnes) const;

    // What stands in the name of a member's script between the model's name and the member's.
    static constexpr const char* kFunctionScript = "_Function_";
    static constexpr const char* kStateScript = "_State_";
    static constexpr const char* kHandlerScript = "_Handler_";

    Ref<Script> CreateScript(const char* kind, const String& member) const;
    /// Files of older versions name their scripts otherwise; `oldKind` is null for newer ones.
    Ref<Script> FindScript(const char* kind, const char* oldKind, const String& member) const;

    void LoadVariables(File& file, uint8_t version);
    void LoadFunctions(File& file, const char* oldKind);
    void LoadStates(File& file, uint8_t version);
    void LoadHandlers(File& file, uint8_t version);

    uint32_t m_word = 0;  ///< kept as stored in files
    String m_luaName;
    String m_namespace;
    StringHashTable<AIVariableTemplate> m_variables;
    StringHashTable<AIFunction> m_functions;
    StringHashTable<AIState> m_states;
    StringHashTable<AIHandler> m_handlers;
    String m_initialState;
    StringHashTable<FunctionDependency> m_functionDependencies;
    StringHashTable<ConstantDependency> m_constantDependencies;
};

}  // namespace Corvane::EngineCore
