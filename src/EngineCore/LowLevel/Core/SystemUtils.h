#pragma once

#include <cstdint>

#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

/// What the engine asks about the machine and the system, cached where it doesn't change.
class SystemUtils {
public:
    struct LocalTime {
        uint16_t year;  ///< since 1900
        uint16_t month;  ///< 0 to 11
        uint16_t dayOfWeek;  ///< 0 is Sunday
        uint16_t day;
        uint16_t hour;
        uint16_t minute;
        uint16_t second;
        uint16_t millisecond;  ///< always 0
    };

    /// The number by which scripts know this kind of system.
    static uint32_t GetType() { return 12; }
    static bool GetVersion(uint32_t& major, uint32_t& minor, uint32_t& bugfix);
    static const String& GetVersionString();
    /// The script API's language number, 0 when it has none for the user's language.
    static uint8_t GetLanguage();
    static const String& GetDeviceName();
    static const String& GetDeviceModel();
    /// A digest that stays the same on this device and tells nothing about it.
    static const String& GetDeviceUniqueIdentifier();
    static String GetDeviceVideoDriverVersionString() { return {}; }
    static uint32_t GetDeviceVideoMemorySize() { return 0; }

    static uint64_t GetTimestamp();
    static bool GetLocalTime(LocalTime& time);

    static bool GetCurrentUserHomeDirectory(String& path);
    static bool GetCurrentUserDocumentsDirectory(String& path);
    static bool GetCurrentUserPicturesDirectory(String& path);
    static bool GetTemporaryDirectory(String& path);

    static void GetClipboardText(String& text);
    static void SetClipboardText(const String& text);
    static void SetWakeLock(bool locked);
    static void SetScreenOrientation(uint32_t orientation);
};

}  // namespace Corvane::EngineCore
