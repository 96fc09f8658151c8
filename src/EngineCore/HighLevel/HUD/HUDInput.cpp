#include "EngineCore/HighLevel/HUD/HUDInput.h"

#include <algorithm>

namespace Corvane::EngineCore {

void HUDInput::Update(INPDevice& device) {
    UpdateKeyboard(device);
    UpdateMouse(device);
    UpdateTouches(device);

    // A move is told in the frame after it, with the newest values.
    hasJoypadMoved = joypadAxis != previousJoypadAxis;
    previousJoypadAxis = joypadAxis;
    joypadAxis = device.GetJoypadAxis();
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
    previousCursorPosition = cursorPosition;
    cursorPosition = {std::clamp(position.x, -1.f, 1.f), std::clamp(position.y, -1.f, 1.f)};
    hasCursorMoved = cursorPosition != previousCursorPosition && !isCursorPlaced;
    isCursorPlaced = false;
    mouseWheel = device.GetMouseWheel();

    uint8_t buttons = device.GetMouseButtons();
    // Outside the window a button may stay down, but is not pressed.
    if (!device.IsMousePosInsideWindow()) buttons &= buttonsDown;
    buttonsPressed = buttons & ~buttonsDown;
    buttonsReleased = buttonsDown & ~buttons;
    buttonsDown = buttons;
    if (IsButtonPressed()) clickPosition = cursorPosition;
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
