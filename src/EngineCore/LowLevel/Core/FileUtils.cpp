#include "EngineCore/LowLevel/Core/FileUtils.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <mutex>

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/FileManager.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

bool GetStatus(const String& path, struct stat& status) {
    return stat(path.GetText(), &status) == 0;
}

bool WriteAll(int file, const Buffer& data) {
    const uint8_t* next = data.GetData();
    for (size_t left = data.GetSize(); left > 0;) {
        const ssize_t written = write(file, next, left);
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) return false;
        next += written;
        left -= size_t(written);
    }
    return true;
}

/// Where a link leads, even if nothing is there yet.
String FollowLinks(const String& path) {
    constexpr int kMostLinks = 40;
    std::error_code error;
    std::filesystem::path target = path.GetText();
    for (int i = 0; i < kMostLinks && std::filesystem::is_symlink(target, error); ++i)
        target = target.parent_path() / std::filesystem::read_symlink(target, error);
    return target.c_str();
}

bool WriteInto(const String& path, const Buffer& data) {
    const int file = open(path.GetText(), O_WRONLY | O_CLOEXEC);
    if (file < 0) return false;
    const bool written = WriteAll(file, data);
    return close(file) == 0 && written;
}

bool CreateFile(const String& path, mode_t mode, const Buffer& data) {
    const int file = open(path.GetText(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
    if (file < 0) return false;
    // Without fsync a loss of power after the renaming could leave an empty file.
    const bool written = WriteAll(file, data) && fsync(file) == 0;
    return close(file) == 0 && written;
}

/// Whether the log is to tell that a file couldn't be written. A game may save in every frame: once is
/// enough, until it has worked again.
bool IsNews(const String& path, bool written) {
    // Never destroyed: other objects may still write files while the program ends.
    static std::mutex& mutex = *new std::mutex;
    static StringHashTable<bool>& unwritten = *new StringHashTable<bool>;
    const std::lock_guard lock(mutex);
    if (!written) return unwritten.AddEmpty(path);
    unwritten.Remove(path);
    return false;
}

/// Says what became of a write to everybody who has to know.
bool Finish(const String& path, bool written) {
    if (IsNews(path, written)) Log::WarningF(Log::kLoadSave, "Could not write file '%s'", path.GetText());
    if (FileManager* manager = FileManager::GetInstance()) manager->InvalidateEntry(path);
    return written;
}

/// The names in a folder for which `accept` holds, in reverse alphabetical order.
template <typename Accept>
bool ListFolder(const char* folder, Array<String>& names, Accept accept) {
    std::error_code error;
    const uint32_t first = names.GetCount();
    std::filesystem::directory_iterator entry(folder, error);
    for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error)) {
        const std::string name = entry->path().filename().string();
        if (accept(*entry, name)) names.Add(String(name.c_str()));
    }
    std::sort(names.begin() + first, names.end(),
              [](const String& a, const String& b) { return a.Compare(b) > 0; });
    return names.GetCount() > first;
}

}  // namespace

bool FileUtils::FileExists(const String& path) {
    struct stat status;
    return GetStatus(path, status) && !S_ISDIR(status.st_mode);
}

bool FileUtils::DirectoryExists(const String& path) {
    struct stat status;
    return GetStatus(path, status) && S_ISDIR(status.st_mode);
}

bool FileUtils::GetFileSize(const String& path, uint32_t& size) {
    struct stat status;
    if (!GetStatus(path, status) || !S_ISREG(status.st_mode) || status.st_size > UINT32_MAX) return false;
    size = uint32_t(status.st_size);
    return true;
}

bool FileUtils::GetFileLastWriteTime(const String& path, FileTime& time) {
    struct stat status;
    if (!GetStatus(path, status)) return false;
    time = FileTime(status.st_mtim.tv_sec) * 1000000000 + status.st_mtim.tv_nsec;
    return true;
}

int FileUtils::CompareFileTime(const FileTime& first, const FileTime& second) {
    return first < second ? -1 : first > second;
}

bool FileUtils::CreateDirectory(const String& path) {
    std::error_code error;
    std::filesystem::create_directories(path.GetText(), error);
    return DirectoryExists(path);
}

bool FileUtils::DeleteFile(const String& path) {
    if (unlink(path.GetText()) != 0) return false;
    if (FileManager* manager = FileManager::GetInstance()) manager->InvalidateEntry(path);
    return true;
}

bool FileUtils::CopyFile(const String& source, const String& destination) {
    Buffer data;
    return LoadFileBuffer(source, data) && SaveFileBuffer(destination, data);
}

bool FileUtils::LoadFileBuffer(const String& path, Buffer& data, uint32_t offset) {
    data.Empty(false);
    uint32_t size;
    if (!GetFileSize(path, size) || offset > size) return false;
    return offset == size || data.LoadFromFile(path.GetText(), offset);
}

bool FileUtils::SaveFileBuffer(const String& path, const Buffer& data) {
    struct stat old;
    const bool exists = GetStatus(path, old);
    // What stands for a device or another program must not make room for a file.
    if (exists && !S_ISREG(old.st_mode)) return Finish(path, WriteInto(path, data));

    static std::atomic<uint32_t> count = 0;
    const String target = FollowLinks(path);
    CreateDirectory(target.TrimAfterLastSlash());
    String beside;
    beside.Format("%s.%d-%u.tmp", target.GetText(), int(getpid()), unsigned(++count));
    // What a killed program of the same number may have left.
    unlink(beside.GetText());

    // A file that only its owner may read stays so.
    const mode_t mode = exists ? old.st_mode & 0777 : 0666;
    const bool saved = CreateFile(beside, mode, data) && rename(beside.GetText(), target.GetText()) == 0;
    if (!saved) unlink(beside.GetText());
    return Finish(path, saved);
}

bool FileUtils::AppendFileBuffer(const String& path, const Buffer& data) {
    const int file = open(path.GetText(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0666);
    if (file < 0) return Finish(path, false);
    const off_t oldSize = lseek(file, 0, SEEK_END);
    const bool written = WriteAll(file, data);
    if (!written && ftruncate(file, oldSize) != 0) {
        Log::WarningF(Log::kLoadSave, "File '%s' ends in the middle of a write", path.GetText());
    }
    return Finish(path, close(file) == 0 && written);
}

bool FileUtils::FindFiles(const String& pattern, Array<String>& names) {
    if (pattern.IsEmpty()) return false;
    const String folder = pattern.TrimAfterLastSlash();
    const uint32_t length = pattern.GetLength();
    const char* ending = pattern.EndsBy("*") ? nullptr : pattern.GetText() + (length < 3 ? 0 : length - 3);
    return ListFolder(folder.IsEmpty() ? "." : folder.GetText(), names, [&](const auto&, const auto& name) {
        const bool hasShortEnding = name.size() >= 4 && name[name.size() - 4] == '.';
        if (ending) return hasShortEnding && name.compare(name.size() - 3, 3, ending) == 0;
        return name[0] != '.' || hasShortEnding;
    });
}

bool FileUtils::FindDirectories(const String& folder, Array<String>& names) {
    return ListFolder(folder.GetText(), names, [](const auto& entry, const auto&) {
        std::error_code error;
        return entry.is_directory(error);
    });
}

void FileUtils::ConvertToValidFileName(String& name) {
    if (name.BeginsBy("file://")) name.RemoveData(0, 7);
    if (name.GetLength() > 1 && name.EndsBy("/")) name.RemoveData(name.GetLength() - 1, 1);
}

void FileUtils::ConvertToValidDirectoryName(String& name) {
    ConvertToValidFileName(name);
    if (!name.IsEmpty() && !name.EndsBy("/")) name += '/';
}

const char* FileUtils::GetPlainName(const char* path) {
    const auto skip = [&path](const char* prefix, size_t length) {
        if (length == 0 || std::strncmp(path, prefix, length) != 0) return false;
        path += length;
        return true;
    };
    const String& workPath = EngineEnvironment::Get().workPath;
    skip("file://", 7);
    skip(workPath.GetText(), workPath.GetLength());
    while (skip("./", 2)) continue;
    return path;
}

bool FileUtils::StaysInside(const String& relativePath) {
    const std::filesystem::path path = relativePath.GetText();
    // The system would read it up to its first zero only, and leave out the folder or ending that we add.
    const bool isWhole = path.native().size() == relativePath.GetLength();
    if (path.is_absolute() || !isWhole) return false;
    int depth = 0;
    for (const std::filesystem::path& part : path) {
        if (part == "..")
            --depth;
        else if (!part.empty() && part != ".")
            ++depth;
        if (depth < 0) return false;
    }
    return true;
}

}  // namespace Corvane::EngineCore
