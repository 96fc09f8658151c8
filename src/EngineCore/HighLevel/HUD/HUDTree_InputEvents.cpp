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

/// What has happened in the frame, in the order in which AI models hear of it.
Array<InputEvent> GetInputEvents(const HUDInput& input, const Ray3& ray) {
    Array<InputEvent> events;
    const Vector2 &cursor = input.cursorPosition, move = cursor - input.previousCursorPosition;
    const Vector3 &origin = ray.origin, direction = ray.GetDirection();
    if (input.hasCursorMoved) {
        events.Add({HUDTree::kOnMouseMove,
                    0,
                    "onMouseMove",
                    {cursor.x, cursor.y, move.x, move.y, origin.x, origin.y, origin.z, direction.x,
                     direction.y, direction.z}});
    }
    constexpr uint32_t kButtonCount = 5;
    for (uint32_t button = 0; button < kButtonCount; ++button) {
        const auto add = [&](HUDTree::InputEventType type, const char* handler) {
            events.Add({button == 0 ? type : HUDTree::kNotForwarded,
                        0,
                        handler,
                        {float(button), cursor.x, cursor.y, origin.x, origin.y, origin.z, direction.x,
                         direction.y, direction.z}});
        };
        if (input.buttonsPressed >> button & 1) add(HUDTree::kOnMouseButtonDown, "onMouseButtonDown");
        if (input.buttonsReleased >> button & 1) add(HUDTree::kOnMouseButtonUp, "onMouseButtonUp");
    }
    if (input.mouseWheel) events.Add({HUDTree::kNotForwarded, 0, "onMouseWheel", {float(input.mouseWheel)}});

    if (input.hasJoypadMoved) {
        const Vector3& axis = input.joypadAxis;
        events.Add({HUDTree::kNotForwarded, 0, "onJoypadMove", {0, 0, axis.x, axis.y, axis.z}});
    }
    for (uint32_t key = 0; key < 256; ++key) {
        if (input.keysPressed.Get(uint8_t(key)))
            events.Add({HUDTree::kOnKeyboardKeyDown, key, "onKeyboardKeyDown", {float(key)}});
        if (input.keysReleased.Get(uint8_t(key)))
            events.Add({HUDTree::kOnKeyboardKeyUp, key, "onKeyboardKeyUp", {float(key)}});
    }

    if (input.hasTouchSequenceBegun) events.Add({HUDTree::kNotForwarded, 0, "onTouchSequenceBegin", {}});
    if (input.haveTouchesChanged) {
        constexpr uint32_t kToldTouches = 5;
        Array<float> values;
        for (uint32_t i = 0; i < kToldTouches; ++i) {
            const INPDevice::Touch& touch = input.touches[i];
            for (float value : {float(touch.isPressed), touch.position.x, touch.position.y})
                values.Add(value);
        }
        events.Add({HUDTree::kNotForwarded, 0, "onTouchSequenceChange", std::move(values)});
    }
    if (input.hasTouchSequenceEnded) events.Add({HUDTree::kNotForwarded, 0, "onTouchSequenceEnd", {}});
    return events;
}

bool IsForwarded(const InputEvent& event, const HUDTree::InputEventMapping& mapping) {
    if (event.type == HUDTree::kNotForwarded || event.type != mapping.type) return false;
    return event.type <= HUDTree::kOnMouseButtonUp || event.code == mapping.code;
}

/// The target is an object or a user, as the kind says.
void Send(MessageManager& messages, const InputEvent& event, const AIInstance& instance, const void* target,
          MessageManager::AIMessageType kind) {
    const AIModel* model = instance.GetModel();
    const AIHandler* handler = model->GetHandler(ConstString(event.handler));
    if (!handler || !handler->TakesBuiltInEvents()) return;
    messages.PushMessageArgument(event.handler);
    for (float argument : event.arguments) messages.PushMessageArgument(argument);
    messages.SendAIMessage(target, model->GetLuaName().GetText(), kind);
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
                Send(messages, event, *instance, &m_user, MessageManager::kUserEvent);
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
            if (!IsForwarded(event, mapping)) continue;
            if (isForUser)
                Send(messages, event, *instance, &m_user, MessageManager::kUserEvent);
            else
                Send(messages, event, *instance, object, MessageManager::kObjectEvent);
        }
    }
}

}  // namespace Corvane::EngineCore
