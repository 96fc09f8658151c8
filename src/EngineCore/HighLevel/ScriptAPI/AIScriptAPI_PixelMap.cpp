#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/LowLevel/Graphics/GFXPixelMap.h"

namespace Corvane::EngineCore {

namespace {

const GFXPixelMap::Brush* FindBrush(const GFXPixelMap& map, const char* name) {
    return map.GetBrushes().Get(ConstString(name));
}
using Brush = Found<FindBrush>;

template <auto kField, typename T>
constexpr auto Set = [](GFXPixelMap& map, T value) { map.*kField = value; };

std::optional<ByteColor> GetPixel(const GFXPixelMap& map, uint16_t x, uint16_t y) {
    if (x >= map.GetWidth() || y >= map.GetHeight()) return {};
    return GFXColor(map.GetPixels()[uint32_t(y) * map.GetWidth() + x]);
}

/// Only one that is loaded already.
GFXPixelMap* GetLoadedPixelMap(const String& name) {
    Resource* map = ResourceFactory::GetInstance()->SearchResource(Resource::kPixelMap, name);
    return static_cast<GFXPixelMap*>(map);
}

constexpr ScriptFunction kFunctions[] = {
    {"getWidth", "nWidth", "hPixelMap", Call<&GFXPixelMap::GetWidth>, Else<nullptr>},
    {"getHeight", "nHeight", "hPixelMap", Call<&GFXPixelMap::GetHeight>, Else<nullptr>},
    {"lock", "bOK", "hPixelMap", Call<&GFXPixelMap::Lock>, "without it, nothing is drawn; unlock to see it"},
    {"unlock", "", "hPixelMap", Call<&GFXPixelMap::Unlock>},
    {"setPixel", "", "hPixelMap, x, y, r, g, b, a",
     CallAs<&GFXPixelMap::SetPixel, void(GFXPixelMap&, uint16_t, uint16_t, ByteColor)>},
    {"getPixel", "r, g, b, a", "hPixelMap, x, y", Call<GetPixel>},
    {"createBrushFromTexture", "bOK", "hPixelMap, sBrush, sTexture",
     Call<&GFXPixelMap::CreateBrushFromTexture>},
    {"createBrushFromRectangle", "bOK", "hPixelMap, sBrush, x1, y1, x2, y2",
     Call<&GFXPixelMap::CreateBrushFromRectangle>},
    {"destroyBrush", "", "hPixelMap, sBrush", Call<&GFXPixelMap::DestroyBrush>},
    {"getBrushCount", "nCount", "hPixelMap",
     [](const GFXPixelMap& map) { return map.GetBrushes().GetCount(); }},
    {"getBrushOrigin", "x, y", "hPixelMap, sBrush",
     [](const Brush& brush) { return std::tuple(brush->originX, brush->originY); }, Else<nullptr, nullptr>},
    {"setBrushOrigin", "", "hPixelMap, sBrush, x, y", Call<&GFXPixelMap::SetBrushOrigin>},
    {"getBrushWidth", "nWidth", "hPixelMap, sBrush", [](const Brush& brush) { return brush->width; },
     Else<nullptr>},
    {"getBrushHeight", "nHeight", "hPixelMap, sBrush", [](const Brush& brush) { return brush->height; },
     Else<nullptr>},
    {"setPenColor", "", "hPixelMap, r, g, b, a", Set<&GFXPixelMap::penColor, ByteColor>},
    {"setPenBrush", "", "hPixelMap, sBrush", Set<&GFXPixelMap::penBrush, const String&>},
    {"setPenMode", "", "hPixelMap, kPenMode", Set<&GFXPixelMap::penMode, GFXPixelMap::PenMode>},
    {"setFillColor", "", "hPixelMap, r, g, b, a", Set<&GFXPixelMap::fillColor, ByteColor>},
    {"setFillBrush", "", "hPixelMap, sBrush", Set<&GFXPixelMap::fillBrush, const String&>},
    {"setFillMode", "", "hPixelMap, kFillMode", Set<&GFXPixelMap::fillMode, GFXPixelMap::FillMode>},
    {"setBlendMode", "", "hPixelMap, kBlendMode", Set<&GFXPixelMap::blendMode, GFXPixelMap::BlendMode>,
     "kBlendModeDecal keeps the map's alpha, which is 0 at first: fill it with kBlendModeReplace before"},
    {"drawPoint", "", "hPixelMap, x, y", Call<&GFXPixelMap::DrawPoint>},
    {"drawLine", "", "hPixelMap, x1, y1, x2, y2", Call<&GFXPixelMap::DrawLine>},
    {"drawRectangle", "", "hPixelMap, x1, y1, x2, y2", Call<&GFXPixelMap::DrawRectangle>},
    {"saveToTexture", "bOK", "hPixelMap, sName", Call<&GFXPixelMap::SaveToTexture>,
     "after a new start, cache.getFileStatus ( \"Name.tga\" ) brings it back"},
    {"getResourceHandle", "hPixelMap", "sName", Call<GetLoadedPixelMap>, "nil before something shows it"},
};

// Plug-ins may work on the pixels themselves. The address stands in the place of a handle.

void GetPixels(GFXPixelMap& map, ScriptCall& call) {
    VRNX::AIVariable pixels;
    pixels.type = VRNX::AIVariable::kHandle;
    pixels.pointer = map.SharePixels();
    call.PushValue(pixels);
}
void SetPixels(GFXPixelMap& map, const ScriptCall& call) {
    const VRNX::AIVariable pixels = call.GetValue(2);
    if (pixels.type == VRNX::AIVariable::kHandle)
        map.SetPixels(static_cast<const GFXPixelMap::Pixel*>(pixels.pointer));
}

constexpr ScriptFunction kPluginFunctions[] = {
    {"getPixels", "", "hPixelMap", Call<GetPixels>},
    {"setPixels", "", "hPixelMap, hPixels", Call<SetPixels>},
    {"applyLaplace", "", "hPixelMap", Call<&GFXPixelMap::ApplyFilterLaplace>},
    {"applySharpen", "", "hPixelMap", Call<&GFXPixelMap::ApplyFilterSharpen>},
    {"applyBoxBlur", "", "hPixelMap, nRadius", Call<&GFXPixelMap::ApplyFilterBox>},
};

constexpr ScriptConstant kConstants[] = {
    {"kPenModeNone", GFXPixelMap::kPenModeNone},       {"kPenModeSolid", GFXPixelMap::kPenModeSolid},
    {"kPenModeBrush", GFXPixelMap::kPenModeBrush},     {"kFillModeNone", GFXPixelMap::kFillModeNone},
    {"kFillModeSolid", GFXPixelMap::kFillModeSolid},   {"kFillModeBrush", GFXPixelMap::kFillModeBrush},
    {"kBlendModeDecal", GFXPixelMap::kBlendModeDecal}, {"kBlendModeReplace", GFXPixelMap::kBlendModeReplace},
};
constexpr PublicConstants kPublicConstants(kConstants);

}  // namespace

constinit ScriptPackage AIScriptAPI_PixelMap("pixelmap", kFunctions, kConstants, kPluginFunctions);

}  // namespace Corvane::EngineCore

constinit const VRNX::AIConstants VRNX::pixelmap = Corvane::EngineCore::kPublicConstants;
