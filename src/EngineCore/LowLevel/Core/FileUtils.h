#pragma once

#include <cstdint>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

/// Files and folders on disk.
class FileUtils {
public:
    /// Nanoseconds since 1970.
    using FileTime = int64_t;

    static bool FileExists(const String& path);
    static bool DirectoryExists(const String& path);
    static bool GetFileSize(const String& path, uint32_t& size);
    static bool GetFileLastWriteTime(const String& path, FileTime& time);
    /// Negative, zero or positive as the first time is earlier than, equal to or later than the second.
    static int CompareFileTime(const FileTime& first, const FileTime& second);

    /// Creates missing parents too; true when the folder stands.
    static bool CreateDirectory(const String& path);
    static bool DeleteFile(const String& path);
    static bool CopyFile(const String& source, const String& destination);
    /// Replaces the data by what a file has from `offset` on, which may be nothing.
    static bool LoadFileBuffer(const String& path, Buffer& data, uint32_t offset = 0);
    /// Writes the whole file beside the old one and puts it in its place at the end, so that no half-written
    /// file is ever seen. Makes the folders on its way. Logs a failure.
    static bool SaveFileBuffer(const String& path, const Buffer& data);
    /// Adds to a file, or creates it. After a failure, which is logged, the file is as long as it was.
    static bool AppendFileBuffer(const String& path, const Buffer& data);

    /// Appends the names, also of folders, that fit a folder followed by "*" or by a name with a three-letter
    /// ending.
    static bool FindFiles(const String& pattern, Array<String>& names);
    static bool FindDirectories(const String& folder, Array<String>& names);

    /// Removes a leading "file://" and one trailing '/'.
    static void ConvertToValidFileName(String& name);
    /// As for a file name, but the result ends with '/'.
    static void ConvertToValidDirectoryName(String& name);
    /// The path without a leading "file://", work path or "./": the name by which packs know a file.
    static const char* GetPlainName(const char* path);
    /// Whether a relative path stays below the folder it is put behind.
    static bool StaysInside(const String& relativePath);

    /// Saved environments may live in a managed store; this system has plain files only.
    static bool HasPersistentPoolManager() { return false; }
    static bool StartPersistentPoolManager() { return false; }
    /// What could be wrong with such a store is never wrong here.
    static bool CheckPersistentPoolDevice() { return true; }
    static bool CheckPersistentPoolStorageWriteAccess() { return true; }
    static bool CheckPersistentPoolStorageSpace(const String&) { return true; }
    static bool CheckPersistentPoolFileExistence(const String&) { return true; }
    static bool CheckPersistentPoolFileValidity(const String&) { return true; }
};

}  // namespace Corvane::EngineCore
