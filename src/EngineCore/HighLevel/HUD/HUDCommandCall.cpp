#include "EngineCore/HighLevel/HUD/HUDCommandCall.h"

#include <algorithm>

#include "EngineCore/HighLevel/Game/GamePlayer.h"

namespace Corvane::EngineCore {

const HUDCommandCall::Value& HUDCommandCall::Next() {
    static const Value kNothing;
    m_isRuntimeValue = false;
    if (!HasNext()) return kNothing;
    const Value& argument = m_arguments[m_next++];
    const auto* runtimeValue = std::get_if<HUDAction::RuntimeValue>(&argument);
    if (!runtimeValue) return argument;
    m_isRuntimeValue = true;
    return m_runtimeValue = GetRuntimeValue(*runtimeValue);
}

HUDCommandCall::Value HUDCommandCall::GetRuntimeValue(HUDAction::RuntimeValue value) const {
    const GamePlayer& user = tree.GetUser();
    const auto getObject = [](const Object* object) {
        return object ? AIVariable::ObjectReference::To(object) : Value();
    };
    switch (value) {
        case HUDAction::kLastClickedScreenPointX:
            return 1000 * tree.GetLastClickPosition().x;
        case HUDAction::kLastClickedScreenPointY:
            return 1000 * tree.GetLastClickPosition().y;
        case HUDAction::kCurrentUserMainObject:
            return getObject(user.GetMainObject());
        case HUDAction::kCurrentUserMainCamera:
            return getObject(user.GetMainCamera());
        case HUDAction::kCurrentCursorScreenPointX:
            return tree.GetCursorPosition().x;
        case HUDAction::kCurrentCursorScreenPointY:
            return tree.GetCursorPosition().y;
        case HUDAction::kCurrentUser:
            return HUDAction::UserReference{};
        default:
            break;
    }
    const uint32_t argument = value - HUDAction::kCallArgument0, reg = value - HUDAction::kRegister0;
    if (argument < HUDAction::kCallArgumentCount) return m_action.m_callArguments[argument];
    if (reg < HUDAction::kRegisterCount) return m_action.m_registers[reg];
    return {};
}

// What is written in the command is converted; runtime values must be of the right kind.

void HUDCommandCall::Read(bool& value) {
    const Value& next = Next();
    const auto* number = std::get_if<float>(&next);
    const auto* boolean = std::get_if<bool>(&next);
    value = boolean ? *boolean : number && *number > 0 && !m_isRuntimeValue;
}

void HUDCommandCall::Read(float& value) {
    const Value& next = Next();
    const auto* number = std::get_if<float>(&next);
    const auto* boolean = std::get_if<bool>(&next);
    value = number ? *number : float(boolean && *boolean && !m_isRuntimeValue);
}

void HUDCommandCall::Read(uint8_t& value) {
    float number;
    Read(number);
    value = number > 0 ? uint8_t(std::min(number, 255.0f)) : 0;
}

void HUDCommandCall::Read(uint32_t& value) {
    float number;
    Read(number);
    value = number >= 0 && number < 0x1p32f ? uint32_t(number) : UINT32_MAX;
}

void HUDCommandCall::Read(HUDAction::Interpolator& value) {
    uint8_t number;
    Read(number);
    value = HUDAction::Interpolator(number);
}

void HUDCommandCall::Read(String& value) {
    const auto* text = std::get_if<String>(&Next());
    value = text ? *text : String();
}

void HUDCommandCall::Read(GFXColor& value) {
    uint8_t channels[4];
    for (uint8_t& channel : channels) Read(channel);
    value = GFXColor::FromBytes(channels[0], channels[1], channels[2], channels[3]);
}

void HUDCommandCall::Read(Needed<Value>& needed) {
    uint32_t index;
    Read(index);
    needed.object = index < HUDAction::kRegisterCount ? &m_action.m_registers[index] : nullptr;
}

bool HUDCommandCall::CallAction(HUDAction& callee, bool waits) {
    if (!m_action.m_isWaiting) {
        // The callee may be this action, whose own arguments are among the new ones.
        Array<Value> arguments;
        while (HasNext()) arguments.Add(Next());
        callee.ClearCallArguments();
        for (const Value& argument : arguments) callee.PushCallArgument(argument);
        tree.CallAction(&callee);
    }
    // To wait for itself would never end.
    m_action.m_isWaiting = waits && callee.IsRunning() && &callee != &m_action;
    return !m_action.m_isWaiting;
}

bool HUDCommandCall::Sleep(float duration) {
    float& elapsed = m_action.m_elapsed;
    if (!(elapsed < duration)) return true;
    elapsed = std::min(elapsed + m_seconds, duration);
    return false;
}

GFXColor HUDCommandCall::Blend(GFXColor value, GFXColor target, float factor) {
    return GFXColor::FromBytes(Blend(value.GetRed(), target.GetRed(), factor, 0),
                               Blend(value.GetGreen(), target.GetGreen(), factor, 1),
                               Blend(value.GetBlue(), target.GetBlue(), factor, 2),
                               Blend(value.GetAlpha(), target.GetAlpha(), factor, 3));
}

uint8_t HUDCommandCall::Blend(uint8_t value, uint8_t target, float factor, uint32_t channel) {
    // Without the fractions, a slow fade would stand still until its steps are larger than 1.
    float& fraction = m_action.m_fractions[channel];
    const float exact = float(value) + fraction;
    const float blended = std::clamp(exact + (float(target) - exact) * factor, 0.0f, 255.0f);
    const auto result = uint8_t(blended);
    fraction = blended - float(result);
    return result;
}

}  // namespace Corvane::EngineCore
