#include "EngineCore/HighLevel/HUD/HUDAction.h"

#include <algorithm>

#include "EngineCore/HighLevel/Game/GamePlayer.h"
#include "EngineCore/HighLevel/HUD/HUDTree.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

HUDAction::Value HUDAction::GetHandleValue(const Handle* handle) {
    if (!handle) return {};
    switch (handle->kind) {
        case Handle::kObject:
            return AIVariable::ObjectReference::To(static_cast<const Object*>(handle->target));
        case Handle::kUser: {
            const auto* user = static_cast<const GamePlayer*>(handle->target);
            return user->IsLocal() ? UserReference{} : UserReference{user->GetID()};
        }
        case Handle::kHUDComponent:
            return HUDLink<HUDElement>(static_cast<const HUDElement*>(handle->target));
        case Handle::kHUDAction:
            return HUDLink<HUDAction>(static_cast<const HUDAction*>(handle->target));
        case Handle::kHUDTimer:
            return HUDLink<HUDTimer>(static_cast<const HUDTimer*>(handle->target));
        default:
            // No command works with it, but an event tells that there is one.
            return true;
    }
}

void HUDAction::BeginCommand(CommandType type) {
    m_isCommandOpen = m_commands.Add({type, {}}) != m_commands.kNone;
}

bool HUDAction::PushCommandArgument(const Value& value) {
    if (m_isCommandOpen) return m_commands.GetLast().arguments.Add(value) != m_commands.kNone;
    Log::Message(Log::kScripting, "HUD : Trying to push an argument into a locked action...");
    return false;
}

void HUDAction::ClearCallArguments() {
    std::fill(std::begin(m_callArguments), std::end(m_callArguments), Value());
    m_callArgumentCount = 0;
}

bool HUDAction::PushCallArgument(const Value& value) {
    if (m_callArgumentCount == kCallArgumentCount) return false;
    m_callArguments[m_callArgumentCount++] = value;
    return true;
}

void HUDAction::PrepareCall() {
    m_isRunning = true;
    m_isPaused = m_isStopping = false;
    GoToCommand(0);
}

void HUDAction::GoToCommand(uint32_t position) {
    m_position = position;
    m_isWaiting = false;
    m_elapsed = 0;
    std::fill(std::begin(m_fractions), std::end(m_fractions), 0.0f);
}

float HUDAction::ComputeDeltaFactor(Interpolator interpolator, float from, float to, float duration) {
    const auto ease = [interpolator](float x) {
        switch (interpolator) {
            case kLinear:
                return x;
            case kPower2:
                return x * x;
            case kPower3:
                return x * x * x;
            case kPower4:
                return x * x * x * x;
            case kRoot2:
                return std::sqrt(x);
            case kRoot3:
                return std::cbrt(x);
            case kRoot4:
                return std::sqrt(std::sqrt(x));
            default:
                break;
        }
        if (interpolator < kSpring1 || interpolator > kSpring6) return 0.0f;
        const float angle = 10.0f * float(interpolator - kSpring1 + 1) * x;
        const float swing = (std::sin(angle) + std::cos(angle)) * std::pow(10.0f, -5 * x);
        return 1 - std::clamp(swing, -1.0f, 1.0f);
    };
    const float scale = Math::InvIfNotNull(duration);
    const float done = ease(from * scale);
    return (ease(to * scale) - done) * Math::InvIfNotNull(1 - done);
}

}  // namespace Corvane::EngineCore
