#pragma once

#include "EngineCore/HighLevel/Rendering/RendererDrawList.h"
#include "EngineCore/HighLevel/Rendering/RendererView.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

/// Draws the trails and particles of a scene. They lie over everything else that isn't nearer. Liquids are
/// shapes.
class RendererEffects {
public:
    explicit RendererEffects(GFXDevice& device) : m_device(device) {}

    void Draw(const RendererView& view);

private:
    template <typename T>
    struct Effect {
        const T* instance;
        float opacity;
    };

    void Find(const RendererView& view);

    GFXDevice& m_device;
    RendererDrawList<Effect<GFXPolygonTrailInstance>> m_trails;
    RendererDrawList<Effect<GFXParticleSystemInstance>> m_emitters;
};

}  // namespace Corvane::EngineCore
