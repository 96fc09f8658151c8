#pragma once

#include <cstdint>

#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

/// What the engine asks about the machine and the system, cached where it doesn't change.
class SystemUtils {
public:
    struct LocalTime {
        uint16_t year;       ///< since 1900
        uint16_t month;      ///< 0 to 11
        uint16_t dayOfWeek;  ///< 0 is Sunday
        uint16_t day;
        uint16_t hour;
        uint16_t minute;
        uint16_t second;
        uint16_t millisecond;  ///< always 0
    };

    /// The number by which scripts know this kind of system.
    static uint32_t GetType() { return 4; }
    static bool GetVersion(uint32_t& major, uint32_t& minor, uint32_t& bugfix);
    /// The system's full name, such as "Debian GNU/Linux 12 (bookworm)".
    static const String& GetVersionString();
    /// The script API's language number, 0 when it has none for the user's language.
    static uint8_t GetLanguage();
    /// The same for a code such as "en" or "en_gb".
    static uint8_t GetLanguage(const char* code);
    static const String& GetDeviceName();
    static const String& GetDeviceModel();
    /// A digest that stays the same on this device and tells nothing about it; empty when the device has no
    /// identifier.
    static const String& GetDeviceUniqueIdentifier();
    static String GetDeviceVideoDriverVersionString() { return {}; }
    static uint32_t GetDeviceVideoMemorySize() { return 0; }

    static uint64_t GetTimestamp();
    static bool GetLocalTime(LocalTime& time);

    static bool GetCurrentUserHomeDirectory(String& path);
    static bool GetTemporaryDirectory(String& path);

    /// The user's documents, pictures and clipboard are closed to games.
    static bool GetCurrentUserDocumentsDirectory(String& path) {
        path.Empty();
        return false;
    }
    static bool GetCurrentUserPicturesDirectory(String& path) {
        return GetCurrentUserDocumentsDirectory(path);
    }
    static void GetClipboardText(String& text) { text.Empty(); }
    static void SetClipboardText(const String&) {}

    /// Keeps the screen awake.
    static void SetWakeLock(bool locked);
    /// The system may have forgotten it with a former window.
    static void RenewWakeLock();
    static void SetScreenOrientation(uint32_t orientation);
};

}  // namespace Corvane::EngineCore
