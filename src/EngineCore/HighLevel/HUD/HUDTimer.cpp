#include "EngineCore/HighLevel/HUD/HUDTimer.h"

namespace Corvane::EngineCore {

void HUDTimer::Start() {
    if (m_state != kPaused) m_elapsed = 0;
    m_state = kRunning;
}

bool HUDTimer::RunOneFrame(float seconds) {
    if (m_state != kRunning) return false;
    m_elapsed += seconds;
    if (!(period <= m_elapsed)) return false;
    m_elapsed = 0;
    return true;
}

}  // namespace Corvane::EngineCore
