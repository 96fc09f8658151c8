#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include <algorithm>

#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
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

String GetDeviceName(VIDDevice& device, uint8_t index) {
    const std::vector<std::string>& names = device.GetCaps();
    return index < names.size() ? names[index].c_str() : "";
}

bool StartCapture(VIDDevice& device, const String& name) {
    return device.CaptureToPixelMapStart(Resource::GetFactory()->Get<GFXPixelMap>(Resource::kPixelMap, name));
}

uint16_t GetWidth(VIDDevice& device) {
    uint16_t width, height;
    device.CaptureGetImageSize(width, height);
    return width;
}

uint16_t GetHeight(VIDDevice& device) {
    uint16_t width, height;
    device.CaptureGetImageSize(width, height);
    return height;
}

constexpr ScriptFunction kFunctions[] = {
    {"getCaptureDeviceCount", "nCount", "",
     [](VIDDevice& device) { return uint32_t(device.GetCaps().size()); }},
    {"getCaptureDeviceNameAt", "sName", "nIndex", Call<GetDeviceName>},
    {"setActiveCaptureDevice", "", "nIndex", Call<&VIDDevice::CaptureSetDesiredDevice>},
    {"startCaptureToPixelMap", "bOK", "sPixelMapName", Call<StartCapture>},
    {"stopCapture", "", "", Call<&VIDDevice::CaptureToPixelMapStop>},
    {"getCaptureWidth", "nWidth", "", Call<GetWidth>},
    {"getCaptureHeight", "nHeight", "", Call<GetHeight>},
    {"getCaptureHorizontalFlip", "bFlip", "", Call<&VIDDevice::CaptureGetHorizontalFlip>},
    {"setCaptureWidth", "", "nWidth", SetSide<&VIDDevice::Wishes::width>},
    {"setCaptureHeight", "", "nHeight", SetSide<&VIDDevice::Wishes::height>},
    {"setCaptureRate", "", "nRate",
     [](VIDDevice& device, uint32_t rate) { device.wishes.rate = uint8_t(std::clamp(rate, 1u, 60u)); }},
    {"setCaptureHorizontalFlip", "", "bFlip", Call<&VIDDevice::CaptureSetHorizontalFlip>},
};

}  // namespace

constinit ScriptPackage AIScriptAPI_Video("video", kFunctions);

}  // namespace Corvane::EngineCore
