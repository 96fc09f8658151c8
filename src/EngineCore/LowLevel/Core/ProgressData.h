#pragma once

#include <atomic>

#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

/// How far a long operation is. An operation may run parts of itself under child progresses.
class ProgressData {
public:
    using Callback = void (*)();

    explicit ProgressData(ProgressData* parent = nullptr);
    ProgressData(const ProgressData&) = delete;
    ProgressData& operator=(const ProgressData&) = delete;
    virtual ~ProgressData();

    void SetProgressCallback(Callback callback) { m_callback = callback; }
    void SetProgressTotal(uint32_t steps) { m_totalSteps = steps; }
    void SetProgressStep(uint32_t step);
    void SetProgressAction(const String& action);

    uint32_t GetProgressStep() const { return m_currentStep; }
    uint32_t GetProgressTotal() const { return m_totalSteps; }
    const String& GetProgressAction() const { return m_action; }
    /// From 0 to 1, the children's share of the current step included.
    float GetProgress() const;

    /// Asks the operation to end early; may come from another thread.
    void StopProgress();
    bool IsProgressStopped() const { return m_cancelled; }

private:
    ProgressData* m_parent;
    ProgressData* m_newestChild = nullptr;
    uint32_t m_currentStep = 0;
    uint32_t m_totalSteps = 0;
    String m_action;
    std::atomic<bool> m_busy = false;
    std::atomic<bool> m_cancelled = false;
    Callback m_callback = nullptr;
};

}  // namespace Corvane::EngineCore
