#pragma once

#include <optional>

#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/Wave.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXPrograms.h"
#include "EngineCore/LowLevel/Graphics/GFXTextureMap.h"

namespace Corvane::EngineCore {

/// Generates the texture coordinates of a map, and moves them.
struct GFXTextureMappingModifier {
    enum MappingType : uint8_t {
        kVertexCoordinates = 0,
        kSphereMap = 1,
        kWorldXY = 2,
        kWorldYZ = 3,
        kWorldXZ = 4,
        kScreen = 5,
        kObjectXY = 6,
        kObjectYZ = 7,
        kObjectXZ = 8,
    };
    /// The last one is only kept for files.
    enum Animation : uint8_t { kTranslationU, kTranslationV, kScaleU, kScaleV, kUnused, kAnimationCount };

    MappingType mappingType = kVertexCoordinates;
    /// A bit for each animation that runs.
    uint8_t animationFlags = 0;
    Wave waves[kAnimationCount] = {{}, {}, {.offset = 1}, {.offset = 1}, {}};

    /// Changes nothing while the animation doesn't run: 0 for translations, 1 for scales.
    float GetValue(Animation animation, double seconds) const;
};

/// How a surface is drawn: its colours, its maps, and how it meets the light and what is behind it.
class GFXMaterial final : public Allocated<Memory::kGeneral>, public Resource {
public:
    /// Each has the bit by which files know it.
    enum Option : uint64_t {
        kUseSharpDynLighting = 1 << 4,
        kUseDepthWrite = 1 << 5,
        kUseAdditiveBlending = 1 << 6,
        kDoubleSided = 1 << 7,
        kUseFog = 1 << 10,
        kPreLightingReceiver = 1 << 11,
        kDynLightingReceiver = 1 << 12,
        kDynLightingShadowCaster = 1 << 13,
        kDynLightingShadowReceiver = 1 << 14,
        kPreLightingShadowCaster = 1 << 15,
        kPreLightingInLightMap = 1 << 16,  ///< else it is in the vertex colours
        kUsePerPixelDynLighting = 1 << 19,
        kUseOutline = 1 << 22,
        kNormalMapUseBaseMapUVs = 1 << 23,
        kSpecularMapUseBaseMapUVs = 1 << 24,
        kUseFresnelOpacity = 1 << 30,            ///< opaque at grazing angles
        kUseFresnelInvOpacity = 1u << 31,        ///< the other way round; needs the one above
        kUseZShellForTransparency = 1ull << 32,  ///< the depth is drawn before the colours
    };
    enum Map : uint8_t { kBaseMap, kEffectMap, kNormalMap, kSpecularMap, kMapCount };
    /// What the alpha of the base map is for.
    enum TextureAlphaMode : uint8_t {
        kAlphaBlends = 0,
        kAlphaIsTested = 1,
        kAlphaWeightsEffectMap = 2,
        kAlphaIsIgnored = 3,
    };
    enum TextureAddressingMode : uint8_t { kRepeat = 0, kClampToEdge = 1, kMirroredRepeat = 2 };
    enum TextureFilteringMode : uint8_t {
        kNearest = 0,
        kBilinear = 1,
        kTrilinear = 2,
        kNearestWithoutMipmaps = 3,
        kBilinearWithoutMipmaps = 4,
    };
    using TextureEffectType = FPUConfig::EffectType;

    using TextureMappingModifier = GFXTextureMappingModifier;

    static Ref<GFXMaterial> Create();

    bool HasOption(Option option) const { return m_options & option; }
    void SetOption(Option option, bool value);

    /// Files know normal and specular maps only as textures and texture clips.
    GFXTextureMap maps[kMapCount];
    /// Of the base and the effect map.
    std::optional<TextureMappingModifier> modifiers[2];
    /// How the effect map is laid over the base map.
    TextureEffectType textureEffectType = FPUConfig::kBaseOnly;
    /// The first one is the effect map's intensity, the others are only kept for files.
    float textureEffectParameters[5] = {1, 1, 1, 1, 1};
    TextureAlphaMode baseMapAlphaMode = kAlphaBlends;
    // Of all maps.
    TextureAddressingMode textureAddressingMode = kRepeat;
    TextureFilteringMode textureFilteringMode = kBilinear;

    GFXColor emissive{0x000000FF};
    GFXColor ambient{0x3F3F3FFF};
    GFXColor diffuse{0x7F7F7FFF};
    GFXColor specular{0x000000FF};
    /// What is seen at grazing angles; alpha is its strength.
    GFXColor fresnel{0x00000000};
    uint8_t specularPower = 128;  ///< 255 stands for an exponent of 128
    uint8_t opacity = 255;
    uint8_t opacityThreshold = 0;  ///< what is less opaque is not drawn

    uint8_t priority = 127;  ///< higher ones are drawn first
    uint8_t depthOffset = 0;
    uint8_t surfaceID = 0;  ///< for the game, which finds it with rays

    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const override;
    /// Replaces the maps and modifiers. What an old file doesn't know stays as it is.
    bool Load() override;
    bool Save() override;

private:
    GFXMaterial() : Resource(kMaterial) { SetFlag(kCanBeSaved, true); }

    uint64_t m_options = kUseDepthWrite | kUseZShellForTransparency;
};

}  // namespace Corvane::EngineCore
