#pragma once

#include <cstdint>
#include <string>

/// What the player asks of the machine it runs on, beyond what SDL, GL and POSIX give. The lowest layer of
/// all: it knows nothing of the engine. Where a system has no such thing, the answer is neutral.
namespace Corvane::Host {

/// The folder for configuration, log, saved environments and cache, named after the program. It may be
/// missing. Ends with '/'.
std::string GetDataFolder();
/// The folder of the running program. Ends with '/'.
std::string GetProgramFolder();
/// Folders for what the program makes for its user, named after the program, below the user's documents and
/// pictures. They may be missing. Each ends with '/'.
std::string GetDocumentsFolder();
std::string GetPicturesFolder();

std::string GetDeviceName();
std::string GetDeviceModel();
/// Such as "Debian GNU/Linux 12 (bookworm)".
std::string GetSystemName();
/// A text that begins with the version's numbers, such as "12" or "24.04".
std::string GetSystemVersion();
/// A language code such as "en" or "en_gb", in lower case.
std::string GetLanguage();
/// Stays the same on this device; empty when it has none.
std::string GetUniqueIdentifier();

/// Opens a web address in the user's browser. Any other could open a file or start a program.
bool OpenURL(const std::string& url);

void SetScreenTimeoutEnabled(bool enabled);
void SetScreenOrientation(uint32_t orientation);
/// On this thread. Without a sound card, it would fill the terminal with its reasons.
void SilenceSoundDriver();
/// Tells the system's own player that a game's music starts or ends.
void NotifyMusicPlaying(bool playing);

/// Called when the X server has gone, as many sessions end. The program ends right afterwards: it can still
/// save, but not use its windows. Null takes it back.
void SetDisplayLossHandler(void (*handler)());

struct Location {
    float latitude;
    float longitude;
    float altitude;
    /// -1 while unknown.
    float heading;
};
/// Whether the system has a service that knows where the device is.
bool IsLocationSupported();
/// The service asks the user before it tells anything.
bool EnableLocationTracking(bool enabled);
/// The newest one. False while there is none.
bool GetLocation(Location& location);

/// A full-screen movie that the system plays over the game.
bool StartOverlayMovie(const std::string& path);
void StopOverlayMovie();
bool IsOverlayMoviePlaying();

}  // namespace Corvane::Host
