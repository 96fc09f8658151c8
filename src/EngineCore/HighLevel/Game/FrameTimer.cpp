#include "EngineCore/HighLevel/Game/FrameTimer.h"

#include <algorithm>
#include <chrono>
#include <thread>

namespace Corvane::EngineCore {

void FrameTimer::Update() {
    m_timer.Update();
    const float missing = std::min(m_minFrameTime, m_maxFrameTime) - float(m_timer.GetElapsed());
    if (missing > 0) {
        std::this_thread::sleep_for(std::chrono::duration<float>(missing));
        m_timer.Update();
    }
    const float frameTime = float(m_timer.GetElapsed()) * m_factor;
    m_timer.Reset();

    // Even in a game that stands still, time is never 0: scripts divide by it.
    m_lastFrameTime = std::clamp(frameTime, kShortestFrameTime, std::max(m_maxFrameTime, kShortestFrameTime));
    m_totalFrameTime += m_lastFrameTime;
    if (m_samples.IsFull()) m_samples.Pop();
    m_samples.Push(m_lastFrameTime);
    ComputeAverage();
}

void FrameTimer::ComputeAverage() {
    m_averageFrameTime = m_lastFrameTime;
    const uint32_t count = m_samples.GetCount();
    if (count <= 2) return;
    float sum = 0, shortest = m_samples[0], longest = m_samples[0];
    for (uint32_t i = 0; i < count; ++i) {
        sum += m_samples[i];
        shortest = std::min(shortest, m_samples[i]);
        longest = std::max(longest, m_samples[i]);
    }
    m_averageFrameTime = (sum - shortest - longest) / float(count - 2);
}

void FrameTimer::ResetAverageFrameTimeSampleQueue(uint32_t count) {
    m_samples.Create(std::clamp(count, kMinSampleCount, kMaxSampleCount));
}

}  // namespace Corvane::EngineCore
