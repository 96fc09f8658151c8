// corvane [PACK]: plays a game, from the disk or from the web. Without a pack it is the one beside the
// program.

#include <SDL.h>
#include <fcntl.h>
#include <malloc.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <string>
#include <thread>

#include "Platform/Host/Host.h"
#include "Platform/VRNClient.h"

using namespace Corvane;

namespace {

/// What is wrong with the pack, its scripts or the machine, though the game goes on, is for the user, too.
void TellTrouble(int, const char* text, void*) {
    if (VRNClient_IsLogTrouble()) std::fprintf(stderr, "corvane: %s\n", text);
}

/// Whoever starts the player from an icon doesn't see what it prints.
bool HasTerminal() {
    const int terminal = open("/dev/tty", O_RDWR | O_CLOEXEC);
    if (terminal >= 0) close(terminal);
    return terminal >= 0;
}

/// In a process of its own, so that nobody waits until somebody closes it.
void ShowBox(const std::string& title, const std::string& text) {
    if (fork() != 0) return;
    // Whoever reads what the player prints does so until nobody can print any more.
    const int nowhere = open("/dev/null", O_WRONLY | O_CLOEXEC);
    dup2(nowhere, STDOUT_FILENO);
    dup2(nowhere, STDERR_FILENO);
    SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_ERROR, title.c_str(), text.c_str(), nullptr);
    std::_Exit(0);
}

int End(const std::string& title) {
    const char* reason = VRNClient_GetError();
    const std::string error = reason ? reason : "";
    const int result = reason ? 1 : 0;
    // A sound device that stands still would keep the program for ever. By then, all is saved, even a long
    // recording.
    std::thread([result] {
        std::this_thread::sleep_for(std::chrono::seconds(30));
        std::_Exit(result);
    }).detach();
    VRNClient_Shutdown();
    // The log has told why, too.
    if (result != 0 && !HasTerminal()) ShowBox(title, error);
    return result;
}

}  // namespace

int main(int argc, char** argv) {
    // Graphics drivers take and free the memory of each frame. Handing it back to the system and fetching it
    // again can cost more than the frame itself.
    mallopt(M_TRIM_THRESHOLD, 256 << 20);
    mallopt(M_MMAP_THRESHOLD, 32 << 20);
    // What scripts print comes at once, and in its place among the warnings, also through a pipe.
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    // Whoever reads it may end first, as "tee" does at Ctrl+C, and the game still has to save. Unlike
    // SIG_IGN, a handler isn't inherited by programs that the player starts.
    std::signal(SIGPIPE, [](int) {});

    const std::string title = std::filesystem::path(argv[0]).filename();
    const std::string dataFolder = Host::GetDataFolder();
    if (argc > 2 || (argc == 2 && argv[1][0] == '-')) {
        const bool isHelp = argc == 2 && std::string(argv[1]) == "--help";
        std::fprintf(
            isHelp ? stdout : stderr,
            "usage: %s [PACK]\n\nPlays the game in the pack, a file or a web address, or in VRNMain.qmk "
            "beside the program.\nThe log: %sVRNClient.log\n",
            title.c_str(), dataFolder.c_str());
        return isHelp ? 0 : 2;
    }
    const std::string packURI = argc == 2 ? argv[1] : "file://" + Host::GetProgramFolder() + "VRNMain.qmk";

    VRNClient_SetLogCallback(TellTrouble, nullptr);
    VRNClient_Init(dataFolder.c_str());
    if (!VRNClient_OpenWindow(title.c_str(), 1280, 720)) return End(title);
    VRNClient_SetFullscreen(false);
    VRNClient_SetClientType(VRNCLIENT_TYPE_STANDALONE);
    VRNClient_SetOpenURLCallback([](const char* url, const char*, void*) { Host::OpenURL(url); }, nullptr);
    VRNClient_SetOverlayMovieCallbacks([](const char* path, void*) { return Host::StartOverlayMovie(path); },
                                       [](void*) { Host::StopOverlayMovie(); }, nullptr);

    VRNClient_LoadPack(packURI.c_str(), nullptr, nullptr);
    // The longer there is nothing to do, the less often it looks. Waiting for SDL's events would be no
    // better: with some drivers, and with a joystick, SDL looks for them every millisecond.
    constexpr std::chrono::milliseconds kShortest(10), kLongest(100), kStep(1);
    std::chrono::milliseconds pause = kShortest;
    while (!VRNClient_Stopped()) {
        const bool isBusy = !Host::IsOverlayMoviePlaying() && VRNClient_RunOneFrame();
        if (!isBusy) std::this_thread::sleep_for(pause);
        pause = isBusy ? kShortest : std::min(pause + kStep, kLongest);
    }
    return End(title);
}
