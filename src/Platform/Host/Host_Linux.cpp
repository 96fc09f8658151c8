#include "Platform/Host/Host.h"

#include <SDL.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <pwd.h>
#include <sys/utsname.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdarg>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <utility>

namespace Corvane::Host {

namespace {

std::string GetVariable(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

/// The first line of a file, or an empty text. Texts of the device tree end with a zero.
std::string ReadLine(const char* path) {
    std::string line;
    std::ifstream file(path);
    std::getline(file, line);
    return line.c_str();
}

std::string GetHomeFolder() {
    if (const std::string home = GetVariable("HOME"); !home.empty()) return home;
    const passwd* user = getpwuid(getuid());
    return user ? user->pw_dir : "";
}

std::filesystem::path GetProgramPath() {
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error);
}

utsname GetKernelInformation() {
    utsname information = {};
    uname(&information);
    return information;
}

/// A value of a file with lines such as PRETTY_NAME="Debian GNU/Linux 12 (bookworm)".
std::string GetValue(const std::string& path, const std::string& key) {
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) {
        if (!line.starts_with(key + "=")) continue;
        line.erase(0, key.size() + 1);
        std::erase_if(line, [](char c) { return c == '"' || c == '\''; });
        return line;
    }
    return "";
}

/// Of the distribution's description of itself.
std::string GetReleaseValue(const std::string& key) {
    return GetValue("/etc/os-release", key);
}

/// Below one of the folders that desktops make for their users, in their languages.
std::string GetUserFolder(const std::string& key, const std::string& standard) {
    const std::string home = GetHomeFolder();
    std::string settings = GetVariable("XDG_CONFIG_HOME");
    if (!settings.starts_with('/')) settings = home + "/.config";
    std::string folder = GetValue(settings + "/user-dirs.dirs", key);
    if (folder.starts_with("$HOME/")) folder.replace(0, 5, home);
    if (!folder.starts_with('/')) folder = home + "/" + standard;
    return folder + "/" + GetProgramPath().filename().string() + "/";
}

}  // namespace

std::string GetDataFolder() {
    std::string folder = GetVariable("XDG_DATA_HOME");
    if (!folder.starts_with('/')) folder = GetHomeFolder() + "/.local/share";
    // Named after the program: games that ship the player under names of their own don't share saved data.
    return folder + "/" + GetProgramPath().filename().string() + "/";
}

std::string GetProgramFolder() {
    return GetProgramPath().parent_path().string() + "/";
}

std::string GetDocumentsFolder() {
    return GetUserFolder("XDG_DOCUMENTS_DIR", "Documents");
}

std::string GetPicturesFolder() {
    return GetUserFolder("XDG_PICTURES_DIR", "Pictures");
}

std::string GetDeviceName() {
    return GetKernelInformation().nodename;
}

std::string GetDeviceModel() {
    // PCs have the first, ARM handhelds the second.
    for (const char* path : {"/sys/class/dmi/id/product_name", "/proc/device-tree/model"}) {
        if (const std::string model = ReadLine(path); !model.empty()) return model;
    }
    return GetKernelInformation().machine;
}

std::string GetSystemName() {
    const std::string name = GetReleaseValue("PRETTY_NAME");
    return name.empty() ? "Linux" : name;
}

std::string GetSystemVersion() {
    // A distribution without versions is as new as its kernel.
    const std::string version = GetReleaseValue("VERSION_ID");
    return version.empty() ? GetKernelInformation().release : version;
}

std::string GetLanguage() {
    std::string locale;
    for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
        if (locale.empty()) locale = GetVariable(name);
    }
    locale.resize(std::min(locale.find_first_of(".@"), locale.size()));
    // Programs speak English where no language is set.
    if (locale.empty() || locale == "C" || locale == "POSIX") return "en";
    for (char& c : locale) {
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    }
    return locale;
}

std::string GetUniqueIdentifier() {
    return ReadLine("/etc/machine-id");
}

bool OpenURL(const std::string& url) {
    // The child leaves at once, so that the system takes the end of xdg-open, which may run as long as the
    // browser. The pipe closes when xdg-open starts; a byte in it says that it could not.
    char program[] = "xdg-open";
    std::string address = url;
    char* arguments[] = {program, address.data(), nullptr};
    int failure[2];
    if (pipe2(failure, O_CLOEXEC) != 0) return false;
    const pid_t child = fork();
    if (child == 0) {
        // Stopping the player from its terminal leaves the browser alone.
        setsid();
        const pid_t grandchild = fork();
        if (grandchild == 0) execvp(program, arguments);
        if (grandchild <= 0 && write(failure[1], "", 1) != 1) _exit(1);
        _exit(0);
    }
    close(failure[1]);
    if (child > 0) waitpid(child, nullptr, 0);
    char byte;
    const bool started = child > 0 && read(failure[0], &byte, 1) == 0;
    close(failure[0]);
    return started;
}

void SetScreenTimeoutEnabled(bool enabled) {
    if (enabled)
        SDL_EnableScreenSaver();
    else
        SDL_DisableScreenSaver();
}

static void IgnoreSoundError(const char*, int, const char*, int, const char*, va_list) {}

void SilenceSoundDriver() {
    // SDL loads ALSA only when it needs it, and finds it here then.
    static void* const s_alsa = dlopen("libasound.so.2", RTLD_LAZY);
    // A program that listens itself still hears everything.
    static void* const s_setHandler = s_alsa ? dlsym(s_alsa, "snd_lib_error_set_local") : nullptr;
    if (s_setHandler)
        reinterpret_cast<void* (*)(decltype(&IgnoreSoundError))>(s_setHandler)(IgnoreSoundError);
}

/// As X calls them, with its display. They end the program.
using XHandler = int (*)(void* display);
static XHandler s_formerXHandler = nullptr;
static void (*s_displayLossHandler)() = nullptr;

/// Gives the former one; null without X.
static XHandler SetXHandler(XHandler handler) {
    // Whoever has a window there has loaded the library.
    void* library = dlopen("libX11.so.6", RTLD_LAZY | RTLD_NOLOAD);
    void* set = library ? dlsym(library, "XSetIOErrorHandler") : nullptr;
    return set ? reinterpret_cast<XHandler (*)(XHandler)>(set)(handler) : nullptr;
}

static int HandleDisplayLoss(void* display) {
    // What waits for the display would wait for ever.
    alarm(10);
    // Another display may have gone, too, and be noticed meanwhile.
    if (const auto handler = std::exchange(s_displayLossHandler, nullptr)) handler();
    return s_formerXHandler(display);
}

void SetDisplayLossHandler(void (*handler)()) {
    s_displayLossHandler = handler;
    if (handler && !s_formerXHandler) s_formerXHandler = SetXHandler(HandleDisplayLoss);
    if (handler || !s_formerXHandler) return;
    const XHandler current = SetXHandler(s_formerXHandler);
    if (current == HandleDisplayLoss)
        s_formerXHandler = nullptr;
    else
        SetXHandler(current);  // It came later, and may still call ours.
}

// A desktop turns its screen itself, tells no other player of a game's music, and plays no movie over a game.
void SetScreenOrientation(uint32_t) {}
void NotifyMusicPlaying(bool) {}
bool StartOverlayMovie(const std::string&) {
    return false;
}
void StopOverlayMovie() {}
bool IsOverlayMoviePlaying() {
    return false;
}

}  // namespace Corvane::Host
