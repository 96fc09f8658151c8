#pragma once

#include "EngineCore/HighLevel/AI/AIController.h"
#include "EngineCore/HighLevel/Game/MessageManager.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptTypes.h"

// What several packages let scripts do with the AI models of an object or of a user.

namespace Corvane::EngineCore {

/// Begins the message that calls a handler. `report` and the prefix are those of `MoreArguments::PushTo`.
inline MessageManager& BeginEvent(Game& game, const char* event, const MoreArguments& arguments,
                                  void (*report)(int category, const char* text), const char* prefix = "") {
    MessageManager& messages = *game.GetMessageManager();
    messages.PushMessageArgument(event);
    arguments.PushTo(messages, report, prefix);
    return messages;
}

inline uint32_t GetAIModelCount(const AIController& controller) {
    return controller.GetAIInstances().GetCount();
}
/// With its folder.
inline String GetAIModelNameAt(const AIController& controller, uint32_t index) {
    return index < GetAIModelCount(controller) ? controller.GetAIInstances()[index]->GetModel()->GetName()
                                               : String();
}

// The others know models by their names without folders.

inline bool HasAIModel(const AIController& controller, const String& model) {
    return controller.GetAIInstance(model) != nullptr;
}
inline bool HasAIEventHandler(const AIController& controller, const String& model, const String& handler) {
    const AIInstance* instance = controller.GetAIInstance(model);
    return instance && instance->GetModel()->GetHandler(handler);
}

inline String GetAIState(const AIController& controller, const String& model) {
    const AIInstance* instance = controller.GetAIInstance(model);
    if (!instance || instance->GetCurrentState() < 0) return {};
    return instance->GetModel()->GetStates().GetKeyAt(uint32_t(instance->GetCurrentState()));
}

inline const AIVariable* GetAIVariable(const AIController& controller, const String& model,
                                       const String& variable) {
    AIInstance* instance = controller.GetAIInstance(model);
    return instance ? instance->GetVariable(variable) : nullptr;
}
inline bool SetAIVariable(const AIController& controller, const String& model, const String& name,
                          AnyArgument value) {
    AIInstance* instance = controller.GetAIInstance(model);
    AIVariable* variable = instance ? instance->GetVariable(name) : nullptr;
    return variable && value.StoreIn(*variable);
}

}  // namespace Corvane::EngineCore
