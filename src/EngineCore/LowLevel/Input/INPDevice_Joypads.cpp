#include "EngineCore/LowLevel/Input/INPDevice.h"

#include <SDL.h>

#include <algorithm>
#include <utility>

#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

void INPDevice::UpdateMotionSensor() {
    // It may come and go at any time.
    if (m_joystick && !SDL_JoystickGetAttached(m_joystick)) {
        SDL_JoystickClose(std::exchange(m_joystick, nullptr));
        m_motion = kRest;
    }
    if (!m_joystick && SDL_NumJoysticks() > 0) m_joystick = SDL_JoystickOpen(0);
    if (!m_joystick) return;
    const auto getAxis = [this](int axis) { return float(SDL_JoystickGetAxis(m_joystick, axis)) / 32768; };
    const Vector2 axes = RotateToScreen({getAxis(0), -getAxis(1)});
    m_motion = {axes.x, axes.y, -getAxis(2)};
}

void INPDevice::UpdateJoypads() {
    for (Joypad& joypad : m_joypads) {
        if (!joypad.gamepad) continue;
        if (!SDL_GameControllerGetAttached(joypad.gamepad)) {
            SDL_GameControllerClose(joypad.gamepad);
            joypad = {};
            continue;
        }
        // What has changed since the last frame changes in this one, however short the press was.
        const uint32_t changed = std::exchange(joypad.changedButtons, 0);
        joypad.buttons = (~joypad.buttons & changed) | (joypad.heldButtons & ~changed);
        // It ends by itself when no frame renews it.
        constexpr uint32_t kMilliseconds = 500;
        SDL_GameControllerRumble(joypad.gamepad, joypad.vibration, joypad.vibration, kMilliseconds);
    }

    for (int i = 0; i < SDL_NumJoysticks(); ++i) {
        const int32_t id = SDL_JoystickGetDeviceInstanceID(i);
        if (FindJoypad(id)) continue;
        Joypad* joypad = FindJoypad(-1);
        if (!joypad) return;
        // Null for a joystick that is none.
        joypad->gamepad = SDL_GameControllerOpen(i);
        if (joypad->gamepad) joypad->id = id;
    }
}

INPDevice::Joypad* INPDevice::FindJoypad(int32_t id) {
    for (Joypad& joypad : m_joypads) {
        if (joypad.id == id) return &joypad;
    }
    return nullptr;
}

void INPDevice::NoteJoypadButton(int32_t id, JoypadButton button, bool isDown) {
    Joypad* joypad = FindJoypad(id);
    const uint32_t bit = 1u << button;
    if (!joypad || bool(joypad->physicalButtons & bit) == isDown) return;
    joypad->physicalButtons ^= bit;
    // What was pressed unseen is released unseen.
    if (isDown ? m_isPaused : !(joypad->heldButtons & bit)) return;
    joypad->heldButtons ^= bit;
    joypad->changedButtons |= bit;
}

INPDevice::JoypadType INPDevice::GetJoypadType(uint8_t joypad) const {
    if (joypad < kJoypadCount && m_joypads[joypad].gamepad) return kJoypadTypePS3;
    return joypad == 0 ? kJoypadTypePhone : kJoypadTypeNone;
}

Vector2 INPDevice::GetJoypadStickAxis(uint8_t joypad, uint8_t stick) const {
    if (joypad >= kJoypadCount || stick > 1 || !m_joypads[joypad].gamepad) return {};
    const auto getAxis = [&](int axis) -> int {
        return SDL_GameControllerGetAxis(m_joypads[joypad].gamepad, SDL_GameControllerAxis(axis));
    };
    const int first = stick == 0 ? SDL_CONTROLLER_AXIS_LEFTX : SDL_CONTROLLER_AXIS_RIGHTX;
    const Vector2 axes = Vector2(float(getAxis(first)), float(-getAxis(first + 1))) * (1 / 32768.f);
    // No stick comes back to its middle exactly, nor stays within a circle. Between them, it begins gently.
    constexpr float kDeadZone = 0.2f;
    const float length = axes.Length();
    const float reach = Math::Saturate((length - kDeadZone) / (1 - kDeadZone));
    return axes * (reach * Math::InvIfNotNull(length));
}

bool INPDevice::IsJoypadButtonDown(uint8_t joypad, uint8_t button) const {
    return joypad < kJoypadCount && button < kJoypadButtonCount && m_joypads[joypad].buttons >> button & 1;
}

bool INPDevice::SetForceFeedbackMagnitude(uint8_t joypad, float magnitude) {
    if (joypad >= kJoypadCount || !SDL_GameControllerHasRumble(m_joypads[joypad].gamepad)) return false;
    m_joypads[joypad].vibration = uint16_t(std::min(1.f, std::abs(magnitude)) * 0xFFFF);
    return true;
}

}  // namespace Corvane::EngineCore
