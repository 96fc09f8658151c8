#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

String DescribeObject(const Handle* handle) {
    if (!handle) return {};
    switch (handle->kind) {
        case Handle::kObject: {
            const Object* object = static_cast<const Object*>(handle->target);
            return object->GetEditionData() ? object->GetName() : String().Format("%#.8x", object->GetID());
        }
        case Handle::kScene:
            return static_cast<const Scene*>(handle->target)->GetName();
        default:
            return String().Format("%p", static_cast<const void*>(handle->target));
    }
}

String Describe(const ScriptCall& call, uint32_t position) {
    constexpr uint32_t kMaxTextLength = 512;
    switch (call.GetType(position)) {
        case ScriptCall::kNil:
            return "nil";
        case ScriptCall::kBoolean:
            return call.GetBoolean(position) ? "true" : "false";
        case ScriptCall::kNumber:
            return String().Format("%g", call.GetNumber(position));
        case ScriptCall::kText:
            return call.Get<String>(position).Left(kMaxTextLength);
        case ScriptCall::kHandle:
            return DescribeObject(call.GetHandle(position));
        default:
            return {};
    }
}

/// Writes the arguments side by side in one line; a single text as it is, however long.
template <void (*kWrite)(int category, const char* text)>
void WriteArguments(const ScriptCall& call) {
    if (call.GetArgumentCount() == 1 && call.GetType(1) == ScriptCall::kText)
        return kWrite(Log::kScripting, call.GetText(1));
    String line;
    for (uint32_t i = 1; i <= call.GetArgumentCount(); ++i) line += Describe(call, i);
    kWrite(Log::kScripting, line.GetText());
}

constexpr ScriptFunction kFunctions[] = {
    {"message", "", "...", Call<WriteArguments<Log::Message>>},
    {"warning", "", "...", Call<WriteArguments<Log::Warning>>},
    {"error", "", "...", Call<WriteArguments<Log::Error>>},
};

}  // namespace

constinit ScriptPackage AIScriptAPI_Log("log", kFunctions);

}  // namespace Corvane::EngineCore
