// corvane [PACK]: plays a game. Without a pack it is the one beside the program.

#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <string>
#include <thread>

#include "Platform/Host/Host.h"
#include "Platform/VRNClient.h"

using namespace Corvane;

namespace {

/// The player once kept its files beside the program.
void MoveOldFolders(const std::filesystem::path& dataFolder) {
    namespace fs = std::filesystem;
    for (const char* name : {"Saves", "Cache"}) {
        const fs::path from = Host::GetProgramFolder() + name, to = dataFolder / name;
        std::error_code error;
        if (!fs::is_directory(from, error) || fs::exists(to, error)) continue;
        fs::rename(from, to, error);
        if (!error) continue;
        // To another file system it goes by copies, which take the name only when they are complete.
        const fs::path copy = to.string() + ".new";
        fs::remove_all(copy, error);
        fs::copy(from, copy, fs::copy_options::recursive, error);
        if (!error) fs::rename(copy, to, error);
        if (!error) fs::remove_all(from, error);
    }
}

int EndWithError() {
    std::fprintf(stderr, "corvane: %s\n", VRNClient_GetError());
    VRNClient_Shutdown();
    return 1;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc > 2 || (argc == 2 && argv[1][0] == '-')) {
        std::printf(
            "usage: corvane [PACK]\n\nPlays the game in the pack, or in VRNMain.qmk beside the program.\n");
        return argc == 2 && std::string(argv[1]) == "--help" ? 0 : 2;
    }
    const std::string packURI = argc == 2 ? argv[1] : "file://" + Host::GetProgramFolder() + "VRNMain.qmk";

    const std::string dataFolder = Host::GetDataFolder();
    MoveOldFolders(dataFolder);
    VRNClient_Init(dataFolder.c_str());
    if (access(dataFolder.c_str(), W_OK) != 0)
        std::fprintf(stderr, "corvane: Nothing can be saved in '%s'.\n", dataFolder.c_str());
    const std::string title = std::filesystem::path(argv[0]).filename();
    if (!VRNClient_OpenWindow(title.c_str(), 1280, 720)) return EndWithError();
    VRNClient_SetFullscreen(false);
    VRNClient_SetClientType(VRNCLIENT_TYPE_STANDALONE);
    VRNClient_SetOpenURLCallback([](const char* url, const char*, void*) { Host::OpenURL(url); }, nullptr);
    VRNClient_SetOverlayMovieCallbacks([](const char* path, void*) { return Host::StartOverlayMovie(path); },
                                       [](void*) { Host::StopOverlayMovie(); }, nullptr);

    VRNClient_LoadPack(packURI.c_str(), nullptr, nullptr);
    while (!VRNClient_Stopped()) {
        const bool isBusy = !Host::IsOverlayMoviePlaying() && VRNClient_RunOneFrame();
        if (!isBusy) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    if (VRNClient_GetError()) return EndWithError();
    VRNClient_Shutdown();
    return 0;
}
