#pragma once

#include <mutex>

#include "ClientCore/Cache/CacheEntry.h"
#include "ClientCore/Network/NetworkManager.h"
#include "EngineCore/LowLevel/Core/HashTable.h"

namespace Corvane::ClientCore {

/// The download cache: the files that the running game has from the web or has made for itself, one file each
/// in the folder "Cache". It serves the scripts' requests, and the engine opens cached files by their names
/// like any others: movies while they arrive, the others when they are complete. Files outlast the game, and
/// servers are asked whether there are newer ones.
///
/// Everything is for the main thread; only the hook of `File` runs on others, too.
class CacheManager {
public:
    explicit CacheManager(NetworkManager& network);
    CacheManager(const CacheManager&) = delete;
    CacheManager& operator=(const CacheManager&) = delete;
    ~CacheManager();

    /// A pack begins to run. The key is its name, and empty for the one that the player starts with, which
    /// may be a loader: it doesn't get the games that it installs among its own packs.
    ///
    /// A game that nobody has installed here has its files for itself. Its address tells it from others, and
    /// is empty for all that are installed.
    void InitGame(const EngineCore::String& key, const EngineCore::String& address);
    void SetClearCacheOnQuit(bool clear) { m_clearsOnQuit = clear; }
    void UseW3CValidation(bool validate) { m_validates = validate; }
    /// Deletes what is old, or all.
    void CleanCache(bool all);
    /// Of all that lies on the disk, in bytes.
    uint64_t GetCurrentCacheSize() const;

    // Packs for the client engine. Files are known by their addresses.

    void RequestPack(const EngineCore::String& url);
    /// 1 when the file is there, below 0 when it can't be had.
    float GetCacheFileProgress(const EngineCore::String& name) {
        return GetEntry(name).content.GetProgress();
    }
    /// Why it can't be had.
    MessageTable::Message GetCacheFileFault(const EngineCore::String& name) {
        return GetEntry(name).content.fault;
    }
    EngineCore::String GetCacheFileLocalPath(const EngineCore::String& name) {
        return GetEntry(name).content.path;
    }
    /// Who has sent what lies under an address, which may be somebody else.
    EngineCore::String GetCacheFileSite(const EngineCore::String& name);
    /// Where in the local file the pack begins.
    uint32_t GetCacheFileHeaderSize(const EngineCore::String& name) {
        return GetHeaderSize(GetEntry(name).content);
    }

private:
    using EntryPtr = std::shared_ptr<CacheEntry>;

    /// With more to send, the game has to wait: it may send in every frame.
    static constexpr uint64_t kMostUploadBytes = 256 << 20;

    // The kernel's services.

    void AddFile(const EngineCore::String& name, const EngineCore::String& url,
                 const EngineCore::String& postData);
    bool RemoveFile(const EngineCore::String& name);
    void SetPaused(const EngineCore::String& name, bool paused);
    float GetFileStatus(const EngineCore::String& name);
    bool CreateFile(const EngineCore::String& name, const EngineCore::Buffer& data);
    bool SendFile(const EngineCore::String& name, const EngineCore::String& url);
    void Clear();

    /// The entry of that name. A new one looks for a copy from an earlier time.
    CacheEntry& GetEntry(const EngineCore::String& name, bool isPack = false);
    /// Whether there is a copy that may be used without asking its server.
    bool HasCopy(const CacheEntry& entry) const;
    void ForgetEntries();
    /// Of those whose names on the disk begin so, what is old, or all.
    void DeleteFiles(const EngineCore::String& prefix, bool all) const;
    /// Where the cache keeps a file of that name; empty for a temporary one, which lies in memory.
    EngineCore::String GetPath(const EngineCore::String& name) const;
    static uint32_t GetHeaderSize(const CacheEntry::Content& content);
    static bool Read(const CacheEntry::Content& content, EngineCore::Buffer& data);

    void Request(CacheEntry& entry, const EngineCore::String& url, const EngineCore::String& postData);
    void UseGameFile(CacheEntry& entry, const EngineCore::String& uri);
    void Download(CacheEntry& entry, const EngineCore::String& url, const EngineCore::String& postData);
    void EndDownload(CacheEntry& entry, HTTPRequest& request, bool hasCopy);
    void SetContent(CacheEntry& entry, CacheEntry::Content&& content);
    /// Hands a pack to the running game. False when it isn't one for it.
    bool OpenPack(const CacheEntry& entry) const;

    // For any thread.

    static bool OpenFile(EngineCore::String& path, EngineCore::Buffer* data, float* progress,
                         uint32_t& offset, uint32_t& size, void* cache);
    const CacheEntry* FindEntry(const EngineCore::String& path) const;

    NetworkManager& m_network;
    EngineCore::String m_folder;
    EngineCore::String m_gameKey;
    /// Stands before the names on the disk of what a game has for itself.
    EngineCore::String m_prefix;
    bool m_validates = true;
    bool m_clearsOnQuit = false;

    /// Held by the main thread while it changes the entries, and by the others while they look at them.
    std::mutex m_mutex;
    EngineCore::StringHashTable<EntryPtr> m_entries;
};

}  // namespace Corvane::ClientCore
