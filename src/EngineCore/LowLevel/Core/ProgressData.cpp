#include "EngineCore/LowLevel/Core/ProgressData.h"

#include <algorithm>

namespace Corvane::EngineCore {

ProgressData::ProgressData(ProgressData* parent) : m_parent(parent) {
    if (m_parent) m_parent->m_child = this;
}

ProgressData::~ProgressData() {
    if (m_parent && m_parent->m_child == this) m_parent->m_child = nullptr;
}

void ProgressData::ResetProgress(uint32_t steps) {
    m_stopped = false;
    m_totalSteps = steps;
    SetProgressStep(0);
}

void ProgressData::SetProgressStep(uint32_t step) {
    m_currentStep = step;
    Notify();
}

void ProgressData::SetProgressAction(const String& action) {
    m_action = action;
    Notify();
}

float ProgressData::GetProgress() const {
    if (m_totalSteps == 0) return 0;
    const float steps = m_currentStep + (m_child ? m_child->GetProgress() : 0);
    return std::min(steps / m_totalSteps, 1.0f);
}

void ProgressData::Notify() const {
    if (m_callback) m_callback();
    if (m_parent) m_parent->Notify();
}

}  // namespace Corvane::EngineCore
