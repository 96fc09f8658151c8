#include "EngineCore/LowLevel/Core/FileManager.h"

#include <chrono>
#include <condition_variable>
#include <cstring>

#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Thread.h"

namespace Corvane::EngineCore {

namespace {

using Entries = Array<FileManager::FileEntry*>;

constexpr uint32_t kMaxPreloads = 64;
constexpr uint32_t kMaxWrites = 256;
/// The read cache holds what the next frames need, not the whole game.
constexpr size_t kReadCacheSize = 16 << 20;
constexpr uint32_t kReadCacheCount = 256;

std::atomic<FileManager*> instance = nullptr;

bool IsSameFile(const String& a, const String& b) {
    return std::strcmp(FileUtils::GetPlainName(a.GetText()), FileUtils::GetPlainName(b.GetText())) == 0;
}

FileManager::FileEntry* FindOldest(const Entries& entries, const String& path) {
    for (FileManager::FileEntry* entry : entries) {
        if (IsSameFile(entry->path, path)) return entry;
    }
    return nullptr;
}

FileManager::FileEntry* FindNewest(const Entries& entries, const String& path) {
    for (uint32_t i = entries.GetCount(); i-- > 0;) {
        if (IsSameFile(entries[i]->path, path)) return entries[i];
    }
    return nullptr;
}

FileManager::FileEntry* CreateEntry(const String& path) {
    auto* entry = new FileManager::FileEntry;
    if (entry) entry->path = path;
    return entry;
}

void DeleteAll(Entries& entries) {
    for (FileManager::FileEntry* entry : entries) delete entry;
    entries.RemoveAll(true);
}

}  // namespace

/// Does one thing after the other, and holds no lock of the manager while it reads or writes.
class FileManager::Worker : public Thread {
public:
    explicit Worker(State& state) : m_state(state) { SetName("FileManagerThread"); }

private:
    void Run() override;
    /// What the busiest of the streams needs.
    File::Refill FillStreams();
    bool WriteNext();
    bool Write(const FileEntry& entry);
    bool PreloadNext();

    State& m_state;
    /// Files whose last write failed: what is to be added to them belongs behind bytes that are missing.
    Array<String> m_brokenFiles;
};

struct FileManager::State {
    /// Held to find a pack, not to read it: who reads it keeps it.
    mutable std::mutex packsMutex;
    Array<std::shared_ptr<const PakFile>> packs;

    /// Guards all that follows. Whoever holds it may try to lock a file's stream, but not wait for it.
    Thread::Mutex mutex;
    std::condition_variable wake;
    /// The worker has to look for work once more.
    bool hasNews = false;
    bool stopping = false;
    /// What the worker has to do. Only the worker takes records out of the first two.
    Entries preloads;
    Entries writes;
    Array<File*> streams;
    /// The read cache, oldest first, with one record a path.
    Entries preloaded;
    /// What the next update hands back, and what it frees.
    Entries written;
    Entries replaced;

    Worker worker{*this};

    std::shared_ptr<const PakFile> FindPakFile(const String& path) const;
    bool ReadPackedFile(const String& path, Buffer& content) const;
    /// For all these the mutex is held.
    void WakeWorker();
    bool Queue(Entries& entries, uint32_t limit, FileEntry* entry);
    void Replace(FileEntry* entry);
    void Invalidate(const String& path);
    void Keep(FileEntry* entry);
    /// Other packs may have other files of the same names.
    void InvalidateAll();
};

std::shared_ptr<const PakFile> FileManager::State::FindPakFile(const String& path) const {
    std::lock_guard lock(packsMutex);
    for (uint32_t i = packs.GetCount(); i-- > 0;) {
        if (packs[i]->Contains(path)) return packs[i];
    }
    return nullptr;
}

bool FileManager::State::ReadPackedFile(const String& path, Buffer& content) const {
    const std::shared_ptr<const PakFile> pack = FindPakFile(path);
    return pack && pack->ReadEntry(path, content);
}

void FileManager::State::WakeWorker() {
    hasNews = true;
    wake.notify_one();
}

bool FileManager::State::Queue(Entries& entries, uint32_t limit, FileEntry* entry) {
    if (entries.GetCount() >= limit || !worker.Start() || entries.Add(entry) == Entries::kNone) return false;
    WakeWorker();
    return true;
}

void FileManager::State::Replace(FileEntry* entry) {
    preloaded.Remove(entry);
    replaced.Add(entry);
}

void FileManager::State::Invalidate(const String& path) {
    // What is being read at this moment may be the old content.
    if (FileEntry* entry = FindNewest(preloads, path)) entry->stale = true;
    if (FileEntry* entry = FindNewest(preloaded, path)) {
        entry->stale = true;
        Replace(entry);
    }
}

void FileManager::State::Keep(FileEntry* entry) {
    if (FileEntry* old = FindNewest(preloaded, entry->path)) Replace(old);
    preloaded.Add(entry);
    size_t size = 0;
    for (const FileEntry* kept : preloaded) size += kept->data.GetSize();
    while (preloaded.GetCount() > 1 && (size > kReadCacheSize || preloaded.GetCount() > kReadCacheCount)) {
        size -= preloaded[0]->data.GetSize();
        Replace(preloaded[0]);
    }
}

void FileManager::State::InvalidateAll() {
    for (FileEntry* entry : preloads) entry->stale = true;
    while (!preloaded.IsEmpty()) Replace(preloaded[0]);
}

void FileManager::Worker::Run() {
    // Nobody tells when more of a download has come.
    constexpr std::chrono::milliseconds kPatience(20);
    while (true) {
        {
            std::lock_guard lock(m_state.mutex);
            m_state.hasNews = false;
        }
        const File::Refill refill = FillStreams();
        if (WriteNext() || PreloadNext()) continue;

        std::unique_lock<std::mutex> lock(m_state.mutex);
        if (m_state.stopping) return;
        const auto hasNews = [this] { return m_state.hasNews; };
        if (refill == File::Refill::kNoRoom)
            m_state.wake.wait(lock, hasNews);
        else if (refill == File::Refill::kNothingYet)
            m_state.wake.wait_for(lock, kPatience, hasNews);
    }
}

File::Refill FileManager::Worker::FillStreams() {
    File::Refill busiest = File::Refill::kNoRoom;
    std::unique_lock<std::mutex> lock(m_state.mutex);
    for (uint32_t i = m_state.streams.GetCount(); i-- > 0;) {
        // Others may have gone meanwhile.
        if (i >= m_state.streams.GetCount()) continue;
        // While its stream is locked, the file can't go away.
        File* file = m_state.streams[i];
        File::Refill refill = File::Refill::kNothingYet;
        if (file->m_streamMutex.TryLock()) {
            lock.unlock();
            refill = file->FillStream();
            lock.lock();
            if (refill == File::Refill::kEnd) {
                m_state.streams.Remove(file);
                file->m_streaming = false;
            }
            file->m_streamMutex.Unlock();
        }
        if (refill == File::Refill::kTaken || busiest == File::Refill::kNoRoom) busiest = refill;
    }
    return busiest;
}

bool FileManager::Worker::WriteNext() {
    FileEntry* next = nullptr;
    {
        std::lock_guard lock(m_state.mutex);
        for (FileEntry* entry : m_state.writes) {
            // Writes to one file keep their order, even behind one that is not ready.
            if (!entry->ready || FindOldest(m_state.writes, entry->path) != entry) continue;
            next = entry;
            break;
        }
    }
    if (!next) return false;
    next->failed = !Write(*next);

    std::lock_guard lock(m_state.mutex);
    m_state.writes.Remove(next);
    m_state.written.Add(next);
    return true;
}

bool FileManager::Worker::Write(const FileEntry& entry) {
    String path = entry.path;
    FileUtils::ConvertToValidFileName(path);
    const bool isNew = entry.writeOffset == 0;
    if (isNew) m_brokenFiles.Remove(path);
    if (m_brokenFiles.Search(path) != Array<String>::kNone) return false;

    const bool written =
        isNew ? FileUtils::SaveFileBuffer(path, entry.data) : FileUtils::AppendFileBuffer(path, entry.data);
    if (!written) m_brokenFiles.Add(path);
    return written;
}

bool FileManager::Worker::PreloadNext() {
    FileEntry* entry;
    {
        std::lock_guard lock(m_state.mutex);
        if (m_state.stopping || m_state.preloads.IsEmpty()) return false;
        entry = m_state.preloads[0];
    }
    // Not from the cache hook, which belongs to the main thread but for streams.
    entry->failed = !m_state.ReadPackedFile(entry->path, entry->data) &&
                    !File::ReadLocalFile(entry->path, 0, entry->data);

    std::lock_guard lock(m_state.mutex);
    m_state.preloads.RemoveAt(0);
    if (entry->stale)
        delete entry;
    else
        m_state.Keep(entry);
    return true;
}

FileManager::FileManager() : m_state(std::make_unique<State>()) {
    instance = this;
}

FileManager::~FileManager() {
    {
        std::lock_guard lock(m_state->mutex);
        m_state->stopping = true;
        m_state->WakeWorker();
    }
    m_state->worker.Wait();

    for (File* file : m_state->streams) file->m_streaming = false;
    // Records that never became ready go back to their owners too.
    for (FileEntry* entry : m_state->writes) m_state->written.Add(entry);
    Update();
    DeleteAll(m_state->preloads);
    DeleteAll(m_state->preloaded);
    RemoveAllPakFiles();
    instance = nullptr;
}

FileManager* FileManager::GetInstance() {
    return instance;
}

void FileManager::Update() {
    Entries written, replaced;
    {
        std::lock_guard lock(m_state->mutex);
        written.Swap(m_state->written);
        replaced.Swap(m_state->replaced);
    }
    for (FileEntry* entry : written) {
        if (entry->owned) {
            entry->ready = false;
            entry->free = true;
        } else {
            delete entry;
        }
    }
    DeleteAll(replaced);
}

void FileManager::AddPakFile(PakFile* pack) {
    {
        std::lock_guard lock(m_state->packsMutex);
        m_state->packs.Add(std::shared_ptr<const PakFile>(pack));
    }
    std::lock_guard lock(m_state->mutex);
    m_state->InvalidateAll();
}

void FileManager::RemoveAllPakFiles() {
    Array<std::shared_ptr<const PakFile>> packs;
    {
        std::lock_guard lock(m_state->packsMutex);
        packs.Swap(m_state->packs);
    }
    std::lock_guard lock(m_state->mutex);
    m_state->InvalidateAll();
}

std::shared_ptr<const PakFile> FileManager::FindPakFile(const String& path) const {
    return m_state->FindPakFile(path);
}

bool FileManager::ReadPackedFile(const String& path, Buffer& content) const {
    return m_state->ReadPackedFile(path, content);
}

bool FileManager::PreloadFile(const String& path) {
    std::lock_guard lock(m_state->mutex);
    const FileEntry* queued = FindNewest(m_state->preloads, path);
    if (queued && !queued->stale) return true;
    FileEntry* entry = CreateEntry(path);
    if (entry && m_state->Queue(m_state->preloads, kMaxPreloads, entry)) return true;
    delete entry;
    return false;
}

bool FileManager::IsFilePreloading(const String& path) {
    std::lock_guard lock(m_state->mutex);
    const FileEntry* queued = FindNewest(m_state->preloads, path);
    return queued && !queued->stale;
}

FileManager::FileEntry* FileManager::GetPreloadedFile(const String& path) {
    std::lock_guard lock(m_state->mutex);
    return FindNewest(m_state->preloaded, path);
}

bool FileManager::ReadPreloadedFile(const String& path, uint32_t offset, Buffer& content) const {
    std::lock_guard lock(m_state->mutex);
    const FileEntry* entry = FindNewest(m_state->preloaded, path);
    if (!entry || entry->failed || offset > entry->data.GetSize()) return false;
    content.Empty(false);
    return content.AddData(entry->data.GetSize() - offset, entry->data.GetData() + offset);
}

bool FileManager::PushEntry(const String& path, uint32_t size, const void* data) {
    if (size > kLargestPushedEntry) return false;
    FileEntry* entry = CreateEntry(path);
    if (!entry || !entry->data.AddData(size, data)) {
        delete entry;
        return false;
    }
    std::lock_guard lock(m_state->mutex);
    m_state->Invalidate(path);
    m_state->Keep(entry);
    return true;
}

void FileManager::InvalidateEntry(const String& path) {
    std::lock_guard lock(m_state->mutex);
    m_state->Invalidate(path);
}

bool FileManager::PrewriteFile(const String& path) {
    std::lock_guard lock(m_state->mutex);
    const FileEntry* queued = FindNewest(m_state->writes, path);
    if (queued && !queued->ready) return true;
    FileEntry* entry = CreateEntry(path);
    if (entry && m_state->Queue(m_state->writes, kMaxWrites, entry)) return true;
    delete entry;
    return false;
}

bool FileManager::AddPrewriteFile(FileEntry* entry) {
    if (!entry || !entry->owned) return false;
    std::lock_guard lock(m_state->mutex);
    entry->free = !m_state->Queue(m_state->writes, kMaxWrites, entry);
    return !entry->free;
}

bool FileManager::IsFilePrewriting(const String& path) {
    std::lock_guard lock(m_state->mutex);
    return FindNewest(m_state->writes, path) != nullptr;
}

FileManager::FileEntry* FileManager::GetPrewroteFile(const String& path) {
    std::lock_guard lock(m_state->mutex);
    return FindNewest(m_state->writes, path);
}

bool FileManager::AddStream(File* file) {
    std::lock_guard lock(m_state->mutex);
    if (!m_state->worker.Start() || m_state->streams.Add(file) == Array<File*>::kNone) return false;
    m_state->WakeWorker();
    return true;
}

void FileManager::RemoveStream(File* file) {
    {
        std::lock_guard lock(m_state->mutex);
        m_state->streams.Remove(file);
    }
    std::lock_guard lock(file->m_streamMutex);
}

void FileManager::WakeWorker() {
    std::lock_guard lock(m_state->mutex);
    m_state->WakeWorker();
}

FileManager::ReadyFlag& FileManager::ReadyFlag::operator=(bool ready) {
    m_ready = ready;
    // From here on the record may be gone.
    FileManager* manager = ready ? GetInstance() : nullptr;
    if (manager) manager->WakeWorker();
    return *this;
}

}  // namespace Corvane::EngineCore
