#pragma once

#include "EngineCore/LowLevel/Core/BitField256.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Core/KernelDevice.h"
#include "EngineCore/LowLevel/Core/Queue.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Core/Vector3.h"

union SDL_Event;
struct _SDL_GameController;
struct _SDL_Joystick;
struct SDL_Cursor;

namespace Corvane::EngineCore {

/// Keyboard, pointer, fingers, gamepads and motion sensor, as a game's frames see them: each button and key
/// changes at most once a frame, so that the game misses nothing.
///
/// Positions go from -1 to 1 with y upwards, on the screen as the user sees it. A mouse counts as the first
/// finger, whichever of its buttons is down.
class INPDevice : public KernelDeviceOf<INPDevice>, public Allocated<Memory::kGeneral> {
public:
    /// Letters and digits follow their first ones. Most keys between the named ones are signs.
    enum Key : uint8_t {
        kKeyA = 0,
        kKeyLControl = 26,
        kKeyRControl = 27,
        kKeyLShift = 28,
        kKeyRShift = 29,
        kKeyUp = 30,
        kKeyDown = 31,
        kKeyRight = 32,
        kKeyLeft = 33,
        kKeyEscape = 34,
        kKeyReturn = 35,
        kKeySpace = 36,
        kKeyPageUp = 37,
        kKeyPageDown = 38,
        kKeyHome = 39,
        kKeyEnd = 40,
        kKeyInsert = 41,
        kKeyDelete = 42,
        kKeyTab = 43,
        kKeyF1 = 44,
        kKey0 = 56,
        kKeyBackspace = 76,
        kKeyLAlt = 112,
        kKeyRAlt = 113,
        kKeyMenu = 115,
        kKeyUnknown = 255,
    };
    struct KeyboardEvent {
        uint32_t character;  ///< what the press has typed, or 0
        Key key;
        bool isDown;
        bool onlyTypes = false;  ///< comes from an input method or a held key, and changes no key
    };
    /// How the pointer looks over the window. The numbers are those of scripts; others look like the first.
    enum CursorShape : uint8_t {
        kCursorShapeDefault = 0,
        kCursorShapeNone = 1,
        kCursorShapeHandPointing = 2,
        kCursorShapeCross = 5,
        kCursorShapeWaiting = 6,
        kCursorShapeIBeam = 7,
    };
    /// The numbers are those of scripts, as the next ones.
    enum JoypadType : uint8_t { kJoypadTypeNone = 0, kJoypadTypePhone = 3, kJoypadTypePS3 = 5 };
    enum JoypadButton : uint8_t {
        kJoypadButtonPS3Cross = 0,
        kJoypadButtonPS3Circle = 1,
        kJoypadButtonPS3Triangle = 2,
        kJoypadButtonPS3Square = 3,
        kJoypadButtonPS3L1 = 4,
        kJoypadButtonPS3R1 = 6,
        kJoypadButtonPS3Up = 7,
        kJoypadButtonPS3Down = 8,
        kJoypadButtonPS3Left = 9,
        kJoypadButtonPS3Right = 10,
        kJoypadButtonPS3Select = 11,
        kJoypadButtonPS3Start = 12,
        kJoypadButtonPS3L2 = 13,
        kJoypadButtonPS3R2 = 14,
        kJoypadButtonPS3L3 = 15,
        kJoypadButtonPS3R3 = 16,
        kJoypadButtonCount,
    };
    struct Touch {
        bool isPressed = false;
        Vector2 position;  ///< the last one when the finger is gone
        bool operator==(const Touch&) const = default;
    };
    static constexpr uint32_t kTouchCount = 8;
    static constexpr uint32_t kJoypadCount = 4;

    INPDevice();
    ~INPDevice() override;

    /// Takes an `SDL_Window`; without one, there is no input. Positions are told within the rectangle, which
    /// is in pixels.
    virtual void SetWindow(void* window, uint16_t left, uint16_t top, uint16_t width, uint16_t height);
    /// Whether the pointer goes where a game puts the mouse. For games that have the whole window, and the
    /// focus.
    void EnablePointerPlacing(bool enabled);
    void Update() override;
    /// What is pressed meanwhile doesn't count; what is released does.
    void Pause(bool paused) override;
    void Reset() override;

    // The pointer. A script may put a virtual mouse in the place of the real one.

    bool IsMouseHandled() const { return m_windowID != 0 || m_isVirtualMouseHandled; }
    const Vector2& GetMousePos() const { return m_isVirtualMouseHandled ? m_virtualMousePos : m_mousePos; }
    /// While the cursor is hidden, it goes on from there without end. Otherwise the pointer may stay where it
    /// was.
    void SetMousePos(const Vector2& position);
    /// Whether the mouse has no edge to stop at.
    bool IsPointerHeld() const { return m_isPointerHeld; }
    bool IsMousePosInsideWindow() const;
    /// SDL leaves it at the edge then, as if it had stopped there.
    bool HasMouseLeft() const { return m_hasMouseLeft && !m_isVirtualMouseHandled; }
    /// Bit n: button n is down.
    uint8_t GetMouseButtons() const {
        return m_isVirtualMouseHandled ? m_virtualMouseButtons : m_mouseButtons;
    }
    /// 1 when it was turned upwards in this frame, -1 for downwards.
    int GetMouseWheel() const { return m_mouseWheel; }

    /// Nothing happens until the first change: a host may have a cursor of its own.
    void SetCursorShape(CursorShape shape);

    void EnableVirtualMouseHandling(bool enabled) { m_isVirtualMouseHandled = enabled; }
    void SetVirtualMousePos(const Vector2& position) { m_virtualMousePos = position; }
    void SetVirtualMouseButtonState(uint8_t button, bool isDown);

    // Fingers, while multi-touch is on.

    void EnableMultiTouchHandling(bool enabled);
    const Touch& GetTouchAt(uint32_t finger) const { return m_touches[finger]; }

    // The keyboard.

    /// The next event of this frame, or null. Only taking it changes the state of its key.
    const KeyboardEvent* PeekNextKeyboardEvent();
    const BitField256& GetKeysDown() const { return m_keysDown; }
    /// The key that types a character, if there is one.
    static Key GetKey(uint32_t character);

    // Joypads. A gamepad takes the first free place, and keeps it until it is pulled out. The first axes of
    // any joystick stand in for the motion sensor, which belongs to joypad 0.

    /// Whether there is any.
    bool IsJoypadHandled() const { return m_joystick; }
    JoypadType GetJoypadType(uint8_t joypad) const;
    /// What the motion sensor feels. No joypad has a second one.
    Vector3 GetJoypadAxis(uint8_t joypad, uint8_t axis) const {
        return joypad == 0 && axis == 0 ? m_motion : kRest;
    }
    /// Stick 0 is the left one, 1 the right one.
    Vector2 GetJoypadStickAxis(uint8_t joypad, uint8_t stick) const;
    bool IsJoypadButtonDown(uint8_t joypad, uint8_t button) const;
    /// No joypad here sees infrared light.
    static Vector3 GetJoypadIRPoint(uint8_t /*joypad*/, uint8_t /*point*/, uint8_t /*axis*/) {
        return {0, 0, -1};
    }
    /// It vibrates for as long as frames run. False when it can't.
    bool SetForceFeedbackMagnitude(uint8_t joypad, float magnitude);

private:
    struct MouseEvent {
        enum Type : uint8_t { kMove, kPress, kRelease };
        Type type;
        Vector2 position;
    };
    struct Finger {
        bool isDown = false;
        int64_t id = 0;
    };
    struct Joypad {
        _SDL_GameController* gamepad = nullptr;
        int32_t id = -1;
        // Bit n: button n.
        uint32_t physicalButtons = 0;  ///< also those that the game shall not see
        uint32_t buttons = 0;          ///< as the frame sees them
        uint32_t heldButtons = 0;
        uint32_t changedButtons = 0;  ///< since the last frame
        uint16_t vibration = 0;
    };
    static constexpr Vector3 kRest{0, 0, 1};
    static constexpr uint32_t kQueueCapacity = 64;
    /// What input methods and held keys type may wait besides.
    static constexpr uint32_t kTextCapacity = 1024;

    /// Sees every event, and leaves it to whoever takes it from SDL's queue.
    static int NoteEvent(void* self, SDL_Event* event);
    /// Nothing counts as pressed any more.
    void ReleaseAll();
    /// A window that is hidden or has no focus may not hear that the button is let go.
    void ReleaseMouse();
    void LetPointerGo();
    /// While a game that looks around waits or has no focus, the pointer is free, and its moves aren't the
    /// game's.
    void LendPointer();
    bool IsPointerLent() const { return m_isPaused || !m_canPlacePointer; }
    void NoteMouse(int x, int y, int moveX = 0, int moveY = 0);
    void NoteFinger(int64_t id, uint32_t eventType, float x, float y);
    /// A finger that isn't down is a mouse that hovers, or has just been lifted.
    void MoveFinger(uint32_t finger, bool isDown, const Vector2& position);
    void PushMouseEvent(const MouseEvent& event);
    void NoteKeyPress(uint32_t scancode, int32_t symbol);
    void NoteKeyRelease(uint32_t scancode);
    void NoteText(const char* text);
    /// One that a key has typed, or that a keyboard on the screen sends alone.
    void NoteCharacter(uint32_t character);
    void PushText(uint32_t character, Key key);
    void PopKeyboardEvent();
    /// What nobody takes, as during a movie, is not for later.
    void DropKeyboardEvents();
    /// Every press leaves room for its release: no key is stuck, however late the next frame comes.
    bool TakesKeyPress() const;
    /// From fractions of the window, with y downwards.
    Vector2 ToScreen(float x, float y) const;
    /// From the window's units, which may be larger than pixels.
    Vector2 PointToScreen(int x, int y) const;
    static Vector2 RotateToScreen(const Vector2& point);
    void UpdateMotionSensor();
    void UpdateJoypads();
    /// The place of a gamepad, which SDL knows by that number, or null. -1 finds a free one.
    Joypad* FindJoypad(int32_t id);
    void NoteJoypadButton(int32_t id, JoypadButton button, bool isDown);

    uint32_t m_windowID = 0;
    /// In pixels.
    Vector2 m_windowOrigin;
    Vector2 m_windowSize;
    bool m_isPaused = false;
    bool m_hasMouseLeft = false;

    Queue<MouseEvent> m_mouseEvents;
    Vector2 m_mousePos;
    uint8_t m_mouseButtons = 0;
    int m_mouseWheel = 0;
    int m_nextMouseWheel = 0;
    /// Of the mouse itself, by SDL's numbers.
    uint32_t m_physicalMouseButtons = 0;
    bool m_canPlacePointer = false;
    bool m_isPointerHeld = false;
    /// The pointer only knows whole pixels. Until it leaves the one where a game has put it, the mouse is so
    /// far beside that.
    Vector2 m_pointerRest;
    int m_pointerX = 0;
    int m_pointerY = 0;
    bool m_isVirtualMouseHandled = false;
    Vector2 m_virtualMousePos;
    uint8_t m_virtualMouseButtons = 0;

    CursorShape m_cursorShape = kCursorShapeDefault;
    SDL_Cursor* m_cursor = nullptr;

    bool m_isMultiTouchHandled = false;
    Touch m_touches[kTouchCount];
    Finger m_fingers[kTouchCount];

    Queue<KeyboardEvent> m_keyboardEvents;
    uint32_t m_queuedTextCount = 0;
    KeyboardEvent m_currentKeyboardEvent = {};
    bool m_areKeysTaken = true;
    BitField256 m_keysDown;
    BitField256 m_changedKeys;
    /// What each scancode that is down has pressed: with another modifier or layout it may be another key by
    /// the time it is released.
    IntegerHashTable<Key> m_pressedKeys;
    /// The newest press, unless it repeats an older one.
    uint32_t m_newScancode = 0;

    _SDL_Joystick* m_joystick = nullptr;
    Vector3 m_motion = kRest;
    Joypad m_joypads[kJoypadCount];
};

}  // namespace Corvane::EngineCore
