#pragma once

#include "EngineCore/HighLevel/AI/AIEvent.h"
#include "EngineCore/HighLevel/AI/AIModel.h"

namespace Corvane::EngineCore {

class GamePlayer;
class Object;

/// One AI model at work for an object or a user: its live variables and its current state.
///
/// Its own code may remove it. It lives on until that code has returned, but runs nothing more.
class AIInstance : public RefCounter, public Allocated<Memory::kAI> {
public:
    using Variables = Array<AIVariable, Memory::kAI>;

    AIInstance(Object* object, GamePlayer* user) : m_object(object), m_user(user) {}

    AIModel* GetModel() const { return m_model; }
    void SetModel(AIModel* model);
    Object* GetObject() const { return m_object; }
    GamePlayer* GetUser() const { return m_user; }

    /// A disabled instance runs no frames; messages still reach it.
    void Enable(bool enabled) { m_enabled = enabled; }
    bool IsEnabled() const { return m_enabled; }
    bool IsInitialized() const { return m_initialized; }

    /// The position of the current state among the model's states, or -1.
    int GetCurrentState() const { return m_currentState; }

    /// In the order of the model's variables.
    Variables& GetVariables() { return m_variables; }
    AIVariable* GetVariable(const String& name);
    /// Replaces the model's first value of a variable for this instance alone; false without the variable.
    bool SetInitialValue(const String& name, const AIVariable& value);
    /// Gives every variable its first value again.
    bool RebuildVariablesMapping();
    /// The next call into the instance begins it anew.
    bool Reinit();
    /// Takes over the values with which another instance replaces the model's first values.
    bool Copy(const AIInstance* source);
    void InvalidateObjectReferences(const Object* object);

    /// Called by the controller when it gives the instance up.
    void SetRemoved() { m_removed = true; }
    /// Code that still runs for an instance learns that its object and its user are gone.
    static void ForgetOwners(const Object* object, const GamePlayer* user);

    bool Initialize();
    bool CallHandler(const char* name, uint8_t argumentCount = 0, const AIVariable* arguments = nullptr);
    /// Calls a handler for an event of the engine, when the model has one that takes it.
    void CallBuiltInHandler(AIEventName<0> name);
    /// Leaves the current state and enters the named one.
    bool CallState(const char* name);
    bool CallStateOnEnter(const char* name) { return CallStateCallback(name, AIState::kOnEnter); }
    bool CallStateOnLoop(const char* name) { return CallStateCallback(name, AIState::kOnLoop); }
    bool CallStateOnLeave(const char* name) { return CallStateCallback(name, AIState::kOnLeave); }
    bool RunOneFrame();
    void OnObjectActivate();
    void OnObjectDeactivate();

    bool Save(File& file) const;
    bool Load(File& file, uint8_t controllerVersion);

    /// The instance whose code is running, or null.
    static AIInstance* GetRunningInstance();
    static void EmptyRunningInstanceStack();

private:
    /// Calls a function of the model's table as the running instance.
    bool Call(const char* function, uint8_t argumentCount = 0, const AIVariable* arguments = nullptr);
    bool CallStateCallback(const char* name, AIState::Callback callback);
    /// True when there is no current state, or nothing to run in it.
    bool CallCurrentState(AIState::Callback callback);

    Ref<AIModel> m_model;
    bool m_initialized = false;
    bool m_enabled = true;
    bool m_removed = false;
    Object* m_object;
    GamePlayer* m_user;
    int m_currentState = -1;
    Variables m_variables;
    StringHashTable<AIVariable, Memory::kAI> m_overrides;
};

}  // namespace Corvane::EngineCore
