#include "EngineCore/HighLevel/Rendering/RendererEffects.h"

#include <bit>

#include "EngineCore/HighLevel/Object/ObjectSfxAttributes.h"

namespace Corvane::EngineCore {

void RendererEffects::Draw(const RendererView& view) {
    Find(view);
    if ((m_trails.GetCount() == 0 && m_emitters.GetCount() == 0) ||
        !m_device.DrawEffectsBegin(view.IsUpsideDown()))
        return;
    for (uint32_t i = 0; i < m_trails.GetCount(); ++i)
        m_device.DrawTrail(*m_trails[i].instance, m_trails[i].opacity);
    for (uint32_t i = 0; i < m_emitters.GetCount(); ++i)
        m_device.DrawParticles(*m_emitters[i].instance, m_emitters[i].opacity);
    m_device.DrawEffectsEnd();
}

void RendererEffects::Find(const RendererView& view) {
    m_trails.Clear();
    m_emitters.Clear();
    for (const Object* object : view.GetScene().GetObjectList(Object::kTypeSfx)) {
        const float visibility = view.GetVisibility(*object);
        if (visibility == 0 || !view.IsInSight(*object)) continue;
        // From far to near. Positive numbers have the order of their bits.
        const Vector3 toObject = object->GetBoundingSphere().center - view.GetPosition();
        const uint64_t nearness = ~std::bit_cast<uint32_t>(toObject.SquaredLength());
        const ObjectSfxAttributes& attributes = *object->GetSfxAttributes();
        for (uint32_t i = 0; const auto* trail = attributes.GetPolygonTrail(i); ++i)
            if (trail->GetSegmentCount() > 0) m_trails.Add({trail, visibility}, nearness);
        for (uint32_t i = 0; const auto* emitter = attributes.GetParticleEmitter(i); ++i) {
            if (emitter->GetParticles().IsEmpty() || emitter->GetIsosurface()) continue;
            const uint64_t rank = 255 - emitter->GetParticleSystem()->priority;
            m_emitters.Add({emitter, visibility}, rank << 32 | nearness);
        }
    }
    m_trails.Sort();
    m_emitters.Sort();
}

}  // namespace Corvane::EngineCore
