#include "EngineCore/LowLevel/Input/INPDevice.h"

#include <SDL.h>

#include <algorithm>

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

/// In SDL's order. Between Select and Start is one that belongs to the system, and is none for games.
static constexpr INPDevice::JoypadButton kJoypadButtons[] = {
    INPDevice::kJoypadButtonPS3Cross,    INPDevice::kJoypadButtonPS3Circle, INPDevice::kJoypadButtonPS3Square,
    INPDevice::kJoypadButtonPS3Triangle, INPDevice::kJoypadButtonPS3Select, INPDevice::kJoypadButtonCount,
    INPDevice::kJoypadButtonPS3Start,    INPDevice::kJoypadButtonPS3L3,     INPDevice::kJoypadButtonPS3R3,
    INPDevice::kJoypadButtonPS3L1,       INPDevice::kJoypadButtonPS3R1,     INPDevice::kJoypadButtonPS3Up,
    INPDevice::kJoypadButtonPS3Down,     INPDevice::kJoypadButtonPS3Left,   INPDevice::kJoypadButtonPS3Right,
};

int INPDevice::NoteEvent(void* self, SDL_Event* event) {
    auto& device = *static_cast<INPDevice*>(self);
    if (device.m_windowID == 0) return 0;
    const auto isOurs = [&](uint32_t windowID) { return windowID == device.m_windowID; };
    // SDL turns touches into mouse events, too, and the other way round if a host wants it.
    const auto isOurMouse = [&](const auto& mouse) {
        return isOurs(mouse.windowID) && mouse.which != SDL_TOUCH_MOUSEID;
    };

    switch (event->type) {
        case SDL_WINDOWEVENT:
            if (!isOurs(event->window.windowID)) break;
            if (event->window.event == SDL_WINDOWEVENT_ENTER) device.m_hasMouseLeft = false;
            if (event->window.event == SDL_WINDOWEVENT_LEAVE) device.m_hasMouseLeft = true;
            if (event->window.event == SDL_WINDOWEVENT_FOCUS_LOST) device.ReleaseMouse();
            break;

        case SDL_KEYDOWN:
            if (isOurs(event->key.windowID))
                device.NoteKeyPress(event->key.keysym.scancode, event->key.keysym.sym);
            break;
        case SDL_KEYUP:
            if (isOurs(event->key.windowID)) device.NoteKeyRelease(event->key.keysym.scancode);
            break;
        case SDL_TEXTINPUT:
            if (isOurs(event->text.windowID)) device.NoteText(event->text.text);
            break;

        case SDL_MOUSEMOTION: {
            const SDL_MouseMotionEvent& motion = event->motion;
            if (isOurMouse(motion)) device.NoteMouse(motion.x, motion.y, motion.xrel, motion.yrel);
            break;
        }
        case SDL_MOUSEBUTTONDOWN:
        case SDL_MOUSEBUTTONUP: {
            const SDL_MouseButtonEvent& button = event->button;
            if (!isOurMouse(button)) break;
            const uint32_t bit = 1u << (button.button & 31);
            uint32_t& buttons = device.m_physicalMouseButtons;
            buttons = event->type == SDL_MOUSEBUTTONDOWN ? buttons | bit : buttons & ~bit;
            device.NoteMouse(button.x, button.y);
            break;
        }
        case SDL_MOUSEWHEEL:
            if (isOurMouse(event->wheel) && event->wheel.y)
                device.m_nextMouseWheel = event->wheel.y > 0 ? 1 : -1;
            break;

        case SDL_FINGERDOWN:
        case SDL_FINGERMOTION:
        case SDL_FINGERUP: {
            const SDL_TouchFingerEvent& finger = event->tfinger;
            // Some systems don't say in which window it is.
            const bool isOurFinger = isOurs(finger.windowID) || finger.windowID == 0;
            if (isOurFinger && finger.touchId != SDL_MOUSE_TOUCHID)
                device.NoteFinger(finger.fingerId, event->type, finger.x, finger.y);
            break;
        }

        case SDL_CONTROLLERBUTTONDOWN:
        case SDL_CONTROLLERBUTTONUP: {
            const SDL_ControllerButtonEvent& button = event->cbutton;
            if (button.button < std::size(kJoypadButtons))
                device.NoteJoypadButton(button.which, kJoypadButtons[button.button], button.state);
            break;
        }
        case SDL_CONTROLLERAXISMOTION: {
            // The lower shoulder buttons tell how deep they are pressed.
            const SDL_ControllerAxisEvent& axis = event->caxis;
            const bool isDown = axis.value > SDL_JOYSTICK_AXIS_MAX / 2;
            if (axis.axis == SDL_CONTROLLER_AXIS_TRIGGERLEFT)
                device.NoteJoypadButton(axis.which, kJoypadButtonPS3L2, isDown);
            if (axis.axis == SDL_CONTROLLER_AXIS_TRIGGERRIGHT)
                device.NoteJoypadButton(axis.which, kJoypadButtonPS3R2, isDown);
            break;
        }
    }
    return 0;
}

void INPDevice::NoteMouse(int x, int y, int moveX, int moveY) {
    // Its place may be that of a real finger, which doesn't let go when the mouse trembles.
    constexpr int64_t kMouse = -1;
    if (m_fingers[0].isDown && m_fingers[0].id != kMouse) return;
    m_fingers[0].id = kMouse;
    if (x != m_pointerX || y != m_pointerY) m_pointerRest = {};
    const uint32_t count = m_mouseEvents.GetCount();
    const Vector2& last = count > 0 ? m_mouseEvents[count - 1].position : m_mousePos;
    const Vector2 move = IsPointerLent() ? Vector2() : PointToScreen(moveX, moveY) - PointToScreen(0, 0);
    MoveFinger(0, m_physicalMouseButtons != 0, m_isPointerHeld ? last + move : PointToScreen(x, y));
}

void INPDevice::NoteFinger(int64_t id, uint32_t eventType, float x, float y) {
    // A new finger takes the first free place, and keeps it until it is lifted.
    const bool isNew = eventType == SDL_FINGERDOWN;
    Finger* finger = std::find_if(std::begin(m_fingers), std::end(m_fingers), [=](const Finger& other) {
        return isNew ? !other.isDown : other.isDown && other.id == id;
    });
    if (finger == std::end(m_fingers)) return;
    finger->id = id;
    MoveFinger(uint32_t(finger - m_fingers), eventType != SDL_FINGERUP, ToScreen(x, y));
}

void INPDevice::MoveFinger(uint32_t finger, bool isDown, const Vector2& position) {
    const bool hasChanged = m_fingers[finger].isDown != isDown;
    m_fingers[finger].isDown = isDown;
    if (m_isMultiTouchHandled && (isDown || hasChanged)) m_touches[finger] = {isDown, position};
    if (finger != 0) return;
    PushMouseEvent({!hasChanged ? MouseEvent::kMove
                    : isDown    ? MouseEvent::kPress
                                : MouseEvent::kRelease,
                    position});
}

void INPDevice::PushMouseEvent(const MouseEvent& event) {
    if (event.type == MouseEvent::kPress && m_isPaused) return;
    const uint32_t count = m_mouseEvents.GetCount();
    // Only the last one of several moves counts.
    if (event.type == MouseEvent::kMove && count > 0 && m_mouseEvents[count - 1].type == event.type)
        m_mouseEvents[count - 1] = event;
    // The last place is for a release.
    else if (event.type == MouseEvent::kRelease || count + 1 < kQueueCapacity)
        m_mouseEvents.Push(event);
}

Vector2 INPDevice::ToScreen(float x, float y) const {
    int width = 1, height = 1;
    SDL_GetWindowSizeInPixels(SDL_GetWindowFromID(m_windowID), &width, &height);
    const Vector2 pixel = Vector2(x * float(width), y * float(height)) - m_windowOrigin;
    return RotateToScreen({2 * pixel.x * Math::InvIfNotNull(m_windowSize.x) - 1,
                           1 - 2 * pixel.y * Math::InvIfNotNull(m_windowSize.y)});
}

Vector2 INPDevice::PointToScreen(int x, int y) const {
    int width = 1, height = 1;
    SDL_GetWindowSize(SDL_GetWindowFromID(m_windowID), &width, &height);
    return ToScreen((float(x) + m_pointerRest.x) / float(width),
                    (float(y) + m_pointerRest.y) / float(height));
}

Vector2 INPDevice::RotateToScreen(const Vector2& point) {
    const GFXDevice* device = GFXDevice::GetInstance();
    return device ? device->GetViewportRotation().ToUser(point) : point;
}

}  // namespace Corvane::EngineCore
