#pragma once

#include <atomic>

#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

/// How far a long operation is. An operation may run parts of itself under child progresses, one at a time.
class ProgressData {
public:
    /// Called on the operation's own thread, for its children too.
    using Callback = void (*)();

    explicit ProgressData(ProgressData* parent = nullptr);
    ProgressData(const ProgressData&) = delete;
    ProgressData& operator=(const ProgressData&) = delete;
    virtual ~ProgressData();

    /// Before a new operation: at step 0, and no longer stopped.
    void ResetProgress(uint32_t steps);
    void SetProgressCallback(Callback callback) { m_callback = callback; }
    void SetProgressTotal(uint32_t steps) { m_totalSteps = steps; }
    void SetProgressStep(uint32_t step);
    void SetProgressAction(const String& action);

    uint32_t GetProgressStep() const { return m_currentStep; }
    const String& GetProgressAction() const { return m_action; }
    /// From 0 to 1, the child's share of the current step included.
    float GetProgress() const;

    /// Asks the operation and its children to end early; may come from another thread.
    void StopProgress() { m_stopped = true; }
    bool IsProgressStopped() const { return m_stopped || (m_parent && m_parent->IsProgressStopped()); }

private:
    void Notify() const;

    ProgressData* m_parent;
    ProgressData* m_child = nullptr;
    uint32_t m_currentStep = 0;
    uint32_t m_totalSteps = 0;
    String m_action;
    std::atomic<bool> m_stopped = false;
    Callback m_callback = nullptr;
};

}  // namespace Corvane::EngineCore
