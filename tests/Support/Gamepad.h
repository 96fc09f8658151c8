#pragma once

#include <SDL.h>

namespace Corvane::Testing {

/// A gamepad that SDL only believes to be there.
class Gamepad {
public:
    Gamepad() {
        // There is nobody who could give the window the focus.
        SDL_SetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS, "1");
        SDL_VirtualJoystickDesc description = {};
        description.version = SDL_VIRTUAL_JOYSTICK_DESC_VERSION;
        description.type = SDL_JOYSTICK_TYPE_GAMECONTROLLER;
        description.naxes = SDL_CONTROLLER_AXIS_MAX;
        description.nbuttons = SDL_CONTROLLER_BUTTON_DPAD_RIGHT + 1;
        description.userdata = this;
        description.Rumble = [](void* self, uint16_t strength, uint16_t) {
            static_cast<Gamepad*>(self)->m_vibration = strength;
            return 0;
        };
        m_joystick = SDL_JoystickOpen(SDL_JoystickAttachVirtualEx(&description));
        // A trigger rests at the end of its way.
        Move(SDL_CONTROLLER_AXIS_TRIGGERLEFT, SDL_JOYSTICK_AXIS_MIN);
        Move(SDL_CONTROLLER_AXIS_TRIGGERRIGHT, SDL_JOYSTICK_AXIS_MIN);
    }
    Gamepad(const Gamepad&) = delete;
    Gamepad& operator=(const Gamepad&) = delete;
    ~Gamepad() { PullOut(); }

    void PullOut() {
        if (!m_joystick) return;
        const SDL_JoystickID id = SDL_JoystickInstanceID(m_joystick);
        for (int i = 0; i < SDL_NumJoysticks(); ++i) {
            if (SDL_JoystickGetDeviceInstanceID(i) == id) SDL_JoystickDetachVirtual(i);
        }
        SDL_JoystickClose(m_joystick);
        m_joystick = nullptr;
    }
    void Move(SDL_GameControllerAxis axis, int16_t value) const {
        SDL_JoystickSetVirtualAxis(m_joystick, axis, value);
        SDL_JoystickUpdate();
    }
    void SetButton(bool isDown, SDL_GameControllerButton button) const {
        SDL_JoystickSetVirtualButton(m_joystick, button, isDown);
        SDL_JoystickUpdate();
    }
    uint16_t GetVibration() const { return m_vibration; }

private:
    SDL_Joystick* m_joystick = nullptr;
    uint16_t m_vibration = 0;
};

}  // namespace Corvane::Testing
