#pragma once

#include <memory>

#include "EngineCore/HighLevel/Object/ObjectAttributes.h"
#include "EngineCore/LowLevel/Graphics/GFXEffect.h"

namespace Corvane::EngineCore {

/// The particle emitters and polygon trails that move with an object.
class ObjectSfxAttributes : public ObjectAttributes {
public:
    using Effects = Array<std::unique_ptr<GFXEffect>>;
    /// In the order in which they are stored and run.
    enum Kind : uint32_t { kParticleEmitter, kPolygonTrail, kKindCount };

    const Effects& GetEffects(Kind kind) const { return m_effects[kind]; }
    void AddEffect(Kind kind, std::unique_ptr<GFXEffect> effect);
    void DestroyEffectAt(Kind kind, uint32_t index) { m_effects[kind].RemoveAt(index); }
    void DestroyAllEffects(Kind kind) { m_effects[kind].RemoveAll(false); }

    bool Copy(const Object* source) override;
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified,
                                   bool skipModels) const override;
    void OnObjectReinit() override;
    void OnObjectRunOneFrame(float seconds) override;
    bool ComputeBoundingBox(Box& box) const override;

private:
    bool LoadContent(File& file, uint8_t version) override;
    bool SaveContent(File& file) override;

    Effects m_effects[kKindCount];
};

}  // namespace Corvane::EngineCore
