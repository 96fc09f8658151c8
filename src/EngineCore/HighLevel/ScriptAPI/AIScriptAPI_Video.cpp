#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include <algorithm>

#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/LowLevel/Graphics/GFXPixelMap.h"
#include "EngineCore/LowLevel/Video/VIDDevice.h"

namespace Corvane::EngineCore {

/// No argument: there is one for all.
template <>
inline constexpr const char* kLetters<VIDDevice> = "";
static VIDDevice* ReadArgument(ArgumentType<VIDDevice&>, const ScriptCall&, uint32_t&) {
    return VIDDevice::GetInstance();
}

namespace {

template <auto kSide>
constexpr auto SetSide =
    [](VIDDevice& device, uint32_t size) { device.wishes.*kSide = uint16_t(std::min(size, 1024u)); };

constexpr ScriptFunction kFunctions[] = {
    {"getCaptureDeviceCount", "nCount", "", [] { return 0; }},
    {"getCaptureDeviceNameAt", "sName", "nIndex", [](uint8_t) { return ""; }},
    {"setActiveCaptureDevice", "", "nIndex",
     [](VIDDevice& device, uint8_t index) { device.wishes.device = index; }},
    {"startCaptureToPixelMap", "bOK", "sPixelMapName",
     [](const String& name) {
         const auto map = Resource::GetFactory()->Get<GFXPixelMap>(Resource::kPixelMap, name);
         return map && VIDDevice::StartCapture(map);
     }},
    {"stopCapture", "", "", [] {}},
    {"getCaptureWidth", "nWidth", "", [] { return 0; }},
    {"getCaptureHeight", "nHeight", "", [] { return 0; }},
    {"getCaptureHorizontalFlip", "bFlip", "", [](const VIDDevice& device) { return device.isMirrored; }},
    {"setCaptureWidth", "", "nWidth", SetSide<&VIDDevice::Wishes::width>},
    {"setCaptureHeight", "", "nHeight", SetSide<&VIDDevice::Wishes::height>},
    {"setCaptureRate", "", "nRate",
     [](VIDDevice& device, uint32_t rate) { device.wishes.rate = uint8_t(std::clamp(rate, 1u, 60u)); }},
    {"setCaptureHorizontalFlip", "", "bFlip", [](VIDDevice& device, bool flip) { device.isMirrored = flip; }},
};

}  // namespace

constinit ScriptPackage AIScriptAPI_Video("video", kFunctions);

}  // namespace Corvane::EngineCore
