#include <algorithm>
#include <functional>

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/HUD/HUDCommandCall.h"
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
        image = Resource::GetFactory()->GetReferenced<GFXTexture>(Resource::kTexture, name);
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
    const void* receiver = object
                               ? static_cast<const void*>(game.GetObject(object->objectID, object->sceneID))
                           : user ? game.GetPlayer(user->id)
                                  : nullptr;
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

struct Command {
    HUDAction::CommandType type;
    bool (*run)(Call& call);

    template <typename Body>
    constexpr Command(HUDAction::CommandType type, Body)
        : type(type), run([](Call& call) { return call.Run(+Body()); }) {}
};

constexpr HUDAction::CommandType kFirstCommand = HUDAction::kCallAction;
/// In the order of their codes.
constexpr Command kCommands[] = {
    {HUDAction::kCallAction,
     [](HUDAction& callee, bool waits, Call& call) { return call.CallAction(callee, waits); }},
    {HUDAction::kSendEventToObject, SendEvent},
    {HUDAction::kSetVisible, SetFlag<HUDElement::kVisible>},
    {HUDAction::kSetActive, SetFlag<HUDElement::kActive>},
    {HUDAction::kSetFocus, [](HUDElement* element, Call& call) { call.tree.SetFocusedElement(element); }},
    {HUDAction::kSetPosition, Set<Position, &HUDElement::position>},
    {HUDAction::kSetSize, Set<Size, &HUDElement::GetSize, &HUDElement::SetSize>},
    {HUDAction::kSetOpacity, Set<uint8_t, &HUDElement::GetOpacity, &HUDElement::SetOpacity>},
    {HUDAction::kInterpolatePosition, Interpolate<Position, &HUDElement::position>},
    {HUDAction::kInterpolateSize, Interpolate<Size, &HUDElement::GetSize, &HUDElement::SetSize>},
    {HUDAction::kInterpolateOpacity, Interpolate<uint8_t, &HUDElement::GetOpacity, &HUDElement::SetOpacity>},
    {HUDAction::kSleep, [](Seconds duration, Call& call) { return call.Sleep(duration); }},
    {HUDAction::kSetCursorVisible, [](bool visible, Call& call) { call.tree.isCursorVisible = visible; }},
    {HUDAction::kStartTimer, ControlTimer<&HUDTimer::Start>},
    {HUDAction::kPauseTimer, ControlTimer<&HUDTimer::Pause>},
    {HUDAction::kStopTimer, ControlTimer<&HUDTimer::Stop>},
    {HUDAction::kSetCursorPosition,
     [](Call::Pair<float> position, Call& call) { call.tree.SetCursorPosition(position); }},
    {HUDAction::kPlayMovie, ControlMovie<&GFXMovie::Play>},
    {HUDAction::kPauseMovie, ControlMovie<&GFXMovie::Pause>},
    {HUDAction::kStopMovie, ControlMovie<&GFXMovie::Stop>},
    {HUDAction::kInterpolateProgressValue, Interpolate<uint8_t, &HUDElement::progressValue>},
    {HUDAction::kSendEventToUser, SendEvent},
    {HUDAction::kStopAction, [](HUDAction& action, Call& call) { call.tree.StopAction(&action, true); }},
    {HUDAction::kPlaySound, PlaySound<false>},
    {HUDAction::kSetBackgroundColor, Set<GFXColor, &HUDElement::backgroundColor>},
    {HUDAction::kSetForegroundColor, Set<GFXColor, &HUDElement::foregroundColor>},
    {HUDAction::kSetBorderColor, Set<GFXColor, &HUDElement::borderColor>},
    {HUDAction::kSetLabelText, SetText<HUDElement::kTypeLabel>},
    {HUDAction::kSetBackgroundImage, SetBackgroundImage},
    {HUDAction::kInterpolateBackgroundColor, Interpolate<GFXColor, &HUDElement::backgroundColor>},
    {HUDAction::kInterpolateForegroundColor, Interpolate<GFXColor, &HUDElement::foregroundColor>},
    {HUDAction::kInterpolateBorderColor, Interpolate<GFXColor, &HUDElement::borderColor>},
    {HUDAction::kSetButtonText, SetText<HUDElement::kTypeButton>},
    {HUDAction::kSetEditText, SetText<HUDElement::kTypeEdit>},
    {HUDAction::kEnterModalMode, [](HUDElement& element, Call& call) { call.tree.EnterModalLoop(&element); }},
    {HUDAction::kLeaveModalMode, [](HUDElement& element, Call& call) { call.tree.LeaveModalLoop(&element); }},
    {HUDAction::kSetCheckText, SetText<HUDElement::kTypeCheck>},
    {HUDAction::kSetCheckState,
     [](HUDElement& element, bool checked) {
         if (element.GetType() == HUDElement::kTypeCheck) element.SetState(HUDElement::kChecked, checked);
     }},
    {HUDAction::kMatchScreenSpaceCenter, MatchPoint<0, 0>},
    {HUDAction::kMatchScreenSpaceBottomLeftCorner, MatchPoint<-1, -1>},
    {HUDAction::kMatchScreenSpaceTopLeftCorner, MatchPoint<-1, 1>},
    {HUDAction::kMatchScreenSpaceBottomRightCorner, MatchPoint<1, -1>},
    {HUDAction::kMatchScreenSpaceTopRightCorner, MatchPoint<1, 1>},
    {HUDAction::kInterpolateWidth, Interpolate<Extent, GetWidth, SetWidth>},
    {HUDAction::kInterpolateHeight, Interpolate<Extent, GetHeight, SetHeight>},
    {HUDAction::kSetWidth, Set<Extent, GetWidth, SetWidth>},
    {HUDAction::kSetHeight, Set<Extent, GetHeight, SetHeight>},
    {HUDAction::kMatchScreenSpaceWidth,
     [](HUDElement& element, HUDElement& target) { element.MatchElementScreenSpaceWidth(target); }},
    {HUDAction::kMatchScreenSpaceHeight,
     [](HUDElement& element, HUDElement& target) { element.MatchElementScreenSpaceHeight(target); }},
    {HUDAction::kCopyEditTextToRegister,
     [](HUDElement* element, Value& reg) {
         reg = Ask<HUDElement::kTypeEdit>(element, std::mem_fn(&HUDElement::GetText), String());
     }},
    {HUDAction::kCopyTagToRegister,
     [](HUDElement* element, Value& reg) {
         const String* tag = element ? element->GetTag() : nullptr;
         reg = tag ? *tag : String();
     }},
    {HUDAction::kCopyCheckStateToRegister,
     [](HUDElement* element, Value& reg) {
         const auto isChecked = [](const HUDElement& check) { return check.HasState(HUDElement::kChecked); };
         reg = Ask<HUDElement::kTypeCheck>(element, isChecked, false);
     }},
    {HUDAction::kCopyListItemTextToRegister,
     [](HUDElement* element, uint32_t row, uint32_t column, Value& reg) {
         const auto getText = [=](const HUDElement& list) { return list.ListGetItemTextAt(row, column); };
         reg = Ask<HUDElement::kTypeList>(element, getText, String());
     }},
    {HUDAction::kCopyListLastSelectedItemToRegister,
     [](HUDElement* element, Value& reg) {
         const auto getLast = [](const HUDElement& list) {
             return list.ListGetSelectedItemAt(list.ListGetSelectedItemCount() - 1);
         };
         reg = Ask<HUDElement::kTypeList>(element, getLast, -1.0f);
     }},
    {HUDAction::kCopyProgressValueToRegister,
     [](HUDElement* element, Value& reg) {
         reg = Ask<HUDElement::kTypeProgress>(element, std::mem_fn(&HUDElement::progressValue), 0.0f);
     }},
    {HUDAction::kCopySliderValueToRegister,
     [](HUDElement* element, Value& reg) {
         reg = Ask<HUDElement::kTypeSlider>(element, std::mem_fn(&HUDElement::sliderValue), 0.0f);
     }},
    {HUDAction::kSetRotation, Set<Radians, &HUDElement::rotation>},
    {HUDAction::kInterpolateRotation, Interpolate<Radians, &HUDElement::rotation>},
    {HUDAction::kSetBackgroundImageUVOffset, Set<UV, &HUDElement::backgroundImageUVOffset>},
    {HUDAction::kSetBackgroundImageUVScale, Set<UV, &HUDElement::backgroundImageUVScale>},
    {HUDAction::kStopSound, ControlSound<&HUDTree::StopSound>},
    {HUDAction::kPauseSound, ControlSound<&HUDTree::PauseSound>},
    {HUDAction::kResumeSound, ControlSound<&HUDTree::ResumeSound>},
    {HUDAction::kPlaySoundLoop, PlaySound<true>},
};

consteval bool AreInOrder() {
    for (const Command& command : kCommands) {
        if (command.type != kFirstCommand + (&command - kCommands)) return false;
    }
    return true;
}
static_assert(AreInOrder());

}  // namespace

bool HUDAction::RunOneFrame(float seconds) {
    if (m_isPaused) return true;
    for (; m_position < m_commands.GetCount(); GoToCommand(m_position + 1)) {
        const auto& [type, arguments] = m_commands[m_position];
        const uint32_t index = type - kFirstCommand;
        Call call(*this, arguments, seconds);
        if (index < std::size(kCommands) && !kCommands[index].run(call)) return true;
    }
    return false;
}

}  // namespace Corvane::EngineCore
