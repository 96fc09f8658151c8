#pragma once

#include <atomic>
#include <memory>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Core/PakFile.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

class File;

/// Open packs, read-ahead, deferred writes and streamed files. One worker, started on demand, does the
/// reading and writing; the engine's one instance serves the `File` class.
///
/// Any thread may call the functions that take a path or a file. The records that some of them give are for
/// the main thread, on which the manager also begins and ends.
class FileManager : public Allocated<Memory::kGeneral> {
public:
    /// Wakes the worker when it is set.
    class ReadyFlag {
    public:
        operator bool() const { return m_ready; }
        ReadyFlag& operator=(bool ready);

    private:
        std::atomic<bool> m_ready = false;
    };

    /// Read-ahead data of a path, or a write that waits for the worker.
    struct FileEntry : Allocated<Memory::kGeneral> {
        String path;
        Buffer data;
        /// Of a write: the data is complete and may go to disk.
        ReadyFlag ready;
        /// Of a write: 0 creates or replaces the file, any other value appends to it.
        uint32_t writeOffset = 0;
        /// Of an owned write: the manager has finished with the record.
        std::atomic<bool> free = true;
        /// The record belongs to whoever queued it, who keeps it after the write.
        bool owned = false;
        /// Of read-ahead data: the file has changed since.
        std::atomic<bool> stale = false;
        /// The file could not be read or written.
        std::atomic<bool> failed = false;
    };

    /// Larger data does not go through the read cache by `PushEntry`.
    static constexpr uint32_t kLargestPushedEntry = 262144;

    FileManager();
    /// Finishes the writes that are ready, then ends the worker.
    ~FileManager();
    /// The manager that exists, or null.
    static FileManager* GetInstance();

    /// Once per frame: hands finished records back, and frees read-ahead records that were replaced. Until
    /// then the records that the functions below give stay as they are. On the main thread.
    void Update();

    /// The manager owns the pack from now on. Packs added later are searched first.
    void AddPakFile(PakFile* pack);
    void RemoveAllPakFiles();
    /// The pack that holds the path, or null.
    std::shared_ptr<const PakFile> FindPakFile(const String& path) const;
    /// Reads a file out of the pack that holds it.
    bool ReadPackedFile(const String& path, Buffer& content) const;

    /// False when the queue is full.
    bool PreloadFile(const String& path);
    bool IsFilePreloading(const String& path);
    /// The read-ahead record of the path, or null. It may have failed.
    FileEntry* GetPreloadedFile(const String& path);
    /// Copies what is read ahead of a file from `offset` on.
    bool ReadPreloadedFile(const String& path, uint32_t offset, Buffer& content) const;
    /// Puts a copy of the data into the read cache.
    bool PushEntry(const String& path, uint32_t size, const void* data);
    void InvalidateEntry(const String& path);

    /// Makes sure that the path's newest write record is not ready, for `GetPrewroteFile` to find and fill.
    /// False when the queue is full.
    bool PrewriteFile(const String& path);
    /// Queues a record of the caller's, which must be marked owned.
    bool AddPrewriteFile(FileEntry* entry);
    bool IsFilePrewriting(const String& path);
    /// The newest write record of the path, or null.
    FileEntry* GetPrewroteFile(const String& path);

    /// The worker goes on filling a streamed file, as its reader makes room, until all has come or it is
    /// removed.
    bool AddStream(File* file);
    /// The worker doesn't touch the file any more when this returns.
    void RemoveStream(File* file);
    /// A reader has made room in its stream.
    void WakeWorker();

private:
    class Worker;
    struct State;

    std::unique_ptr<State> m_state;
};

}  // namespace Corvane::EngineCore
