#include "EngineCore/HighLevel/AI/AIModel.h"

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint8_t kVersion = 9;
/// Up to this version a model had two lists of variables and of functions, and its scripts other names.
constexpr uint8_t kLastOldVersion = 4;

template <typename T, typename Write>
void WriteMembers(File& file, const StringHashTable<T>& members, Write write) {
    file << members.GetCount();
    for (uint32_t i = 0; i < members.GetCount(); ++i) {
        file.BeginWriteSection();
        file << members.GetKeyAt(i);
        write(members.GetValueAt(i));
        file.EndWriteSection();
    }
}

/// Whoever reads a member may leave the rest of its section. Of several with one name, the first counts.
template <typename T, typename Read>
void ReadMembers(File& file, StringHashTable<T>& members, Read read) {
    Array<std::pair<String, T>> newMembers;
    uint32_t count;
    file >> count;
    for (; count > 0 && file.BeginReadSection(); --count) {
        std::pair<String, T> member;
        file >> member.first;
        read(member.first, member.second);
        newMembers.Add(std::move(member));
        file.EndReadSection();
    }
    members.AddAll(newMembers);
}

bool HasStoredValue(AIVariable::Type type, uint8_t version) {
    switch (type) {
        case AIVariable::kTable:
            return version >= 6;
        case AIVariable::kXMLObject:
            return version >= 8;
        default:
            return true;
    }
}

}  // namespace

bool AIModel::Save() {
    Optimize();
    File file;
    if (!OpenForSaveAndSaveHeader(file, kVersion)) return false;
    file << m_word;
    WriteMembers(file, m_variables, [&file](const AIVariableTemplate& variable) {
        const AIVariable& value = variable.initialValue;
        file << uint32_t(value.GetType()) << variable.description;
        value.SaveValue(file);
        // Hash tables begin empty; the count is always 0.
        if (value.GetType() == AIVariable::kHashTable) file << uint32_t(0);
        file << variable.designerViewType << variable.designerFlags << variable.designerViewParams;
    });
    WriteMembers(file, m_functions, [](const AIFunction&) {});
    WriteMembers(file, m_states, [&file](const AIState& state) { file << state.flags; });
    file << m_initialState;
    WriteMembers(file, m_handlers, [&file](const AIHandler& handler) { file << handler.flags; });
    if (!file.Close()) return false;
    SetFlag(kModified, false);
    return true;
}

bool AIModel::Load() {
    File file;
    uint8_t version;
    if (!OpenForLoadAndCheckHeader(file, version, kVersion)) return false;
    RemoveAllVariables();
    RemoveAllFunctions();
    RemoveAllStates();
    RemoveAllHandlers();

    const bool isOld = version <= kLastOldVersion;
    m_word = 0;
    if (version >= 4) file >> m_word;
    LoadVariables(file, version);
    LoadFunctions(file, isOld ? "_BaseFunction_" : nullptr);
    LoadStates(file, version);
    if (isOld) {
        LoadVariables(file, version);
        LoadFunctions(file, "_MetaFunction_");
    }
    LoadHandlers(file, version);
    SetFlag(kModified, false);

    const bool isComplete = !file.HasOverrun();
    file.Close();
    // The editor brings old models up to date at once, but never puts half a model in place of a damaged one.
    if (isOld && isComplete && EngineEnvironment::Get().mode == EngineEnvironment::Mode::kEditor) {
        SetFlag(kModified, true);
        Save();
    }
    return true;
}

Ref<Script> AIModel::FindScript(const char* kind, const char* oldKind, const String& member) const {
    const String name = GetName() + kind + member;
    if (!oldKind) return GetFactory()->Get<Script>(kScript, name);
    const String oldName = GetName() + oldKind + member;
    if (EngineEnvironment::Get().mode == EngineEnvironment::Mode::kRuntime)
        return GetFactory()->Get<Script>(kScript, oldName);
    return Ref<Script>::Adopt(
        static_cast<Script*>(GetFactory()->DuplicatePersistantResource(kScript, oldName, name)));
}

void AIModel::LoadVariables(File& file, uint8_t version) {
    ReadMembers(file, m_variables, [&](const String&, AIVariableTemplate& variable) {
        uint32_t type;
        AIVariable& value = variable.initialValue;
        file >> type >> variable.description;
        value.SetType(type <= AIVariable::kXMLObject ? AIVariable::Type(type) : AIVariable::kNil);

        uint8_t ignored;
        if (version <= kLastOldVersion) file >> ignored;
        if (HasStoredValue(value.GetType(), version)) value.LoadValue(file);
        if (version >= 7) {
            uint32_t ignoredCount;
            if (value.GetType() == AIVariable::kHashTable) file >> ignoredCount;
            file >> variable.designerViewType >> variable.designerFlags >> variable.designerViewParams;
        }
    });
}

void AIModel::LoadFunctions(File& file, const char* oldKind) {
    ReadMembers(file, m_functions, [&](const String& name, AIFunction& function) {
        function.script = FindScript(kFunctionScript, oldKind, name);
    });
}

void AIModel::LoadStates(File& file, uint8_t version) {
    const char* oldKind = version <= kLastOldVersion ? "_BaseState_" : nullptr;
    ReadMembers(file, m_states, [&](const String& name, AIState& state) {
        if (version >= 9) file >> state.flags;
        for (int i = 0; i < AIState::kCallbackCount; ++i)
            state.scripts[i] = FindScript(kStateScript, oldKind, name + AIState::kCallbackNames[i]);
    });
    file >> m_initialState;
    if (!m_states.Contains(m_initialState)) m_initialState.Empty();
}

void AIModel::LoadHandlers(File& file, uint8_t version) {
    const char* oldKind = version <= kLastOldVersion ? "_MetaHandler_" : nullptr;
    ReadMembers(file, m_handlers, [&](const String& name, AIHandler& handler) {
        // Before version 3 the name alone tells whose event it is.
        if (version >= 3)
            file >> handler.flags;
        else if (IsValidCustomHandlerName(name))
            handler.flags = AIHandler::kCustom;
        handler.script = FindScript(kHandlerScript, oldKind, name);
    });
}

}  // namespace Corvane::EngineCore
