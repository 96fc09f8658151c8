#pragma once

#include <initializer_list>
#include <type_traits>
#include <vector>

#include "EngineCore/HighLevel/HUD/HUDAction.h"
#include "EngineCore/HighLevel/HUD/HUDTemplate.h"

namespace GameTools {

using namespace Corvane::EngineCore;

/// Places and sizes are in the space of the screen or the parent, from -1 to 1 with y upwards.
struct Component {
    const char* name;
    HUDProperties::Type type = HUDProperties::kTypeLabel;
    /// A container, which it fades and moves with.
    const char* parent = "";
    Vector2 place = {0, 0};
    /// Letters are as high as their label.
    Vector2 size = {2, 2};
    HUDProperties::Origin origin = HUDProperties::kOriginCenter;
    /// Then the width is in units of the screen's height, too.
    bool keepsShape = false;
    /// Behind all others.
    bool isBackground = false;
    uint8_t opacity = 255;
    /// Of the text or the image. It is drawn twice as bright.
    GFXColor color{0x808080FF};
    const char* text = "";
    const char* font = nullptr;
    float letterSpacing = 0.05f;
    const char* image = nullptr;
    /// The part of the image that is shown.
    Vector2 imageScale = {1, 1};
    HUDProperties::BlendMode blendMode = HUDProperties::kBlendModeDefault;
    /// An action.
    const char* onClick = "";
};

class InterfaceBuilder;

/// A list of commands, of which each begins when the one before it is over. Times are in milliseconds.
class Action {
public:
    using Motion = HUDAction::Interpolator;
    /// A text, or an argument of the action's call.
    struct Text;

    Action(InterfaceBuilder& interface, const char* name) : m_interface(interface), m_name(name) {}

    Action& SetText(const char* label, const Text& text);
    Action& SetOpacity(const char* component, float opacity);
    Action& FadeTo(const char* component, float opacity, float time);
    Action& SetPlace(const char* component, const Vector2& place);
    Action& MoveTo(const char* component, const Vector2& place, float time, Motion motion);
    Action& SetHeight(const char* component, float height);
    Action& GrowTo(const char* component, float height, float time, Motion motion);
    /// In sizes of the whole image.
    Action& ShiftImage(const char* component, const Vector2& offset);
    Action& Wait(float time);
    /// Doesn't wait for its end. If it runs already, it just goes on.
    Action& Call(const char* action);
    /// It can be called again in the next frame.
    Action& Stop(const char* action);
    Action& StartTimer(const char* timer);
    /// Tells an AI model of the user.
    Action& SendEvent(const char* model, const char* handler);

private:
    struct Argument;

    Action& Add(HUDAction::CommandType type, std::initializer_list<Argument> arguments);

    InterfaceBuilder& m_interface;
    String m_name;
};

/// As templates store it.
struct Action::Argument {
    Argument(HUDTemplate::ArgumentType type, const String& text) : type(type), text(text) {}
    Argument(float number) : Argument(HUDTemplate::kNumber, String().Format("%g", number)) {}

    HUDTemplate::ArgumentType type;
    String text;
};

struct Action::Text : Argument {
    Text(const char* text) : Argument(HUDTemplate::kString, text) {}
    Text(HUDAction::RuntimeValue value)
        : Argument(HUDTemplate::kRuntimeValue, String().Format("%d", value)) {}
};

/// Makes a template. Its components, actions and timers know each other by their names.
class InterfaceBuilder {
public:
    explicit InterfaceBuilder(const char* name);

    void AddComponent(const Component& component);
    Action AddAction(const char* name);
    /// Calls an action again and again.
    void AddTimer(const char* name, uint32_t milliseconds, const char* action);
    /// False when something in it is wrong. All of that has been told then.
    bool Save(const char* initialAction);

private:
    friend Action;

    /// A member that another one names. It may still come.
    struct Mention {
        HUDTemplate::ArgumentType type;
        String name;
        String user;
    };

    template <typename Member>
    void Add(StringHashTable<Member>& members, const char* name, const std::type_identity_t<Member>& member);
    void Complain(const String& reason);

    Ref<HUDTemplate> m_template;
    std::vector<Mention> m_mentions;
    bool m_isSound = true;
};

}  // namespace GameTools
