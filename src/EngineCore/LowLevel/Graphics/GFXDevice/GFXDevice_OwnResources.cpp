#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Core/Vector3.h"
#include "EngineCore/LowLevel/Graphics/GFXMaterial.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

namespace Corvane::EngineCore {

bool GFXDevice::Create2DQuadBuffer() {
    constexpr Vector2 kCorners[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}};
    constexpr uint32_t kCount = std::size(kCorners);
    m_2DQuadBuffer = GFXVertexBuffer::Create(
        m_capabilities.reversedVertexFormats ? GFXVertexBuffer::kTP : GFXVertexBuffer::kPT,
        GFXBuffer::kStatic, kCount);
    if (!m_2DQuadBuffer || !m_2DQuadBuffer->Lock(GFXBuffer::kWrite)) return false;
    for (uint32_t i = 0; i < kCount; ++i) {
        const Vector2 corner = kCorners[i];
        m_2DQuadBuffer->GetLocked<Vector3>(GFXVertexBuffer::kPosition, i) = {corner.x, corner.y, 0};
        m_2DQuadBuffer->GetLocked<Vector2>(GFXVertexBuffer::kTexCoord0, i) = corner;
    }
    m_2DQuadBuffer->Unlock();
    return true;
}

bool GFXDevice::CreateDummyTexture() {
    constexpr uint16_t kSide = 8;
    uint8_t texels[kSide * kSide * 4];
    std::memset(texels, 255, sizeof texels);
    return m_dummyTexture.CreateDeviceData(ImageUtils::kRGBA, GFXSurface::kStatic, kSide, kSide, 1, texels,
                                           sizeof texels);
}

const GFXSurface* GFXDevice::GetNoiseTexture() {
    if (m_noiseTexture.GetDeviceTexture()) return &m_noiseTexture;
    constexpr uint16_t kSide = 64;
    uint8_t texels[kSide * kSide][4];
    for (uint8_t(&texel)[4] : texels) {
        const float angle = Math::Rand() * 2 * Math::kPi;
        texel[0] = texel[2] = uint8_t(127 + 127 * std::cos(angle));
        texel[1] = texel[3] = uint8_t(127 + 127 * std::sin(angle));
    }
    const bool created = m_noiseTexture.CreateDeviceData(ImageUtils::kRGBA, GFXSurface::kStatic, kSide, kSide,
                                                         1, texels, sizeof texels);
    return created ? &m_noiseTexture : nullptr;
}

Ref<GFXMaterial> GFXDevice::CreateMaterial() {
    return GFXMaterial::Create();
}

GFXDevice::ProjectorPass* GFXDevice::GetProjectorPass() {
    if (m_projectorPass.material) return &m_projectorPass;
    constexpr uint16_t kSide = kAttenuationSize;
    constexpr uint8_t kLevels[] = {255, 127};
    for (uint32_t i = 0; i < std::size(kLevels); ++i) {
        uint8_t texels[kSide][kSide][4] = {};
        for (uint32_t row = 1; row < kSide - 1; ++row) {
            for (uint8_t(&texel)[4] : texels[row]) {
                std::fill_n(texel, 3, kLevels[i]);
                texel[3] = 255;
            }
        }
        Ref<GFXTexture>& texture = m_projectorPass.attenuations[i];
        texture = GFXTexture::CreateTemporary();
        if (!texture || !texture->CreateColor32(kSide, kSide, GFXTexture::kStatic, texels[0][0]))
            return nullptr;
    }

    const Ref<GFXMaterial> material = CreateMaterial();
    if (!material) return nullptr;
    material->emissive = GFXColor(0x7F7F7FFF);
    material->ambient = material->diffuse = material->specular = GFXColor();
    material->SetOption(GFXMaterial::kUseDepthWrite, false);
    material->textureEffectType = FPUConfig::kModulate;
    material->textureAddressingMode = GFXMaterial::kClampToEdge;
    material->textureFilteringMode = GFXMaterial::kBilinearWithoutMipmaps;
    using Modifier = GFXMaterial::TextureMappingModifier;
    material->modifiers[GFXMaterial::kBaseMap].emplace().mappingType = Modifier::kScreen;
    material->modifiers[GFXMaterial::kEffectMap].emplace().mappingType = Modifier::kWorldXZ;
    m_projectorPass.material = material;
    return &m_projectorPass;
}

void GFXDevice::ReleaseOwnResources() {
    m_dummyTexture.DestroyDeviceData();
    m_dummyMaterial = nullptr;
    m_projectorPass = {};
    m_noiseTexture.DestroyDeviceData();
    m_2DQuadBuffer = nullptr;
    m_lineVertices.Free();
    m_canvas = {};
    m_defaultFont = nullptr;
}

}  // namespace Corvane::EngineCore
