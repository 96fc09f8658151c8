#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXLitDraw.h"

#include <algorithm>
#include <cmath>

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

namespace Corvane::EngineCore {

namespace {

using Context = GFXDeviceContext;
using Modifier = GFXMaterial::TextureMappingModifier;

constexpr uint8_t kWraps[] = {Context::kRepeat, Context::kClampToEdge, Context::kMirroredRepeat};

struct Filtering {
    uint8_t minFilter;
    uint8_t magFilter;
};

constexpr Filtering kFilterings[] = {
    {Context::kMinNearestNearestMipmap, Context::kMagNearest},
    {Context::kMinLinearNearestMipmap, Context::kMagLinear},
    {Context::kMinLinearLinearMipmap, Context::kMagLinear},
    {Context::kMinNearest, Context::kMagNearest},
    {Context::kMinLinear, Context::kMagLinear},
};

/// Scales, then moves; with an angle, moves first, then turns and scales around a pivot.
Matrix44 GetMappingMatrix(const GFXMaterialOverrides::Mapping& mapping, const Vector2& translation,
                          const Vector2& scale) {
    Matrix44 matrix;
    const bool isTurned = std::abs(mapping.angle) >= Math::kEpsilon;
    const float cosine = isTurned ? std::cos(mapping.angle) : 1,
                sine = isTurned ? std::sin(mapping.angle) : 0;
    matrix[0] = scale.x * cosine;
    matrix[4] = scale.x * sine;
    matrix[1] = scale.y * -sine;
    matrix[5] = scale.y * cosine;
    if (isTurned) {
        const Vector2 fromPivot = translation - mapping.pivot;
        matrix[12] = mapping.pivot.x + matrix[0] * fromPivot.x + matrix[4] * fromPivot.y;
        matrix[13] = mapping.pivot.y + matrix[1] * fromPivot.x + matrix[5] * fromPivot.y;
    } else {
        matrix[12] = translation.x;
        matrix[13] = translation.y;
    }
    return matrix;
}

/// Behind those that `SetupConstants` takes.
constexpr uint32_t kFirstConstant = 4;

void SetRow(Matrix44& matrix, int row, const Matrix44& source, int sourceRow) {
    for (int column = 0; column < 16; column += 4) matrix[column + row] = source[column + sourceRow];
}

}  // namespace

const GFXSurface* GFXLitDraw::FindTexture(Map map) const {
    for (const GFXTextureMap* choice : {&m_overrides.maps[map], &m_material.maps[map]}) {
        const GFXTexture* texture = choice->GetTexture(m_device.GetTime());
        if (texture && texture->GetDeviceTexture()) return texture;
    }
    return &m_device.GetDummyTexture();
}

void GFXLitDraw::SetupMaps() {
    // In the order in which the programs count them.
    uint32_t unit = 0;
    if (m_fragment.bLightMap) {
        SetupLightMap();
        unit = 1;
    }
    switch (m_fragment.nEffectType) {
        case FPUConfig::kNoBaseMap:
            break;
        case FPUConfig::kBaseOnly:
            SetupMap(unit++, GFXMaterial::kBaseMap);
            break;
        case FPUConfig::kDistortion:
        case FPUConfig::kParallax:
            SetupMap(unit++, GFXMaterial::kEffectMap);
            SetupMap(unit++, GFXMaterial::kBaseMap);
            break;
        default:
            SetupMap(unit++, GFXMaterial::kBaseMap);
            SetupMap(unit++, GFXMaterial::kEffectMap);
    }
    if (m_fragment.bNormalMap) {
        Context::Stage& stage = m_context.stages[unit];
        SetupMap(unit++, GFXMaterial::kNormalMap);
        // Steps between normals would show in the light.
        stage.minFilter = Context::kMinLinearLinearMipmap;
        stage.magFilter = Context::kMagLinear;
    }
    if (m_fragment.bSpecularMap) SetupMap(unit, GFXMaterial::kSpecularMap);
}

Context::Sampling GFXLitDraw::GetSampling(const GFXDevice& device, GFXMaterial::TextureFilteringMode mode) {
    // Files may have any number there.
    const Filtering& filtering = kFilterings[std::min<size_t>(mode, std::size(kFilterings) - 1)];
    return {.minFilter = filtering.minFilter,
            .magFilter = filtering.magFilter,
            .anisotropy = filtering.magFilter == Context::kMagLinear ? device.GetAnisotropyLevel() : 1};
}

void GFXLitDraw::SetupMap(uint32_t unit, Map map) {
    Context::Stage& stage = m_context.stages[unit];
    stage.texture = FindTexture(map)->GetDeviceTexture();
    static_cast<Context::Sampling&>(stage) = GetSampling(m_device, m_material.textureFilteringMode);
    const size_t wrap = std::min<size_t>(m_material.textureAddressingMode, std::size(kWraps) - 1);
    stage.wrapU = stage.wrapV = kWraps[wrap];
    if (map <= GFXMaterial::kEffectMap) SetupMapping(unit, map);
}

void GFXLitDraw::SetupMapping(uint32_t unit, Map map) {
    const GFXMaterialOverrides::Mapping& mapping = m_overrides.mappings[map];
    Vector2 translation = mapping.offset, scale = mapping.scale;
    if (const std::optional<Modifier>& modifier = m_material.modifiers[map]) {
        SetupCoordinates(unit, modifier->mappingType);
        if (map == GFXMaterial::kBaseMap)
            m_fragment.bBaseProjective = modifier->mappingType == Modifier::kScreen;
        else
            m_fragment.bEffectProjective = modifier->mappingType == Modifier::kScreen;
        if (modifier->animationFlags) {
            const auto getValue = [&](Modifier::Animation animation) {
                return modifier->GetValue(animation, m_device.GetTime());
            };
            translation += {getValue(Modifier::kTranslationU), getValue(Modifier::kTranslationV)};
            scale = scale * Vector2(getValue(Modifier::kScaleU), getValue(Modifier::kScaleV));
        }
    }
    if (translation == Vector2(0, 0) && scale == Vector2(1, 1) && std::abs(mapping.angle) < Math::kEpsilon)
        return;
    Matrix44& matrix = m_context.stages[unit].textureMatrix;
    matrix = GetMappingMatrix(mapping, translation, scale);
    // What flows for hours would lose its precision. Two pictures further, mirrored ones look the same, too.
    if (m_material.textureAddressingMode != GFXMaterial::kClampToEdge) {
        matrix[12] = std::fmod(matrix[12], 2.f);
        matrix[13] = std::fmod(matrix[13], 2.f);
    }
    m_vertex.aTexMatrix[unit] = 1;
}

void GFXLitDraw::SetupCoordinates(uint32_t unit, Modifier::MappingType type) {
    /// The axes that become u and v.
    struct Plane {
        uint8_t u, v;
    };
    constexpr Plane kPlanes[] = {{0, 1}, {1, 2}, {0, 2}};

    Matrix44& generation = m_context.stages[unit].generationMatrix;
    if (type == Modifier::kSphereMap) {
        m_vertex.aTexGenMode[unit] = VPUConfig::kSphereMap;
    } else if (type == Modifier::kScreen) {
        m_vertex.aTexGenMode[unit] = VPUConfig::kEyeLinear;
        generation = GFXDrawingState::GetScreenToMap(m_device.m_tileOffset, m_device.m_tileScale) *
                     m_device.m_projMatrix;
    } else if (type >= Modifier::kWorldXY && type <= Modifier::kObjectXZ) {
        const bool isWorld = type <= Modifier::kWorldXZ;
        const Plane plane = kPlanes[type - (isWorld ? Modifier::kWorldXY : Modifier::kObjectXY)];
        const Matrix44 source = isWorld ? m_device.m_modelMatrix : Matrix44();
        m_vertex.aTexGenMode[unit] = VPUConfig::kObjectLinear;
        SetRow(generation, 0, source, plane.u);
        SetRow(generation, 1, source, plane.v);
    }
}

void GFXLitDraw::SetupLightMap() {
    Context::Stage& stage = m_context.stages[0];
    stage.texture = m_settings.lightMap->GetDeviceTexture();
    stage.wrapU = stage.wrapV = Context::kClampToEdge;
    stage.minFilter = Context::kMinLinear;
    stage.magFilter = Context::kMagLinear;
    stage.anisotropy = 1;
    if (m_device.m_lightMapOffset == Vector2(0, 0) && m_device.m_lightMapScale == Vector2(1, 1)) return;
    stage.textureMatrix = GetMappingMatrix({}, m_device.m_lightMapOffset, m_device.m_lightMapScale);
    m_vertex.aTexMatrix[0] = 1;
}

void GFXLitDraw::SetupShadow(const GFXShadow& shadow) {
    Context::Stage& stage = m_context.stages[Context::kStageCount - 1];
    static_cast<Context::Sampling&>(stage) = {Context::kClampToEdge, Context::kClampToEdge,
                                              Context::kMinNearest, Context::kMagNearest, 1};
    stage.texture = shadow.map->GetDeviceTexture();

    const auto setVertex = [this](uint32_t index, const Vector4& v) {
        m_context.SetVertexProgramConstant(kFirstConstant + index, uint8_t(Context::kVPCustom0 + index), v.x,
                                           v.y, v.z, v.w);
    };
    const auto setFragment = [this](uint32_t index, const Vector4& v) {
        m_context.SetFragmentProgramConstant(kFirstConstant + index, uint8_t(Context::kFPCustom0 + index),
                                             v.x, v.y, v.z, v.w);
    };
    const Matrix44& matrix = shadow.matrix;
    for (int row = 0; row < 3; ++row)
        setVertex(row, {matrix[row], matrix[row + 4], matrix[row + 8], matrix[row + 12]});
    const bool isLamp = shadow.lamp;
    const float slope = shadow.isAttenuated ? 1 : 4;
    setVertex(3, {isLamp ? 1.f : 0.f, isLamp ? 0 : 0.5f / shadow.depth, shadow.depth, slope});

    const Vector3 color =
        Vector3(shadow.color.GetRed(), shadow.color.GetGreen(), shadow.color.GetBlue()) / 255.f;
    setFragment(0, {color, float(shadow.tileSide)});
    setFragment(1, {shadow.maxDistance, 1 / std::max(shadow.maxDistance - shadow.fadeDistance, 1e-3f),
                    1.f / shadow.map->GetWidth(), 1.f / shadow.map->GetHeight()});
    // Half the diagonal of what a pixel reads.
    setFragment(2, {0.71f * shadow.samples, m_isTranslucent ? 1.f : 0.f, 0, 0});
    if (isLamp) return setFragment(3, {shadow.scale, shadow.near, 1 / shadow.range, slope});
    const auto& tiles = shadow.tiles;
    setFragment(3, {tiles[0].end, tiles[1].end, tiles[2].end, 0});
    for (uint32_t i = 0; i < GFXShadow::kMaxTileCount; ++i) {
        const Vector2 scale = {1 / tiles[i].texelSize.x, 1 / tiles[i].texelSize.y};
        setFragment(4 + i, {-tiles[i].min.x * scale.x, -tiles[i].min.y * scale.y, scale.x, scale.y});
    }
}

void GFXLitDraw::SetupProjection(const GFXProjector& projector) {
    // The picture, seen from the projector.
    m_context.stages[0].generationMatrix = GFXDrawingState::GetScreenToMap({0, 0}, {1, 1}) *
                                           projector.projectionMatrix * projector.viewMatrix *
                                           m_device.m_viewMatrixInv;

    // Its attenuation goes from near to far within the first and the last row, which are transparent. The
    // projector looks along its negative z axis.
    Context::Stage& stage = m_context.stages[1];
    const float length = projector.far - projector.near, padding = length / GFXDevice::kAttenuationSize;
    const float scale = Math::InvIfNotNull(length + 2 * padding);
    Matrix44& generation = stage.generationMatrix;
    SetRow(generation, 1, projector.viewMatrix * m_device.m_modelMatrix, 2);
    for (int column = 0; column < 16; column += 4) {
        generation[column] = 0;
        generation[column + 1] *= -scale;
    }
    generation[13] += (padding - projector.near) * scale;
    stage.minFilter = Context::kMinNearest;
    stage.magFilter = Context::kMagNearest;
}

void GFXLitDraw::SetupCut(GFXLitDraw& surface) {
    constexpr uint32_t kUnit = 2;
    surface.m_vertex = {};
    surface.SetupMap(kUnit, GFXMaterial::kBaseMap);
    m_vertex.aTexGenMode[kUnit] = surface.m_vertex.aTexGenMode[kUnit];
    m_vertex.aTexMatrix[kUnit] = surface.m_vertex.aTexMatrix[kUnit];
    m_fragment.bCut = 1;

    const auto set = [this](uint32_t index, const Vector4& v) {
        m_context.SetFragmentProgramConstant(kFirstConstant + index, uint8_t(Context::kFPCustom0 + index),
                                             v.x, v.y, v.z, v.w);
    };
    const bool isMultiplied = m_material.textureEffectType == FPUConfig::kOverlay;
    const float neutral = m_projector->blendType == GFXProjector::kMultiply ? 1 : 0x7F / 255.f;
    set(8, {isMultiplied ? neutral : 0, 0, 0, 0});
    // Tested surfaces are there or not; others have an alpha that fades.
    const GFXMaterial& material = surface.m_material;
    const bool isBlended = material.baseMapAlphaMode == GFXMaterial::kAlphaBlends;
    const float threshold = surface.m_overrides.opacityThreshold.Apply(material.opacityThreshold / 255.f);
    const bool hasHoles = material.baseMapAlphaMode <= GFXMaterial::kAlphaIsTested;
    set(9, {hasHoles ? (isBlended ? 0 : threshold) : -1, isBlended ? 1.f : 1000.f, surface.m_opacity, 0});
}

}  // namespace Corvane::EngineCore
