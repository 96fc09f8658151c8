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
    if (variable && call.GetArgumentCount() == 2) call.GetVariable(2, *variable);
    return variable;
}

/// Sends an event or a change of state to the running instance itself. The first argument is the delay, if
/// any; the next one names the handler or state.
template <MessageManager::AIMessageType kObjectKind, bool kDelayed>
void SendToSelf(Game& game, AIInstance& instance, ScriptCall& call) {
    const void* target = instance.GetObject();
    auto kind = kObjectKind;
    if (!target) {
        target = instance.GetUser();
        kind = MessageManager::AIMessageType(kObjectKind | MessageManager::kUserBit);
    }
    if (!target) return;

    MessageManager& messages = *game.GetMessageManager();
    const uint32_t first = kDelayed ? 2 : 1;
    const uint32_t last = kObjectKind == MessageManager::kObjectEvent ? call.GetArgumentCount() : first;
    messages.PushMessageArgument(call.Get<const char*>(first));
    for (uint32_t i = first + 1; i <= last; ++i) {
        if (PushMessageArgument(messages, call, i)) continue;
        if (call.GetType(i) == ScriptCall::kHandle) {
            messages.PushMessageArgument(static_cast<const Object*>(nullptr));
            Log::Error(Log::kScripting, "Unsupported handle argument type : only use object handles");
        } else {
            Log::Error(Log::kScripting,
                       "Unsupported argument : please contact support (because it should be)");
        }
    }

    const char* model = instance.GetModel()->GetLuaName().GetText();
    if (kDelayed)
        messages.PostAIMessage(target, model, kind, call.GetNumber(1));
    else
        messages.SendAIMessage(target, model, kind);
}

constexpr auto SendEvent = Call<SendToSelf<MessageManager::kObjectEvent, false>>;
constexpr auto PostEvent = Call<SendToSelf<MessageManager::kObjectEvent, true>>;
constexpr auto SendStateChange = Call<SendToSelf<MessageManager::kObjectStateChange, false>>;
constexpr auto PostStateChange = Call<SendToSelf<MessageManager::kObjectStateChange, true>>;

/// Calls the function of a plug-in that has this index, with the other arguments.
void CallPluginFunction(uint32_t index, ScriptCall& call) {
    const AIStack* stack = AIStack::GetRunning();
    const VRNX::AIFunction* function = stack ? stack->GetNativePluginFunction(index) : nullptr;
    if (!function || !function->function) return;

    // Plug-ins rely on this much room for their results.
    constexpr int kMaxValues = 32;
    VRNX::AIVariable arguments[kMaxValues], results[kMaxValues];
    int argumentCount = 0;
    for (uint32_t i = 2; i <= call.GetArgumentCount() && argumentCount < kMaxValues; ++i) {
        arguments[argumentCount++] = call.GetValue(i);
    }
    const int resultCount = std::min(function->function(argumentCount, arguments, results), kMaxValues);
    const ScriptCall given(resultCount, results, nullptr);
    for (int i = 0; given.GetType(i + 1) != ScriptCall::kOther; ++i) call.PushValue(results[i]);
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
