#include "EngineCore/HighLevel/AI/AIModel.h"

#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

/// The file of a new member's script, with a comment for its author to complete.
void WriteScript(Script* script, const char* title, const String& name, const String& author,
                 const String& function, const String& parameters, const String& body) {
    const char line[] = "--------------------------------------------------------------------------------\n";
    String text = String(line) + "--  " + title + " : " + name + "\n--  Author........... : " + author +
                  "\n--  Description...... : \n" + line + "\n";
    text += String(line) + "function " + function + " ( " + parameters + ")\n" + line;
    text += String("\t\n") + body + "\t\n" + line + "end\n" + line;
    script->SetText(text);
    script->Save();
}

bool HasNothingToRun(const Script* script) {
    bool isEmpty = true;
    return !script || (script->FindIfBodyIsEmpty(isEmpty) && isEmpty);
}

}  // namespace

bool AIModel::AddVariable(const String& name, AIVariable::Type type) {
    if (name.IsEmpty() || !m_variables.AddEmpty(name)) return false;
    m_variables.Get(name)->initialValue.SetType(type);
    SetFlag(kModified, true);
    return true;
}

void AIModel::SetVariableExposedToDesigners(uint32_t index, bool exposed) {
    constexpr uint8_t kHidden = AIVariableTemplate::kHiddenFromDesigners;
    uint8_t& flags = EditVariable(index).designerFlags;
    flags = exposed ? flags & ~kHidden : flags | kHidden;
}

Ref<Script> AIModel::CreateScript(const char* kind, const String& member) const {
    return Ref<Script>::Adopt(
        static_cast<Script*>(GetFactory()->CreatePersistantResource(kScript, GetName() + kind + member)));
}

bool AIModel::AddFunction(const String& name, const String& author, const String& body) {
    if (name.IsEmpty() || m_functions.Contains(name)) return false;
    const Ref<Script> script = CreateScript(kFunctionScript, name);
    if (!script || !m_functions.Add(name, {script})) return false;
    WriteScript(script, "Function.........", name, author, m_luaName + '.' + name, "", body);
    SetFlag(kModified, true);
    return true;
}

bool AIModel::AddState(const String& name, const String& author, const String& onEnterBody,
                       const String& onLoopBody, const String& onLeaveBody) {
    if (name.IsEmpty() || m_states.Contains(name)) return false;
    AIState state;
    for (int i = 0; i < AIState::kCallbackCount; ++i) {
        state.scripts[i] = CreateScript(kStateScript, name + AIState::kCallbackNames[i]);
        if (!state.scripts[i]) return false;
    }
    if (!m_states.Add(name, state)) return false;
    const String* bodies[] = {&onEnterBody, &onLoopBody, &onLeaveBody};
    for (int i = 0; i < AIState::kCallbackCount; ++i) {
        WriteScript(state.scripts[i], "State............", name, author,
                    m_luaName + '.' + name + AIState::kCallbackNames[i], "", *bodies[i]);
    }
    SetFlag(kModified, true);
    return true;
}

bool AIModel::AddHandler(const String& name, const String& parameters, bool custom, const String& author,
                         const String& body) {
    if (name.IsEmpty() || m_handlers.Contains(name)) return false;
    const Ref<Script> script = CreateScript(kHandlerScript, name);
    const uint8_t flags = custom ? AIHandler::kCustom : 0;
    if (!script || !m_handlers.Add(name, {script, flags})) return false;
    WriteScript(script, "Handler..........", name, author, m_luaName + '.' + name, parameters + ' ', body);
    SetFlag(kModified, true);
    return true;
}

void AIModel::Optimize() {
    for (AIState& state : m_states.GetValues()) {
        state.flags = 0;
        for (int i = 0; i < AIState::kCallbackCount; ++i)
            state.flags |= HasNothingToRun(state.scripts[i]) << i;
    }
    for (AIHandler& handler : m_handlers.GetValues()) {
        handler.flags &= ~AIHandler::kEmpty;
        if (HasNothingToRun(handler.script)) handler.flags |= AIHandler::kEmpty;
    }
}

bool AIModel::Duplicate(const String& newName) {
    if (!Resource::Duplicate(newName)) return false;
    ResourceRefs refs;
    SearchReferencedResources(kScript, refs, false);
    Array<Ref<Script>> scripts;
    for (const ResourceRef& ref : refs) {
        Resource* script = GetFactory()->DuplicatePersistantResource(
            kScript, ref.name, newName + ref.name.Mid(GetName().GetLength()));
        if (script) scripts.Add(Ref<Script>::Adopt(static_cast<Script*>(script)));
    }
    // The copy finds its scripts by their names.
    const Ref<AIModel> copy = GetFactory()->Get<AIModel>(kAIModel, newName);
    if (!copy) return false;
    for (Script* script : scripts) {
        if (script->ReplaceFunctionMetatable(copy->GetLuaName())) script->Save();
    }
    return true;
}

}  // namespace Corvane::EngineCore
