#include "EngineCore/HighLevel/HUD/HUDTree.h"

#include <algorithm>
#include <cmath>

#include "EngineCore/HighLevel/Game/GamePlayer.h"
#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Core/Unicode.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

void HUDTree::UpdateFromInput() {
    INPDevice* device = INPDevice::GetInstance();
    if (!device) {
        if (!std::exchange(m_hasWarnedOfInput, true))
            Log::Warning(Log::kDebug, "HUDTree::UpdateFromInput ( ) : input device not initialized");
        return;
    }
    if (!CanKeepFocus()) SetFocusedElement(nullptr);
    m_cursorShape = kCursorShapeDefault;

    m_input.Update(*device);
    // What lies behind a modal window keeps the focus for later.
    if (TakesInput(m_focusedElement)) UpdateFromKeyboard(*m_focusedElement);
    if (device->IsMouseHandled()) UpdateFromMouse();
    SetCursorShape(m_cursorShape);
    CallFocusActions();
    // The components leave all input to the game as well.
    SendInputEvents();
}

void HUDTree::SetCursorPosition(const Vector2& position) {
    INPDevice* device = INPDevice::GetInstance();
    if (!device) return;
    // The cursor may have been hidden just now.
    SetCursorShape(m_cursorShape);
    device->SetMousePos(position);
    // Elsewhere, the next move may be the pointer's way to its new place, or back.
    m_input.isCursorPlaced = !device->IsPointerHeld();
    if (device->IsPointerHeld()) m_input.cursorPosition = device->GetMousePos();
}

void HUDTree::SetCursorShape(uint8_t shape) {
    m_cursorShape = CursorShape(shape);
    if (INPDevice* device = INPDevice::GetInstance())
        device->SetCursorShape(isCursorVisible ? m_cursorShape : kCursorShapeNone);
}

bool HUDTree::CanKeepFocus() const {
    if (!m_focusedElement || !m_focusedElement->HasFlag(HUDElement::kCanTakeFocus)) return false;
    for (const HUDElement* element = m_focusedElement; element; element = element->GetParent()) {
        const bool isUsable = element->HasFlag(HUDElement::kVisible) &&
                              element->HasFlag(HUDElement::kActive) && element->GetOpacity() > 0 &&
                              element->GetSize() != Vector2();
        if (!isUsable) return false;
    }
    return true;
}

void HUDTree::CallFocusActions() {
    if (m_focusedElement == m_previousFocusedElement) return;
    if (m_previousFocusedElement)
        CallAction(m_previousFocusedElement->eventActions[HUDElement::kEventLoseFocus]);
    if (m_focusedElement) CallAction(m_focusedElement->eventActions[HUDElement::kEventGainFocus]);
    m_previousFocusedElement = m_focusedElement;
}

void HUDTree::UpdateFromKeyboard(HUDElement& element) {
    // The arrow keys stand in the order of their events.
    for (uint8_t i = HUDElement::kEventKeyUp; i <= HUDElement::kEventKeyLeft; ++i) {
        if (m_input.keysPressed.Get(INPDevice::kKeyUp + i)) CallAction(element.eventActions[i]);
    }
    const HUDElement::Type type = element.GetType();
    const bool takesReturn = type == HUDElement::kTypeButton || type == HUDElement::kTypeEdit;
    if (takesReturn && m_input.keysPressed.Get(INPDevice::kKeyReturn)) CallAction(element.typeAction2);

    if (type == HUDElement::kTypeEdit) EnterText(element);
    if (type == HUDElement::kTypeList && element.HasState(HUDElement::kMouseWheelScrolling)) {
        if (m_input.mouseWheel > 0) element.ListScrollUp();
        if (m_input.mouseWheel < 0) element.ListScrollDown();
    }
}

void HUDTree::EnterText(HUDElement& edit) const {
    for (const INPDevice::KeyboardEvent& event : m_input.keyboardEvents) {
        if (!event.isDown) continue;
        switch (event.key) {
            case INPDevice::kKeyRight:
                edit.EditIncreaseCursorPos();
                break;
            case INPDevice::kKeyLeft:
                edit.EditDecreaseCursorPos();
                break;
            case INPDevice::kKeyHome:
                edit.EditSetCursorPos(0);
                break;
            case INPDevice::kKeyEnd:
                edit.EditSetCursorPos(edit.GetText().GetLength());
                break;
            case INPDevice::kKeyDelete:
                edit.EditRemoveCharAfterCursor();
                break;
            case INPDevice::kKeyBackspace:
                edit.EditRemoveCharBeforeCursor();
                break;
            default:
                EnterCharacter(edit, event.character);
        }
    }
}

void HUDTree::EnterCharacter(HUDElement& edit, uint32_t character) {
    uint8_t bytes[Unicode::kMaxBytes + 1] = {};
    if (edit.textEncoding == HUDElement::kEncodingUTF8)
        Unicode::UCS4toUTF8(character, bytes);
    else if (INPDevice::GetKey(character) != INPDevice::kKeyUnknown)
        bytes[0] = uint8_t(character);
    if (bytes[0]) edit.EditAddCharAfterCursor(reinterpret_cast<const char*>(bytes));
}

void HUDTree::UpdateFromMouse() {
    UpdateCursorRay();
    // A mouse that stops at the edge of the screen is over what ends there. Rounding must not put it beside.
    // One that has gone farther has only left its cursor there.
    const INPDevice& device = *INPDevice::GetInstance();
    const bool isThere = device.GetMousePos() == m_input.cursorPosition && !device.HasMouseLeft();
    const float edge = isThere ? 1 - 1e-5f : 1;
    const Vector2 cursor = {std::clamp(m_input.cursorPosition.x, -edge, edge),
                            std::clamp(m_input.cursorPosition.y, -edge, edge)};
    m_underCursorElement = FindUnderCoordElement(cursor);
    m_underCursorSubElement = kNoSubElement;
    m_underCursorListItem = -1;
    if (m_underCursorElement) {
        const Vector2 point = GetPointIn(*m_underCursorElement, cursor);
        m_underCursorSubElement = FindSubElement(*m_underCursorElement, point);
        if (m_underCursorSubElement == kListItems)
            m_underCursorListItem = FindListItem(*m_underCursorElement, point);
    }

    HUDElement* element = TakesInput(m_underCursorElement) ? m_underCursorElement : nullptr;
    UpdateHoveredElement(element);
    if (m_input.IsButtonPressed())
        Press(element);
    else if (m_input.IsButtonDown() || m_input.IsButtonReleased())
        Drag();
    if (m_input.IsButtonReleased()) Release(element);
    UpdateCursorShape(element);
}

void HUDTree::UpdateCursorRay() {
    const Object* camera = m_user.GetActiveCamera();
    const ObjectCameraAttributes* attributes = camera ? camera->GetCameraAttributes() : nullptr;
    if (!attributes) return;
    const GFXDevice* device = GFXDevice::GetInstance();
    // The camera's view is that of the screen, however the user holds it.
    const Vector2 point =
        device ? device->GetViewportRotation().ToDevice(m_input.cursorPosition) : m_input.cursorPosition;
    const Vector3 position = camera->GetTransform().ComputeGlobalTranslation();
    const Vector3 direction = attributes->GetDirectionTo(point);
    m_cursorRay = Ray3(position + direction * attributes->minViewDistance, direction, 100);
}

bool HUDTree::TakesInput(const HUDElement* element) const {
    if (!element || !element->HasFlag(HUDElement::kActive) || !element->HasFlag(HUDElement::kCanTakeFocus))
        return false;
    if (m_modalStack.IsEmpty()) return true;
    while (element && element != m_modalStack.GetLast()) element = element->GetParent();
    return element != nullptr;
}

void HUDTree::UpdateHoveredElement(HUDElement* element) {
    if (element == m_hoveredElement) return;
    if (m_hoveredElement) CallAction(m_hoveredElement->eventActions[HUDElement::kEventMouseLeave]);
    // With its button down, the mouse enters no other component than the one that was pressed.
    const bool enters = !m_input.IsButtonDown() || element == m_capturedElement;
    m_hoveredElement = enters ? element : nullptr;
    if (m_hoveredElement) CallAction(m_hoveredElement->eventActions[HUDElement::kEventMouseEnter]);
}

void HUDTree::Press(HUDElement* element) {
    m_focusedElement = m_capturedElement = m_hoveredElement = element;
    m_capturedSubElement = m_underCursorSubElement;
    if (!element) {
        CallAction(defaultOnClickAction);
        return;
    }
    switch (element->GetType()) {
        case HUDElement::kTypeButton:
            CallAction(element->typeAction1);
            break;
        case HUDElement::kTypeList:
            PressList(*element);
            break;
        case HUDElement::kTypeSlider:
            PressSlider(*element);
            break;
        default:
            break;
    }
}

void HUDTree::Drag() {
    if (!m_capturedElement) return;
    // A quick click's action may have given the focus to another one.
    if (m_input.IsButtonDown()) m_focusedElement = m_capturedElement;
    if (m_capturedSubElement == kSliderThumb) DragSlider(*m_capturedElement);
    if (m_capturedSubElement == kListScrollBarThumb) DragListThumb(*m_capturedElement);
    if (m_capturedSubElement == kListItems && m_capturedElement->HasState(HUDElement::kFingerScrolling))
        m_capturedElement->ListSetVScrollPos(m_dragAnchor + GetDraggedDistance(*m_capturedElement));
}

void HUDTree::Release(HUDElement* element) {
    HUDElement* captured = std::exchange(m_capturedElement, nullptr);
    if (!element) CallAction(defaultOnClickedAction);
    if (!captured || captured != element) return;
    switch (element->GetType()) {
        case HUDElement::kTypeButton:
            CallAction(element->typeAction2);
            break;
        case HUDElement::kTypeCheck:
            element->SetState(HUDElement::kChecked, !element->HasState(HUDElement::kChecked));
            CallAction(element->HasState(HUDElement::kChecked) ? element->typeAction1 : element->typeAction2);
            break;
        case HUDElement::kTypeList: {
            // A finger that has scrolled the list selects nothing. None lies quite still.
            constexpr float kLongestTap = 1 / 3.f;
            const float rows = GetDraggedDistance(*element) * float(element->GetListItems().GetCount());
            if (m_capturedSubElement == kListItems && element->HasState(HUDElement::kFingerScrolling) &&
                std::abs(rows) < kLongestTap)
                ToggleListItem(*element);
            break;
        }
        default:
            break;
    }
}

void HUDTree::PressList(HUDElement& list) {
    switch (m_capturedSubElement) {
        case kListItems:
            m_dragAnchor = list.ListGetVScrollPos();
            // Otherwise the release will tell whether it is a tap.
            if (!list.HasState(HUDElement::kFingerScrolling)) ToggleListItem(list);
            break;
        case kListScrollBarThumb:
            m_dragAnchor =
                list.ListGetVScrollBarForegroundArea().max.y - GetPointIn(list, m_input.cursorPosition).y;
            break;
        case kListScrollBarTopArrow:
            list.ListScrollUp();
            break;
        case kListScrollBarBottomArrow:
            list.ListScrollDown();
            break;
        default:
            break;
    }
}

void HUDTree::ToggleListItem(HUDElement& list) {
    const bool hasItem = m_underCursorListItem >= 0 && !list.HasState(HUDElement::kSelectionDisabled);
    if (hasItem && list.ListToggleSelectItemAt(uint32_t(m_underCursorListItem))) CallAction(list.typeAction1);
}

float HUDTree::GetDraggedDistance(const HUDElement& list) const {
    const float range = list.ListGetVScrollRange();
    const float heights =
        GetPointIn(list, m_input.cursorPosition).y - GetPointIn(list, m_input.clickPosition).y;
    // The list shows the share of its rows that is not in the range.
    return range > 0 ? heights * (1 - range) : 0;
}

void HUDTree::DragListThumb(HUDElement& list) const {
    const HUDElement::Area track = list.ListGetVScrollBarBackgroundArea();
    const HUDElement::Area thumb = list.ListGetVScrollBarForegroundArea();
    const float top = GetPointIn(list, m_input.cursorPosition).y + m_dragAnchor;
    const float way = track.max.y - track.min.y - (thumb.max.y - thumb.min.y);
    list.ListSetVScrollPos((track.max.y - top) * Math::InvIfNotNull(way) * list.ListGetVScrollRange());
}

void HUDTree::PressSlider(HUDElement& slider) {
    m_dragAnchor = 0;
    if (m_capturedSubElement == kSliderThumb) {
        // The thumb stays where it is under the finger.
        const Vector2 cursor = GetPointIn(slider, m_input.cursorPosition);
        const HUDElement::Area thumb = GetSliderThumbArea(slider);
        const Vector2 distance = (thumb.min + thumb.max) * 0.5f - cursor;
        m_dragAnchor = slider.orientation >= HUDElement::kBottomToTop ? distance.y : distance.x;
        return;
    }
    m_capturedSubElement = m_underCursorSubElement = kSliderThumb;
    DragSlider(slider);
}

void HUDTree::DragSlider(HUDElement& slider) {
    const HUDElement::Orientation orientation = slider.orientation;
    const bool isVertical = orientation >= HUDElement::kBottomToTop;
    const Vector2 cursor = GetPointIn(slider, m_input.cursorPosition);
    const HUDElement::Area thumb = GetSliderThumbArea(slider);
    const Vector2 thumbSize = thumb.max - thumb.min;
    const float center = (isVertical ? cursor.y : cursor.x) + m_dragAnchor;
    const float extent = isVertical ? thumbSize.y : thumbSize.x;
    float value = Math::Saturate((center - extent / 2) * Math::InvIfNotNull(1 - extent));
    if (orientation == HUDElement::kRightToLeft || orientation == HUDElement::kTopToBottom) value = 1 - value;

    const int16_t oldValue = slider.sliderValue;
    const float range = float(slider.sliderRangeMax - slider.sliderRangeMin);
    slider.SliderSetValue(int(Math::GetNearestInteger(float(slider.sliderRangeMin) + range * value)));
    if (slider.sliderValue != oldValue) CallAction(slider.typeAction2);
}

void HUDTree::UpdateCursorShape(const HUDElement* element) {
    SubElement part = m_underCursorSubElement;
    if (part == kListItems && m_underCursorListItem < 0) part = kNoSubElement;
    if (m_input.IsButtonDown()) {
        element = m_capturedElement;
        part = m_capturedSubElement;
    }
    if (forcedCursorShape != kCursorShapeNone) {
        m_cursorShape = forcedCursorShape;
    } else if (element) {
        const HUDElement::Type type = element->GetType();
        const bool hasParts = type == HUDElement::kTypeList || type == HUDElement::kTypeSlider;
        if (!hasParts || part != kNoSubElement) m_cursorShape = kCursorShapeHandPointing;
        if (type == HUDElement::kTypeEdit) m_cursorShape = kCursorShapeIBeam;
    }
}

}  // namespace Corvane::EngineCore
