#pragma once

#include <array>
#include <utility>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Input/INPDevice.h"

namespace Corvane::EngineCore {

/// What the input device tells in a frame, and how that differs from the frame before.
struct HUDInput {
    /// A value of a joypad. That it has changed is told in the frame after, with the newest value.
    template <typename Value>
    struct JoypadValue {
        Value value;
        Value previous = value;
        bool hasChanged = false;

        void Update(const Value& newValue) {
            hasChanged = value != previous;
            previous = std::exchange(value, newValue);
        }
    };
    struct Joypad {
        using IRPoints = std::array<Vector3, 4>;

        JoypadValue<Vector2> sticks[2];
        JoypadValue<Vector3> axes[2] = {{{0, 0, 1}}, {{0, 0, 1}}};
        /// None that a joypad tells, so that its first ones are news.
        JoypadValue<IRPoints> irPoints;
        // Bit n: button n.
        uint32_t buttonsDown = 0;
        uint32_t buttonsPressed = 0;
        uint32_t buttonsReleased = 0;
    };

    void Update(INPDevice& device);

    bool IsButtonDown() const { return buttonsDown & 1; }
    bool IsButtonPressed() const { return buttonsPressed & 1; }
    bool IsButtonReleased() const { return buttonsReleased & 1; }

    Array<INPDevice::KeyboardEvent> keyboardEvents;
    BitField256 keysDown;
    BitField256 keysPressed;
    BitField256 keysReleased;

    Vector2 cursorPosition;
    Vector2 cursorMove;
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

    Joypad joypads[INPDevice::kJoypadCount];
    bool isJoypadHandled = false;

    INPDevice::Touch touches[INPDevice::kTouchCount];
    bool haveTouchesChanged = false;
    bool hasTouchSequenceBegun = false;
    bool hasTouchSequenceEnded = false;

private:
    void UpdateKeyboard(INPDevice& device);
    void UpdateMouse(const INPDevice& device);
    void UpdateJoypads(const INPDevice& device);
    void UpdateTouches(const INPDevice& device);
};

}  // namespace Corvane::EngineCore
