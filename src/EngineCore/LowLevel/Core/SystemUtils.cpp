#include "EngineCore/LowLevel/Core/SystemUtils.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <utility>

#include "EngineCore/LowLevel/Core/Md5.h"
#include "Platform/Host/Host.h"

namespace Corvane::EngineCore {

namespace {

String ToString(const std::string& text) {
    return String(text.data(), uint32_t(text.size()));
}

}  // namespace

bool SystemUtils::GetVersion(uint32_t& major, uint32_t& minor, uint32_t& bugfix) {
    uint32_t numbers[3] = {};
    const std::string version = Host::GetSystemVersion();
    if (std::sscanf(version.c_str(), "%u.%u.%u", &numbers[0], &numbers[1], &numbers[2]) < 1) return false;
    major = numbers[0];
    minor = numbers[1];
    bugfix = numbers[2];
    return true;
}

const String& SystemUtils::GetVersionString() {
    static const String text = ToString(Host::GetSystemName());
    return text;
}

uint8_t SystemUtils::GetLanguage() {
    static const uint8_t language = GetLanguage(Host::GetLanguage().c_str());
    return language;
}

uint8_t SystemUtils::GetLanguage(const char* code) {
    static constexpr struct {
        char code[3];
        uint8_t language;
    } kLanguages[] = {
        {"al", 1},  {"sq", 1},  {"ar", 2},  {"bg", 4},  {"ca", 5},  {"zh", 6},  {"cs", 7},  {"da", 8},
        {"nl", 9},  {"en", 10}, {"fi", 11}, {"fr", 12}, {"de", 13}, {"el", 14}, {"he", 15}, {"hu", 16},
        {"is", 17}, {"it", 18}, {"ja", 19}, {"ko", 20}, {"no", 21}, {"nb", 21}, {"nn", 21}, {"pl", 22},
        {"pt", 23}, {"ro", 25}, {"ru", 26}, {"sh", 27}, {"bs", 27}, {"hr", 27}, {"sr", 27}, {"sk", 28},
        {"es", 29}, {"sv", 30}, {"th", 31}, {"tr", 32}, {"ur", 33},
    };
    // Only the language counts: "fil_ph" is not Finnish.
    const size_t length = std::strcspn(code, "_-");
    for (const auto& entry : kLanguages) {
        if (length == 2 && std::strncmp(code, entry.code, 2) == 0) return entry.language;
    }
    return 0;
}

const String& SystemUtils::GetDeviceName() {
    static const String text = ToString(Host::GetDeviceName());
    return text;
}

const String& SystemUtils::GetDeviceModel() {
    static const String text = ToString(Host::GetDeviceModel());
    return text;
}

const String& SystemUtils::GetDeviceUniqueIdentifier() {
    static const String text = [] {
        const std::string identifier = Host::GetUniqueIdentifier();
        // With a text of our own in front, no other program's digest of the identifier is the same.
        return identifier.empty() ? String() : Md5::Compute(ToString("cV7#q" + identifier));
    }();
    return text;
}

uint64_t SystemUtils::GetTimestamp() {
    return uint64_t(std::time(nullptr));
}

bool SystemUtils::GetLocalTime(LocalTime& time) {
    const std::time_t now = std::time(nullptr);
    std::tm parts;
    if (!localtime_r(&now, &parts)) return false;
    time = {uint16_t(parts.tm_year), uint16_t(parts.tm_mon), uint16_t(parts.tm_wday), uint16_t(parts.tm_mday),
            uint16_t(parts.tm_hour), uint16_t(parts.tm_min), uint16_t(parts.tm_sec),  0};
    return true;
}

bool SystemUtils::GetCurrentUserHomeDirectory(String& path) {
    static const String home = std::getenv("HOME");
    path = home;
    return !path.IsEmpty();
}

bool SystemUtils::GetTemporaryDirectory(String& path) {
    std::error_code error;
    path = ToString(std::filesystem::temp_directory_path(error).string());
    return !path.IsEmpty();
}

static bool s_isWakeLocked = false;

void SystemUtils::SetWakeLock(bool locked) {
    // Nothing happens until the first change: a host may have a time-out of its own, or none.
    if (std::exchange(s_isWakeLocked, locked) || locked) Host::SetScreenTimeoutEnabled(!locked);
}

void SystemUtils::RenewWakeLock() {
    SetWakeLock(s_isWakeLocked);
}

void SystemUtils::SetScreenOrientation(uint32_t orientation) {
    Host::SetScreenOrientation(orientation);
}

}  // namespace Corvane::EngineCore
