// corvane-pack FOLDER PACK [NAME]: packs a game's folder into the one file that the player opens. The pack's
// own name is that of the file, if no other is given.

#include <chrono>
#include <cstdio>
#include <filesystem>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/PakFileWriter.h"

using namespace Corvane::EngineCore;

/// Players run compiled scripts only, which an editor doesn't write.
static void CheckScripts(const std::filesystem::path& folder) {
    std::error_code error;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder, error)) {
        std::filesystem::path compiled = entry.path();
        if (compiled.extension() != ".lua") continue;
        const auto time = std::filesystem::last_write_time(compiled.replace_extension("lub"), error);
        // A copied folder has both from one moment, in any order.
        if (error || time + std::chrono::seconds(2) < entry.last_write_time(error))
            std::fprintf(stderr, "corvane-pack: '%s' has changed since it was compiled, or never was\n",
                         entry.path().c_str());
    }
}

int main(int argc, char** argv) {
    if (argc < 3 || argc > 4) {
        std::fprintf(stderr, "usage: corvane-pack FOLDER PACK [NAME]\n");
        return 2;
    }
    const std::filesystem::path folder = argv[1], path = argv[2];
    const std::string name = argc > 3 ? argv[3] : path.stem().string();

    std::error_code error;
    const std::filesystem::path inside = std::filesystem::relative(path, folder, error);
    if (!inside.empty() && *inside.begin() != "..") {
        std::fprintf(stderr, "corvane-pack: '%s' lies inside of '%s', and the next pack would hold it\n",
                     argv[2], argv[1]);
        return 2;
    }

    Log::SetCallback([](int, const char* text) { std::fprintf(stderr, "corvane-pack: %s\n", text); });
    PakFileWriter writer;
    if (!writer.AddDirectory(folder.c_str()) || !writer.Write(path.c_str(), name.c_str())) return 1;
    CheckScripts(folder);
    PakFile pack;
    String game;
    if (pack.LoadPakFile(path.c_str(), game, "gam") && game.IsEmpty()) {
        std::fprintf(stderr, "corvane-pack: '%s' holds no game. README.md tells how scripts become one.\n",
                     argv[1]);
    }
    std::printf("%s: %u files, %ju bytes\n", path.c_str(), writer.GetEntryCount(),
                std::filesystem::file_size(path, error));
    return 0;
}
