#include "ClientCore/Cache/GameFiles.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>

#include "ClientCore/Network/HTTP/HTTPClient.h"
#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/ImageUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "Platform/Host/Host.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

/// What we write for users has a time with these nanoseconds. A change by anybody else gives it others. Some
/// disks keep hundredths of a second only.
constexpr long kNanoseconds = 270'000'000;

void MarkAsOurs(const String& path) {
    timespec times[2] = {{0, UTIME_OMIT}, {std::time(nullptr), kNanoseconds}};
    utimensat(AT_FDCWD, path.GetText(), times, 0);
}

bool IsOurs(const String& path) {
    FileUtils::FileTime time;
    return FileUtils::GetFileLastWriteTime(path, time) && time % 1000000000 == kNanoseconds;
}

bool IsPicture(const String& file) {
    // Those that we can't read are for other programs.
    return ImageUtils::FindFileFormat(file) || String(file).ToLower().EndsBy(".png");
}

/// The same name for each way to a file, whether it exists or not.
std::string GetTruePath(const std::string& path) {
    std::error_code error;
    return std::filesystem::weakly_canonical(std::filesystem::absolute(path, error), error).string();
}

}  // namespace

String GameFiles::Find(const Game& game, const String& uri) {
    const String path = game.GetInnerPath(uri);
    if (path.IsEmpty()) return {};
    for (const String& found : {game.GetPackDirectory() + path, GetExportPath(game, path)}) {
        if (FileUtils::FileExists(found)) return found;
    }
    return EngineEnvironment::Get().workPath + path;
}

String GameFiles::GetFolderName(const Game& game) {
    if (game.IsInstalled()) return game.GetName();
    return (game.GetName() + " (" + HTTPClient::GetSite(game.GetPackDirectory()) + ")").Replace('/', '-');
}

String GameFiles::GetExportPath(const Game& game, const String& uri) {
    const auto toFileName = [](const String& name) {
        // Neither hidden nor another folder.
        String result = String(name).Replace('/', '-').Replace('\\', '-');
        while (result.BeginsBy(".")) result.RemoveData(0, 1);
        return result;
    };
    const String file = toFileName(uri.Mid(uri.TrimAfterLastSlash().GetLength()));
    const String folder = (IsPicture(file) ? Host::GetPicturesFolder() : Host::GetDocumentsFolder()).c_str();
    return folder + toFileName(GetFolderName(game)) + "/" + file;
}

bool GameFiles::Export(const Game& game, const String& uri, const Buffer& data) {
    const String path = GetExportPath(game, uri);
    if (path.EndsBy("/")) return false;
    if (FileUtils::FileExists(path) && !IsOurs(path)) {
        Log::WarningF(Log::kLoadSave, "File '%s' is not replaced, as it is not the game's", path.GetText());
        return false;
    }
    if (!FileUtils::SaveFileBuffer(path, data)) return false;
    MarkAsOurs(path);
    return true;
}

bool GameFiles::IsFromUser(const String& packPath) {
    if (packPath.Contains("://")) return false;
    const std::string path = GetTruePath(packPath.GetText()),
                      workPath = EngineEnvironment::Get().workPath.GetText();
    // A game that ships with its player may lie in a folder of their name among the documents. Others write
    // only into folders of their own there.
    if (std::filesystem::path(path).parent_path() / "" == Host::GetProgramFolder()) return true;
    const std::string kWritten[] = {workPath + "Cache", workPath + "Saves", workPath + "Screenshots",
                                    Host::GetDocumentsFolder(), Host::GetPicturesFolder()};
    return std::ranges::none_of(kWritten, [&](const std::string& folder) {
        const std::filesystem::path below =
            std::filesystem::path(path).lexically_relative(GetTruePath(folder));
        return !below.empty() && *below.begin() != "..";
    });
}

}  // namespace Corvane::ClientCore
