#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"

namespace Corvane::EngineCore {

namespace {

using Light = ObjectLightAttributes;

template <Light::Flags kFlag>
constexpr auto HasFlag = [](const Light& light) { return bool(light.flags & kFlag); };

constexpr ScriptFunction kFunctions[] = {
    {"getType", "kType", "hObject", [](const Light& light) { return light.type; }, Else<nullptr>},
    {"isDynamic", "bYes", "hObject", HasFlag<Light::kDynamic>},
    {"isActive", "bYes", "hObject", HasFlag<Light::kActive>},
    {"setActive", "", "hObject, bActive",
     [](Light& light, bool active) {
         light.flags = active ? light.flags | Light::kActive : light.flags & ~Light::kActive;
     }},
    {"setColor", "", "hObject, nRed, nGreen, nBlue",
     [](Light& light, GFXColor color) { light.color = color; },
     "a black directional light still casts its shadow; light.setActive ends it"},
    {"getColor", "r, g, b", "hObject", [](const Light& light) { return light.color; }},
};

constexpr ScriptConstant kConstants[] = {
    {"kTypePoint", Light::kPoint},
    {"kTypeDirectional", Light::kDirectional},
};
constexpr PublicConstants kPublicConstants(kConstants);

}  // namespace

constinit ScriptPackage AIScriptAPI_Light("light", kFunctions, kConstants);

}  // namespace Corvane::EngineCore

constinit const VRNX::AIConstants VRNX::light = Corvane::EngineCore::kPublicConstants;
