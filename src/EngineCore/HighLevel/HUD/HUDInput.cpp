#include "EngineCore/HighLevel/HUD/HUDInput.h"

#include <algorithm>

namespace Corvane::EngineCore {

void HUDInput::Update(INPDevice& device) {
    UpdateKeyboard(device);
    UpdateMouse(device);
    UpdateJoypads(device);
    UpdateTouches(device);
}

void HUDInput::UpdateKeyboard(INPDevice& device) {
    keyboardEvents.RemoveAll(false);
    while (const INPDevice::KeyboardEvent* event = device.PeekNextKeyboardEvent()) keyboardEvents.Add(*event);

    const BitField256& keys = device.GetKeysDown();
    keysPressed = keys.Without(keysDown);
    keysReleased = keysDown.Without(keys);
    keysDown = keys;
}

void HUDInput::UpdateMouse(const INPDevice& device) {
    const Vector2& position = device.GetMousePos();
    const Vector2 inside = {std::clamp(position.x, -1.f, 1.f), std::clamp(position.y, -1.f, 1.f)};
    // Who looks around may look farther than to the edge.
    cursorMove = (device.IsPointerHeld() ? position : inside) - cursorPosition;
    cursorPosition = inside;
    hasCursorMoved = cursorMove != Vector2() && !isCursorPlaced;
    isCursorPlaced = false;
    mouseWheel = device.GetMouseWheel();

    uint8_t buttons = device.GetMouseButtons();
    // Outside the window a button may stay down, but is not pressed.
    if (!device.IsMousePosInsideWindow() && !device.IsPointerHeld()) buttons &= buttonsDown;
    buttonsPressed = buttons & ~buttonsDown;
    buttonsReleased = buttonsDown & ~buttons;
    buttonsDown = buttons;
    if (IsButtonPressed()) clickPosition = cursorPosition;
}

void HUDInput::UpdateJoypads(const INPDevice& device) {
    // Once there was one, this goes on: what is pulled out lets its sticks and buttons go.
    isJoypadHandled |= device.IsJoypadHandled();
    if (!isJoypadHandled) return;
    for (uint8_t number = 0; number < INPDevice::kJoypadCount; ++number) {
        Joypad& joypad = joypads[number];
        for (uint8_t i = 0; i < 2; ++i) {
            joypad.sticks[i].Update(device.GetJoypadStickAxis(number, i));
            joypad.axes[i].Update(device.GetJoypadAxis(number, i));
        }
        Joypad::IRPoints points;
        for (uint8_t i = 0; i < points.size(); ++i) points[i] = device.GetJoypadIRPoint(number, i, 0);
        joypad.irPoints.Update(points);

        uint32_t buttons = 0;
        for (uint8_t i = 0; i < INPDevice::kJoypadButtonCount; ++i)
            buttons |= uint32_t(device.IsJoypadButtonDown(number, i)) << i;
        joypad.buttonsPressed = buttons & ~joypad.buttonsDown;
        joypad.buttonsReleased = joypad.buttonsDown & ~buttons;
        joypad.buttonsDown = buttons;
    }
}

void HUDInput::UpdateTouches(const INPDevice& device) {
    bool wasTouched = false, isTouched = false;
    haveTouchesChanged = false;
    for (uint32_t i = 0; i < INPDevice::kTouchCount; ++i) {
        const INPDevice::Touch& touch = device.GetTouchAt(i);
        wasTouched |= touches[i].isPressed;
        isTouched |= touch.isPressed;
        haveTouchesChanged |= touches[i] != touch;
        touches[i] = touch;
    }
    hasTouchSequenceBegun = !wasTouched && isTouched;
    hasTouchSequenceEnded = wasTouched && !isTouched;
}

}  // namespace Corvane::EngineCore
