#pragma once

#include "EngineCore/HighLevel/HUD/HUDMember.h"

namespace Corvane::EngineCore {

class HUDAction;

/// Calls an action again and again while it runs.
class HUDTimer final : public HUDMember {
public:
    /// A paused timer goes on where it was.
    void Start();
    void Pause() { m_state = kPaused; }
    void Stop() { m_state = kStopped; }

    float period = 1;  ///< seconds
    HUDLink<HUDAction> action;

private:
    friend class HUDTree;
    template <typename T>
    friend class HUDMembers;

    enum State : uint8_t { kStopped, kRunning, kPaused };

    explicit HUDTimer(HUDTree& tree) : HUDMember(tree) {}

    /// Whether the timer ticks in this frame. It does so at most once, and drops the time beyond the period.
    bool RunOneFrame(float seconds);

    State m_state = kStopped;
    double m_elapsed = 0;
};

}  // namespace Corvane::EngineCore
