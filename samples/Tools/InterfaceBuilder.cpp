#include "InterfaceBuilder.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>

#include "EngineCore/HighLevel/AI/AIModel.h"
#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "GameBuilder.h"

namespace GameTools {

namespace {

constexpr const char* kFontFolder = "/usr/share/fonts";

/// Of those that the game has, or of those that are installed, whichever package has it.
Ref<GFXFont> GetFont(const char* name) {
    const String& gameFolder = EngineEnvironment::Get().workPath;
    if (FileUtils::FileExists(gameFolder + ResourceFactory::GetFilePath(Resource::kFont, name)))
        return Resource::GetFactory()->Get<GFXFont>(Resource::kFont, name);
    std::error_code error;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(kFontFolder, error)) {
        if (entry.path().stem() != name) continue;
        const Ref<GFXFont> font = MakeResource<GFXFont>(Resource::kFont, name);
        if (font->DynamicFontImportData(entry.path().c_str()) && font->Save()) return font;
    }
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

void InterfaceBuilder::Complain(const String& reason) {
    std::fprintf(stderr, "The interface '%s' %s\n", m_template->GetName().GetText(), reason.GetText());
    m_isSound = false;
}

template <typename Member>
void InterfaceBuilder::Add(StringHashTable<Member>& members, const char* name,
                           const std::type_identity_t<Member>& member) {
    if (!members.Add(name, member)) Complain(String().Format("has '%s' twice", name));
}

void InterfaceBuilder::AddComponent(const Component& component) {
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
    if (component.font && !element->font) {
        Complain(String().Format("needs the font '%s', but no file below %s has this name", component.font,
                                 kFontFolder));
    }
    // The game may still set a font for all.
    if ((component.type == HUDProperties::kTypeLabel || *component.text) && !component.font)
        std::fprintf(stderr, "warning: the text of '%s' has no font\n", component.name);
    element->typeAction1 = component.onClick;
    Add(m_template->elementDescs, component.name, element);
    m_mentions.push_back({HUDTemplate::kElement, component.parent, component.name});
    m_mentions.push_back({HUDTemplate::kAction, component.onClick, component.name});
}

Action InterfaceBuilder::AddAction(const char* name) {
    Add(m_template->actionDescs, name, {});
    return Action(*this, name);
}

void InterfaceBuilder::AddTimer(const char* name, uint32_t milliseconds, const char* action) {
    Add(m_template->timerDescs, name, {milliseconds, action});
    m_mentions.push_back({HUDTemplate::kAction, action, name});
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
    m_mentions.push_back({HUDTemplate::kAction, initialAction, "Save"});
    const auto check = [this](HUDTemplate::ArgumentType type, const char* kind, const auto& members) {
        for (const Mention& mention : m_mentions) {
            if (mention.type != type || mention.name.IsEmpty() || members.Contains(mention.name)) continue;
            Complain(String().Format("has no %s '%s', which '%s' names", kind, mention.name.GetText(),
                                     mention.user.GetText()));
        }
    };
    check(HUDTemplate::kElement, "component", m_template->elementDescs);
    check(HUDTemplate::kAction, "action", m_template->actionDescs);
    check(HUDTemplate::kTimer, "timer", m_template->timerDescs);
    return m_template->Save() && m_isSound;
}

Action& Action::Add(HUDAction::CommandType type, std::initializer_list<Argument> arguments) {
    String command = String().Format("<%d>", type);
    for (const Argument& argument : arguments) {
        command += String().Format("<%d,%u>", argument.type, argument.text.GetLength());
        command += argument.text;
        m_interface.m_mentions.push_back({argument.type, argument.text, m_name});
    }
    m_interface.m_template->actionDescs.Get(m_name)->commands.Add(command);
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
    const auto receiver = Resource::GetFactory()->Get<AIModel>(Resource::kAIModel, model);
    if (receiver && !receiver->GetHandler(handler))
        m_interface.Complain(String().Format("sends '%s', for which '%s' has no handler", handler, model));
    return Add(HUDAction::kSendEventToUser, {Text(HUDAction::kCurrentUser), Text(model), Text(handler)});
}

}  // namespace GameTools
