#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI_Shape.h"

#include "EngineCore/LowLevel/Graphics/GFXMovie.h"

namespace Corvane::EngineCore {

namespace {

using Material = Found<&GFXMeshInstance::GetMaterial>;
using MaterialName = NamedResource<GFXMaterial, Resource::kMaterial>;
using Overrides = GFXMaterialOverrides;
using Mapping = Overrides::Mapping;
/// What scripts have changed of a subset's material, or change now.
using OldOverrides = Found<&GFXMeshInstance::GetOverrides>;
using NewOverrides = Found<&GFXMeshInstance::EditOverrides>;

/// What a function changes: one subset, which need not be there yet, or the whole mesh.
struct Subsets {
    GFXMeshInstance* instance;
    uint32_t first;
    uint32_t end;
};
struct OneSubset : Subsets {
    static constexpr const char* kLetters = "hi";
};
struct AllSubsets : Subsets {
    static constexpr const char* kLetters = "h";
};
std::optional<OneSubset> ReadArgument(ArgumentType<OneSubset>, const ScriptCall& call, uint32_t& position) {
    GFXMeshInstance* instance = ReadArgument(ArgumentType<GFXMeshInstance&>(), call, position);
    const uint32_t subset = ReadArgument(ArgumentType<uint32_t>(), call, position);
    return instance ? std::optional(OneSubset{{instance, subset, subset + 1}}) : std::nullopt;
}
std::optional<AllSubsets> ReadArgument(ArgumentType<AllSubsets>, const ScriptCall& call, uint32_t& position) {
    GFXMeshInstance* instance = ReadArgument(ArgumentType<GFXMeshInstance&>(), call, position);
    if (!instance || !instance->GetMesh()) return {};
    return {{{instance, 0, instance->GetMesh()->GetSubsetCount()}}};
}

template <typename Target>
void SetMaterial(const Target& target, const MaterialName& material) {
    for (uint32_t i = target.first; material.found && i < target.end; ++i)
        target.instance->SetMaterial(i, material.resource);
}

// Overrides. T is the type of a field for scripts.

template <auto kField, typename T, typename Target = OneSubset>
constexpr auto Override = [](const Target& target, const T& value) {
    for (uint32_t i = target.first; i < target.end; ++i) {
        if (Overrides* overrides = target.instance->EditOverrides(i)) overrides->*kField = value;
    }
};
template <auto kField, typename T>
constexpr auto Get = [](const OldOverrides& overrides) -> T { return {(*overrides).*kField}; };

/// Each channel, and the factor behind them, is held between 0 and 1.
struct ColorOverride : AlphaColor {
    static constexpr const char* kLetters = "nnnn";
};
ColorOverride ReadArgument(ArgumentType<ColorOverride>, const ScriptCall& call, uint32_t& position) {
    float channels[4];
    for (float& channel : channels) channel = Math::Saturate(call.GetNumber(position++));
    return {GFXColor(channels[0], channels[1], channels[2], channels[3])};
}

/// The override is the material's own colour, made lighter.
template <auto kOverride, auto kColor, typename Target>
constexpr auto AddColor = [](const Target& target, const Vector3& channels) {
    const GFXColor added(Math::Saturate(channels.x), Math::Saturate(channels.y), Math::Saturate(channels.z),
                         1);
    for (uint32_t i = target.first; i < target.end; ++i) {
        const GFXMaterial* material = target.instance->GetMaterial(i);
        const GFXColor color = material ? material->*kColor : GFXColor(0x000000FF);
        if (Overrides* overrides = target.instance->EditOverrides(i)) overrides->*kOverride = color + added;
    }
};

/// A value and its factor.
struct ValueOverride : Overrides::Value {
    static constexpr const char* kLetters = "nn";
};
ValueOverride ReadArgument(ArgumentType<ValueOverride>, const ScriptCall& call, uint32_t& position) {
    position += 2;
    return {{Math::Saturate(call.GetNumber(position - 2)), Math::Saturate(call.GetNumber(position - 1))}};
}
void PushResult(ScriptCall& call, const ValueOverride& override) {
    call.Push(override.value, override.weight);
}

// Maps. For scripts, the base map is effect map 0, and the effect map is effect map 1.

/// Counts only when it is the last argument; else the map is a texture.
struct MapType {
    static constexpr const char* kLetters = "k";
    static constexpr bool kIsOptional = true;
    uint8_t value;
};
MapType ReadArgument(ArgumentType<MapType>, const ScriptCall& call, uint32_t& position) {
    const uint32_t own = position++;
    return {call.GetArgumentCount() == own ? call.Get<uint8_t>(own) : uint8_t(GFXTextureMap::kTexture)};
}

template <GFXMaterial::Map kMap, typename Target>
constexpr auto OverrideMap = [](const Target& target, const String& name, MapType type) {
    const auto map = FindMap(name, type.value);
    for (uint32_t i = target.first; map && i < target.end; ++i) {
        if (Overrides* overrides = target.instance->EditOverrides(i)) overrides->maps[kMap] = *map;
    }
};

/// A type that the documentation promises, but that scripts have never got.
struct UntoldType {
    static constexpr const char* kLetters = "k";
    UntoldType(GFXTextureMap::Type = GFXTextureMap::kNone) {}
};
void PushResult(ScriptCall&, UntoldType) {}

/// The name and the type of a map of a material, or of its overrides.
template <typename From, GFXMaterial::Map kMap, typename Type = GFXTextureMap::Type>
constexpr auto GetMap = [](const From& from) -> std::tuple<const char*, Type> {
    const GFXTextureMap& map = from->maps[kMap];
    return {GetResourceName(map), map ? map.GetType() : GFXTextureMap::kNone};
};

template <GFXMaterial::Map kMap, auto kField>
constexpr auto SetMapping =
    [](const NewOverrides& overrides, const Vector2& value) { overrides->mappings[kMap].*kField = value; };
template <GFXMaterial::Map kMap, auto kField>
constexpr auto GetMapping = [](const OldOverrides& overrides) { return overrides->mappings[kMap].*kField; };

template <GFXMaterial::Map kMap>
void SetRotation(const NewOverrides& overrides, const Vector2& pivot, Degrees angle) {
    overrides->mappings[kMap].pivot = pivot;
    overrides->mappings[kMap].angle = angle;
}
/// The angle is in radians, which games count on.
template <GFXMaterial::Map kMap>
std::tuple<Vector2, float> GetRotation(const OldOverrides& overrides) {
    return {overrides->mappings[kMap].pivot, overrides->mappings[kMap].angle};
}
struct RadianUnit {
    static constexpr const char* kName = "radians";
};

/// The one that shows as the base map.
GFXMovie* FindMovie(const GFXMeshInstance& instance, uint32_t subset) {
    const GFXMaterial* material = instance.GetMaterial(subset);
    if (!material) return nullptr;
    const Overrides* overrides = instance.GetOverrides(subset);
    const bool isOverridden =
        overrides && overrides->maps[GFXMaterial::kBaseMap].GetType() == GFXTextureMap::kMovie;
    return GetMovie((isOverridden ? overrides->maps : material->maps)[GFXMaterial::kBaseMap]);
}
using Movie = Found<FindMovie>;

void SetTransparentColor(const Movie& movie, const Vector3& color, float tolerance) {
    const bool isEnabled = tolerance >= 0;
    movie->SetTransparentColor(isEnabled ? std::optional(GFXColor(color.x, color.y, color.z, tolerance))
                                         : std::nullopt);
}

constexpr auto kBase = GFXMaterial::kBaseMap;
constexpr auto kEffect = GFXMaterial::kEffectMap;
constexpr auto kNormal = GFXMaterial::kNormalMap;
constexpr auto kSpecular = GFXMaterial::kSpecularMap;

}  // namespace

constinit const ScriptFunction kShapeMaterialFunctions[] = {
    {"setMeshOpacity", "", "hObject, nOpacity",
     [](GFXMeshInstance& instance, float opacity) {
         instance.SetOpacity(uint8_t(Math::Saturate(opacity) * 255));
     }},
    {"getMeshOpacity", "nOpacity", "hObject",
     [](const GFXMeshInstance& instance) { return instance.GetOpacity() * (1 / 255.0f); }},
    {"getMeshSubsetCount", "nCount", "hObject", [](const AllSubsets& subsets) { return subsets.end; }},
    {"setMeshSubsetMaterial", "", "hObject, nSubsetIndex, sMaterialName", Call<SetMaterial<OneSubset>>},
    {"getMeshSubsetMaterialName", "sMaterialName", "hObject, nSubsetIndex",
     [](const Material& material) -> const String& { return material->GetName(); }},
    {"setMeshMaterial", "", "hObject, sMaterialName", Call<SetMaterial<AllSubsets>>},
    {"compareMeshSubsetMaterial", "bEqual", "hObject, nSubsetIndex, sMaterialName",
     [](const Material& material, const String& name) { return material->GetName() == name; }},
    // It has never been switched off again.
    {"enableMeshFrustumCulling", "", "hObject, bEnable",
     [](const AllSubsets& subsets, bool) {
         for (uint32_t i = 0; i < subsets.end; ++i) subsets.instance->CreateRuntimeDynamicIB(i);
     }},

    {"overrideMeshSubsetMaterialEmissive", "", "hObject, nSubsetIndex, nRed, nGreen, nBlue, nFactor",
     Override<&Overrides::emissive, ColorOverride>},
    {"overrideMeshSubsetMaterialAmbient", "", "hObject, nSubsetIndex, nRed, nGreen, nBlue, nFactor",
     Override<&Overrides::ambient, ColorOverride>},
    {"overrideMeshSubsetMaterialDiffuse", "", "hObject, nSubsetIndex, nRed, nGreen, nBlue, nFactor",
     Override<&Overrides::diffuse, ColorOverride>},
    {"overrideMeshSubsetMaterialSpecular", "", "hObject, nSubsetIndex, nRed, nGreen, nBlue, nFactor",
     Override<&Overrides::specular, ColorOverride>},
    {"overrideMeshSubsetMaterialOpacity", "", "hObject, nSubsetIndex, nOpacity, nFactor",
     Override<&Overrides::opacity, ValueOverride>},
    {"overrideMeshSubsetMaterialOpacityThreshold", "", "hObject, nSubsetIndex, nOpacity, nFactor",
     Override<&Overrides::opacityThreshold, ValueOverride>},
    {"overrideMeshSubsetMaterialEffectIntensity", "", "hObject, nSubsetIndex, nIntensity, nFactor",
     Override<&Overrides::effectIntensity, ValueOverride>},
    {"getMeshSubsetMaterialEmissiveOverride", "nRed, nGreen, nBlue, nFactor", "hObject, nSubsetIndex",
     Get<&Overrides::emissive, AlphaColor>},
    {"getMeshSubsetMaterialAmbientOverride", "nRed, nGreen, nBlue, nFactor", "hObject, nSubsetIndex",
     Get<&Overrides::ambient, AlphaColor>},
    {"getMeshSubsetMaterialDiffuseOverride", "nRed, nGreen, nBlue, nFactor", "hObject, nSubsetIndex",
     Get<&Overrides::diffuse, AlphaColor>},
    {"getMeshSubsetMaterialSpecularOverride", "nRed, nGreen, nBlue, nFactor", "hObject, nSubsetIndex",
     Get<&Overrides::specular, AlphaColor>},
    {"getMeshSubsetMaterialOpacityOverride", "nOpacity, nFactor", "hObject, nSubsetIndex",
     Get<&Overrides::opacity, ValueOverride>, Else<1, 0>},
    {"getMeshSubsetMaterialOpacityThresholdOverride", "nThreshold, nFactor", "hObject, nSubsetIndex",
     Get<&Overrides::opacityThreshold, ValueOverride>},
    {"getMeshSubsetMaterialEffectIntensityOverride", "nIntensity, nFactor", "hObject, nSubsetIndex",
     Get<&Overrides::effectIntensity, ValueOverride>, Else<1, 0>},
    {"overrideMeshMaterialEmissive", "", "hObject, nRed, nGreen, nBlue, nFactor",
     Override<&Overrides::emissive, ColorOverride, AllSubsets>},
    {"overrideMeshMaterialAmbient", "", "hObject, nRed, nGreen, nBlue, nFactor",
     Override<&Overrides::ambient, ColorOverride, AllSubsets>},
    {"overrideMeshMaterialDiffuse", "", "hObject, nRed, nGreen, nBlue, nFactor",
     Override<&Overrides::diffuse, ColorOverride, AllSubsets>},
    {"overrideMeshMaterialSpecular", "", "hObject, nRed, nGreen, nBlue, nFactor",
     Override<&Overrides::specular, ColorOverride, AllSubsets>},

    {"overrideMeshSubsetMaterialEffectMap0", "", "hObject, nSubsetIndex, sMapName, kMapType",
     OverrideMap<kBase, OneSubset>},
    {"overrideMeshMaterialEffectMap0", "", "hObject, sMapName, kMapType", OverrideMap<kBase, AllSubsets>},
    {"overrideMeshSubsetMaterialEffectMap1", "", "hObject, nSubsetIndex, sMapName, kMapType",
     OverrideMap<kEffect, OneSubset>},
    {"overrideMeshMaterialEffectMap1", "", "hObject, sMapName, kMapType", OverrideMap<kEffect, AllSubsets>},
    {"overrideMeshSubsetMaterialNormalMap", "", "hObject, nSubsetIndex, sMapName, kMapType",
     OverrideMap<kNormal, OneSubset>},
    {"overrideMeshMaterialNormalMap", "", "hObject, sMapName, kMapType", OverrideMap<kNormal, AllSubsets>},
    {"overrideMeshSubsetMaterialSpecularMap", "", "hObject, nSubsetIndex, sMapName, kMapType",
     OverrideMap<kSpecular, OneSubset>},
    {"overrideMeshMaterialSpecularMap", "", "hObject, sMapName, kMapType",
     OverrideMap<kSpecular, AllSubsets>},
    {"getMeshSubsetMaterialEffectMap0Override", "sMapName, kMapType", "hObject, nSubsetIndex",
     GetMap<OldOverrides, kBase>},
    {"getMeshSubsetMaterialEffectMap1Override", "sMapName, kMapType", "hObject, nSubsetIndex",
     GetMap<OldOverrides, kEffect, UntoldType>},
    {"getMeshSubsetMaterialNormalMapOverride", "sMapName, kMapType", "hObject, nSubsetIndex",
     GetMap<OldOverrides, kNormal, UntoldType>},
    {"getMeshSubsetMaterialSpecularMapOverride", "sMapName, kMapType", "hObject, nSubsetIndex",
     GetMap<OldOverrides, kSpecular, UntoldType>},
    {"getMeshSubsetMaterialEffectMap0", "sMapName, kMapType", "hObject, nSubsetIndex",
     GetMap<Material, kBase>},
    {"getMeshSubsetMaterialEffectMap1", "sMapName, kMapType", "hObject, nSubsetIndex",
     GetMap<Material, kEffect>},
    {"getMeshSubsetMaterialNormalMap", "sMapName, kMapType", "hObject, nSubsetIndex",
     GetMap<Material, kNormal>},
    {"getMeshSubsetMaterialSpecularMap", "sMapName, kMapType", "hObject, nSubsetIndex",
     GetMap<Material, kSpecular>},

    {"setMeshSubsetMaterialEffectMap0AdditionalUVOffset", "", "hObject, nSubsetIndex, u, v",
     SetMapping<kBase, &Mapping::offset>},
    {"setMeshSubsetMaterialEffectMap0AdditionalUVScale", "", "hObject, nSubsetIndex, u, v",
     SetMapping<kBase, &Mapping::scale>},
    {"setMeshSubsetMaterialEffectMap0AdditionalUVRotation", "",
     "hObject, nSubsetIndex, nCenterU, nCenterV, nAngle", Call<SetRotation<kBase>>},
    {"setMeshSubsetMaterialEffectMap1AdditionalUVOffset", "", "hObject, nSubsetIndex, u, v",
     SetMapping<kEffect, &Mapping::offset>},
    {"setMeshSubsetMaterialEffectMap1AdditionalUVScale", "", "hObject, nSubsetIndex, u, v",
     SetMapping<kEffect, &Mapping::scale>},
    {"setMeshSubsetMaterialEffectMap1AdditionalUVRotation", "",
     "hObject, nSubsetIndex, nCenterU, nCenterV, nAngle", Call<SetRotation<kEffect>>},
    {"getMeshSubsetMaterialEffectMap0AdditionalUVOffset", "u, v", "hObject, nSubsetIndex",
     GetMapping<kBase, &Mapping::offset>},
    {"getMeshSubsetMaterialEffectMap0AdditionalUVScale", "u, v", "hObject, nSubsetIndex",
     GetMapping<kBase, &Mapping::scale>, Else<1, 1>},
    {"getMeshSubsetMaterialEffectMap0AdditionalUVRotation", "nCenterU, nCenterV, nAngle",
     "hObject, nSubsetIndex", Call<GetRotation<kBase>>, RadianUnit()},
    {"getMeshSubsetMaterialEffectMap1AdditionalUVOffset", "u, v", "hObject, nSubsetIndex",
     GetMapping<kEffect, &Mapping::offset>},
    {"getMeshSubsetMaterialEffectMap1AdditionalUVScale", "u, v", "hObject, nSubsetIndex",
     GetMapping<kEffect, &Mapping::scale>, Else<1, 1>},
    {"getMeshSubsetMaterialEffectMap1AdditionalUVRotation", "nCenterU, nCenterV, nAngle",
     "hObject, nSubsetIndex", Call<GetRotation<kEffect>>, RadianUnit()},

    {"playMeshSubsetMaterialEffectMap0Movie", "", "hObject, nSubsetIndex",
     [](const Movie& movie) { movie->Play(); }},
    {"pauseMeshSubsetMaterialEffectMap0Movie", "", "hObject, nSubsetIndex",
     [](const Movie& movie) { movie->Pause(); }},
    {"stopMeshSubsetMaterialEffectMap0Movie", "", "hObject, nSubsetIndex",
     [](const Movie& movie) { movie->Stop(); }},
    {"getMeshSubsetMaterialEffectMap0MovieBufferingProgress", "nProgress", "hObject, nSubsetIndex",
     [](const Movie& movie) { return movie->GetBufferingProgress(); }, Else<-1>},
    {"getMeshSubsetMaterialEffectMap0MoviePlaybackProgress", "nProgress", "hObject, nSubsetIndex",
     [](const Movie& movie) { return movie->GetPlaybackProgress(); }, Else<-1>},
    {"getMeshSubsetMaterialEffectMap0MoviePlaybackCursor", "nCursor", "hObject, nSubsetIndex",
     [](const Movie& movie) { return movie->GetPlaybackCursor(); }, Else<-1>},
    {"setMeshSubsetMaterialEffectMap0MovieTransparentColor", "",
     "hObject, nSubsetIndex, nRed, nGreen, nBlue, nTolerance", Call<SetTransparentColor>},
};

constinit const ScriptFunction kShapeOldMaterialFunctions[] = {
    {"setMeshSubsetAdditionalEmissive", "", "hObject, nSubsetIndex, nRed, nGreen, nBlue",
     AddColor<&Overrides::emissive, &GFXMaterial::emissive, OneSubset>, kInternal},
    {"setMeshSubsetAdditionalAmbient", "", "hObject, nSubsetIndex, nRed, nGreen, nBlue",
     AddColor<&Overrides::ambient, &GFXMaterial::ambient, OneSubset>, kInternal},
    {"setMeshSubsetAdditionalDiffuse", "", "hObject, nSubsetIndex, nRed, nGreen, nBlue",
     AddColor<&Overrides::diffuse, &GFXMaterial::diffuse, OneSubset>, kInternal},
    {"setMeshAdditionalEmissive", "", "hObject, nRed, nGreen, nBlue",
     AddColor<&Overrides::emissive, &GFXMaterial::emissive, AllSubsets>, kInternal},
    {"setMeshAdditionalAmbient", "", "hObject, nRed, nGreen, nBlue",
     AddColor<&Overrides::ambient, &GFXMaterial::ambient, AllSubsets>, kInternal},
    {"setMeshAdditionalDiffuse", "", "hObject, nRed, nGreen, nBlue",
     AddColor<&Overrides::diffuse, &GFXMaterial::diffuse, AllSubsets>, kInternal},
};

}  // namespace Corvane::EngineCore
