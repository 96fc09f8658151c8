#include "EngineCore/HighLevel/HUD/HUDTree.h"

#include "EngineCore/HighLevel/Game/Game.h"

namespace Corvane::EngineCore {

namespace {

struct InputEvent {
    HUDTree::InputEventType type;
    uint32_t code;
    const char* handler;
    Array<float> arguments;
};

template <typename... Numbers>
InputEvent MakeEvent(HUDTree::InputEventType type, uint32_t code, AIEventName<sizeof...(Numbers)> name,
                     Numbers... arguments) {
    return {type, code, name.text, {float(arguments)...}};
}

void AddJoypadEvents(Array<InputEvent>& events, const HUDInput::Joypad& joypad, uint32_t number) {
    // Scripts can choose only those of the first one.
    const auto getType = [number](HUDTree::InputEventType type) {
        return number == 0 ? type : HUDTree::kNotForwarded;
    };
    for (uint32_t i = 0; i < 2; ++i) {
        const Vector2& stick = joypad.sticks[i].value;
        if (joypad.sticks[i].hasChanged)
            events.Add(MakeEvent(getType(HUDTree::kOnJoypadStickMove), i, "onJoypadStickMove", number, i,
                                 stick.x, stick.y));
    }
    for (uint32_t i = 0; i < 2; ++i) {
        const Vector3& axis = joypad.axes[i].value;
        if (joypad.axes[i].hasChanged)
            events.Add(
                MakeEvent(HUDTree::kNotForwarded, 0, "onJoypadMove", number, i, axis.x, axis.y, axis.z));
    }
    if (joypad.irPoints.hasChanged) {
        const auto& [a, b, c, d] = joypad.irPoints.value;
        events.Add(MakeEvent(HUDTree::kNotForwarded, 0, "onJoypadIRMove", number, 0, a.x, a.y, a.z, b.x, b.y,
                             b.z, c.x, c.y, c.z, d.x, d.y, d.z));
    }
    for (uint32_t button = 0; button < INPDevice::kJoypadButtonCount; ++button) {
        if (joypad.buttonsPressed >> button & 1)
            events.Add(MakeEvent(getType(HUDTree::kOnJoypadButtonDown), button, "onJoypadButtonDown", number,
                                 button));
        if (joypad.buttonsReleased >> button & 1)
            events.Add(
                MakeEvent(getType(HUDTree::kOnJoypadButtonUp), button, "onJoypadButtonUp", number, button));
    }
}

/// What has happened in the frame, in the order in which AI models hear of it.
Array<InputEvent> GetInputEvents(const HUDInput& input, const Ray3& ray) {
    Array<InputEvent> events;
    const Vector2 &cursor = input.cursorPosition, &move = input.cursorMove;
    const Vector3 &origin = ray.origin, direction = ray.GetDirection();
    if (input.hasCursorMoved) {
        events.Add(MakeEvent(HUDTree::kOnMouseMove, 0, "onMouseMove", cursor.x, cursor.y, move.x, move.y,
                             origin.x, origin.y, origin.z, direction.x, direction.y, direction.z));
    }
    constexpr uint32_t kButtonCount = 5;
    for (uint32_t button = 0; button < kButtonCount; ++button) {
        const auto add = [&](HUDTree::InputEventType type, AIEventName<9> name) {
            events.Add({button == 0 ? type : HUDTree::kNotForwarded,
                        0,
                        name.text,
                        {float(button), cursor.x, cursor.y, origin.x, origin.y, origin.z, direction.x,
                         direction.y, direction.z}});
        };
        if (input.buttonsPressed >> button & 1) add(HUDTree::kOnMouseButtonDown, "onMouseButtonDown");
        if (input.buttonsReleased >> button & 1) add(HUDTree::kOnMouseButtonUp, "onMouseButtonUp");
    }
    if (input.mouseWheel) events.Add(MakeEvent(HUDTree::kNotForwarded, 0, "onMouseWheel", input.mouseWheel));

    for (uint32_t i = 0; i < INPDevice::kJoypadCount; ++i) AddJoypadEvents(events, input.joypads[i], i);
    for (uint32_t key = 0; key < 256; ++key) {
        if (input.keysPressed.Get(uint8_t(key)))
            events.Add(MakeEvent(HUDTree::kOnKeyboardKeyDown, key, "onKeyboardKeyDown", key));
        if (input.keysReleased.Get(uint8_t(key)))
            events.Add(MakeEvent(HUDTree::kOnKeyboardKeyUp, key, "onKeyboardKeyUp", key));
    }

    if (input.hasTouchSequenceBegun) events.Add(MakeEvent(HUDTree::kNotForwarded, 0, "onTouchSequenceBegin"));
    if (input.haveTouchesChanged) {
        constexpr uint32_t kToldTouches = 5;
        constexpr AIEventName<3 * kToldTouches> kName = "onTouchSequenceChange";
        Array<float> values;
        for (uint32_t i = 0; i < kToldTouches; ++i) {
            const INPDevice::Touch& touch = input.touches[i];
            for (float value : {float(touch.isPressed), touch.position.x, touch.position.y})
                values.Add(value);
        }
        events.Add({HUDTree::kNotForwarded, 0, kName.text, std::move(values)});
    }
    if (input.hasTouchSequenceEnded) events.Add(MakeEvent(HUDTree::kNotForwarded, 0, "onTouchSequenceEnd"));
    return events;
}

bool IsForwarded(const InputEvent& event, const HUDTree::InputEventMapping& mapping) {
    if (event.type == HUDTree::kNotForwarded || event.type != mapping.type) return false;
    return event.type <= HUDTree::kOnMouseButtonUp || event.code == mapping.code;
}

}  // namespace

void HUDTree::SendInputEvents() {
    const Array<InputEvent> events = GetInputEvents(m_input, m_cursorRay);
    if (events.IsEmpty()) return;
    MessageManager& messages = *m_user.GetGame()->GetMessageManager();
    AIController& models = *m_user.GetAIController();
    if (m_inputEventMappings.IsEmpty()) {
        for (const InputEvent& event : events) {
            for (const AIInstance* instance : models.GetAIInstances())
                messages.SendBuiltInEvent(*instance, event.handler, event.arguments);
        }
        return;
    }

    // Once a script has chosen events, there are no others.
    for (const InputEventMapping& mapping : m_inputEventMappings) {
        const bool isForUser = mapping.target == kCurrentUser;
        const Object* object = mapping.target == kCurrentUserMainCamera   ? m_user.GetMainCamera()
                               : mapping.target == kCurrentUserMainObject ? m_user.GetMainObject()
                                                                          : nullptr;
        const AIController* controller = isForUser ? &models : object ? object->GetAIController() : nullptr;
        const AIInstance* instance = controller ? controller->GetAIInstance(mapping.aiModelName) : nullptr;
        if (!instance) continue;
        for (const InputEvent& event : events) {
            if (IsForwarded(event, mapping))
                messages.SendBuiltInEvent(*instance, event.handler, event.arguments);
        }
    }
}

}  // namespace Corvane::EngineCore
