#include "EngineCore/HighLevel/AI/AIModel.h"

#include <algorithm>
#include <functional>

#include "EngineCore/HighLevel/AI/AIEvent.h"
#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

Ref<AIModel> AIModel::Create() {
    return TakeNew(new AIModel, "AIModel");
}

AIModel::AIModel() : Resource(kAIModel) {
    SetFlag(kCanBeSaved, true);
}

void AIModel::SetName(const String& name) {
    const String oldName = GetName();
    Array<Script*> scripts;
    CollectScripts(scripts, true);
    for (const Script* script : scripts) {
        if (!script->GetText().IsEmpty() || script->GetByteCode().IsEmpty()) continue;
        Log::WarningF(Log::kGeneral, "Not renaming '%s', as '%s' is there only compiled", oldName.GetText(),
                      script->GetName().GetText());
        return;
    }
    Resource::SetName(name);
    if (GetName() == oldName) return;
    ComputeLuaNameAndNamespaces();
    // Their names begin with that of the model. Under the old ones the files stay as they are.
    for (Script* script : scripts) {
        const String scriptName = GetName() + script->GetName().Mid(oldName.GetLength());
        script->SetName(scriptName);
        if (!(script->GetName() == scriptName) || script->GetText().IsEmpty()) continue;
        script->ReplaceFunctionMetatable(m_luaName);
        script->Save();
    }
}

void AIModel::ComputeLuaNameAndNamespaces() {
    if (GetName().SplitAfterLastSlash(m_namespace, m_luaName, true)) return;
    m_namespace.Empty();
    m_luaName = GetName();
}

bool AIModel::Reload() {
    // The next call of an instance registers the new functions.
    for (Game* game : EngineServices::GetInstance()->GetGameFactory()->GetGames())
        game->GetAIStack()->UnregisterAIModel(this);
    return Load();
}

bool AIModel::IsValidCustomHandlerName(const String& name) {
    return std::none_of(std::begin(kAIEvents), std::end(kAIEvents),
                        [&](const AIEvent& event) { return name == event.name; });
}

void AIModel::CollectScripts(Array<Script*>& scripts, bool withEmptyOnes) const {
    const auto add = [&](Script* script, bool isEmpty) {
        if (script && (withEmptyOnes || !isEmpty)) scripts.Add(script);
    };
    for (const AIState& state : m_states.GetValues()) {
        for (uint8_t i = 0; i < AIState::kCallbackCount; ++i)
            add(state.scripts[i], state.IsEmpty(AIState::Callback(i)));
    }
    for (const AIFunction& function : m_functions.GetValues()) add(function.script, false);
    for (const AIHandler& handler : m_handlers.GetValues())
        add(handler.script, handler.flags & AIHandler::kEmpty);
}

bool AIModel::SearchReferencedScripts(Array<Script*>& scripts) const {
    scripts.RemoveAll(false);
    CollectScripts(scripts, false);
    return !scripts.IsEmpty();
}

bool AIModel::HasBeenModified() const {
    Array<Script*> scripts;
    CollectScripts(scripts, true);
    return Resource::HasBeenModified() ||
           std::any_of(scripts.begin(), scripts.end(), std::mem_fn(&Script::HasBeenModified));
}

bool AIModel::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const {
    if (type != kScript && type != ResourceRef::kEveryType) return false;
    Array<Script*> scripts;
    CollectScripts(scripts, true);
    const uint32_t oldCount = refs.GetCount();
    for (const Script* script : scripts) {
        if (!onlyModified || script->HasBeenModified()) refs.AddIfNotPresent({kScript, script->GetName()});
    }
    return refs.GetCount() > oldCount;
}

bool AIModel::RebuildAPIDependencies(const ScriptAPI* api) {
    m_functionDependencies.RemoveAll(false);
    m_constantDependencies.RemoveAll(false);
    Array<Script*> scripts;
    if (!api || !SearchReferencedScripts(scripts)) return true;

    // Code that uses a member holds its name and that of its package.
    StringHashTable<uint32_t> names;
    for (const Script* script : scripts) script->FindStringsInByteCode(names);
    for (const ScriptAPIPackage* package : api->GetPackages()) {
        if (!names.Contains(ConstString(package->GetName()))) continue;
        const String prefix = String(package->GetName()) + '.';
        for (uint32_t i = 0; i < package->GetFunctionsCount(); ++i) {
            const ScriptAPIFunction* function = package->GetFunctionAt(i);
            if (names.Contains(ConstString(function->name)))
                m_functionDependencies.Add(prefix + function->name, {package, function});
        }
        for (uint32_t i = 0; i < package->GetConstantsCount(); ++i) {
            const ScriptAPIConstant* constant = package->GetConstantAt(i);
            if (names.Contains(ConstString(constant->name)))
                m_constantDependencies.Add(prefix + constant->name, {package, constant});
        }
    }
    return true;
}

}  // namespace Corvane::EngineCore
