#include "EngineCore/HighLevel/ScriptAPI/ScriptTypes.h"

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/HUD/HUDTree.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXMovie.h"
#include "EngineCore/LowLevel/Graphics/GFXTextureMap.h"

namespace Corvane::EngineCore {

namespace {

template <typename T>
bool Store(const T* value, AIVariable& variable, void (AIVariable::*store)(const T&)) {
    if (value) (variable.*store)(*value);
    return value;
}

void HintAtLostElement(const ScriptCall& call) {
    call.Hint("lost the value: elements are numbers, texts, booleans and objects");
}

}  // namespace

bool AnyArgument::StoreIn(AIVariable& variable) const {
    switch (variable.GetType()) {
        case AIVariable::kNumber: {
            float number;
            if (!call.GetNumber(position, number)) return false;
            variable.SetNumberValue(number);
            return true;
        }
        case AIVariable::kString: {
            const char* text = call.GetText(position);
            if (!text) return false;
            variable.SetStringValue(ConstString(text));
            return true;
        }
        case AIVariable::kBoolean:
            if (GetType() != ScriptCall::kBoolean) return false;
            variable.SetBooleanValue(call.GetBoolean(position));
            return true;
        case AIVariable::kObject: {
            const Object* object = Get<Object*>();
            if (!object && GetType() != ScriptCall::kNil) return false;
            variable.SetObjectValue(object);
            return true;
        }
        case AIVariable::kTable:
            return Store(Get<AIVariable::Table*>(), variable, &AIVariable::SetTableValue);
        case AIVariable::kHashTable:
            return Store(Get<AIVariable::VariableHashTable*>(), variable, &AIVariable::SetHashTableValue);
        case AIVariable::kXMLObject:
            return Store(Get<XMLObject*>(), variable, &AIVariable::SetXMLObjectValue);
        default:
            return false;
    }
}

void AnyArgument::StoreAsElement(AIVariable& element) const {
    switch (GetType()) {
        case ScriptCall::kBoolean:
            return element.SetBooleanValue(call.GetBoolean(position));
        case ScriptCall::kNumber:
            return element.SetNumberValue(call.GetNumber(position));
        case ScriptCall::kText:
            return element.SetStringValue(ConstString(call.GetText(position)));
        case ScriptCall::kHandle:
            if (const Object* object = Get<Object*>()) return element.SetObjectValue(object);
            if (call.GetHandle(position)) HintAtLostElement(call);
            return;
        case ScriptCall::kOther:
            HintAtLostElement(call);
            [[fallthrough]];
        default:
            return element.SetObjectValue(nullptr);
    }
}

bool AnyArgument::PushTo(MessageManager& messages) const {
    switch (GetType()) {
        case ScriptCall::kNil:
            messages.PushMessageArgument(static_cast<const Object*>(nullptr));
            return true;
        case ScriptCall::kBoolean:
            messages.PushMessageArgument(call.GetBoolean(position));
            return true;
        case ScriptCall::kNumber:
            messages.PushMessageArgument(call.GetNumber(position));
            return true;
        case ScriptCall::kText:
            messages.PushMessageArgument(call.GetText(position));
            return true;
        case ScriptCall::kHandle:
            if (const Object* object = Get<Object*>()) {
                messages.PushMessageArgument(object);
                return true;
            }
            return false;
        default:
            return false;
    }
}

void MoreArguments::PushTo(MessageManager& messages, void (*report)(int category, const char* text),
                           const char* prefix, bool keepsPlaces) const {
    for (uint32_t i = 0; i < GetCount(); ++i) {
        const AnyArgument argument = (*this)[i];
        if (argument.PushTo(messages)) continue;
        const bool isHandle = argument.GetType() == ScriptCall::kHandle;
        if (isHandle && keepsPlaces) messages.PushMessageArgument(static_cast<const Object*>(nullptr));
        const char* reason = isHandle
                                 ? "Unsupported handle argument type : only use object handles"
                                 : "Unsupported argument : please contact support (because it should be)";
        report(Log::kScripting, (String(prefix) += reason).GetText());
        call.Hint(
            String()
                .Format("lost argument %u: only numbers, texts, booleans and objects can be sent", first + i)
                .GetText());
    }
}

HUDTree* GetCurrentHUDTree() {
    const Game* game = EngineServices::GetInstance()->GetCurrentGame();
    return game ? HUDTree::Get(game->GetCurrentPlayer()) : nullptr;
}

HUDTree* ReadArgument(ArgumentType<HUDTree&>, const ScriptCall& call, uint32_t& position) {
    const GamePlayer* user = ReadArgument(ArgumentType<GamePlayer*>(), call, position);
    return user && user->IsLocal() ? HUDTree::Get(user) : nullptr;
}

Game* ReadArgument(ArgumentType<Game&>, const ScriptCall&, uint32_t&) {
    return EngineServices::GetInstance()->GetCurrentGame();
}

AIInstance* ReadArgument(ArgumentType<AIInstance&>, const ScriptCall&, uint32_t&) {
    return AIInstance::GetRunningInstance();
}

String BuildFullResourceName(const String& name) {
    String fullName;
    const AIInstance* instance = AIInstance::GetRunningInstance();
    if (instance && !instance->GetModel()->GetNamespace().IsEmpty())
        (fullName += instance->GetModel()->GetNamespace()) += '/';
    return fullName += name;
}

std::optional<Ref<Resource>> FindMap(const String& name, uint8_t type) {
    constexpr Resource::Type kResourceTypes[GFXTextureMap::kTypeCount] = {
        Resource::kNoType,    Resource::kTexture, Resource::kTextureClip,
        Resource::kRenderMap, Resource::kMovie,   Resource::kPixelMap,
    };
    if (name.IsEmpty()) return Ref<Resource>();
    if (type == GFXTextureMap::kNone || type >= GFXTextureMap::kTypeCount) return {};
    Ref<Resource> map =
        ResourceFactory::GetInstance()->Get<Resource>(kResourceTypes[type], BuildFullResourceName(name));
    return map ? std::optional(map) : std::nullopt;
}

GFXMovie* GetMovie(const GFXTextureMap& map) {
    Resource* const resource = map;
    return map.GetType() == GFXTextureMap::kMovie ? static_cast<GFXMovie*>(resource) : nullptr;
}

void PushResult(ScriptCall& call, Element element) {
    const AIVariable::Type type = element.value ? element.value->GetType() : AIVariable::kNil;
    const bool isContainer =
        type == AIVariable::kTable || type == AIVariable::kHashTable || type == AIVariable::kXMLObject;
    call.Push(isContainer ? nullptr : element.value);
}

}  // namespace Corvane::EngineCore
