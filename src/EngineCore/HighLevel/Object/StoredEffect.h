#pragma once

#include "EngineCore/LowLevel/Graphics/GFXEffect.h"
#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

/// Stands for an effect of a kind that the engine doesn't run yet: nothing is seen of it, but it keeps its
/// record.
class StoredEffect : public GFXEffect {
public:
    /// A particle system or a polygon trail.
    explicit StoredEffect(Resource::Type type) : m_type(type) {}

    bool Load(File& file) override;
    bool Save(File& file) override;
    bool Copy(const GFXEffect& source) override;
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const override;
    bool RunOneFrame(float) override { return false; }
    void Reinit() override {}
    void ExtendBoundingBox(Box& box) const override;

private:
    bool IsTrail() const { return m_type == Resource::kPolygonTrail; }

    Resource::Type m_type;
    String m_name;
    Vector3 m_position;
    Quaternion m_rotation;  ///< of an emitter
    Vector3 m_secondPoint;  ///< of a trail, which is drawn between the two
};

}  // namespace Corvane::EngineCore
