#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Input/INPDevice.h"

namespace Corvane::EngineCore {

/// What the input device tells in a frame, and how that differs from the frame before.
struct HUDInput {
    void Update(INPDevice& device);

    bool IsButtonDown() const { return buttonsDown & 1; }
    bool IsButtonPressed() const { return buttonsPressed & 1; }
    bool IsButtonReleased() const { return buttonsReleased & 1; }

    Array<INPDevice::KeyboardEvent> keyboardEvents;
    BitField256 keysDown;
    BitField256 keysPressed;
    BitField256 keysReleased;

    Vector2 cursorPosition;
    Vector2 previousCursorPosition;
    /// Where the first button was pressed the last time.
    Vector2 clickPosition;
    bool hasCursorMoved = false;
    /// It was the game that moved it, and needs no report.
    bool isCursorPlaced = true;
    // Bit n: button n.
    uint8_t buttonsDown = 0;
    uint8_t buttonsPressed = 0;
    uint8_t buttonsReleased = 0;
    int mouseWheel = 0;

    Vector3 joypadAxis{0, 0, 1};
    Vector3 previousJoypadAxis{0, 0, 1};
    bool hasJoypadMoved = false;

    INPDevice::Touch touches[INPDevice::kTouchCount];
    bool haveTouchesChanged = false;
    bool hasTouchSequenceBegun = false;
    bool hasTouchSequenceEnded = false;

private:
    void UpdateKeyboard(INPDevice& device);
    void UpdateMouse(const INPDevice& device);
    void UpdateTouches(const INPDevice& device);
};

}  // namespace Corvane::EngineCore
