#pragma once

#include <memory>

#include "EngineCore/HighLevel/Object/ObjectAttributes.h"
#include "EngineCore/LowLevel/Graphics/GFXParticleSystemInstance.h"
#include "EngineCore/LowLevel/Graphics/GFXPolygonTrailInstance.h"

namespace Corvane::EngineCore {

/// The particle emitters and polygon trails that move with an object.
class ObjectSfxAttributes : public ObjectAttributes {
public:
    using Effects = Array<std::unique_ptr<GFXEffect>>;
    /// In the order in which they are stored and run.
    enum Kind : uint32_t { kParticleEmitter, kPolygonTrail, kKindCount };

    const Effects& GetEffects(Kind kind) const { return m_effects[kind]; }
    /// Does nothing past the last one.
    void DestroyEffectAt(Kind kind, uint32_t index) { m_effects[kind].RemoveAt(index); }
    void DestroyAllEffects(Kind kind) { m_effects[kind].RemoveAll(false); }

    // Null past the last one.

    GFXParticleSystemInstance* GetParticleEmitter(uint32_t index) const {
        return static_cast<GFXParticleSystemInstance*>(GetEffect(kParticleEmitter, index));
    }
    GFXPolygonTrailInstance* GetPolygonTrail(uint32_t index) const {
        return static_cast<GFXPolygonTrailInstance*>(GetEffect(kPolygonTrail, index));
    }

    // Null without memory.

    GFXParticleSystemInstance* CreateParticleEmitter(GFXParticleSystem* system);
    GFXPolygonTrailInstance* CreatePolygonTrail(GFXPolygonTrail* trail);

    bool Copy(const Object* source) override;
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified,
                                   bool skipModels) const override;
    void OnObjectReinit() override;
    void OnObjectRunOneFrame(float seconds) override;
    bool ComputeBoundingBox(Box& box) const override;

private:
    bool LoadContent(File& file, uint8_t version) override;
    bool SaveContent(File& file) override;

    GFXEffect* GetEffect(Kind kind, uint32_t index) const {
        return index < m_effects[kind].GetCount() ? m_effects[kind][index].get() : nullptr;
    }
    /// Null without memory.
    GFXEffect* AddEffect(Kind kind, std::unique_ptr<GFXEffect> effect);

    Effects m_effects[kKindCount];
};

}  // namespace Corvane::EngineCore
