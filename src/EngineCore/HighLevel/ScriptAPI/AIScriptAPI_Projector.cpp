#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/Object/ObjectProjectorAttributes.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/LowLevel/Graphics/GFXMovie.h"

namespace Corvane::EngineCore {

namespace {

using Projector = ObjectProjectorAttributes;

/// Its name and its type.
struct ProjectedMap {
    static constexpr const char* kLetters = "sk";
    Ref<Resource> resource;
};
std::optional<ProjectedMap> ReadArgument(ArgumentType<ProjectedMap>, const ScriptCall& call,
                                         uint32_t& position) {
    position += 2;
    const auto map = FindMap(call.Get<String>(position - 2), call.Get<uint8_t>(position - 1));
    return map ? std::optional(ProjectedMap{*map}) : std::nullopt;
}

GFXMovie* FindMovie(const Projector& projector) {
    return GetMovie(projector.map);
}
using Movie = Found<FindMovie>;

constexpr ScriptFunction kFunctions[] = {
    {"setColor", "", "hObject, nRed, nGreen, nBlue",
     [](Projector& projector, GFXColor color) { SetRGB(projector.color, color); }},
    {"getColor", "r, g, b", "hObject", [](const Projector& projector) { return projector.color; }},
    {"setOpacity", "", "hObject, nOpacity",
     [](Projector& projector, float opacity) { SetAlpha(projector.color, opacity); }},
    {"getOpacity", "nOpacity", "hObject",
     [](const Projector& projector) { return projector.color.GetAlpha() * (1 / 255.0f); }},
    {"setFieldOfView", "", "hObject, nAngle", CallAs<&Projector::SetPerspFov, void(Projector&, Degrees)>,
     "from the middle of the picture to its upper edge"},
    {"getFieldOfView", "nAngle", "hObject",
     [](const Projector& projector) -> Degrees { return projector.GetLens().perspFov; }},
    {"setMinClipDistance", "", "hObject, nDistance", Call<&Projector::SetClipMin>},
    {"getMinClipDistance", "nDistance", "hObject",
     [](const Projector& projector) { return projector.GetLens().clipMin; }},
    {"setMaxClipDistance", "", "hObject, nDistance", Call<&Projector::SetClipMax>},
    {"getMaxClipDistance", "nDistance", "hObject",
     [](const Projector& projector) { return projector.GetLens().clipMax; }},
    {"setMap", "", "hObject, sMapName, kMapType",
     [](Projector& projector, const ProjectedMap& map) { projector.map = map.resource; }},
    {"playMapMovie", "", "hObject", [](const Movie& movie) { movie->Play(); }},
    {"pauseMapMovie", "", "hObject", [](const Movie& movie) { movie->Pause(); }},
    {"stopMapMovie", "", "hObject", [](const Movie& movie) { movie->Stop(); }},
};

constexpr ScriptConstant kConstants[] = {
    {"kMapTypeTexture", GFXTextureMap::kTexture},     {"kMapTypeTextureClip", GFXTextureMap::kTextureClip},
    {"kMapTypeRenderMap", GFXTextureMap::kRenderMap}, {"kMapTypePixelMap", GFXTextureMap::kPixelMap},
    {"kMapTypeMovie", GFXTextureMap::kMovie},
};
constexpr PublicConstants kPublicConstants(kConstants);

}  // namespace

constinit ScriptPackage AIScriptAPI_Projector("projector", kFunctions, kConstants);

}  // namespace Corvane::EngineCore

constinit const VRNX::AIConstants VRNX::projector = Corvane::EngineCore::kPublicConstants;
