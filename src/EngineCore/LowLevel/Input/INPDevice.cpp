#include "EngineCore/LowLevel/Input/INPDevice.h"

#include <SDL.h>

#include <algorithm>
#include <utility>

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

INPDevice::INPDevice() {
    m_mouseEvents.Create(kQueueCapacity);
    m_keyboardEvents.Create(kQueueCapacity + kTextCapacity);
    // SDL forgets its watches when the last user of its events is gone.
    SDL_InitSubSystem(SDL_INIT_EVENTS);
    SDL_InitSubSystem(SDL_INIT_GAMECONTROLLER);
    SDL_AddEventWatch(NoteEvent, this);
}

INPDevice::~INPDevice() {
    SDL_DelEventWatch(NoteEvent, this);
    SetCursorShape(kCursorShapeDefault);
    if (m_joystick) SDL_JoystickClose(m_joystick);
    for (const Joypad& joypad : m_joypads) SDL_GameControllerClose(joypad.gamepad);
    SDL_QuitSubSystem(SDL_INIT_GAMECONTROLLER);
    SDL_QuitSubSystem(SDL_INIT_EVENTS);
}

void INPDevice::SetWindow(void* window, uint16_t left, uint16_t top, uint16_t width, uint16_t height) {
    const uint32_t id = window ? SDL_GetWindowID(static_cast<SDL_Window*>(window)) : 0;
    // The old window's releases are not for this device any more.
    if (std::exchange(m_windowID, id) != id) {
        ReleaseAll();
        m_pressedKeys.RemoveAll(true);
        m_mouseEvents.Empty();
        m_physicalMouseButtons = 0;
        for (Joypad& joypad : m_joypads) joypad.physicalButtons = 0;
        for (Finger& finger : m_fingers) finger.isDown = false;
        for (Touch& touch : m_touches) touch.isPressed = false;
    }
    m_windowOrigin = Vector2(left, top);
    m_windowSize = Vector2(width, height);
}

void INPDevice::Reset() {
    ReleaseAll();
    // What a game has switched on ends with it.
    EnableVirtualMouseHandling(false);
    EnableMultiTouchHandling(false);
    SetCursorShape(kCursorShapeDefault);
    m_virtualMousePos = {};
    m_virtualMouseButtons = 0;
}

void INPDevice::ReleaseAll() {
    // What is held stays known, so that it is no new press when it goes on.
    m_keysDown.Clear();
    m_keyboardEvents.Empty();
    m_queuedTextCount = 0;
    m_mouseButtons = 0;
    for (Joypad& joypad : m_joypads) joypad = {joypad.gamepad, joypad.id, joypad.physicalButtons};
}

void INPDevice::Update() {
    m_mouseWheel = std::exchange(m_nextMouseWheel, 0);
    m_changedKeys.Clear();
    // A game that looks around has brought the mouse back. In any other, it may leave the window.
    if (m_isVirtualMouseHandled || !IsMousePosInsideWindow()) LetPointerGo();
    if (!std::exchange(m_areKeysTaken, false)) DropKeyboardEvents();
    while (m_mouseEvents.GetCount() > 0) {
        const MouseEvent event = m_mouseEvents[0];
        m_mouseEvents.Pop();
        m_mousePos = event.position;
        if (event.type == MouseEvent::kMove) continue;
        m_mouseButtons = event.type == MouseEvent::kPress;
        break;
    }
    UpdateMotionSensor();
    UpdateJoypads();
}

void INPDevice::SetMousePos(const Vector2& position) {
    // Neither a finger nor a script's mouse has a pointer.
    const bool isFinger = m_fingers[0].isDown && m_physicalMouseButtons == 0;
    if (!m_canPlacePointer || m_isVirtualMouseHandled || isFinger) {
        m_mousePos = position;
        return;
    }
    // Nobody misses a hidden one. While SDL holds it, every move is told, also those beyond the screen.
    if (m_cursorShape == kCursorShapeNone && !m_isPointerHeld)
        m_isPointerHeld = SDL_SetRelativeMouseMode(SDL_TRUE) == 0;

    SDL_Window* window = SDL_GetWindowFromID(m_windowID);
    int width = 1, height = 1;
    SDL_GetWindowSize(window, &width, &height);
    const GFXDevice* graphics = GFXDevice::GetInstance();
    const Vector2 point = graphics ? graphics->GetViewportRotation().ToDevice(position) : position;
    // Like the mouse itself, it comes no farther than to where the last pixel begins.
    const float left = std::min(Math::Saturate((1 + point.x) / 2) * float(width), float(width - 1));
    const float top = std::min(Math::Saturate((1 - point.y) / 2) * float(height), float(height - 1));
    // From the nearest pixel, the player's next move isn't much shorter one way than the other.
    m_pointerX = int(left + 0.5f);
    m_pointerY = int(top + 0.5f);
    m_pointerRest = {left - float(m_pointerX), top - float(m_pointerY)};
    // What waits for the next frame goes on from there.
    const Vector2 place = RotateToScreen({2 * left / float(width) - 1, 1 - 2 * top / float(height)});
    const Vector2 jump = place - std::exchange(m_mousePos, place);
    for (uint32_t i = 0; i < m_mouseEvents.GetCount(); ++i) m_mouseEvents[i].position += jump;
    SDL_WarpMouseInWindow(window, m_pointerX, m_pointerY);
}

void INPDevice::LetPointerGo() {
    if (std::exchange(m_isPointerHeld, false)) SDL_SetRelativeMouseMode(SDL_FALSE);
}

void INPDevice::LendPointer() {
    if (m_isPointerHeld) SDL_SetRelativeMouseMode(SDL_bool(!IsPointerLent()));
}

void INPDevice::EnablePointerPlacing(bool enabled) {
    m_canPlacePointer = enabled;
    LendPointer();
}

void INPDevice::Pause(bool paused) {
    m_isPaused = paused;
    LendPointer();
    if (paused) ReleaseMouse();
}

void INPDevice::ReleaseMouse() {
    if (std::exchange(m_physicalMouseButtons, 0)) MoveFinger(0, false, m_mousePos);
}

bool INPDevice::IsMousePosInsideWindow() const {
    return m_isVirtualMouseHandled || (std::abs(m_mousePos.x) <= 1 && std::abs(m_mousePos.y) <= 1);
}

void INPDevice::SetCursorShape(CursorShape shape) {
    if (shape == m_cursorShape) return;
    m_cursorShape = shape;
    SDL_ShowCursor(shape != kCursorShapeNone);
    if (shape == kCursorShapeNone) return;
    LetPointerGo();

    const SDL_SystemCursor picture = shape == kCursorShapeHandPointing ? SDL_SYSTEM_CURSOR_HAND
                                     : shape == kCursorShapeCross      ? SDL_SYSTEM_CURSOR_CROSSHAIR
                                     : shape == kCursorShapeWaiting    ? SDL_SYSTEM_CURSOR_WAIT
                                     : shape == kCursorShapeIBeam      ? SDL_SYSTEM_CURSOR_IBEAM
                                                                       : SDL_SYSTEM_CURSOR_ARROW;
    // Some systems have no such pictures.
    SDL_Cursor* cursor = SDL_CreateSystemCursor(picture);
    SDL_SetCursor(cursor ? cursor : SDL_GetDefaultCursor());
    SDL_FreeCursor(std::exchange(m_cursor, cursor));
}

void INPDevice::SetVirtualMouseButtonState(uint8_t button, bool isDown) {
    if (button >= 8) return;
    const uint8_t bit = uint8_t(1 << button);
    m_virtualMouseButtons = isDown ? m_virtualMouseButtons | bit : m_virtualMouseButtons & ~bit;
}

void INPDevice::EnableMultiTouchHandling(bool enabled) {
    m_isMultiTouchHandled = enabled;
    if (enabled) return;
    for (Touch& touch : m_touches) touch.isPressed = false;
}

}  // namespace Corvane::EngineCore
