#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/LowLevel/Core/Log.h"

// What the tables of AI models are made of: models offer these functions under names of their own.

namespace Corvane::EngineCore {

namespace {

/// Reads a variable of the running instance; two arguments set it first.
const AIVariable* AccessVariable(AIInstance& instance, const String& name, ScriptCall& call) {
    AIVariable* variable = instance.GetVariable(name);
    if (variable && call.GetArgumentCount() == 2 && !AnyArgument{call, 2}.StoreIn(*variable))
        call.Hint(String().Format("the variable '%s' can't hold such a value", name.GetText()).GetText());
    return variable;
}

/// Sends an event or a change of state to the running instance itself; at once without a delay.
template <MessageManager::AIMessageType kObjectKind>
void SendToSelf(Game& game, AIInstance& instance, std::optional<float> delay, const char* name,
                const MoreArguments& arguments) {
    const void* target = instance.GetObject();
    auto kind = kObjectKind;
    if (!target) {
        target = instance.GetUser();
        kind = MessageManager::AIMessageType(kObjectKind | MessageManager::kUserBit);
    }
    if (!target) return;

    MessageManager& messages = *game.GetMessageManager();
    messages.PushMessageArgument(name);
    if (kObjectKind == MessageManager::kObjectEvent) arguments.PushTo(messages, Log::Error, "", true);

    const char* model = instance.GetModel()->GetLuaName().GetText();
    if (delay)
        messages.PostAIMessage(target, model, kind, *delay);
    else
        messages.SendAIMessage(target, model, kind);
}
template <MessageManager::AIMessageType kObjectKind>
void SendAtOnce(Game& game, AIInstance& instance, const char* name, MoreArguments arguments) {
    SendToSelf<kObjectKind>(game, instance, {}, name, arguments);
}
template <MessageManager::AIMessageType kObjectKind>
void SendLater(Game& game, AIInstance& instance, float delay, const char* name, MoreArguments arguments) {
    SendToSelf<kObjectKind>(game, instance, delay, name, arguments);
}

constexpr auto SendEvent = Call<SendAtOnce<MessageManager::kObjectEvent>>;
constexpr auto PostEvent = Call<SendLater<MessageManager::kObjectEvent>>;
constexpr auto SendStateChange = Call<SendAtOnce<MessageManager::kObjectStateChange>>;
constexpr auto PostStateChange = Call<SendLater<MessageManager::kObjectStateChange>>;

/// Calls the function of a plug-in that has this index, with the other arguments.
void CallPluginFunction(uint32_t index, const MoreArguments& given, ScriptCall& call) {
    const AIStack* stack = AIStack::GetRunning();
    const VRNX::AIFunction* function = stack ? stack->GetNativePluginFunction(index) : nullptr;
    if (!function || !function->function) return;

    // Plug-ins rely on this much room for their results.
    constexpr int kMaxValues = 32;
    VRNX::AIVariable arguments[kMaxValues], results[kMaxValues];
    const int argumentCount = std::min(int(given.GetCount()), kMaxValues);
    for (int i = 0; i < argumentCount; ++i) arguments[i] = call.GetValue(given.first + i);
    const int resultCount = std::clamp(function->function(argumentCount, arguments, results), 0, kMaxValues);
    const ScriptCall taken(resultCount, results, nullptr);
    for (int i = 0; taken.GetType(i + 1) != ScriptCall::kOther; ++i) call.PushValue(results[i]);
}

constexpr ScriptFunction kFunctions[] = {
    {"setget", "", "", Call<AccessVariable>, kInternal},
    {"setBaseVariable", "", "", Call<AccessVariable>, kInternal},
    {"getLinkedObject", "", "", Call<&AIInstance::GetObject>, kInternal},
    {"getLinkedUser", "", "", Call<&AIInstance::GetUser>, kInternal},
    {"changeState", "", "", SendStateChange, kInternal},
    {"sendStateChange", "", "", SendStateChange, kInternal},
    {"postStateChange", "", "", PostStateChange, kInternal},
    {"sendEvent", "", "", SendEvent, kInternal},
    {"postEvent", "", "", PostEvent, kInternal},
    {"callNativePluginFunction", "", "", Call<CallPluginFunction>, kInternal},
};

}  // namespace

constinit ScriptPackage AIScriptAPI_AI("ai", kFunctions);

}  // namespace Corvane::EngineCore
