#include "InterfaceBuilder.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>

#include "GameBuilder.h"

namespace GameTools {

namespace {

/// Of those that are installed, whichever package has it.
Ref<GFXFont> GetFont(const char* name) {
    const Ref<GFXFont> font = MakeResource<GFXFont>(Resource::kFont, name);
    if (font->IsDrawable()) return font;
    constexpr const char* kFolder = "/usr/share/fonts";
    std::error_code error;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(kFolder, error)) {
        if (entry.path().stem() == name && font->DynamicFontImportData(entry.path().c_str()) && font->Save())
            return font;
    }
    std::fprintf(stderr, "The font '%s' is missing: no file below %s has this name\n", name, kFolder);
    return nullptr;
}

bool UsesMouse(HUDProperties::Type type) {
    constexpr HUDProperties::Type kTypes[] = {HUDProperties::kTypeButton, HUDProperties::kTypeCheck,
                                              HUDProperties::kTypeEdit, HUDProperties::kTypeList,
                                              HUDProperties::kTypeSlider};
    return std::find(std::begin(kTypes), std::end(kTypes), type) != std::end(kTypes);
}

}  // namespace

InterfaceBuilder::InterfaceBuilder(const char* name)
    : m_template(MakeResource<HUDTemplate>(Resource::kHUDTemplate, name)) {}

bool InterfaceBuilder::AddComponent(const Component& component) {
    constexpr GFXColor kNone{0u};
    const auto element = std::make_shared<HUDTemplate::ElementDesc>();
    element->type = component.type;
    element->parent = component.parent;
    // The mouse finds only what it can use.
    element->flags = HUDProperties::kVisible |
                     (UsesMouse(component.type) ? HUDProperties::kActive : HUDProperties::kIgnoredByMouse);
    if (component.keepsShape) element->flags |= HUDProperties::kAspectInvariant;
    if (component.isBackground) element->zOrder = 0;
    element->position = component.place;
    element->size = component.size;
    element->origin = component.origin;
    element->opacity = component.opacity;
    element->blendMode = component.blendMode;
    element->backgroundColor = component.image ? component.color : kNone;
    element->foregroundColor = component.color;
    element->borderColor = kNone;
    if (component.image)
        element->backgroundImage = MakeResource<GFXTexture>(Resource::kTexture, component.image);
    element->backgroundImageUVScale = component.imageScale;
    element->text = component.text;
    element->textHeight = 1;
    element->textLetterSpacing = component.letterSpacing;
    element->textEncoding = HUDProperties::kEncodingUTF8;
    if (component.font) element->font = GetFont(component.font);
    element->typeAction1 = component.onClick;
    m_template->elementDescs.Add(component.name, element);
    return element->font || !component.font;
}

Action InterfaceBuilder::AddAction(const char* name) {
    m_template->actionDescs.Add(name, {});
    return Action(*m_template->actionDescs.Get(name));
}

void InterfaceBuilder::AddTimer(const char* name, uint32_t milliseconds, const char* action) {
    m_template->timerDescs.Add(name, {milliseconds, action});
}

bool InterfaceBuilder::Save(const char* initialAction) {
    // A container that the mouse doesn't find hides from it what it holds.
    const auto getContainer = [this](const HUDTemplate::ElementDesc& element) {
        return m_template->elementDescs.Get(element.parent);
    };
    for (const auto& element : m_template->elementDescs.GetValues()) {
        if (element->flags & HUDProperties::kIgnoredByMouse) continue;
        for (auto* container = getContainer(*element);
             container && (*container)->flags & HUDProperties::kIgnoredByMouse;
             container = getContainer(**container)) {
            const auto found = std::make_shared<HUDTemplate::ElementDesc>(**container);
            found->flags &= ~HUDProperties::kIgnoredByMouse;
            *container = found;
        }
    }
    m_template->initialAction = initialAction;
    return m_template->Save();
}

Action& Action::Add(HUDAction::CommandType type, std::initializer_list<Argument> arguments) {
    String command = String().Format("<%d>", type);
    for (const Argument& argument : arguments) {
        command += String().Format("<%d,%u>", argument.type, argument.text.GetLength());
        command += argument.text;
    }
    m_description.commands.Add(command);
    return *this;
}

// Commands count places and sizes in percent.

Action& Action::SetText(const char* label, const Text& text) {
    return Add(HUDAction::kSetLabelText, {{HUDTemplate::kElement, label}, text});
}

Action& Action::SetOpacity(const char* component, float opacity) {
    return Add(HUDAction::kSetOpacity, {{HUDTemplate::kElement, component}, opacity});
}

Action& Action::FadeTo(const char* component, float opacity, float time) {
    return Add(HUDAction::kInterpolateOpacity,
               {{HUDTemplate::kElement, component}, opacity, HUDAction::kLinear, time});
}

Action& Action::SetPlace(const char* component, const Vector2& place) {
    return Add(HUDAction::kSetPosition,
               {{HUDTemplate::kElement, component}, 50 + 50 * place.x, 50 + 50 * place.y});
}

Action& Action::MoveTo(const char* component, const Vector2& place, float time, Motion motion) {
    return Add(
        HUDAction::kInterpolatePosition,
        {{HUDTemplate::kElement, component}, 50 + 50 * place.x, 50 + 50 * place.y, float(motion), time});
}

Action& Action::SetHeight(const char* component, float height) {
    return Add(HUDAction::kSetHeight, {{HUDTemplate::kElement, component}, 50 * height});
}

Action& Action::GrowTo(const char* component, float height, float time, Motion motion) {
    return Add(HUDAction::kInterpolateHeight,
               {{HUDTemplate::kElement, component}, 50 * height, float(motion), time});
}

Action& Action::ShiftImage(const char* component, const Vector2& offset) {
    return Add(HUDAction::kSetBackgroundImageUVOffset,
               {{HUDTemplate::kElement, component}, offset.x, offset.y});
}

Action& Action::Wait(float time) {
    return Add(HUDAction::kSleep, {time});
}

Action& Action::Call(const char* action) {
    return Add(HUDAction::kCallAction, {{HUDTemplate::kAction, action}, {HUDTemplate::kBoolean, "0"}});
}

Action& Action::Stop(const char* action) {
    return Add(HUDAction::kStopAction, {{HUDTemplate::kAction, action}});
}

Action& Action::StartTimer(const char* timer) {
    return Add(HUDAction::kStartTimer, {{HUDTemplate::kTimer, timer}});
}

Action& Action::SendEvent(const char* model, const char* handler) {
    return Add(HUDAction::kSendEventToUser, {Text(HUDAction::kCurrentUser), Text(model), Text(handler)});
}

}  // namespace GameTools
