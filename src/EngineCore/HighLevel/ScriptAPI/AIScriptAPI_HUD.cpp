#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI_HUD.h"

#include "EngineCore/HighLevel/HUD/HUDTemplate.h"
#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Unicode.h"

namespace Corvane::EngineCore {

HUDElement* ReadComponent(std::initializer_list<HUDElement::Type> types, const ScriptCall& call,
                          uint32_t& position) {
    HUDElement* component = call.Get<HUDElement*>(position++);
    if (component && std::find(types.begin(), types.end(), component->GetType()) == types.end())
        call.Hint("is for components of another type");
    return component;
}

void HintAtEncoding(const HUDElement& component, const String& text, const ScriptCall& call) {
    if (component.textEncoding == HUDElement::kEncodingUTF8 || !call.GivesHints()) return;
    const auto* byte = reinterpret_cast<const uint8_t*>(text.GetText());
    while (*byte && *byte < 0x80) ++byte;
    uint32_t code;
    if (Unicode::UTF8toUCS4(byte, code) > 1)
        call.Hint("shows other letters: set the component's text encoding to hud.kEncodingUTF8 before");
}

namespace {

using SoundBankName = NamedResource<SoundBank, Resource::kSoundBank>;
using TemplateName = NamedResource<HUDTemplate, Resource::kHUDTemplate>;

/// A tag that may be missing.
struct OptionalTag {
    static constexpr const char* kLetters = "s";
    static constexpr bool kIsOptional = true;
    const char* text;
};
OptionalTag ReadArgument(ArgumentType<OptionalTag>, const ScriptCall& call, uint32_t& position) {
    return {call.GetText(position++)};
}

/// The current user's interface leaves members of the others alone.
bool IsCurrent(const HUDMember& member) {
    return &member.GetTree() == GetCurrentHUDTree();
}

/// Null, with a warning, for a tag that no action has.
HUDAction* FindAction(const char* function, CurrentHUDTree tree, const char* tag) {
    HUDAction* action = tree->GetActions().FindByTag(tag);
    if (!action) Log::WarningF(Log::kScripting, "hud.%s : action '%s' not found", function, tag);
    return action;
}

/// For commands, which take everything: what they can't use counts as nothing.
HUDAction::Value GetValue(AnyArgument argument) {
    switch (argument.GetType()) {
        case ScriptCall::kBoolean:
            return argument.Get<bool>();
        case ScriptCall::kNumber:
            return argument.Get<float>();
        case ScriptCall::kText:
            return String(argument.Get<const char*>());
        case ScriptCall::kHandle:
            return HUDAction::GetHandleValue(argument.call.GetHandle(argument.position));
        default:
            return {};
    }
}

bool CallAction(CurrentHUDTree tree, const char* tag, MoreArguments arguments) {
    HUDAction* action = FindAction("callAction", tree, tag);
    if (!action) return false;
    if (action->IsRunning()) {
        Log::WarningF(Log::kScripting, "hud.callAction : action '%s' already running", tag);
        return false;
    }
    action->ClearCallArguments();
    for (uint32_t i = 0; i < arguments.GetCount(); ++i) {
        const ScriptCall::Type type = arguments[i].GetType();
        if (type == ScriptCall::kBoolean || type == ScriptCall::kNumber || type == ScriptCall::kText)
            action->PushCallArgument(GetValue(arguments[i]));
        else
            Log::Warning(Log::kScripting, "Unsupported argument type");
    }
    return tree->CallAction(action);
}

std::optional<int> GetUnderCursorListItem(const HUDTree& tree) {
    const bool isOnItem =
        tree.GetUnderCursorElement() && tree.GetUnderCursorSubElement() == HUDTree::kListItems;
    if (!isOnItem || tree.GetUnderCursorListItem() < 0) return {};
    return tree.GetUnderCursorListItem();
}

constexpr auto DoNothing = [] {};

constexpr ScriptFunction kTreeFunctions[] = {
    {"checkValidity", "bOK", "hUser", Call<&HUDTree::CheckValidity>, kInternalForPlugins},
    {"newTemplateInstance", "bOK", "hUser, sTemplate, sPrefix",
     [](HUDTree&, TemplateName name, const char* prefix) {
         HUDTree* tree = GetCurrentHUDTree();
         return tree && tree->InstanciateTemplate(name.resource, prefix);
     }},
    {"destroyTemplateInstance", "", "hUser, sPrefix", Call<&HUDTree::DestroyTemplateInstance>},
    {"newComponent", "hComponent", "hUser, kType, sOptionalTag",
     [](CurrentHUDTree tree, HUDElement::Type type, OptionalTag tag) {
         return tree->CreateElement(type, tag.text);
     }},
    {"newAction", "hAction", "hUser, sOptionalTag",
     [](CurrentHUDTree tree, OptionalTag tag, const ScriptCall& call) {
         // With more arguments, games get an action without a tag.
         return tree->CreateAction(call.GetArgumentCount() == 2 ? tag.text : nullptr);
     }},
    {"newTimer", "hTimer", "hUser", [](CurrentHUDTree tree) { return tree->CreateTimer(); },
     "stands still until an action starts it by kCommandTypeStartTimer"},
    {"destroyComponent", "", "hComponent",
     [](HUDElement& component) {
         if (IsCurrent(component)) component.GetTree().DestroyElement(&component);
     }},
    {"destroyAction", "", "hAction",
     [](HUDAction& action) {
         if (IsCurrent(action)) action.GetTree().DestroyAction(&action);
     }},
    {"destroyTimer", "", "hTimer",
     [](HUDTimer& timer) {
         if (IsCurrent(timer)) timer.GetTree().DestroyTimer(&timer);
     }},
    {"getComponentCount", "nCount", "hUser",
     [](const HUDTree& tree) { return tree.GetElements().GetCount(); }},
    {"getActionCount", "nCount", "hUser", [](const HUDTree& tree) { return tree.GetActions().GetCount(); }},
    {"getTimerCount", "nCount", "hUser", [](const HUDTree& tree) { return tree.GetTimers().GetCount(); }},
    {"getComponentAt", "hComponent", "hUser, nIndex",
     [](const HUDTree& tree, uint32_t index) { return tree.GetElements().GetAt(index); }},
    {"getActionAt", "hAction", "hUser, nIndex",
     [](const HUDTree& tree, uint32_t index) { return tree.GetActions().GetAt(index); }},
    {"getTimerAt", "hTimer", "hUser, nIndex",
     [](const HUDTree& tree, uint32_t index) { return tree.GetTimers().GetAt(index); }},
    {"setInitialAction", "", "hUser, hAction",
     [](CurrentHUDTree tree, HUDAction& action) { tree->CallAction(&action); }, kInternalForPlugins},
    {"setDefaultFont", "bOK", "hUser, sFont",
     [](CurrentHUDTree tree, FontName name) { return name.StoreIn(tree->defaultFont); }},
    {"getDefaultFontName", "sFont", "hUser",
     [](CurrentHUDTree tree) { return GetResourceName(tree->defaultFont); }},
    {"setDefaultTextShadowColor", "", "hUser, nRed, nGreen, nBlue, nAlpha",
     [](CurrentHUDTree tree, ByteColor color) { tree->defaultTextShadowColor = color; }},
    {"getDefaultTextShadowColor", "nRed, nGreen, nBlue, nAlpha", "hUser",
     [](CurrentHUDTree tree) { return ByteColor(tree->defaultTextShadowColor); }},
    {"getComponent", "hComponent", "hUser, sTag",
     [](CurrentHUDTree tree, const char* tag) { return tree->GetElements().FindByTag(tag); }},
    {"getAction", "hAction", "hUser, sTag",
     [](CurrentHUDTree tree, const char* tag) { return tree->GetActions().FindByTag(tag); }},
    {"setFocus", "bOK", "hComponent",
     [](HUDElement& component) { return component.GetTree().SetFocusedElement(&component); }},

    {"setSoundBank", "bOK", "hUser, sSoundBank",
     [](CurrentHUDTree tree, SoundBankName name) {
         if (name.found) tree->SetSoundBank(name.resource);
         return name.found;
     }},
    {"getSoundBankName", "sSoundBank", "hUser",
     [](CurrentHUDTree tree) { return GetResourceName(tree->GetSoundBank()); }},
    {"playSound", "", "hUser, nSoundIndex, nVolume, bLoop",
     [](HUDTree& tree, uint32_t sound, ByteLevel volume, bool loop, const ScriptCall& call) {
         if (!tree.HasSound(sound))
             call.Hint("did nothing: hud.setSoundBank has set no bank with a sound of that number");
         tree.PlaySound(sound, volume, loop);
         if (tree.LacksChannel(sound))
             call.Hint("did nothing: too many sounds play that are no less important");
     },
     "one that still plays goes on: stop it first"},
    {"pauseSound", "", "hUser, nSoundIndex", [](HUDTree& tree, uint32_t sound) { tree.PauseSound(sound); }},
    {"resumeSound", "", "hUser, nSoundIndex", [](HUDTree& tree, uint32_t sound) { tree.ResumeSound(sound); }},
    {"stopSound", "", "hUser, nSoundIndex", [](HUDTree& tree, uint32_t sound) { tree.StopSound(sound); }},
    {"stopAllSounds", "", "hUser", [](HUDTree& tree) { tree.StopAllSounds(); }},
    {"setSoundVolume", "", "hUser, nSoundIndex, nVolume",
     [](HUDTree& tree, uint32_t sound, ByteLevel volume) { tree.SetSoundVolume(sound, volume); }},
    {"getSoundPlaybackProgress", "nProgress", "hUser, nSoundIndex",
     [](const HUDTree& tree, uint32_t sound) { return ByteLevel(tree.GetSoundPlaybackProgress(sound)); }},
    {"isSoundPlaying", "bPlaying", "hUser, nSoundIndex",
     [](const HUDTree& tree, uint32_t sound) { return tree.IsSoundPlaying(sound); }},
    {"isSoundPaused", "bPaused", "hUser, nSoundIndex",
     [](const HUDTree& tree, uint32_t sound) { return tree.IsSoundPaused(sound); }},

    {"setCursorVisible", "", "hUser, bVisible",
     [](HUDTree& tree, bool visible) { tree.isCursorVisible = visible; }},
    {"setCursorPosition", "", "hUser, nPosX, nPosY",
     [](HUDTree& tree, HUDPosition position) { tree.SetCursorPosition(position); },
     "in each frame, with the cursor hidden, it lets the player look around without end"},
    {"getCursorPosition", "nPosX, nPosY", "hUser",
     [](const HUDTree& tree) { return HUDPosition(tree.GetCursorPosition()); }},
    {"forceCursorShape", "", "hUser, kCursorShape",
     [](HUDTree& tree, HUDTree::CursorShape shape) { tree.forcedCursorShape = shape; }},
};

constexpr ScriptFunction kActionFunctions[] = {
    {"beginActionCommand", "", "hAction, kCommandType", Call<&HUDAction::BeginCommand>},
    {"pushActionCommandArgument", "", "hAction, vArgument",
     [](HUDAction& action, AnyArgument argument) { action.PushCommandArgument(GetValue(argument)); }},
    {"pushActionCommandRuntimeArgument", "", "hAction, kRuntimeArgument",
     [](HUDAction& action, HUDAction::RuntimeValue value) { action.PushCommandArgument(value); }},
    {"endActionCommand", "", "hAction", Call<&HUDAction::EndCommand>},

    {"setTimerOnTickAction", "", "hTimer, hAction",
     [](HUDTimer& timer, HUDAction& action) { timer.action = &action; }},
    {"setTimerTickTime", "", "hTimer, nTime", [](HUDTimer& timer, float seconds) { timer.period = seconds; }},

    {"callAction", "bOK", "hUser, sActionTag, ...", Call<CallAction>},
    {"stopAction", "", "hUser, sActionTag",
     [](CurrentHUDTree tree, const char* tag) { tree->StopAction(FindAction("stopAction", tree, tag)); }},
    {"pauseAction", "", "hUser, sActionTag",
     [](CurrentHUDTree tree, const char* tag) {
         if (HUDAction* action = FindAction("pauseAction", tree, tag)) action->SetPaused(true);
     }},
    {"resumeAction", "", "hUser, sActionTag",
     [](CurrentHUDTree tree, const char* tag) {
         if (HUDAction* action = FindAction("resumeAction", tree, tag)) action->SetPaused(false);
     }},
    {"isActionRunning", "bRunning", "hUser, sActionTag",
     [](CurrentHUDTree tree, const char* tag) {
         const HUDAction* action = FindAction("isActionRunning", tree, tag);
         return action && action->IsRunning();
     }},
    {"isActionPaused", "bPaused", "hUser, sActionTag",
     [](CurrentHUDTree tree, const char* tag) {
         const HUDAction* action = FindAction("isActionPaused", tree, tag);
         return action && action->IsRunning() && action->IsPaused();
     }},
    {"stopAllActions", "", "hUser", Call<&HUDTree::StopAllActions>},
    {"pauseAllActions", "", "hUser", [](HUDTree& tree) { tree.PauseAllActions(true); }},
    {"resumeAllActions", "", "hUser", [](HUDTree& tree) { tree.PauseAllActions(false); }},

    {"getUnderCursorComponent", "hComponent", "hUser", Call<&HUDTree::GetUnderCursorElement>},
    {"getUnderCursorListItem", "nIndex", "hUser", Call<GetUnderCursorListItem>},
    {"getFocusedComponent", "hComponent", "hUser", Call<&HUDTree::GetFocusedElement>},
    {"enterModalMode", "bOK", "hComponent",
     [](HUDElement& component) {
         return IsCurrent(component) && component.GetTree().EnterModalLoop(&component);
     }},
    {"leaveModalMode", "", "hComponent",
     [](HUDElement& component) {
         if (IsCurrent(component)) component.GetTree().LeaveModalLoop(&component);
     }},
    {"getComponentAtPoint", "hComponent", "hUser, nPointX, nPointY",
     [](const HUDTree& tree, HUDPosition point) { return tree.FindUnderCoordElement(point); }},

    // From here on, games know the functions, but new ones do without.
    {"setDefaultOnClickAction", "", "",
     [](CurrentHUDTree tree, HUDAction& action) { tree->defaultOnClickAction = &action; }, kInternal,
     "Deprecated"},
    {"setDefaultOnClickedAction", "", "",
     [](CurrentHUDTree tree, HUDAction& action) { tree->defaultOnClickedAction = &action; }, kInternal,
     "Deprecated"},
    {"setDefaultOnKeyUpAction", "", "", DoNothing, kInternal, "Deprecated"},
    {"setDefaultOnKeyDownAction", "", "", DoNothing, kInternal, "Deprecated"},
    {"setDefaultHilightedBackgroundColor", "", "hUser, nRed, nGreen, nBlue, nAlpha", DoNothing, kInternal},
    {"setDefaultHilightedForegroundColor", "", "hUser, nRed, nGreen, nBlue, nAlpha", DoNothing, kInternal},
    {"setDefaultHilightedBorderColor", "", "hUser, nRed, nGreen, nBlue, nAlpha", DoNothing, kInternal},
    {"setDefaultFocusedBackgroundColor", "", "hUser, nRed, nGreen, nBlue, nAlpha", DoNothing, kInternal},
    {"setDefaultFocusedForegroundColor", "", "hUser, nRed, nGreen, nBlue, nAlpha", DoNothing, kInternal},
    {"setDefaultFocusedBorderColor", "", "hUser, nRed, nGreen, nBlue, nAlpha", DoNothing, kInternal},
    {"setDefaultClickedBackgroundColor", "", "hUser, nRed, nGreen, nBlue, nAlpha", DoNothing, kInternal},
    {"setDefaultClickedForegroundColor", "", "hUser, nRed, nGreen, nBlue, nAlpha", DoNothing, kInternal},
    {"setDefaultClickedBorderColor", "", "hUser, nRed, nGreen, nBlue, nAlpha", DoNothing, kInternal},
    {"setComponentPositionUnits", "", "", DoNothing, kInternal, "Not already available"},
    {"setComponentSizeUnits", "", "", DoNothing, kInternal, "Not already available"},
};

constexpr ScriptPackage::Functions kTables[] = {
    kTreeFunctions,    kHUDComponentFunctions, kHUDTextFunctions, kHUDDisplayFunctions,
    kHUDListFunctions, kHUDSliderFunctions,    kActionFunctions,
};

}  // namespace

constinit ScriptPackage AIScriptAPI_HUD("hud", kTables, kHUDConstants);

}  // namespace Corvane::EngineCore
