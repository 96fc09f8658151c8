#include "EngineCore/HighLevel/AI/AIInstance.h"

#include <algorithm>

#include "EngineCore/HighLevel/AI/AIStack.h"
#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"

namespace Corvane::EngineCore {

namespace {

/// They live on until their code has returned, even when it removes them.
Array<Ref<AIInstance>, Memory::kAI> s_runningInstances;

}  // namespace

AIInstance* AIInstance::GetRunningInstance() {
    return s_runningInstances.IsEmpty() ? nullptr : s_runningInstances.GetLast().Get();
}

void AIInstance::EmptyRunningInstanceStack() {
    s_runningInstances.RemoveAll(true);
}

void AIInstance::ForgetOwners(const Object* object, const GamePlayer* user) {
    for (AIInstance* instance : s_runningInstances) {
        if (instance->m_object != object || instance->m_user != user) continue;
        instance->m_object = nullptr;
        instance->m_user = nullptr;
    }
}

void AIInstance::SetModel(AIModel* model) {
    if (model == m_model) return;
    m_model = model;
    m_currentState = -1;
    RebuildVariablesMapping();
}

AIVariable* AIInstance::GetVariable(const String& name) {
    uint32_t index;
    // A model that was loaded again may have more variables than before.
    const bool isFound = m_model->GetVariables().SearchIndex(name, index) && index < m_variables.GetCount();
    return isFound ? &m_variables[index] : nullptr;
}

bool AIInstance::SetInitialValue(const String& name, const AIVariable& value) {
    AIVariable* variable = GetVariable(name);
    if (!variable) return false;
    *variable = value;
    m_overrides.Remove(name);
    return m_overrides.Add(name, value);
}

bool AIInstance::RebuildVariablesMapping() {
    m_variables.RemoveAll(false);
    if (!m_model) return true;
    const StringHashTable<AIVariableTemplate>& templates = m_model->GetVariables();
    for (uint32_t i = 0; i < templates.GetCount(); ++i) {
        const AIVariable* override = m_overrides.Get(templates.GetKeyAt(i));
        m_variables.Add(override ? *override : templates.GetValueAt(i).initialValue);
    }
    return true;
}

bool AIInstance::Reinit() {
    m_initialized = false;
    return RebuildVariablesMapping();
}

bool AIInstance::Copy(const AIInstance* source) {
    if (!source) return false;
    m_overrides = source->m_overrides;
    return true;
}

void AIInstance::InvalidateObjectReferences(const Object* object) {
    for (AIVariable& variable : m_variables) variable.InvalidateObjectReferences(object);
}

bool AIInstance::Call(const char* function, uint8_t argumentCount, const AIVariable* arguments) {
    Game* game = EngineServices::GetInstance()->GetCurrentGame();
    if (!game || m_removed || s_runningInstances.Add(this) == s_runningInstances.kNone) return false;

    AIStack* stack = game->GetAIStack();
    stack->SetupAIInstance(this);
    const bool succeeded = stack->CallFunction(function, argumentCount, arguments);

    s_runningInstances.RemoveAt(s_runningInstances.GetCount() - 1);
    if (AIInstance* outer = GetRunningInstance())
        stack->SetupAIInstance(outer);
    else
        stack->Reset();
    return succeeded;
}

bool AIInstance::Initialize() {
    if (m_initialized) return true;
    const Ref<AIInstance> self(this);
    m_initialized = true;
    const String& initialState = m_model->GetInitialState();
    // There is a state to leave when the instance begins anew.
    if (!initialState.IsEmpty()) CallCurrentState(AIState::kOnLeave);
    m_currentState = -1;
    CallBuiltInHandler("onInit");
    if (m_object) CallBuiltInHandler("onActivate");
    CallState(initialState.GetText());
    return true;
}

bool AIInstance::CallHandler(const char* name, uint8_t argumentCount, const AIVariable* arguments) {
    if (!name) return false;
    const Ref<AIInstance> self(this);
    Initialize();
    return Call(name, argumentCount, arguments);
}

void AIInstance::CallBuiltInHandler(AIEventName<0> name) {
    const AIHandler* handler = m_model->GetHandler(ConstString(name.text));
    if (handler && handler->TakesBuiltInEvents() && !(handler->flags & AIHandler::kEmpty))
        CallHandler(name.text);
}

bool AIInstance::CallState(const char* name) {
    uint32_t state;
    if (!name || !m_model->GetStates().SearchIndex(ConstString(name), state)) return false;
    const Ref<AIInstance> self(this);
    Initialize();
    if (m_currentState == int(state)) return true;
    if (!CallCurrentState(AIState::kOnLeave)) return false;
    m_currentState = int(state);
    return CallCurrentState(AIState::kOnEnter);
}

bool AIInstance::CallCurrentState(AIState::Callback callback) {
    const StringHashTable<AIState>& states = m_model->GetStates();
    const uint32_t state = uint32_t(m_currentState);
    // A model that was loaded again may have fewer states than before.
    if (state >= states.GetCount() || states.GetValueAt(state).IsEmpty(callback)) return true;
    return CallStateCallback(states.GetKeyAt(state).GetText(), callback);
}

bool AIInstance::CallStateCallback(const char* name, AIState::Callback callback) {
    return name && Call((String(name) + AIState::kCallbackNames[callback]).GetText());
}

bool AIInstance::RunOneFrame() {
    if (!m_initialized) return Initialize();
    const Ref<AIInstance> self(this);
    CallBuiltInHandler("onEnterFrame");
    CallCurrentState(AIState::kOnLoop);
    return true;
}

void AIInstance::OnObjectActivate() {
    // The first activation belongs to the initialization.
    if (m_initialized)
        CallBuiltInHandler("onActivate");
    else
        Initialize();
}

void AIInstance::OnObjectDeactivate() {
    if (m_initialized) CallBuiltInHandler("onDeactivate");
}

bool AIInstance::Save(File& file) const {
    const uint8_t count = uint8_t(std::min(m_overrides.GetCount(), 255u));
    file << count;
    for (uint32_t i = 0; i < count; ++i) {
        file << m_overrides.GetKeyAt(i);
        m_overrides.GetValueAt(i).Save(file);
    }
    return true;
}

bool AIInstance::Load(File& file, uint8_t controllerVersion) {
    // Version 2 had two lists.
    for (int lists = controllerVersion == 2 ? 2 : 1; lists > 0; --lists) {
        uint8_t count;
        for (file >> count; count > 0; --count) {
            String name;
            AIVariable value;
            file >> name;
            value.Load(file);
            if (m_model->HasFlag(Resource::kMissing) || m_model->GetVariables().Contains(name))
                m_overrides.Add(name, value);
        }
    }
    return true;
}

}  // namespace Corvane::EngineCore
