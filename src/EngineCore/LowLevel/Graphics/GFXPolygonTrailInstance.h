#pragma once

#include "EngineCore/LowLevel/Graphics/GFXEffect.h"
#include "EngineCore/LowLevel/Graphics/GFXPolygonTrail.h"

namespace Corvane::EngineCore {

/// The ribbon behind one object: the places where two points of the object have been, in the world.
class GFXPolygonTrailInstance final : public GFXEffect {
public:
    struct Segment {
        Vector3 edges[2];
        float age = 0;
        /// The trail is broken behind it: the object has gone on without leaving a trace.
        bool isEnd = false;
    };

    GFXPolygonTrailInstance() : GFXEffect(Resource::kPolygonTrail) {}

    /// May be null.
    const GFXPolygonTrail* GetPolygonTrail() const {
        return static_cast<const GFXPolygonTrail*>(GetResource());
    }
    void SetPolygonTrail(GFXPolygonTrail* trail) { SetResource(trail); }

    uint32_t GetSegmentCount() const { return m_count; }
    /// From the oldest to the newest one, which moves with the object.
    const Segment& GetSegment(uint32_t index) const { return m_ring[GetNumber(index)]; }
    /// A segment keeps its number. The next one has the next number, and 0 follows after as many as the trail
    /// may have.
    uint32_t GetNumber(uint32_t index) const { return (m_head + index) % m_ring.GetCount(); }

    /// The points in the object.
    Vector3 anchors[2] = {{0, 0, 0}, {0, 0, -1}};

    void Pause() override;
    void Copy(const GFXEffect& source) override;
    bool RunOneFrame(float seconds, const GFXObstacles& obstacles) override;
    void Reinit() override;
    void ExtendBoundingBox(Box& box) const override;

private:
    bool StartsByItself() const override { return GetPolygonTrail()->HasOption(GFXPolygonTrail::kAutoStart); }
    void Clear() override { m_count = 0; }
    void LoadPlace(File& file) override { file >> anchors[0] >> anchors[1]; }
    void SavePlace(File& file) const override { file << anchors[0] << anchors[1]; }

    Segment& GetNewest() { return m_ring[GetNumber(m_count - 1)]; }
    void CreateSomeSegments(float seconds);
    void RemoveOldest();

    Array<Segment, Memory::kMeshes> m_ring;
    uint32_t m_head = 0;
    uint32_t m_count = 0;
    float m_timeSinceLast = 0;
};

}  // namespace Corvane::EngineCore
