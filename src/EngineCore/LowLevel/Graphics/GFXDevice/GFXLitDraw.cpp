#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXLitDraw.h"

#include <algorithm>

#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/Frustum.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

namespace Corvane::EngineCore {

namespace {

const GFXMaterialOverrides kNoOverrides;

/// What each type of projector makes of the colours that are there.
struct ProjectorBlending {
    GFXDeviceContext::BlendFactor source;
    GFXDeviceContext::BlendFactor destination;
    FPUConfig::EffectType effectType;
    uint8_t attenuation;
    /// Fog fades to what changes nothing; the surface itself is in the fog already.
    GFXColor neutral;
};

constexpr ProjectorBlending kProjectorBlendings[] = {
    {GFXDeviceContext::kSourceAlpha, GFXDeviceContext::kOneMinusSourceAlpha, FPUConfig::kMask, 0, GFXColor()},
    {GFXDeviceContext::kZero, GFXDeviceContext::kSourceColor, FPUConfig::kOverlay, 0, GFXColor(0xFFFFFFFF)},
    {GFXDeviceContext::kSourceAlpha, GFXDeviceContext::kOne, FPUConfig::kModulate, 0, GFXColor()},
    {GFXDeviceContext::kDestinationColor, GFXDeviceContext::kSourceColor, FPUConfig::kOverlay, 1,
     GFXColor(0x7F7F7FFF)},
};

const ProjectorBlending& GetBlending(const GFXProjector& projector) {
    return kProjectorBlendings[std::min<size_t>(projector.blendType, std::size(kProjectorBlendings) - 1)];
}

GFXColor Fade(GFXColor color, GFXColor target) {
    if (target.GetAlpha()) color.FadeToColor(target, target.GetAlpha() / 255.f);
    return color;
}

GFXColor Scale(GFXColor color, float share) {
    return share < 1 ? color * share : color;
}

}  // namespace

bool GFXDevice::Draw(const GFXDrawSettings& settings) {
    GFXDeviceContext* context = GFXDeviceContext::GetCurrent();
    if (!context || !m_vertexSource || !settings.material) return true;
    SetupViewport(1);
    return GFXLitDraw(*this, *context, settings).Draw();
}

GFXLitDraw::GFXLitDraw(GFXDevice& device, GFXDeviceContext& context, const GFXDrawSettings& settings)
    : m_device(device),
      m_context(context),
      m_settings(settings),
      m_material(*settings.material),
      m_overrides(settings.overrides ? *settings.overrides : kNoOverrides),
      m_opacity(m_overrides.opacity.Apply(m_material.opacity / 255.f) * settings.opacity),
      m_effectIntensity(HasMap(GFXMaterial::kEffectMap)
                            ? m_overrides.effectIntensity.Apply(m_material.textureEffectParameters[0])
                            : 1),
      m_normalIntensity(m_overrides.normalIntensity.Apply(1) * settings.normalMapIntensity),
      m_diffuse(Fade(m_material.diffuse, m_overrides.diffuse)),
      m_specular(Scale(Fade(m_material.specular, m_overrides.specular), settings.specularIntensity)),
      m_hasColors(device.HasSource(device.m_colorSource, GFXVertexBuffer::kColor)),
      m_hasTangents(device.HasSource(device.m_tangentSource, GFXVertexBuffer::kTangent)),
      m_preLight(FindPreLight()),
      m_shadow(FindShadow(device.m_shadow)) {}

bool GFXLitDraw::Draw() {
    if (m_opacity < Math::kEpsilon) return true;
    SetupPlacement();
    if (m_settings.depthOnly) {
        const uint32_t colorWrites = m_context.GetRenderState(Context::kColorWrites);
        m_context.SetRenderState(Context::kColorWrites, 0);
        const bool isDrawn = DrawPass({}, {}, false);
        m_context.SetRenderState(Context::kColorWrites, colorWrites);
        return isDrawn;
    }
    while (!DrawLights()) {
        if (!LowerLightLimits()) return false;
    }
    // What only adds light has no surface on which anything could fall.
    if (m_material.HasOption(GFXMaterial::kUseAdditiveBlending)) return true;
    for (const GFXProjector* projector : m_device.m_projectors) DrawProjector(*projector);
    if (m_shadow) DrawMoreShadows();
    return true;
}

bool GFXLitDraw::DrawLights() {
    const GFXDrawingState::LightLimits& limits = m_device.m_lightLimits;
    Lights dirLights, pointLights;
    if (m_diffuse.HasRGB() || m_specular.HasRGB()) {
        dirLights = {m_device.m_dirLights.begin(), m_device.m_dirLights.end()};
        pointLights = {m_device.m_pointLights.begin(), m_device.m_pointLights.end()};
    }
    bool isAdditive = false;
    do {
        const size_t dirCount = std::min({dirLights.size(), limits.directional, limits.all});
        const size_t pointCount = std::min({pointLights.size(), limits.point, limits.all - dirCount});
        if (!DrawPass(dirLights.first(dirCount), pointLights.first(pointCount), isAdditive)) return false;
        dirLights = dirLights.subspan(dirCount);
        pointLights = pointLights.subspan(pointCount);
        isAdditive = true;
    } while (!dirLights.empty() || !pointLights.empty());
    return true;
}

bool GFXLitDraw::LowerLightLimits() {
    if (m_fragment.nShadowSamples > 0) {
        Log::Warning(Log::kRendering, "Falling back to no shadows");
        m_device.EditCapabilities().shadows = false;
        m_device.m_shadow = m_shadow = nullptr;
        return true;
    }
    GFXDrawingState::LightLimits& limits = m_device.m_lightLimits;
    if (limits.all <= 1) return false;
    --limits.all;
    if (limits.point > 1) {
        Log::WarningF(Log::kRendering, "Falling back to max %d point light(s) per pass", int(--limits.point));
    } else if (limits.directional > 1) {
        Log::WarningF(Log::kRendering, "Falling back to max %d directional light(s) per pass",
                      int(--limits.directional));
    } else {
        Log::WarningF(Log::kRendering, "Falling back to max %d light(s) per pass", int(limits.all));
    }
    return true;
}

void GFXLitDraw::DrawProjector(const GFXProjector& projector) {
    GFXDevice::ProjectorPass* const pass = m_device.GetProjectorPass();
    if (!pass || !projector.map) return;
    const ProjectorBlending& blending = GetBlending(projector);
    GFXMaterial& material = *pass->material;
    material.maps[GFXMaterial::kBaseMap] = *projector.map;
    material.maps[GFXMaterial::kEffectMap] = pass->attenuations[blending.attenuation];
    material.textureEffectType = blending.effectType;
    material.opacity = projector.color.GetAlpha();
    // Where the picture is multiplied, the shadow that is there already stays.
    material.SetOption(GFXMaterial::kDynLightingShadowReceiver,
                       blending.effectType != FPUConfig::kOverlay &&
                           m_material.HasOption(GFXMaterial::kDynLightingShadowReceiver));
    material.emissive = projector.color;
    if (blending.effectType == FPUConfig::kOverlay) {
        // What is multiplied vanishes in grey, not in black.
        material.emissive = GFXColor(0x7F7F7FFF);
        material.emissive.FadeToColor(projector.color, projector.color.GetAlpha() / 255.f);
    }

    GFXDrawSettings settings = m_settings;
    settings.material = &material;
    settings.overrides = nullptr;
    settings.lightMap = nullptr;
    settings.pixelLighting = false;
    // The surface's opacity counts in `SetupCut`, and only there.
    settings.opacity = 1;
    GFXLitDraw draw(m_device, m_context, settings);
    draw.m_projector = &projector;
    const bool mayHaveHoles = HasMap(GFXMaterial::kBaseMap) &&
                              m_material.baseMapAlphaMode <= GFXMaterial::kAlphaIsTested &&
                              FindTexture(GFXMaterial::kBaseMap)->HasAlpha();
    if (m_opacity < 1 || mayHaveHoles) draw.m_surface = this;
    const Context::Viewport reach = FindReach(projector);
    m_context.Clip(&reach);
    draw.DrawPass({}, {}, true);
    m_context.Clip(nullptr);
    material.maps[GFXMaterial::kBaseMap] = nullptr;
}

GFXDeviceContext::Viewport GFXLitDraw::FindReach(const GFXProjector& projector) const {
    const Context::Viewport& screen = m_context.viewport;
    const GFXTexture* picture = projector.map->GetTexture(m_device.GetTime());
    const auto* texture = picture ? m_device.FindTextureState(picture->GetDeviceTexture()) : nullptr;
    Frustum frustum;
    frustum.Setup(projector.viewMatrix, projector.projectionMatrix);
    Vector3 corners[8];
    if (!texture || !texture->hasClearBorder || !frustum.GetCorners(corners)) return screen;
    const Matrix44 toScreen = m_context.projectionMatrix * m_context.viewMatrix;
    Box reach = Box::Nothing();
    for (const Vector3& corner : corners) {
        const Vector4 place = toScreen.TransformVector44(Vector4(corner, 1));
        // Beside the viewer, or behind.
        if (place.w < Math::kEpsilon) return screen;
        reach.Extend(Vector3(place.x, place.y, 0) / place.w);
    }
    const auto toPixels = [](float place, int32_t size) {
        return int32_t(Math::Saturate(place / 2 + 0.5f) * float(size));
    };
    const int32_t left = toPixels(reach.min.x, screen.width), bottom = toPixels(reach.min.y, screen.height);
    return {screen.x + left, screen.y + bottom, toPixels(reach.max.x, screen.width) + 1 - left,
            toPixels(reach.max.y, screen.height) + 1 - bottom};
}

/// What is there is multiplied by them, with its light and the pictures of projectors.
void GFXLitDraw::DrawMoreShadows() {
    m_isShadowOnly = true;
    while ((m_shadow = FindShadow(m_shadow->next)) && DrawPass({}, {}, true)) {
    }
}

bool GFXLitDraw::DrawPass(Lights dirLights, Lights pointLights, bool isAdditive) {
    m_isAdditive = isAdditive;
    m_vertex = {};
    m_fragment = {};
    SetupBlending();
    SetupLight(dirLights, pointLights);
    SetupConfigs();
    SetupMaps();
    if (m_projector) SetupProjection(*m_projector);
    if (m_surface) SetupCut(*m_surface);
    SetupConstants();
    if (m_shadow) SetupShadow(*m_shadow);
    GFXProgramLibrary& programs = m_device.GetPrograms();
    if (!programs.SetupGenericLinkedProgram(programs.GetGenericVertexProgramID(m_vertex),
                                            programs.GetGenericFragmentProgramID(m_fragment)))
        return false;
    SetupStreams();
    m_device.DrawPrimitives();
    return true;
}

void GFXLitDraw::SetupPlacement() {
    m_context.projectionMatrix = m_device.m_projMatrix;
    m_context.viewMatrix = m_device.m_viewMatrix;
    m_context.modelMatrix = m_device.m_modelMatrix;

    const bool isMirrored = GFXDrawingState::IsMirrored(m_device.m_modelMatrix) != m_device.m_isViewMirrored;
    const bool hidesFront = isMirrored != m_settings.invertCulling;
    const bool isDoubleSided = m_material.HasOption(GFXMaterial::kDoubleSided) && !m_settings.invertCulling;
    m_context.SetRenderState(Context::kCulling, !isDoubleSided && !m_device.m_showsBackFaces);
    m_context.SetRenderState(Context::kCulledFace, hidesFront ? Context::kFrontFace : Context::kBackFace);
    m_context.SetRenderState(Context::kDepthFunction, Context::kLessOrEqual);
}

void GFXLitDraw::SetupBlending() {
    // Of all passes alike: a nearer one would show what is just behind the surface, such as the skirts of
    // land.
    m_context.SetRenderState(Context::kPolygonOffsetFill, m_settings.depthBias != 0);
    m_context.SetRenderStateFloat(Context::kPolygonOffset, -m_settings.depthBias);

    const bool mayWriteDepth = m_settings.depthWrites && m_material.HasOption(GFXMaterial::kUseDepthWrite);
    const bool writesDepth =
        m_device.m_writesDepth && (mayWriteDepth || m_settings.depthOnly) && !m_isAdditive;
    m_context.SetRenderState(Context::kDepthWrites, writesDepth);
    if (m_projector) {
        const ProjectorBlending& blending = GetBlending(*m_projector);
        m_context.SetRenderState(Context::kBlending, 1);
        m_context.SetRenderState(Context::kSourceBlend, blending.source);
        m_context.SetRenderState(Context::kDestinationBlend, blending.destination);
        // The ends of the attenuations are transparent, and must not multiply anything.
        m_context.SetRenderState(Context::kAlphaTest, 1);
        m_context.SetRenderStateFloat(Context::kAlphaReference, 0);
        return;
    }

    const bool hasAlpha = HasMap(GFXMaterial::kBaseMap) && FindTexture(GFXMaterial::kBaseMap)->HasAlpha();
    const bool addsColor = m_material.HasOption(GFXMaterial::kUseAdditiveBlending);
    m_isTranslucent = (hasAlpha && m_material.baseMapAlphaMode == GFXMaterial::kAlphaBlends) ||
                      m_opacity < 1 || m_material.HasOption(GFXMaterial::kUseFresnelOpacity);
    m_context.SetRenderState(Context::kBlending, m_isTranslucent || addsColor || m_isAdditive);
    m_context.SetRenderState(Context::kSourceBlend, m_isTranslucent ? Context::kSourceAlpha : Context::kOne);
    m_context.SetRenderState(Context::kDestinationBlend,
                             addsColor || m_isAdditive ? Context::kOne : Context::kOneMinusSourceAlpha);

    const float threshold = m_overrides.opacityThreshold.Apply(m_material.opacityThreshold / 255.f);
    // What is not seen must not hide anything. Without alpha in its maps, a surface is seen everywhere; and
    // GPUs skip what is hidden sooner where they need not test.
    const bool mayHaveHoles = hasAlpha || m_material.textureEffectType > FPUConfig::kBaseOnly;
    const bool testsAlpha =
        m_isTranslucent
            ? (writesDepth && mayHaveHoles) || threshold >= Math::kEpsilon
            : hasAlpha && m_material.baseMapAlphaMode == GFXMaterial::kAlphaIsTested && !addsColor;
    m_context.SetRenderState(Context::kAlphaTest, testsAlpha);
    m_context.SetRenderStateFloat(Context::kAlphaReference, threshold);
    if (!m_isShadowOnly) return;
    m_context.SetRenderState(Context::kBlending, 1);
    m_context.SetRenderState(Context::kSourceBlend, Context::kZero);
    m_context.SetRenderState(Context::kDestinationBlend, Context::kSourceColor);
}

void GFXLitDraw::SetupLight(Lights dirLights, Lights pointLights) {
    m_context.lightCount = 0;
    for (const GFXLight* light : dirLights) m_context.lights[m_context.lightCount++] = light;
    for (const GFXLight* light : pointLights) m_context.lights[m_context.lightCount++] = light;
    m_vertex.nDirLights = uint8_t(dirLights.size());
    m_vertex.nPointLights = uint8_t(pointLights.size());

    Context::MaterialColors& colors = m_context.material;
    colors.diffuse = m_diffuse;
    colors.specular = m_specular;
    colors.specularPower = std::max(m_material.specularPower / 255.f * 128, 1.f);
    if (m_projector)
        colors.emissive = m_material.emissive;
    else if (m_preLight || m_isAdditive)
        colors.emissive = GFXColor();
    else
        colors.emissive = Fade(m_material.emissive, m_overrides.emissive) +
                          Fade(m_material.ambient, m_overrides.ambient) * m_device.m_ambientColor;
}

void GFXLitDraw::SetupConfigs() {
    const bool hasFresnelColor = m_material.fresnel.GetAlpha() && !m_isAdditive;
    const bool hasFog = m_settings.fog != GFXDrawSettings::kNoFog && m_device.m_fog.density > 0;
    const bool isPixelLit = m_context.lightCount > 0 && m_settings.pixelLighting &&
                            m_material.HasOption(GFXMaterial::kUsePerPixelDynLighting);
    // The white stand-in would be a normal that lies in the surface.
    const bool hasNormalMap = isPixelLit && m_hasTangents && m_normalIntensity > 0 &&
                              FindTexture(GFXMaterial::kNormalMap) != &m_device.GetDummyTexture();

    m_fragment.nEffectType = GetEffectType();
    m_fragment.bVertexColor = 1;
    m_fragment.bFog = hasFog;
    m_fragment.bAlphaTest = m_context.GetRenderState(Context::kAlphaTest) != 0;
    m_fragment.bLightMap = m_preLight == kInLightMap && !m_isAdditive;
    m_fragment.bEffectByBaseAlpha =
        HasMap(GFXMaterial::kBaseMap) && m_material.baseMapAlphaMode == GFXMaterial::kAlphaWeightsEffectMap;
    m_fragment.bEffectIntensity = m_effectIntensity < 0.999f;
    m_fragment.bShadowOnly = m_isShadowOnly;
    if (m_shadow && m_shadow->lamp)
        m_fragment.nShadowSamples =
            m_shadow->samples > 1 ? FPUConfig::kSoftLampShadow : FPUConfig::kHardLampShadow;
    else if (m_shadow)
        m_fragment.nShadowSamples = m_shadow->samples;
    m_fragment.bFresnelAlpha = m_material.HasOption(GFXMaterial::kUseFresnelOpacity);
    m_fragment.bFresnelAlphaInverse = m_material.HasOption(GFXMaterial::kUseFresnelInvOpacity);
    m_fragment.bFresnelColor = hasFresnelColor;
    if (isPixelLit) {
        m_fragment.nDirLights = m_vertex.nDirLights;
        m_fragment.nPointLights = m_vertex.nPointLights;
        m_fragment.bSteppedLighting = m_material.HasOption(GFXMaterial::kUseSharpDynLighting);
        m_fragment.bSpecular = m_specular.HasRGB();
        m_fragment.bSpecularMap = m_fragment.bSpecular && HasMap(GFXMaterial::kSpecularMap);
        m_fragment.bSpecularMapBaseUV =
            m_fragment.bSpecularMap && m_material.HasOption(GFXMaterial::kSpecularMapUseBaseMapUVs);
    }
    if (hasNormalMap) {
        m_fragment.bNormalMap = 1;
        m_fragment.bNormalMap2Ch = FindTexture(GFXMaterial::kNormalMap)->HasAlpha();
        m_fragment.bNormalMapBaseUV = m_material.HasOption(GFXMaterial::kNormalMapUseBaseMapUVs);
        m_fragment.bNormalIntensity = m_normalIntensity < 0.999f;
    }

    m_vertex.bVertexColor = m_preLight == kInColors && !m_isAdditive;
    m_vertex.bVertexAlpha = m_fragment.nEffectType == FPUConfig::kMixByVertexAlpha;
    m_vertex.bPixelLighting = isPixelLit;
    m_vertex.bNoSpecular = !isPixelLit && m_context.lightCount > 0 && !m_specular.HasRGB();
    m_vertex.bTangentSpace = hasNormalMap || m_fragment.nEffectType == FPUConfig::kParallax;
    m_vertex.bLightMapUV = m_fragment.bLightMap;
    m_vertex.bFog = hasFog;
    m_vertex.bHeightFog = hasFog && m_settings.fog == GFXDrawSettings::kHeightFog;
    m_vertex.bSecondUV = m_device.m_vertexSource->Has(GFXVertexBuffer::kTexCoord1);
    m_vertex.bNormalOut = m_fragment.bFresnelAlpha || hasFresnelColor;
    m_vertex.bShadow = m_fragment.nShadowSamples > 0;
}

uint8_t GFXLitDraw::GetEffectType() const {
    const FPUConfig::EffectType type = m_material.textureEffectType;
    if (!HasMap(GFXMaterial::kBaseMap)) return FPUConfig::kNoBaseMap;
    if (type <= FPUConfig::kBaseOnly) return type;
    const bool isPossible = type == FPUConfig::kMixByVertexAlpha ? m_hasColors
                            : type == FPUConfig::kBurst          ? !m_isAdditive
                            : type == FPUConfig::kParallax       ? m_hasTangents
                                                                 : true;
    return isPossible && HasMap(GFXMaterial::kEffectMap) ? type : FPUConfig::kBaseOnly;
}

const GFXShadow* GFXLitDraw::FindShadow(const GFXShadow* shadow) const {
    if (m_settings.depthOnly || !m_material.HasOption(GFXMaterial::kDynLightingShadowReceiver) ||
        !m_device.m_vertexSource->Has(GFXVertexBuffer::kNormal))
        return nullptr;
    const Array<const GFXLight*>& lamps = m_device.m_pointLights;
    while (shadow && shadow->lamp && lamps.Search(shadow->lamp) == lamps.kNone) shadow = shadow->next;
    return shadow;
}

GFXLitDraw::PreLight GFXLitDraw::FindPreLight() const {
    if (!m_material.HasOption(GFXMaterial::kPreLightingReceiver)) return kNoPreLight;
    if (!m_material.HasOption(GFXMaterial::kPreLightingInLightMap))
        return m_hasColors ? kInColors : kNoPreLight;
    const bool hasLightMap = m_settings.lightMap && m_settings.lightMap->GetDeviceTexture() &&
                             m_device.HasSource(m_device.m_lightMapSource, GFXVertexBuffer::kTexCoord0);
    return hasLightMap ? kInLightMap : kNoPreLight;
}

void GFXLitDraw::SetupConstants() {
    const auto setColor = [this](uint32_t index, Context::FragmentSemantic semantic, GFXColor color,
                                 float w) {
        m_context.SetFragmentProgramConstant(index, semantic, color.GetRed() / 255.f,
                                             color.GetGreen() / 255.f, color.GetBlue() / 255.f, w);
    };
    // The context adds the reference of the alpha test.
    m_context.SetFragmentProgramConstant(0, Context::kFPAlphaParams, 0, 0, 0, m_opacity);
    m_context.SetFragmentProgramConstant(1, Context::kFPEffectParams, m_effectIntensity, -m_effectIntensity,
                                         1, m_normalIntensity);
    setColor(2, Context::kFPFresnel, m_material.fresnel, m_material.fresnel.GetAlpha() / 255.f);
    if (!m_fragment.bFog) return;

    GFXColor color = m_device.m_fog.color;
    if (m_projector && m_projector->blendType != GFXProjector::kBlend)
        color = GetBlending(*m_projector).neutral;
    else if (!m_projector && (m_isAdditive || m_material.HasOption(GFXMaterial::kUseAdditiveBlending)))
        color = GFXColor();
    // The programs compute it from powers of two.
    constexpr float kLog2OfE = 1.442695f;
    setColor(3, Context::kFPFogParams, color, m_device.m_fog.density * kLog2OfE);
    if (!m_vertex.bHeightFog) return;
    const Matrix44& model = m_device.m_modelMatrix;
    m_context.SetVertexProgramConstant(0, Context::kVPModelMatrixRow1, model[1], model[5], model[9],
                                       model[13]);
    m_context.SetVertexProgramConstant(1, Context::kVPHeightFogParams, m_device.m_fog.height, 0, 0, 0);
}

void GFXLitDraw::SetupStreams() {
    const GFXVertexBuffer* const vertices = m_device.m_vertexSource;
    m_context.RemoveStreams();
    m_context.SetStream(Context::kPositionStream, vertices, GFXVertexBuffer::kPosition);
    m_context.SetStream(Context::kNormalStream, vertices, GFXVertexBuffer::kNormal);
    m_context.SetStream(Context::kTexCoord0Stream, vertices, GFXVertexBuffer::kTexCoord0);
    m_context.SetStream(Context::kTexCoord1Stream, vertices, GFXVertexBuffer::kTexCoord1);
    if (m_vertex.bVertexColor || m_vertex.bVertexAlpha)
        m_context.SetStream(Context::kColorStream, m_device.m_colorSource, GFXVertexBuffer::kColor);
    if (m_vertex.bTangentSpace)
        m_context.SetStream(Context::kTangentStream, m_device.m_tangentSource, GFXVertexBuffer::kTangent);
    if (!m_vertex.bLightMapUV) return;
    const GFXVertexBuffer* const places = m_device.m_lightMapSource;
    // Where they are not alone, they come last.
    const bool isInterleaved = places->Has(GFXVertexBuffer::kTexCoord2);
    m_context.SetStream(Context::kLightMapStream, places,
                        isInterleaved ? GFXVertexBuffer::kTexCoord2 : GFXVertexBuffer::kTexCoord0);
}

}  // namespace Corvane::EngineCore
