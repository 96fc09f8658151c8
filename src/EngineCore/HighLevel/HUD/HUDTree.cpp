#include "EngineCore/HighLevel/HUD/HUDTree.h"

#include <algorithm>

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"

namespace Corvane::EngineCore {

HUDTree::HUDTree(GamePlayer& user) : m_user(user) {
    UpdateCurrentViewportInfos();
}

HUDTree::~HUDTree() {
    Reset();
}

HUDTree* HUDTree::Get(const GamePlayer* user) {
    return user ? dynamic_cast<HUDTree*>(user->GetInterface()) : nullptr;
}

void HUDTree::RunOneFrame(float seconds) {
    UpdateCurrentViewportInfos();
    m_waveTime += seconds;
    for (uint32_t i = 0; i < m_timers.GetCount(); ++i) {
        HUDTimer* timer = m_timers.GetAt(i);
        if (timer->RunOneFrame(seconds)) CallAction(timer->action);
    }
    RunActions(seconds);
}

void HUDTree::UpdateCurrentViewportInfos() {
    const GFXDevice* device = GFXDevice::GetInstance();
    const GFXRenderTarget* target = device ? device->GetDefaultRenderTarget() : nullptr;
    if (!target) return;
    float width = target->GetWidth(), height = target->GetHeight();
    if (device->GetViewportRotation().IsOnItsSide()) std::swap(width, height);
    m_viewportAspectRatio = width * Math::InvIfNotNull(height);
    m_viewportInverseAspectRatio = Math::InvIfNotNull(m_viewportAspectRatio);
}

bool HUDTree::IsVirtualKeyboardNeeded() const {
    return TakesInput(m_focusedElement) && m_focusedElement->GetType() == HUDElement::kTypeEdit &&
           m_user.GetGame()->GetOption(kOptionAutomaticVirtualKeyboard);
}

void HUDTree::RunActions(float seconds) {
    ++m_frame;
    // The list may grow meanwhile.
    for (uint32_t i = 0; i < m_runningActions.GetCount(); ++i) {
        HUDAction* action = m_runningActions[i];
        // Actions that call each other would never let the frame end.
        if (action->m_lastFrame == m_frame) continue;
        action->m_lastFrame = m_frame;
        if (!action->m_isStopping && action->RunOneFrame(seconds)) continue;
        action->m_isRunning = false;
        m_runningActions[i] = nullptr;
    }
    // An action may have stopped one that had its step before.
    const auto hasEnded = [](HUDAction* action) {
        if (action && action->m_isStopping) action->m_isRunning = false;
        return !action || !action->m_isRunning;
    };
    HUDAction** end = std::remove_if(m_runningActions.begin(), m_runningActions.end(), hasEnded);
    m_runningActions.RemoveAt(uint32_t(end - m_runningActions.begin()),
                              uint32_t(m_runningActions.end() - end));
}

bool HUDTree::CallAction(HUDLink<HUDAction> link) {
    HUDAction* action = Find(link);
    if (!action || action->m_isRunning) return false;
    action->PrepareCall();
    m_runningActions.Add(action);
    return true;
}

bool HUDTree::CallAction(const char* tag, const AIVariable* arguments, uint32_t count) {
    HUDAction* action = m_actions.FindByTag(tag);
    if (!action || action->m_isRunning) return false;
    action->ClearCallArguments();
    for (uint32_t i = 0; i < count; ++i) {
        switch (arguments[i].GetType()) {
            case AIVariable::kNumber:
                action->PushCallArgument(arguments[i].GetNumberValue());
                break;
            case AIVariable::kString:
                action->PushCallArgument(arguments[i].GetStringValue());
                break;
            case AIVariable::kBoolean:
                action->PushCallArgument(arguments[i].GetBooleanValue());
                break;
            default:
                break;
        }
    }
    return CallAction(action);
}

void HUDTree::StopAction(HUDLink<HUDAction> link, bool deferred) {
    HUDAction* action = Find(link);
    if (!action || !action->m_isRunning) return;
    action->m_isStopping = true;
    if (deferred) return;
    m_runningActions.Remove(action);
    action->m_isRunning = false;
}

void HUDTree::StopAllActions() {
    for (HUDAction* action : m_runningActions) action->m_isRunning = false;
    m_runningActions.RemoveAll(false);
}

void HUDTree::PauseAllActions(bool paused) {
    for (HUDAction* action : m_runningActions) action->SetPaused(paused);
}

bool HUDTree::EnterModalLoop(HUDLink<HUDElement> link) {
    HUDElement* element = Find(link);
    return element && m_modalStack.AddIfNotPresent(element);
}

void HUDTree::LeaveModalLoop(HUDLink<HUDElement> element) {
    m_modalStack.Remove(Find(element));
}

void HUDTree::ForwardInputEvent(uint8_t type, uint32_t code, uint32_t target, const String& aiModelName) {
    m_inputEventMappings.Add({type, code, target, aiModelName});
}

void HUDTree::SetSoundBank(SoundBank* bank) {
    if (bank == GetSoundBank()) return;
    StopAllSounds();
    SoundPlayer::SetSoundBank(bank);
}

bool HUDTree::SetFocusedElement(HUDLink<HUDElement> link) {
    HUDElement* element = Find(link);
    constexpr uint32_t kNeeded = HUDElement::kVisible | HUDElement::kActive | HUDElement::kCanTakeFocus;
    if (element && (element->flags & kNeeded) != kNeeded) return false;
    m_focusedElement = element;
    return true;
}

HUDElement* HUDTree::FindNextFocusableElement(const HUDElement* from, Direction direction) const {
    constexpr Vector2 kWays[] = {{0, 1}, {0, -1}, {1, 0}, {-1, 0}};
    constexpr Vector2 kStarts[] = {{1, -1}, {-1, 1}, {-1, 1}, {1, 1}};
    const Vector2 start = from ? from->position : kStarts[direction];
    HUDElement* nearest = nullptr;
    float nearestDistance = Math::kLargest;
    for (HUDElement* element : m_topLevelElements) {
        if (!element->HasFlag(HUDElement::kVisible) || element->opacity == 0) continue;
        const Vector2 way = element->position - start;
        const float distance = way.x * way.x + way.y * way.y;
        const bool isInDirection = way.x * kWays[direction].x + way.y * kWays[direction].y > 0;
        if (!isInDirection || distance >= nearestDistance) continue;
        nearest = element;
        nearestDistance = distance;
    }
    return nearest;
}

}  // namespace Corvane::EngineCore
