#include "EngineCore/LowLevel/Graphics/GFXPolygonTrailInstance.h"

namespace Corvane::EngineCore {

bool GFXPolygonTrailInstance::RunOneFrame(float seconds, const GFXObstacles&) {
    const GFXPolygonTrail* trail = GetPolygonTrail();
    const uint32_t capacity = trail ? trail->segmentMaxCount : 0;
    if (m_ring.GetCount() != capacity) {
        m_ring.RemoveAll(true);
        Reinit();
        m_ring.AddEmpty(capacity);
        return false;
    }
    if (TakeRestart()) Reinit();
    if (capacity == 0) return false;

    if (!IsPaused()) CreateSomeSegments(seconds);
    for (uint32_t i = 0; i < m_count; ++i) m_ring[GetNumber(i)].age += seconds;
    while (m_count > 0 && m_ring[m_head].age > trail->segmentLifeTime) RemoveOldest();
    if (m_count > 0 && !IsPaused() && !GetNewest().isEnd) {
        for (int i = 0; i < 2; ++i)
            GetNewest().edges[i] = GetTransform().GetGlobalMatrix().TransformVector34(anchors[i]);
    }
    return m_count > 0;
}

void GFXPolygonTrailInstance::CreateSomeSegments(float seconds) {
    m_timeSinceLast += seconds;
    if (!(m_timeSinceLast > GetPolygonTrail()->segmentGenerationStep)) return;
    m_timeSinceLast = 0;
    if (m_count == m_ring.GetCount()) RemoveOldest();
    ++m_count;
    GetNewest() = {};
}

void GFXPolygonTrailInstance::RemoveOldest() {
    m_head = (m_head + 1) % m_ring.GetCount();
    --m_count;
}

void GFXPolygonTrailInstance::Pause() {
    GFXEffect::Pause();
    if (m_count > 0) GetNewest().isEnd = true;
}

void GFXPolygonTrailInstance::Reinit() {
    TakeRestart();
    m_head = m_count = 0;
    m_timeSinceLast = 0;
}

void GFXPolygonTrailInstance::ExtendBoundingBox(Box& box) const {
    for (const Vector3& anchor : anchors)
        box.Extend(GetTransform().GetGlobalMatrix().TransformVector34(anchor));
    for (uint32_t i = 0; i < m_count; ++i) {
        for (const Vector3& edge : GetSegment(i).edges) box.Extend(edge);
    }
}

void GFXPolygonTrailInstance::Copy(const GFXEffect& source) {
    GFXEffect::Copy(source);
    std::copy_n(static_cast<const GFXPolygonTrailInstance&>(source).anchors, 2, anchors);
}

}  // namespace Corvane::EngineCore
