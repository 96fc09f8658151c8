#include "EngineCore/HighLevel/HUD/HUDTree.h"

#include <charconv>
#include <cstdlib>
#include <initializer_list>
#include <string_view>

#include "EngineCore/HighLevel/HUD/HUDTemplate.h"

namespace Corvane::EngineCore {

namespace {

/// Longer ones are cut off.
constexpr uint32_t kLongestString = 1023;

/// Takes "<1>" or "<1,2>" from the front of a text. False when there is something else.
bool TakeNumbers(std::string_view& text, std::initializer_list<int*> numbers) {
    char before = '<';
    for (int* number : numbers) {
        if (!text.starts_with(before)) return false;
        const auto [end, error] = std::from_chars(text.data() + 1, text.data() + text.size(), *number);
        if (error != std::errc()) return false;
        text.remove_prefix(size_t(end - text.data()));
        before = ',';
    }
    if (!text.starts_with('>')) return false;
    text.remove_prefix(1);
    return true;
}

/// Members of an instance by their names in the template.
class Instance {
public:
    Instance(HUDTree& tree, const char* name) : m_tree(tree), m_prefix(String(name) + '.') {}

    String GetTag(const String& name) const { return m_prefix + name; }
    HUDElement* GetElement(const String& name) const { return Get(m_tree.GetElements(), name); }
    HUDAction* GetAction(const String& name) const { return Get(m_tree.GetActions(), name); }
    HUDTimer* GetTimer(const String& name) const { return Get(m_tree.GetTimers(), name); }

    void Connect(HUDElement& element, const HUDTemplate::ElementDesc& description) const;
    void AddCommand(HUDAction& action, std::string_view command) const;

private:
    template <typename T>
    T* Get(const HUDMembers<T>& members, const String& name) const {
        return name.IsEmpty() ? nullptr : members.FindByTag(GetTag(name).GetText());
    }
    HUDAction::Value GetValue(int type, const String& text) const;

    HUDTree& m_tree;
    const String m_prefix;
};

void Instance::Connect(HUDElement& element, const HUDTemplate::ElementDesc& description) const {
    if (HUDElement* parent = GetElement(description.parent)) parent->ContainerAddChild(&element);
    element.eventActions[HUDElement::kEventGainFocus] = GetAction(description.onGainFocus);
    element.eventActions[HUDElement::kEventLoseFocus] = GetAction(description.onLoseFocus);
    element.eventActions[HUDElement::kEventMouseEnter] = GetAction(description.onMouseEnter);
    element.eventActions[HUDElement::kEventMouseLeave] = GetAction(description.onMouseLeave);
    element.typeAction1 = GetAction(description.typeAction1);
    element.typeAction2 = GetAction(description.typeAction2);
}

void Instance::AddCommand(HUDAction& action, std::string_view command) const {
    int code, type, length;
    if (!TakeNumbers(command, {&code})) return;
    action.BeginCommand(HUDAction::CommandType(code));
    while (TakeNumbers(command, {&type, &length}) && length >= 0) {
        const std::string_view text = command.substr(0, size_t(length));
        if (type >= HUDTemplate::kNumber && type <= HUDTemplate::kRuntimeValue)
            action.PushCommandArgument(GetValue(type, String(text.data(), uint32_t(text.size()))));
        command.remove_prefix(text.size());
    }
    action.EndCommand();
}

HUDAction::Value Instance::GetValue(int type, const String& text) const {
    switch (type) {
        case HUDTemplate::kString:
            return text.Left(kLongestString);
        case HUDTemplate::kBoolean:
            return std::atoi(text.GetText()) != 0;
        case HUDTemplate::kElement:
            return HUDLink<HUDElement>(GetElement(text));
        case HUDTemplate::kTimer:
            return HUDLink<HUDTimer>(GetTimer(text));
        case HUDTemplate::kAction:
            return HUDLink<HUDAction>(GetAction(text));
        case HUDTemplate::kRuntimeValue:
            return HUDAction::RuntimeValue(std::atoi(text.GetText()));
        default:
            return std::strtof(text.GetText(), nullptr);
    }
}

/// Calls a function for all members whose tags begin so, the last one first.
template <typename T, typename Destroy>
void DestroyAll(const HUDMembers<T>& members, const String& prefix, Destroy destroy) {
    const StringHashTable<T*>& tagged = members.GetTagged();
    Array<HUDLink<T>> found;
    for (uint32_t i = 0; i < tagged.GetCount(); ++i) {
        if (tagged.GetKeyAt(i).BeginsBy(prefix)) found.Add(tagged.GetValueAt(i));
    }
    // Children may be gone with their container when their turn comes.
    for (uint32_t i = found.GetCount(); i-- > 0;) destroy(found[i]);
}

}  // namespace

bool HUDTree::InstanciateTemplate(const HUDTemplate* description, const char* instanceName) {
    if (!description || !instanceName) return false;
    const Instance instance(*this, instanceName);
    const auto& elementDescs = description->elementDescs;
    const auto& actionDescs = description->actionDescs;
    const auto& timerDescs = description->timerDescs;

    // Everything must be there before it is referred to. Null stands for members whose tag is in use.
    Array<HUDElement*> elements;
    Array<HUDAction*> actions;
    Array<HUDTimer*> timers;
    for (uint32_t i = 0; i < elementDescs.GetCount(); ++i) {
        const HUDProperties& properties = *elementDescs.GetValueAt(i);
        HUDElement* element =
            CreateElement(properties.type, instance.GetTag(elementDescs.GetKeyAt(i)).GetText());
        if (element) element->SetProperties(properties);
        elements.Add(element);
    }
    for (uint32_t i = 0; i < actionDescs.GetCount(); ++i)
        actions.Add(CreateAction(instance.GetTag(actionDescs.GetKeyAt(i)).GetText()));
    for (uint32_t i = 0; i < timerDescs.GetCount(); ++i)
        timers.Add(CreateTimer(instance.GetTag(timerDescs.GetKeyAt(i)).GetText()));

    for (uint32_t i = 0; i < elements.GetCount(); ++i) {
        if (elements[i]) instance.Connect(*elements[i], *elementDescs.GetValueAt(i));
    }
    for (uint32_t i = 0; i < actions.GetCount(); ++i) {
        if (!actions[i]) continue;
        for (const String& command : actionDescs.GetValueAt(i).commands)
            instance.AddCommand(*actions[i], {command.GetText(), command.GetLength()});
    }
    for (uint32_t i = 0; i < timers.GetCount(); ++i) {
        if (!timers[i]) continue;
        timers[i]->period = float(timerDescs.GetValueAt(i).period) * 0.001f;
        timers[i]->action = instance.GetAction(timerDescs.GetValueAt(i).action);
    }
    CallAction(instance.GetAction(description->initialAction));
    return true;
}

void HUDTree::DestroyTemplateInstance(const char* instanceName) {
    const String prefix = String(instanceName) + '.';
    DestroyAll(m_elements, prefix, [this](HUDLink<HUDElement> element) { DestroyElement(element); });
    DestroyAll(m_actions, prefix, [this](HUDLink<HUDAction> action) { DestroyAction(action); });
    DestroyAll(m_timers, prefix, [this](HUDLink<HUDTimer> timer) { DestroyTimer(timer); });
}

}  // namespace Corvane::EngineCore
