#pragma once

#include <span>

#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Graphics/GFXMaterialOverrides.h"

namespace Corvane::EngineCore {

/// One call of `GFXDevice::Draw`. What material, overrides and settings come to is found once; then the
/// geometry is drawn pass after pass, each with as many lights as the programs take, and once more for each
/// projector.
class GFXLitDraw {
public:
    /// The settings must have a material.
    GFXLitDraw(GFXDevice& device, GFXDeviceContext& context, const GFXDrawSettings& settings);
    /// False when there is no program for it, not even with one light at a time.
    bool Draw();
    /// How a device reads textures in a mode.
    static GFXDeviceContext::Sampling GetSampling(const GFXDevice& device,
                                                  GFXMaterial::TextureFilteringMode mode);

private:
    using Context = GFXDeviceContext;
    using Map = GFXMaterial::Map;
    using Lights = std::span<const GFXLight* const>;
    /// Where the light is that was computed before. It takes the place of the ambient light.
    enum PreLight : uint8_t { kNoPreLight, kInColors, kInLightMap };

    /// False when a pass has no program.
    bool DrawLights();
    bool LowerLightLimits();
    void DrawProjector(const GFXProjector& projector);
    /// The part of the screen outside of which its picture changes nothing.
    Context::Viewport FindReach(const GFXProjector& projector) const;
    void DrawMoreShadows();
    bool DrawPass(Lights dirLights, Lights pointLights, bool isAdditive);

    bool HasMap(Map map) const { return m_overrides.maps[map] || m_material.maps[map]; }
    /// Never null: a white one stands in for a texture that isn't there.
    const GFXSurface* FindTexture(Map map) const;
    uint8_t GetEffectType() const;
    PreLight FindPreLight() const;
    /// The first one, from there on, that falls on what is drawn.
    const GFXShadow* FindShadow(const GFXShadow* shadow) const;

    void SetupPlacement();
    void SetupBlending();
    void SetupLight(Lights dirLights, Lights pointLights);
    void SetupConfigs();
    void SetupConstants();
    void SetupStreams();

    void SetupMaps();
    void SetupMap(uint32_t unit, Map map);
    void SetupMapping(uint32_t unit, Map map);
    void SetupCoordinates(uint32_t unit, GFXMaterial::TextureMappingModifier::MappingType type);
    void SetupLightMap();
    void SetupShadow(const GFXShadow& shadow);
    void SetupProjection(const GFXProjector& projector);
    void SetupCut(GFXLitDraw& surface);

    GFXDevice& m_device;
    Context& m_context;
    const GFXDrawSettings& m_settings;
    const GFXMaterial& m_material;
    const GFXMaterialOverrides& m_overrides;

    // For all passes.

    const float m_opacity;
    const float m_effectIntensity;
    const float m_normalIntensity;
    const GFXColor m_diffuse;
    const GFXColor m_specular;
    // Whether there is one for each vertex.
    const bool m_hasColors;
    const bool m_hasTangents;
    const PreLight m_preLight;

    // For the pass that is being set up.

    /// Adds its light to what earlier passes have drawn.
    bool m_isAdditive = false;
    const GFXProjector* m_projector = nullptr;
    /// What the projector shines on, when that isn't opaque everywhere.
    GFXLitDraw* m_surface = nullptr;
    const GFXShadow* m_shadow = nullptr;
    bool m_isShadowOnly = false;
    bool m_isTranslucent = false;
    VPUConfig m_vertex;
    FPUConfig m_fragment;
};

}  // namespace Corvane::EngineCore
