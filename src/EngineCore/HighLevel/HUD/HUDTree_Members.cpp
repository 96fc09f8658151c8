#include "EngineCore/HighLevel/HUD/HUDTree.h"

#include <algorithm>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

template <typename T>
constexpr const char* kKindName = "component";
template <>
constexpr const char* kKindName<HUDAction> = "action";
template <>
constexpr const char* kKindName<HUDTimer> = "timer";

}  // namespace

template <typename T>
template <typename... Arguments>
T* HUDMembers<T>::Create(const char* tag, Arguments&&... arguments) {
    if (tag && FindByTag(tag)) {
        Log::WarningF(Log::kGeneral, "Could not create %s : tag '%s' already in use", kKindName<T>, tag);
        return nullptr;
    }
    T* member = new T(arguments...);
    if (!member || !m_members.Add(member->GetNumber(), member)) {
        Log::WarningF(Log::kGeneral, "Could not create %s : no memory left", kKindName<T>);
        delete member;
        return nullptr;
    }
    if (!tag) return member;
    member->m_tag = tag;
    member->m_hasTag = m_tagged.Add(member->m_tag, member);
    if (!member->m_hasTag)
        Log::WarningF(Log::kGeneral, "Could not tag %s : tag '%s' already in use", kKindName<T>, tag);
    return member;
}

template <typename T>
void HUDMembers<T>::Destroy(T* member) {
    if (const String* tag = member->GetTag()) m_tagged.Remove(*tag);
    m_members.Remove(member->GetNumber());
    delete member;
}

template <typename T>
void HUDMembers<T>::DestroyAll() {
    for (T* member : m_members.GetValues()) delete member;
    m_members.RemoveAll(true);
    m_tagged.RemoveAll(true);
}

void HUDTree::Reset() {
    m_topLevelElements.RemoveAll(false);
    m_offscreenOutputs.RemoveAll(true);
    m_runningActions.RemoveAll(false);
    m_elements.DestroyAll();
    m_actions.DestroyAll();
    m_timers.DestroyAll();

    m_modalStack.RemoveAll(false);
    m_inputEventMappings.RemoveAll(true);
    m_hoveredElement = m_previousFocusedElement = m_focusedElement = nullptr;
    m_capturedElement = m_underCursorElement = nullptr;
    m_input.buttonsDown = 0;
    m_waveTime = 0;
    defaultOnClickAction = defaultOnClickedAction = {};
    defaultFont = nullptr;
    SetSoundBank(nullptr);
}

HUDElement* HUDTree::CreateElement(HUDElement::Type type, const char* tag) {
    HUDElement* element = m_elements.Create(tag, *this, type);
    if (element) AddInOrder(m_topLevelElements, element);
    return element;
}

HUDAction* HUDTree::CreateAction(const char* tag) {
    return m_actions.Create(tag, *this);
}

HUDTimer* HUDTree::CreateTimer(const char* tag) {
    return m_timers.Create(tag, *this);
}

void HUDTree::DestroyElement(HUDLink<HUDElement> link) {
    HUDElement* const top = Find(link);
    // From the leaves upwards, without a call within a call: scripts may nest as deep as they like.
    for (HUDElement* element = top; element;) {
        while (!element->m_children.IsEmpty()) element = element->m_children.GetLast();
        HUDElement* next = element == top ? nullptr : element->m_parent;
        Destroy(element);
        element = next;
    }
}

void HUDTree::Destroy(HUDElement* element) {
    Detach(element);
    m_modalStack.Remove(element);
    for (HUDElement** reference : {&m_hoveredElement, &m_previousFocusedElement, &m_focusedElement,
                                   &m_capturedElement, &m_underCursorElement}) {
        if (*reference == element) *reference = nullptr;
    }
    m_elements.Destroy(element);
}

void HUDTree::DestroyAction(HUDLink<HUDAction> link) {
    StopAction(link);
    if (HUDAction* action = Find(link)) m_actions.Destroy(action);
}

void HUDTree::DestroyTimer(HUDLink<HUDTimer> link) {
    if (HUDTimer* timer = Find(link)) m_timers.Destroy(timer);
}

void HUDTree::Detach(HUDElement* element) {
    if (HUDElement* parent = element->m_parent) {
        parent->m_children.Remove(element);
        element->m_parent = nullptr;
        return;
    }
    if (m_topLevelElements.Remove(element)) return;
    for (uint32_t i = 0; i < m_offscreenOutputs.GetCount(); ++i) {
        Array<HUDElement*>& elements = m_offscreenOutputs.GetValueAt(i).topLevelElements;
        if (!elements.Remove(element)) continue;
        if (elements.IsEmpty()) m_offscreenOutputs.RemoveAt(i);
        return;
    }
}

void HUDTree::AddInOrder(Array<HUDElement*>& siblings, HUDElement* element) {
    siblings.Add(element);
    MoveInOrder(siblings, siblings.GetCount() - 1);
}

void HUDTree::UpdateOrder(HUDElement* element) {
    Array<HUDElement*>& siblings = element->m_parent ? element->m_parent->m_children : m_topLevelElements;
    // Components in outputs stay in the order in which they came.
    const uint32_t index = siblings.Search(element);
    if (index != siblings.kNone) MoveInOrder(siblings, index);
}

void HUDTree::MoveInOrder(Array<HUDElement*>& siblings, uint32_t index) {
    const auto isLower = [](const HUDElement* a, const HUDElement* b) { return a->zOrder < b->zOrder; };
    HUDElement** const place = siblings.begin() + index;
    // Past lower ones upwards or past higher ones downwards, but never past its equals.
    std::rotate(place, place + 1, std::lower_bound(place + 1, siblings.end(), *place, isLower));
    std::rotate(std::upper_bound(siblings.begin(), place, *place, isLower), place, place + 1);
}

bool HUDTree::SetElementOffscreenOutput(HUDElement* element, const String& renderMapName) {
    if (element->m_parent) return false;
    if (renderMapName.IsEmpty()) {
        if (m_topLevelElements.Search(element) != m_topLevelElements.kNone) return false;
        Detach(element);
        AddInOrder(m_topLevelElements, element);
        return true;
    }

    HUDOutput* output = m_offscreenOutputs.Get(renderMapName);
    if (output && output->topLevelElements.Search(element) != m_topLevelElements.kNone) return false;
    if (!output) {
        const auto map = Resource::GetFactory()->Get<GFXRenderMap>(Resource::kRenderMap, renderMapName);
        if (!map || !m_offscreenOutputs.Add(renderMapName, {map, {}})) return false;
    }
    // An output that this was the last component of goes, and the others move.
    Detach(element);
    m_offscreenOutputs.Get(renderMapName)->topLevelElements.Add(element);
    return true;
}

bool HUDTree::CheckValidity() const {
    bool isValid = true;
    const auto check = [&](const char* kind, uint32_t index,
                           std::initializer_list<HUDLink<HUDAction>> actions) {
        for (HUDLink<HUDAction> action : actions) {
            if (!action.IsSet() || Find(action)) continue;
            Log::WarningF(Log::kDebug, "%s %u is referencing an action that has been destroyed", kind, index);
            isValid = false;
        }
    };
    for (uint32_t i = 0; i < m_timers.GetCount(); ++i) check("Timer", i, {m_timers.GetAt(i)->action});
    for (uint32_t i = 0; i < m_elements.GetCount(); ++i) {
        const HUDElement& element = *m_elements.GetAt(i);
        check("Component", i,
              {element.eventActions[HUDElement::kEventGainFocus],
               element.eventActions[HUDElement::kEventLoseFocus],
               element.eventActions[HUDElement::kEventMouseEnter],
               element.eventActions[HUDElement::kEventMouseLeave], element.typeAction1, element.typeAction2});
    }
    return isValid;
}

}  // namespace Corvane::EngineCore
