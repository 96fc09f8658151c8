#include <algorithm>
#include <functional>

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/HUD/HUDCommandCall.h"
#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI_HUD.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

using Call = HUDCommandCall;
using Value = HUDAction::Value;

using Seconds = Call::In<0.001f>;
using Radians = Call::In<Math::kDegreesToRadians>;
using Volume = Call::In<0.003921569f>;
// Of the parent.
using Extent = Call::In<0.02f>;
using Size = Call::Pair<Extent>;
using Position = Call::Pair<Call::In<0.02f, -1.0f>>;
using UV = Call::Pair<float>;

// Properties of components. Each is a field, or what a getter gives and a setter takes.

template <typename Unit, auto kGet, auto kSet = kGet>
constexpr auto Set = [](HUDElement& element, Unit target) {
    if constexpr (std::is_member_object_pointer_v<decltype(kSet)>)
        element.*kSet = target;
    else
        std::invoke(kSet, element, target);
};

template <typename Unit, auto kGet, auto kSet = kGet>
constexpr auto Interpolate =
    [](HUDElement& element, Unit target, HUDAction::Interpolator interpolator, Seconds duration, Call& call) {
        auto value = std::invoke(kGet, element);
        const bool isOver = call.Interpolate<decltype(value)>(value, target, interpolator, duration);
        Set<decltype(value), kGet, kSet>(element, value);
        return isOver;
    };

constexpr auto GetWidth = [](const HUDElement& element) { return element.GetSize().x; };
constexpr auto SetWidth = [](HUDElement& element, float width) {
    element.SetSize({width, element.GetSize().y});
};
constexpr auto GetHeight = [](const HUDElement& element) { return element.GetSize().y; };
constexpr auto SetHeight = [](HUDElement& element, float height) {
    element.SetSize({element.GetSize().x, height});
};

template <HUDElement::Flags kFlag>
constexpr auto SetFlag = [](HUDElement& element, bool value) { element.SetFlag(kFlag, value); };

template <HUDElement::Type kType>
constexpr auto SetText = [](HUDElement& element, const String& text) {
    if (element.GetType() == kType) element.SetText(text);
};

constexpr auto SetBackgroundImage = [](HUDElement& element, const String& name) {
    Ref<GFXTexture> image;
    if (!name.IsEmpty()) {
        image = Resource::GetFactory()->GetNamed<GFXTexture>(Resource::kTexture, name);
        if (!image) return;
    }
    element.backgroundImage = image;
};

template <int kX, int kY>
constexpr auto MatchPoint = [](HUDElement& element, HUDElement& target) {
    element.MatchElementScreenSpacePoint(target, {kX, kY});
};

template <void (GFXMovie::*kDo)()>
constexpr auto ControlMovie = [](HUDElement& element) {
    if (element.movie) (element.movie->*kDo)();
};

template <void (HUDTimer::*kDo)()>
constexpr auto ControlTimer = [](HUDTimer& timer) { (timer.*kDo)(); };

template <auto kDo>
constexpr auto ControlSound = [](uint32_t sound, Call& call) { (call.tree.*kDo)(sound); };

template <bool kLoop>
constexpr auto PlaySound =
    [](uint32_t sound, Volume volume, Call& call) { call.tree.PlaySound(sound, volume, kLoop); };

/// What a component of the type tells; the neutral value without one.
template <HUDElement::Type kType, typename Get, typename Neutral>
Value Ask(const HUDElement* element, Get get, Neutral neutral) {
    return element && element->GetType() == kType ? Neutral(get(*element)) : neutral;
}

constexpr auto SendEvent = [](const Value& target, const String& aiModel, const String& handler, Call& call) {
    const Game& game = *call.tree.GetUser().GetGame();
    const auto* object = std::get_if<AIVariable::ObjectReference>(&target);
    const auto* user = std::get_if<HUDAction::UserReference>(&target);
    const void* receiver = nullptr;
    if (object) receiver = game.GetObject(object->objectID, object->sceneID);
    if (user) receiver = user->id ? game.GetPlayer(*user->id) : &call.tree.GetUser();
    if (!receiver) return;

    MessageManager& messages = *call.tree.GetUser().GetGame()->GetMessageManager();
    messages.PushMessageArgument(handler.GetText());
    while (call.HasNext()) {
        const Value& argument = call.Next();
        if (const auto* number = std::get_if<float>(&argument))
            messages.PushMessageArgument(*number);
        else if (const auto* text = std::get_if<String>(&argument))
            messages.PushMessageArgument(text->GetText());
        else if (const auto* boolean = std::get_if<bool>(&argument))
            messages.PushMessageArgument(*boolean);
        else  // Of everything else, the model hears only whether there is something.
            messages.PushMessageArgument(!std::holds_alternative<std::monostate>(argument));
    }
    messages.SendAIMessage(receiver, aiModel.GetText(),
                           object ? MessageManager::kObjectEvent : MessageManager::kUserEvent);
};

/// As `kLetters` has them. A colour has four channels here, and a register is a number.
template <typename Parameter>
constexpr const char* kArgumentLetters = kLetters<std::remove_cvref_t<Parameter>>;
template <>
constexpr const char* kArgumentLetters<GFXColor> = kLetters<ByteColor>;
template <>
constexpr const char* kArgumentLetters<Value&> = "n";

template <typename Result, typename... Parameters>
constexpr bool FitsArguments(Result (*)(Parameters...), const char* names) {
    return (TakeNames(names, kArgumentLetters<Parameters>) && ...) && (!*names || *names == '.');
}

struct Command {
    HUDAction::CommandType type;
    const char* arguments;
    bool (*run)(Call& call);

    template <typename Body>
    constexpr Command(HUDAction::CommandType type, const char* arguments, Body)
        : type(type), arguments(arguments), run([](Call& call) { return call.Run(+Body()); }) {
        if (!FitsArguments(+Body(), arguments)) ArgumentNamesDoNotFitTheBody();
    }

private:
    // The compiler stops at a row that calls it.
    static void ArgumentNamesDoNotFitTheBody() {}
};

constexpr HUDAction::CommandType kFirstCommand = HUDAction::kCallAction;
/// In the order of their codes.
constexpr Command kCommands[] = {
    {HUDAction::kCallAction, "hAction, bWait, ...",
     [](HUDAction& callee, bool waits, Call& call) { return call.CallAction(callee, waits); }},
    {HUDAction::kSendEventToObject, "hObject, sAIModel, sHandler, ...", SendEvent},
    {HUDAction::kSetVisible, "hComponent, bVisible", SetFlag<HUDElement::kVisible>},
    {HUDAction::kSetActive, "hComponent, bActive", SetFlag<HUDElement::kActive>},
    {HUDAction::kSetFocus, "hOptionalComponent",
     [](HUDElement* element, Call& call) { call.tree.SetFocusedElement(element); }},
    {HUDAction::kSetPosition, "hComponent, nPosX, nPosY", Set<Position, &HUDElement::position>},
    {HUDAction::kSetSize, "hComponent, nWidth, nHeight",
     Set<Size, &HUDElement::GetSize, &HUDElement::SetSize>},
    {HUDAction::kSetOpacity, "hComponent, nOpacity",
     Set<uint8_t, &HUDElement::GetOpacity, &HUDElement::SetOpacity>},
    {HUDAction::kInterpolatePosition, "hComponent, nPosX, nPosY, kInterpolator, nTime",
     Interpolate<Position, &HUDElement::position>},
    {HUDAction::kInterpolateSize, "hComponent, nWidth, nHeight, kInterpolator, nTime",
     Interpolate<Size, &HUDElement::GetSize, &HUDElement::SetSize>},
    {HUDAction::kInterpolateOpacity, "hComponent, nOpacity, kInterpolator, nTime",
     Interpolate<uint8_t, &HUDElement::GetOpacity, &HUDElement::SetOpacity>},
    {HUDAction::kSleep, "nTime", [](Seconds duration, Call& call) { return call.Sleep(duration); }},
    {HUDAction::kSetCursorVisible, "bVisible",
     [](bool visible, Call& call) { call.tree.isCursorVisible = visible; }},
    {HUDAction::kStartTimer, "hTimer", ControlTimer<&HUDTimer::Start>},
    {HUDAction::kPauseTimer, "hTimer", ControlTimer<&HUDTimer::Pause>},
    {HUDAction::kStopTimer, "hTimer", ControlTimer<&HUDTimer::Stop>},
    {HUDAction::kSetCursorPosition, "nX, nY",
     [](Call::Pair<float> position, Call& call) { call.tree.SetCursorPosition(position); }},
    {HUDAction::kPlayMovie, "hComponent", ControlMovie<&GFXMovie::Play>},
    {HUDAction::kPauseMovie, "hComponent", ControlMovie<&GFXMovie::Pause>},
    {HUDAction::kStopMovie, "hComponent", ControlMovie<&GFXMovie::Stop>},
    {HUDAction::kInterpolateProgressValue, "hComponent, nValue, kInterpolator, nTime",
     Interpolate<uint8_t, &HUDElement::progressValue>},
    {HUDAction::kSendEventToUser, "hUser, sAIModel, sHandler, ...", SendEvent},
    {HUDAction::kStopAction, "hAction",
     [](HUDAction& action, Call& call) { call.tree.StopAction(&action, true); }},
    {HUDAction::kPlaySound, "nSoundIndex, nVolume", PlaySound<false>},
    {HUDAction::kSetBackgroundColor, "hComponent, nRed, nGreen, nBlue, nAlpha",
     Set<GFXColor, &HUDElement::backgroundColor>},
    {HUDAction::kSetForegroundColor, "hComponent, nRed, nGreen, nBlue, nAlpha",
     Set<GFXColor, &HUDElement::foregroundColor>},
    {HUDAction::kSetBorderColor, "hComponent, nRed, nGreen, nBlue, nAlpha",
     Set<GFXColor, &HUDElement::borderColor>},
    {HUDAction::kSetLabelText, "hComponent, sText", SetText<HUDElement::kTypeLabel>},
    {HUDAction::kSetBackgroundImage, "hComponent, sImage", SetBackgroundImage},
    {HUDAction::kInterpolateBackgroundColor, "hComponent, nRed, nGreen, nBlue, nAlpha, kInterpolator, nTime",
     Interpolate<GFXColor, &HUDElement::backgroundColor>},
    {HUDAction::kInterpolateForegroundColor, "hComponent, nRed, nGreen, nBlue, nAlpha, kInterpolator, nTime",
     Interpolate<GFXColor, &HUDElement::foregroundColor>},
    {HUDAction::kInterpolateBorderColor, "hComponent, nRed, nGreen, nBlue, nAlpha, kInterpolator, nTime",
     Interpolate<GFXColor, &HUDElement::borderColor>},
    {HUDAction::kSetButtonText, "hComponent, sText", SetText<HUDElement::kTypeButton>},
    {HUDAction::kSetEditText, "hComponent, sText", SetText<HUDElement::kTypeEdit>},
    {HUDAction::kEnterModalMode, "hComponent",
     [](HUDElement& element, Call& call) { call.tree.EnterModalLoop(&element); }},
    {HUDAction::kLeaveModalMode, "hComponent",
     [](HUDElement& element, Call& call) { call.tree.LeaveModalLoop(&element); }},
    {HUDAction::kSetCheckText, "hComponent, sText", SetText<HUDElement::kTypeCheck>},
    {HUDAction::kSetCheckState, "hComponent, bChecked",
     [](HUDElement& element, bool checked) {
         if (element.GetType() == HUDElement::kTypeCheck) element.SetState(HUDElement::kChecked, checked);
     }},
    {HUDAction::kMatchScreenSpaceCenter, "hComponent, hOtherComponent", MatchPoint<0, 0>},
    {HUDAction::kMatchScreenSpaceBottomLeftCorner, "hComponent, hOtherComponent", MatchPoint<-1, -1>},
    {HUDAction::kMatchScreenSpaceTopLeftCorner, "hComponent, hOtherComponent", MatchPoint<-1, 1>},
    {HUDAction::kMatchScreenSpaceBottomRightCorner, "hComponent, hOtherComponent", MatchPoint<1, -1>},
    {HUDAction::kMatchScreenSpaceTopRightCorner, "hComponent, hOtherComponent", MatchPoint<1, 1>},
    {HUDAction::kInterpolateWidth, "hComponent, nWidth, kInterpolator, nTime",
     Interpolate<Extent, GetWidth, SetWidth>},
    {HUDAction::kInterpolateHeight, "hComponent, nHeight, kInterpolator, nTime",
     Interpolate<Extent, GetHeight, SetHeight>},
    {HUDAction::kSetWidth, "hComponent, nWidth", Set<Extent, GetWidth, SetWidth>},
    {HUDAction::kSetHeight, "hComponent, nHeight", Set<Extent, GetHeight, SetHeight>},
    {HUDAction::kMatchScreenSpaceWidth, "hComponent, hOtherComponent",
     [](HUDElement& element, HUDElement& target) { element.MatchElementScreenSpaceWidth(target); }},
    {HUDAction::kMatchScreenSpaceHeight, "hComponent, hOtherComponent",
     [](HUDElement& element, HUDElement& target) { element.MatchElementScreenSpaceHeight(target); }},
    {HUDAction::kCopyEditTextToRegister, "hComponent, nRegister",
     [](HUDElement* element, Value& reg) {
         reg = Ask<HUDElement::kTypeEdit>(element, std::mem_fn(&HUDElement::GetText), String());
     }},
    {HUDAction::kCopyTagToRegister, "hComponent, nRegister",
     [](HUDElement* element, Value& reg) {
         const String* tag = element ? element->GetTag() : nullptr;
         reg = tag ? *tag : String();
     }},
    {HUDAction::kCopyCheckStateToRegister, "hComponent, nRegister",
     [](HUDElement* element, Value& reg) {
         const auto isChecked = [](const HUDElement& check) { return check.HasState(HUDElement::kChecked); };
         reg = Ask<HUDElement::kTypeCheck>(element, isChecked, false);
     }},
    {HUDAction::kCopyListItemTextToRegister, "hComponent, nItem, nColumn, nRegister",
     [](HUDElement* element, uint32_t row, uint32_t column, Value& reg) {
         const auto getText = [=](const HUDElement& list) { return list.ListGetItemTextAt(row, column); };
         reg = Ask<HUDElement::kTypeList>(element, getText, String());
     }},
    {HUDAction::kCopyListLastSelectedItemToRegister, "hComponent, nRegister",
     [](HUDElement* element, Value& reg) {
         const auto getLast = [](const HUDElement& list) {
             return list.ListGetSelectedItemAt(list.ListGetSelectedItemCount() - 1);
         };
         reg = Ask<HUDElement::kTypeList>(element, getLast, -1.0f);
     }},
    {HUDAction::kCopyProgressValueToRegister, "hComponent, nRegister",
     [](HUDElement* element, Value& reg) {
         reg = Ask<HUDElement::kTypeProgress>(element, std::mem_fn(&HUDElement::progressValue), 0.0f);
     }},
    {HUDAction::kCopySliderValueToRegister, "hComponent, nRegister",
     [](HUDElement* element, Value& reg) {
         reg = Ask<HUDElement::kTypeSlider>(element, std::mem_fn(&HUDElement::sliderValue), 0.0f);
     }},
    {HUDAction::kSetRotation, "hComponent, nAngle", Set<Radians, &HUDElement::rotation>},
    {HUDAction::kInterpolateRotation, "hComponent, nAngle, kInterpolator, nTime",
     Interpolate<Radians, &HUDElement::rotation>},
    {HUDAction::kSetBackgroundImageUVOffset, "hComponent, nU, nV",
     Set<UV, &HUDElement::backgroundImageUVOffset>},
    {HUDAction::kSetBackgroundImageUVScale, "hComponent, nU, nV",
     Set<UV, &HUDElement::backgroundImageUVScale>},
    {HUDAction::kStopSound, "nSoundIndex", ControlSound<&HUDTree::StopSound>},
    {HUDAction::kPauseSound, "nSoundIndex", ControlSound<&HUDTree::PauseSound>},
    {HUDAction::kResumeSound, "nSoundIndex", ControlSound<&HUDTree::ResumeSound>},
    {HUDAction::kPlaySoundLoop, "nSoundIndex, nVolume", PlaySound<true>},
};

consteval bool AreInOrder() {
    for (const Command& command : kCommands) {
        if (command.type != kFirstCommand + (&command - kCommands)) return false;
    }
    return true;
}
static_assert(AreInOrder());

const Command* FindCommand(uint32_t type) {
    const uint32_t index = type - kFirstCommand;
    return index < std::size(kCommands) ? &kCommands[index] : nullptr;
}

template <typename... T>
bool HoldsOneOf(const Value& value) {
    return (std::holds_alternative<T>(value) || ...);
}
/// Whether a value is what the name of an argument says.
bool IsA(std::string_view name, const Value& value) {
    if (name[0] == 's') return HoldsOneOf<String>(value);
    if (name[0] != 'h') return HoldsOneOf<float, bool>(value);
    if (name == "hAction") return HoldsOneOf<HUDLink<HUDAction>>(value);
    if (name == "hTimer") return HoldsOneOf<HUDLink<HUDTimer>>(value);
    if (name == "hObject" || name == "hUser")
        return HoldsOneOf<AIVariable::ObjectReference, HUDAction::UserReference>(value);
    return HoldsOneOf<HUDLink<HUDElement>>(value) ||
           (name == "hOptionalComponent" && HoldsOneOf<std::monostate>(value));
}

}  // namespace

const char* HUDAction::GetCommandArguments(uint32_t type) {
    const auto* command = FindCommand(type);
    return command ? command->arguments : "";
}

bool HUDAction::RunOneFrame(float seconds) {
    if (m_isPaused) return true;
    const bool givesHints = GetTree().GetUser().GetGame()->GetAIStack()->GivesHints();
    for (; m_position < m_commands.GetCount(); GoToCommand(m_position + 1)) {
        if (givesHints) HintAtArguments();
        const auto& [type, arguments] = m_commands[m_position];
        HUDCommandCall call(*this, arguments, seconds);
        const auto* command = FindCommand(type);
        if (command && !command->run(call)) return true;
    }
    return false;
}

void HUDAction::HintAtArguments() {
    const auto& [type, arguments] = m_commands[m_position];
    HUDCommandCall call(*this, arguments, 0);
    std::string_view names = GetCommandArguments(type);
    for (int i = 1; !names.empty() && names[0] != '.'; ++i) {
        const std::string_view name = names.substr(0, names.find(','));
        names.remove_prefix(std::min(names.size(), name.size() + 2));
        if (IsA(name, call.Next())) continue;
        const char* constant = "";
        for (const ScriptConstant& c : kHUDConstants)
            if (c.number == float(type) && ConstString(c.name).BeginsBy("kCommandType")) constant = c.name;
        const String* tag = GetTag();
        return GetTree().GetUser().GetGame()->GetAIStack()->WarnOnce(String().Format(
            "HUD action '%s', command %u: hud.%s ( %s ) lacks argument %d, or got something else for it",
            tag ? tag->GetText() : "", m_position + 1, constant, GetCommandArguments(type), i));
    }
}

}  // namespace Corvane::EngineCore
