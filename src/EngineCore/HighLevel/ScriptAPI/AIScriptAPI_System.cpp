#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/SystemUtils.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

namespace {

// The machine.

std::tuple<uint32_t, uint32_t, uint32_t> GetOSVersion() {
    uint32_t major, minor, bugfix;
    if (!SystemUtils::GetVersion(major, minor, bugfix)) return {};
    return {major, minor, bugfix};
}

template <char (GFXCapabilities::*kText)[64]>
constexpr auto GetGPUText = []() -> String { return GFXDevice::GetInstance()->GetCapabilities().*kText; };

bool GetGPUCapability(uint32_t capability) {
    const GFXCapabilities& gpu = GFXDevice::GetInstance()->GetCapabilities();
    const bool hasScreenEffects = gpu.renderToTexture && gpu.fragmentPrograms;
    const bool kAnswers[] = {
        gpu.hardwareRendering, gpu.vertexPrograms, gpu.fragmentPrograms,
        hasScreenEffects,  // bloom
        hasScreenEffects,  // monochrome
        gpu.renderToTexture,
        hasScreenEffects,  // motion blur
        hasScreenEffects,  // depth blur
        hasScreenEffects,  // distortion
        gpu.occlusionQueries,
        hasScreenEffects,  // contrast
        hasScreenEffects,  // velocity blur
    };
    return capability < std::size(kAnswers) && kAnswers[capability];
}

using Resolution = std::optional<std::tuple<uint16_t, uint16_t>>;

uint32_t GetResolutionCount() {
    Array<GFXDevice::DisplayMode> modes;
    GFXDevice::DetectValidDisplayModes(modes);
    return modes.GetCount();
}
Resolution GetResolutionAt(uint32_t index) {
    Array<GFXDevice::DisplayMode> modes;
    GFXDevice::DetectValidDisplayModes(modes);
    if (index >= modes.GetCount()) return {};
    return std::tuple(modes[index].width, modes[index].height);
}
Resolution GetCurrentResolution() {
    GFXDevice::DisplayMode mode;
    if (!GFXDevice::DetectCurrentDisplayMode(mode)) return {};
    return std::tuple(mode.width, mode.height);
}

uint32_t GetClientType() {
    enum { kStandalone, kEmbedded, kEditor };
    const EngineServices* services = EngineServices::GetInstance();
    if (services->GetMode() != EngineServices::Mode::kRuntime) return kEditor;
    return services->IsEmbedded() ? kEmbedded : kStandalone;
}

// The time; 0 when it isn't known.

SystemUtils::LocalTime GetTime() {
    SystemUtils::LocalTime time;
    return SystemUtils::GetLocalTime(time) ? time : SystemUtils::LocalTime();
}

uint32_t GetYear() {
    SystemUtils::LocalTime time;
    return SystemUtils::GetLocalTime(time) ? time.year + 1900 : 0;
}
uint32_t GetTimeOfDay() {
    const SystemUtils::LocalTime time = GetTime();
    return time.hour * 3600 + time.minute * 60 + time.second;
}

// Where the device is.

LocationManager& GetLocation() {
    return *EngineServices::GetInstance()->GetLocationManager();
}

bool EnableLocation(bool enable) {
    GetLocation().EnableLocation(enable);
    return GetLocation().IsLocationEnabled();
}
bool EnableHeading(bool enable) {
    GetLocation().EnableHeading(enable);
    return GetLocation().IsHeadingEnabled();
}
std::tuple<float, float, float> GetLastLocation() {
    const LocationManager& location = GetLocation();
    if (!location.IsLocationEnabled()) return {};
    return {location.GetLatitude(), location.GetLongitude(), location.GetAltitude()};
}
template <float (LocationManager::*kGet)() const>
constexpr auto GetHeading = [] { return GetLocation().IsHeadingEnabled() ? (GetLocation().*kGet)() : -1; };

// Folders and files.

template <bool (*kFind)(String&)>
constexpr auto GetFolder = [] {
    String path;
    kFind(path);
    return path.Replace("\\", "/");
};

bool AddNames(AIVariable::Table& result, const Array<String>& names) {
    for (const String& name : names) {
        AIVariable element;
        element.SetStringValue(name);
        result.Add(std::move(element));
    }
    return !names.IsEmpty();
}
/// A game that nobody has installed here could send away the names of its user's files.
bool MayLook() {
    const Game* game = EngineServices::GetInstance()->GetCurrentGame();
    return game && game->IsInstalled();
}
bool FindFiles(AIVariable::Table& result, const String& folder, const String& filter) {
    String pattern = folder + "/" + filter;
    FileUtils::ConvertToValidFileName(pattern);
    Array<String> names;
    return MayLook() && FileUtils::FindFiles(pattern, names) && AddNames(result, names);
}
bool FindDirectories(AIVariable::Table& result, String folder) {
    FileUtils::ConvertToValidFileName(folder);
    Array<String> names;
    return MayLook() && FileUtils::FindDirectories(folder, names) && AddNames(result, names);
}

/// Of the kernel, which passes it on to the host.
template <auto kMethod>
constexpr auto AskHost = [](const String& uri) { return (EngineServices::GetInstance()->*kMethod)(uri); };
template <auto kMethod>
constexpr auto AskHostTwice = [](const String& uri, const String& more) {
    return (EngineServices::GetInstance()->*kMethod)(uri, more);
};

constexpr const char* kClosedToGames = "\"\" on this platform";

constexpr ScriptFunction kFunctions[] = {
    {"getOSType", "kType", "", Call<SystemUtils::GetType>},
    {"getOSVersion", "nMajor, nMinor, nBugfix", "", Call<GetOSVersion>},
    {"getOSVersionString", "sVersion", "", Call<SystemUtils::GetVersionString>},
    {"getOSLanguage", "kLanguage", "", [] { return SystemUtils::GetLanguage(); }},
    {"getGPUModelDescription", "sModelDescription", "", GetGPUText<&GFXCapabilities::deviceName>},
    {"getGPUDriverDescription", "sDriverDescription", "", GetGPUText<&GFXCapabilities::driverName>},
    {"getGPUCapability", "bSupport", "kCapability", Call<GetGPUCapability>},
    {"getDeviceUniqueIdentifier", "sIdentifier", "", Call<SystemUtils::GetDeviceUniqueIdentifier>},
    {"getDeviceModel", "sModel", "", Call<SystemUtils::GetDeviceModel>},
    {"getDeviceName", "sName", "", Call<SystemUtils::GetDeviceName>},
    {"getSupportedScreenResolutionCount", "nCount", "", Call<GetResolutionCount>},
    {"getSupportedScreenResolutionAt", "nWidth, nHeight", "nIndex", Call<GetResolutionAt>},
    {"getCurrentScreenResolution", "nWidth, nHeight", "", Call<GetCurrentResolution>},
    {"getClientType", "kType", "", Call<GetClientType>},
    {"setWakeLock", "", "bSet", Call<SystemUtils::SetWakeLock>},
    {"getClipboardText", "sText", "",
     [] {
         String text;
         SystemUtils::GetClipboardText(text);
         return text;
     },
     kClosedToGames},
    {"setClipboardText", "", "sText", Call<SystemUtils::SetClipboardText>, "does nothing on this platform"},
    {"getYear", "nYear", "", Call<GetYear>},
    {"getMonth", "nMonth", "", [] { return GetTime().month; }, "0 to 11"},
    {"getDayOfMonth", "nDayOfMonth", "", [] { return GetTime().day; }},
    {"getDayOfWeek", "nDayOfWeek", "", [] { return GetTime().dayOfWeek; }},
    {"getTimeOfDay", "nTimeOfDay", "", Call<GetTimeOfDay>},
    {"getUnixTimestampString", "sUnixTimestamp", "",
     [] { return String(std::to_string(SystemUtils::GetTimestamp()).c_str()); }},

    {"areLocationUpdatesSupported", "bYes", "", [] { return GetLocation().IsSupported(); }},
    {"areLocationUpdatesEnabled", "bYes", "", [] { return GetLocation().IsLocationEnabled(); }},
    {"enableLocationUpdates", "bOK", "bEnable", Call<EnableLocation>},
    {"getLastKnownLocation", "nLatitude, nLongitude, nAltitude", "", Call<GetLastLocation>},
    {"areHeadingUpdatesSupported", "bYes", "", [] { return GetLocation().IsSupported(); }},
    {"areHeadingUpdatesEnabled", "bYes", "", [] { return GetLocation().IsHeadingEnabled(); }},
    {"enableHeadingUpdates", "bOK", "bEnable", Call<EnableHeading>},
    {"getLastKnownHeading", "nHeading", "", GetHeading<&LocationManager::GetHeading>},
    {"getLastKnownTrueHeading", "nHeading", "", GetHeading<&LocationManager::GetTrueHeading>},

    {"hasPersistentStorageManager", "bYes", "", Call<FileUtils::HasPersistentPoolManager>},
    {"openPersistentStorageManager", "bOK", "", Call<FileUtils::StartPersistentPoolManager>},
    {"openURL", "", "sURL, sTarget", AskHostTwice<&EngineServices::OpenURL>,
     "Call this function to open an URL."},
    {"getHomeDirectory", "sPath", "", GetFolder<SystemUtils::GetCurrentUserHomeDirectory>},
    {"getDocumentsDirectory", "sPath", "", GetFolder<SystemUtils::GetCurrentUserDocumentsDirectory>,
     kClosedToGames},
    {"getPicturesDirectory", "sPath", "", GetFolder<SystemUtils::GetCurrentUserPicturesDirectory>,
     kClosedToGames},
    {"findFiles", "bFound", "tResult, sDirectory, sFilter", Call<FindFiles>},
    {"findDirectories", "bFound", "tResult, sDirectory",
     [](AIVariable::Table& result, const String& folder) { return FindDirectories(result, folder); }},
    {"install", "", "sPackURI", AskHost<&EngineServices::Install>},
    {"isInstalled", "bYes", "sPackURI", AskHost<&EngineServices::IsInstalled>},
    {"getInstallationStatus", "nStatus", "sPackURI", AskHost<&EngineServices::GetInstallationStatus>},
    {"launch", "bOK", "sPackURI, sConfURI", AskHostTwice<&EngineServices::Launch>,
     "the second is \"none\", or names a file with variables for the next game's user, such as "
     "<T><VE i=\"0\"><V t=\"1\" n=\"nScore\">42</V></VE></T>; i is the user's ID, 0 without a login"},
    {"getLanguage", "", "", [] { return SystemUtils::GetLanguage(); }, kInternal},
};

constexpr ScriptConstant kConstants[] = {
    {"kOSTypeLinux", 4},
    {"kOSTypeMac", 3},
    {"kOSTypeSymbian", 6},
    {"kOSTypeWindows", 1},
    {"kOSTypeWindowsCE", 2},
    {"kOSTypeIPhone", 7},
    {"kOSTypeWii", 8},
    {"kOSTypeAngstrom", 9},
    {"kOSTypeAndroid", 10},
    {"kOSTypePSP", 11},
    {"kOSTypePalm", 12},
    {"kOSTypePS3", 13},
    {"kOSType3DS", 16},
    {"kOSTypeBada", 17},
    {"kOSTypeBrew", 18},
    {"kClientTypeStandalone", 0},
    {"kClientTypeEmbedded", 1},
    {"kClientTypeEditor", 2},
    {"kLanguageUnknown", 0},
    {"kLanguageAlbanian", 1},
    {"kLanguageArabic", 2},
    {"kLanguageBulgarian", 4},
    {"kLanguageCatalan", 5},
    {"kLanguageCzech", 7},
    {"kLanguageDanish", 8},
    {"kLanguageDutch", 9},
    {"kLanguageEnglish", 10},
    {"kLanguageFinnish", 11},
    {"kLanguageFrench", 12},
    {"kLanguageGerman", 13},
    {"kLanguageGreek", 14},
    {"kLanguageHebrew", 15},
    {"kLanguageHungarian", 16},
    {"kLanguageIcelandic", 17},
    {"kLanguageItalian", 18},
    {"kLanguageJapanese", 19},
    {"kLanguageKorean", 20},
    {"kLanguageNorwegian", 21},
    {"kLanguagePolish", 22},
    {"kLanguagePortuguese", 23},
    {"kLanguageRomanian", 25},
    {"kLanguageRussian", 26},
    {"kLanguageSerboCroatian", 27},
    {"kLanguageSlovak", 28},
    {"kLanguageSpanish", 29},
    {"kLanguageSwedish", 30},
    {"kLanguageThai", 31},
    {"kLanguageTurkish", 32},
    {"kLanguageUrdu", 33},
    {"kGPUCapabilityHardwareRenderingSupport", 0},
    {"kGPUCapabilityVertexShaderSupport", 1},
    {"kGPUCapabilityPixelShaderSupport", 2},
    {"kGPUCapabilityBloomFilterSupport", 3},
    {"kGPUCapabilityMonochromeFilterSupport", 4},
    {"kGPUCapabilityDynamicShadowsSupport", 5},
    {"kGPUCapabilityMotionBlurFilterSupport", 6},
    {"kGPUCapabilityDepthBlurFilterSupport", 7},
    {"kGPUCapabilityDistortionFilterSupport", 8},
    {"kGPUCapabilityHardwareOcclusionSupport", 9},
    {"kGPUCapabilityContrastFilterSupport", 10},
    {"kGPUCapabilityVelocityBlurFilterSupport", 11},
};
constexpr PublicConstants kPublicConstants(kConstants);

}  // namespace

constinit ScriptPackage AIScriptAPI_System("system", kFunctions, kConstants);

}  // namespace Corvane::EngineCore

constinit const VRNX::AIConstants VRNX::system = Corvane::EngineCore::kPublicConstants;
