#include "EngineCore/LowLevel/Graphics/GFXMaterial.h"

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

namespace {

using Modifier = GFXMaterial::TextureMappingModifier;

constexpr uint8_t kVersion = 20;

// The flags in files. Those of maps and modifiers tell which records follow.

constexpr uint64_t kOptionFlags = 0x1'C1C9'FCF0;
constexpr uint32_t kAlphaModeShift = 28;
constexpr uint64_t kModifierFlags[] = {1 << 8, 1 << 9};
/// By the map's type; 0 where there can be no such map.
constexpr uint64_t kMapFlags[GFXMaterial::kMapCount][GFXTextureMap::kTypeCount] = {
    {0, 1 << 0, 1 << 17, 1 << 25, 1 << 27, 1ull << 33},
    {0, 1 << 1, 1 << 18, 1 << 26, 1ull << 34, 1ull << 35},
    {0, 1 << 2, 1 << 20},
    {0, 1 << 3, 1 << 21},
};

/// Files have the bytes in the order red, green, blue, alpha.
void LoadColor(File& file, GFXColor& color) {
    file >> color.value;
    color.value = __builtin_bswap32(color.value);
}
void SaveColor(File& file, GFXColor color) {
    file << __builtin_bswap32(color.value);
}

void LoadModifier(File& file, uint8_t version, Modifier& modifier) {
    if (version >= 9) file >> modifier.mappingType;
    if (version >= 10) file >> modifier.animationFlags;
    for (Wave& wave : modifier.waves) file >> wave;
}
void SaveModifier(File& file, const Modifier& modifier) {
    file << modifier.mappingType << modifier.animationFlags;
    for (const Wave& wave : modifier.waves) file << wave;
}

/// The player looks for no normal and specular maps where there are no programs that read them.
bool IsNeeded(uint32_t map) {
    if (map < GFXMaterial::kNormalMap || EngineEnvironment::Get().mode == EngineEnvironment::Mode::kEditor)
        return true;
    const GFXDevice* device = GFXDevice::GetInstance();
    return device && device->GetCapabilities().fragmentPrograms;
}

void LoadMap(File& file, uint64_t flags, uint32_t index, GFXTextureMap& map) {
    map = nullptr;
    const auto load = [&](GFXTextureMap::Type type) {
        const bool isThere = flags & kMapFlags[index][type];
        if (isThere) map.Load(file, type, IsNeeded(index));
        return isThere;
    };
    bool isTexture = true;
    for (GFXTextureMap::Type type : {GFXTextureMap::kTextureClip, GFXTextureMap::kRenderMap,
                                     GFXTextureMap::kPixelMap, GFXTextureMap::kMovie}) {
        if (load(type)) isTexture = false;
    }
    if (isTexture) load(GFXTextureMap::kTexture);
}

}  // namespace

float GFXTextureMappingModifier::GetValue(Animation animation, double seconds) const {
    if (animationFlags >> animation & 1) return waves[animation].Evaluate(seconds);
    return animation == kScaleU || animation == kScaleV ? 1 : 0;
}

Ref<GFXMaterial> GFXMaterial::Create() {
    return TakeNew(new GFXMaterial, "material");
}

void GFXMaterial::SetOption(Option option, bool value) {
    uint64_t options = option;
    // The inverted fresnel opacity doesn't go without the plain one.
    if (option == (value ? kUseFresnelInvOpacity : kUseFresnelOpacity))
        options = kUseFresnelOpacity | kUseFresnelInvOpacity;
    m_options = value ? m_options | options : m_options & ~options;
}

bool GFXMaterial::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const {
    bool hasAdded = false;
    for (const GFXTextureMap& map : maps) hasAdded |= map.SearchReferencedResources(type, refs, onlyModified);
    return hasAdded;
}

bool GFXMaterial::Load() {
    File file;
    uint8_t version;
    if (!OpenForLoadAndCheckHeader(file, version, kVersion)) return false;

    uint8_t effectType = FPUConfig::kBaseOnly;
    uint32_t unused;
    if (version >= 6)
        file >> effectType;
    else
        file >> unused;
    if (version == 6 || version == 7) ++effectType;
    textureEffectType =
        effectType < FPUConfig::kEffectTypeCount ? TextureEffectType(effectType) : FPUConfig::kBaseOnly;
    if (version >= 14) file.ReadBuffer(textureEffectParameters, sizeof(float), 4);

    uint64_t flags = m_options;
    // Older files have the lower half only.
    file.ReadBuffer(&flags, version >= 20 ? 8 : 4, 1);
    m_options = flags & kOptionFlags;
    // No program does the inverted fresnel opacity alone.
    if (!HasOption(kUseFresnelOpacity)) SetOption(kUseFresnelInvOpacity, false);
    baseMapAlphaMode = TextureAlphaMode(flags >> kAlphaModeShift & 3);

    for (GFXColor* color : {&emissive, &ambient, &diffuse, &specular}) LoadColor(file, *color);
    if (version >= 12) {
        file >> specularPower >> opacity;
    } else {
        float shares[2];
        file >> shares[0] >> shares[1];
        specularPower = uint8_t(Math::Saturate(shares[0]) * 255);
        opacity = uint8_t(Math::Saturate(shares[1]) * 255);
        SetOption(kUseDepthWrite, true);
    }
    if (version >= 11) file >> priority;
    if (version >= 12) file >> depthOffset;
    if (version >= 15) file >> opacityThreshold;
    if (version >= 17) file >> surfaceID;
    if (version >= 16) file >> textureEffectParameters[4];
    // Only distortions had an intensity then.
    if (version <= 18 && textureEffectType != FPUConfig::kDistortion) textureEffectParameters[0] = 1;
    if (version >= 4) file >> textureAddressingMode >> textureFilteringMode;

    for (uint32_t i = 0; i < kMapCount; ++i) LoadMap(file, flags, i, maps[i]);
    for (uint32_t i = 0; i < std::size(modifiers); ++i) {
        modifiers[i].reset();
        if (version >= 7 && flags & kModifierFlags[i]) LoadModifier(file, version, modifiers[i].emplace());
    }
    if (version >= 18) LoadColor(file, fresnel);
    SetFlag(kModified, false);
    return !file.HasOverrun();
}

bool GFXMaterial::Save() {
    File file;
    if (!OpenForSaveAndSaveHeader(file, kVersion)) return false;

    file << textureEffectType;
    file.WriteBuffer(textureEffectParameters, sizeof(float), 4);

    uint64_t flags = m_options | uint64_t(baseMapAlphaMode) << kAlphaModeShift;
    for (uint32_t i = 0; i < kMapCount; ++i) flags |= kMapFlags[i][maps[i].GetType()];
    for (uint32_t i = 0; i < std::size(modifiers); ++i) flags |= modifiers[i] ? kModifierFlags[i] : 0;
    file << flags;

    for (GFXColor color : {emissive, ambient, diffuse, specular}) SaveColor(file, color);
    file << specularPower << opacity << priority << depthOffset << opacityThreshold << surfaceID
         << textureEffectParameters[4] << textureAddressingMode << textureFilteringMode;

    for (uint32_t i = 0; i < kMapCount; ++i) {
        if (kMapFlags[i][maps[i].GetType()]) maps[i].Save(file);
    }
    for (const std::optional<Modifier>& modifier : modifiers) {
        if (modifier) SaveModifier(file, *modifier);
    }
    SaveColor(file, fresnel);
    if (!file.Close()) return false;
    SetFlag(kModified, false);
    return true;
}

}  // namespace Corvane::EngineCore
