#pragma once

#include "EngineCore/LowLevel/Core/Queue.h"
#include "EngineCore/LowLevel/Core/Timer.h"

namespace Corvane::EngineCore {

/// A game's clock, in seconds. A frame takes at least the least frame time, and counts for at most the
/// largest.
class FrameTimer {
public:
    static constexpr float kShortestFrameTime = 0.0001f;
    static constexpr uint32_t kMinSampleCount = 3;
    static constexpr uint32_t kMaxSampleCount = 64;

    FrameTimer() { ResetAverageFrameTimeSampleQueue(16); }

    /// Measures the frame that ends; sleeps when it was shorter than the least frame time.
    void Update();
    /// Begins anew, so that time spent loading is not part of a frame.
    void Restart() { m_timer.Reset(); }

    float GetLastFrameTime() const { return m_lastFrameTime; }
    /// Without the shortest and the longest of the last frames.
    float GetAverageFrameTime() const { return m_averageFrameTime; }
    float GetTotalFrameTime() const { return float(m_totalFrameTime); }
    float GetFrameTimeFactor() const { return m_factor; }
    float GetMinFrameTime() const { return m_minFrameTime; }
    float GetMaxFrameTime() const { return m_maxFrameTime; }

    void SetMinFrameTime(float seconds) {
        m_minFrameTime = seconds > kShortestFrameTime ? seconds : kShortestFrameTime;
    }
    void SetMaxFrameTime(float seconds) { m_maxFrameTime = seconds < 1 ? seconds : 1; }
    void SetTotalFrameTime(float seconds) { m_totalFrameTime = seconds > 0 ? seconds : 0; }
    void SetFrameTimeFactor(float factor) { m_factor = factor > 0 ? factor : 0; }
    void ResetAverageFrameTimeSampleQueue(uint32_t count);

private:
    void ComputeAverage();

    Timer m_timer;
    float m_factor = 1;
    float m_minFrameTime = kShortestFrameTime;
    float m_maxFrameTime = 1;
    float m_lastFrameTime = 0;
    float m_averageFrameTime = 0;
    /// Hours of short frames add up without loss.
    double m_totalFrameTime = 0;
    Queue<float> m_samples;
};

}  // namespace Corvane::EngineCore
