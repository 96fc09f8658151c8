#include "ClientCore/Cache/CacheManager.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cstring>
#include <utility>

#include "ClientCore/Cache/CacheFileHeader.h"
#include "ClientCore/Cache/GameFiles.h"
#include "ClientCore/Engine/SystemInfo.h"
#include "ClientCore/Network/HTTP/HTTPClient.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Sha1.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

/// Whether the player that wrote this part of a file has ended without removing it.
bool IsAbandoned(const String& path) {
    const int file = open(path.GetText(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return false;
    const bool isUnlocked = flock(file, LOCK_EX | LOCK_NB) == 0;
    close(file);
    return isUnlocked;
}

}  // namespace

CacheManager::CacheManager(NetworkManager& network)
    : m_network(network), m_folder(EngineServices::GetInstance()->GetWorkPath() + "Cache/") {
    EngineServices::HostServices& services = EngineServices::GetInstance()->GetHostServices();
    // Any file may be read while it arrives, not only streamed ones.
    services.addCacheFile = [this](const String& name, const String& url, const String& postData,
                                   bool /*stream*/) { AddFile(name, url, postData); };
    services.deleteCacheFile = [this](const String& name) { return RemoveFile(name); };
    services.pauseCacheFileReceive = [this](const String& name) { SetPaused(name, true); };
    services.resumeCacheFileReceive = [this](const String& name) { SetPaused(name, false); };
    services.getCacheFileStatus = [this](const String& name) { return GetFileStatus(name); };
    services.getCacheFileSendStatus = [this](const String& name) { return GetEntry(name).GetSendProgress(); };
    services.createCacheFile = [this](const String& name, const Buffer& data) {
        return CreateFile(name, data);
    };
    services.sendCacheFile = [this](const String& name, const String& url) { return SendFile(name, url); };
    services.clearCache = [this] { Clear(); };
    File::SetOpenCacheFileCallback(OpenFile, this);
}

CacheManager::~CacheManager() {
    File::SetOpenCacheFileCallback(nullptr, nullptr);
    EngineServices::HostServices& services = EngineServices::GetInstance()->GetHostServices();
    services.addCacheFile = nullptr;
    services.deleteCacheFile = nullptr;
    services.pauseCacheFileReceive = nullptr;
    services.resumeCacheFileReceive = nullptr;
    services.getCacheFileStatus = nullptr;
    services.getCacheFileSendStatus = nullptr;
    services.createCacheFile = nullptr;
    services.sendCacheFile = nullptr;
    services.clearCache = nullptr;
    if (m_clearsOnQuit) CleanCache(true);
}

void CacheManager::InitGame(const String& key, const String& address) {
    if (m_clearsOnQuit && !m_gameKey.IsEmpty()) CleanCache(true);
    ForgetEntries();
    m_gameKey = key;
    // Nobody can choose an address with the same hash.
    m_prefix = address.IsEmpty() ? String() : Sha1::Compute(address) + "-";
}

void CacheManager::CleanCache(bool all) {
    DeleteFiles("", all);
}

void CacheManager::DeleteFiles(const String& prefix, bool all) const {
    Array<String> names;
    FileUtils::FindFiles(m_folder + "*", names);
    for (const String& name : names) {
        if (!name.BeginsBy(prefix)) continue;
        const String path = m_folder + name;
        const CacheFileHeader header(path);
        const bool isOld = header.kind == CacheFileHeader::kWebFile ? header.IsTooOld() : !header.kind;
        if (name.EndsBy(".part") ? IsAbandoned(path) : all || isOld) FileUtils::DeleteFile(path);
    }
}

uint64_t CacheManager::GetCurrentCacheSize() const {
    Array<String> names;
    FileUtils::FindFiles(m_folder + "*", names);
    uint64_t total = 0;
    for (const String& name : names) {
        uint32_t size;
        if (FileUtils::GetFileSize(m_folder + name, size)) total += size;
    }
    return total;
}

void CacheManager::Clear() {
    ForgetEntries();
    DeleteFiles(m_prefix, true);
}

void CacheManager::ForgetEntries() {
    const std::lock_guard lock(m_mutex);
    m_entries.RemoveAll(true);
}

String CacheManager::GetPath(const String& name) const {
    // Packs are read from the disk.
    const bool isTemporary = name.BeginsBy("temp/") && !name.EndsBy(".qmk");
    return isTemporary ? String() : m_folder + m_prefix + SystemInfo::ComputeKeyFileName(name);
}

CacheEntry& CacheManager::GetEntry(const String& name, bool isPack) {
    if (const EntryPtr* known = m_entries.Get(name)) return **known;
    const auto entry = std::make_shared<CacheEntry>();
    entry->name = name;
    entry->content.path = GetPath(name);
    entry->isInstalled = name.Contains("://");
    entry->isPack = isPack || name.EndsBy(".qmk");
    if (HasCopy(*entry)) entry->content.status = CacheEntry::kComplete;
    const std::lock_guard lock(m_mutex);
    m_entries.Add(name, entry);
    return *entry;
}

bool CacheManager::HasCopy(const CacheEntry& entry) const {
    const String& path = entry.content.path;
    const CacheFileHeader header(path);
    // Under an address there is only what came from there.
    if (header.kind == CacheFileHeader::kGameFile) return !entry.isInstalled;
    if (m_validates || !header.HasName(entry.name)) return false;
    if (entry.isPack && !PakFile::IsValid(path, header.size)) return false;
    CacheFileHeader::Renew(path);
    return true;
}

uint32_t CacheManager::GetHeaderSize(const CacheEntry::Content& content) {
    // Another player may have put a newer file there.
    return content.isLocal ? 0 : CacheFileHeader(content.path).size;
}

String CacheManager::GetCacheFileSite(const String& name) {
    const String asked = HTTPClient::GetSite(name);
    const String site = CacheFileHeader(GetEntry(name).content.path).site;
    // Earlier players didn't note it.
    return site.IsEmpty() || site == CacheFileHeader::ShortenSite(asked) ? asked : site;
}

bool CacheManager::Read(const CacheEntry::Content& content, Buffer& data) {
    if (content.path.IsEmpty()) {
        data = content.data;
        return true;
    }
    const uint32_t start = GetHeaderSize(content);
    // Without a header it has been damaged since.
    return (start > 0 || content.isLocal) && FileUtils::LoadFileBuffer(content.path, data, start);
}

// Requests.

void CacheManager::RequestPack(const String& url) {
    Request(GetEntry(url, true), url, String());
}

void CacheManager::AddFile(const String& name, const String& url, const String& postData) {
    if (url.IsEmpty()) return;
    const String address = m_network.BuildValidUrl(url);
    const bool isInstalled = name.IsEmpty();
    CacheEntry& entry = GetEntry(isInstalled ? address : name, isInstalled);
    entry.isInstalled |= isInstalled;
    entry.isPack |= isInstalled;
    Request(entry, address, postData);
}

void CacheManager::Request(CacheEntry& entry, const String& url, const String& postData) {
    // Packs don't change while a game may use them.
    const HTTPRequest* download = entry.content.download.get();
    const bool isInUse = entry.isPack && entry.content.status == CacheEntry::kComplete;
    const bool isOnItsWay = download && download->GetURL() == url && postData.IsEmpty();
    if (isInUse || isOnItsWay) return;
    if (HTTPClient::IsWebAddress(url))
        Download(entry, url, postData);
    else
        UseGameFile(entry, url);
}

void CacheManager::UseGameFile(CacheEntry& entry, const String& uri) {
    const Game* game = EngineServices::GetInstance()->GetCurrentGame();
    CacheEntry::Content content;
    content.path = game ? GameFiles::Find(*game, uri) : String();
    content.isLocal = true;
    if (FileUtils::FileExists(content.path)) content.status = CacheEntry::kComplete;
    if (GetPath(entry.name).IsEmpty()) {
        Read(content, content.data);
        content.path.Empty();
    }
    SetContent(entry, std::move(content));
}

void CacheManager::Download(CacheEntry& entry, const String& url, const String& postData) {
    Buffer form;
    form.AddData(postData.GetLength(), postData.GetText());
    const bool isPost = !postData.IsEmpty();
    const std::shared_ptr<HTTPRequest> request =
        isPost ? HTTPRequest::CreateDataPostRequest(url, form) : HTTPRequest::CreateGetRequest(url);
    CacheEntry::Content content;
    content.path = GetPath(entry.name);
    content.download = request;

    bool hasCopy = false;
    if (!content.path.IsEmpty()) {
        FileUtils::CreateDirectory(m_folder);
        // The answer to a form is not what the address gives to others.
        const String source = CacheFileHeader::GetSource(entry.name, isPost ? String() : url);
        const CacheFileHeader copy(content.path);
        hasCopy = !isPost && copy.kind == CacheFileHeader::kWebFile && copy.source == source;
        if (hasCopy && !copy.eTag.IsEmpty()) request->AddField("If-None-Match", copy.eTag);
        if (hasCopy && !copy.lastModified.IsEmpty())
            request->AddField("If-Modified-Since", copy.lastModified);
        content.part = std::make_shared<CacheDownload>(content.path, source, entry.isPack);
        request->SetConsumer(content.part);
    }
    request->SetCallback([this, &entry, hasCopy](HTTPRequest& ended) { EndDownload(entry, ended, hasCopy); });
    SetContent(entry, std::move(content));
    m_network.GetHTTPClient()->Send(request);
}

void CacheManager::EndDownload(CacheEntry& entry, HTTPRequest& request, bool hasCopy) {
    const uint32_t answer = request.GetResponse().status;
    bool isThere = request.GetState() == HTTPRequest::kSucceeded;
    // The server says that nothing has changed, but the copy is damaged.
    if (answer == 304 && !isThere && hasCopy && FileUtils::DeleteFile(entry.content.path))
        return Download(entry, request.GetURL(), String());
    // A server in trouble, or out of reach, doesn't make the copy worse. One that has or gives it no more
    // does.
    const bool isRefused = answer == 401 || answer == 403 || request.GetFault() == MessageTable::kNotOnServer;
    if (!isThere && hasCopy && !isRefused && (!entry.isPack || entry.content.part->HasCopy())) {
        isThere = true;
        Log::MessageF(Log::kTransfer, "%s is used as it came the last time",
                      HTTPClient::GetPublicPart(request.GetURL()).GetText());
    }
    if (isThere && hasCopy) CacheFileHeader::Renew(entry.content.path);

    CacheEntry::Content content;
    content.path = entry.content.path;
    content.data.Swap(request.GetBody());
    content.status = isThere ? CacheEntry::kComplete : CacheEntry::kFailed;
    content.fault = request.GetFault();
    SetContent(entry, std::move(content));
}

void CacheManager::SetContent(CacheEntry& entry, CacheEntry::Content&& content) {
    // It may be the last to hold a large file, which nobody need wait for.
    CacheEntry::Content old;
    {
        const std::lock_guard lock(m_mutex);
        old = std::exchange(entry.content, std::move(content));
        entry.isInGame = false;
    }
    if (old.download) old.download->Cancel();
}

void CacheManager::SetPaused(const String& name, bool paused) {
    const CacheEntry::Content& content = GetEntry(name).content;
    if (content.download) content.download->SetPaused(paused);
}

float CacheManager::GetFileStatus(const String& name) {
    if (name.IsEmpty()) return CacheEntry::kMissing;
    CacheEntry* entry = &GetEntry(name);
    // It may have been installed by an address that continues the game's.
    const bool isMissing = entry->content.GetProgress() == CacheEntry::kMissing;
    if (isMissing && entry->isPack) entry = &GetEntry(m_network.BuildValidUrl(name), true);
    const bool isComplete = entry->content.status == CacheEntry::kComplete;
    if (isComplete && entry->isPack && !std::exchange(entry->isInGame, true) && !OpenPack(*entry)) {
        const std::lock_guard lock(m_mutex);
        entry->content.status = CacheEntry::kFailed;
    }
    return entry->content.GetProgress();
}

bool CacheManager::OpenPack(const CacheEntry& entry) const {
    constexpr const char* kExtension = "gam";
    const String name = HTTPClient::GetPublicPart(entry.name);
    const auto tell = [&](const char* text) { Log::MessageF(Log::kTransfer, text, name.GetText()); };
    auto pack = std::make_unique<PakFile>();
    String game;
    if (!pack->LoadPakFile(entry.content.path, game, kExtension, GetHeaderSize(entry.content))) {
        tell("Packfile : %s failed to load from cache");
        return false;
    }
    if (!game.IsEmpty()) {
        // A loader launches it later, and goes on with its own files until then.
        if (m_gameKey.IsEmpty()) return true;
        if (!entry.isInstalled) {
            tell("Packfile failed : %s contains a Game.");
            return false;
        }
    }
    tell("Packfile : %s loaded from cache");
    pack->SetName(name.EndsBy(".qmk") ? name.Left(name.GetLength() - 4) : name);
    FileManager::GetInstance()->AddPakFile(pack.release());
    return true;
}

bool CacheManager::RemoveFile(const String& name) {
    const bool isThere = GetEntry(name).content.GetProgress() >= 0;
    // Not one of the game's own files, but a copy that had the name before it.
    const String path = GetPath(name);
    if (!path.IsEmpty()) FileUtils::DeleteFile(path);
    const std::lock_guard lock(m_mutex);
    m_entries.Remove(name);
    return isThere;
}

bool CacheManager::CreateFile(const String& name, const Buffer& data) {
    CacheEntry::Content content;
    content.status = CacheEntry::kComplete;
    content.path = GetPath(name);
    if (content.path.IsEmpty()) {
        content.data = data;
    } else {
        Buffer file;
        // Under an address there is only what came from there.
        const bool isSaved =
            !name.Contains("://") &&
            file.AddData(sizeof(CacheFileHeader::kGameFileTag) - 1, CacheFileHeader::kGameFileTag) &&
            file.AddData(data.GetSize(), data.GetData()) && FileUtils::SaveFileBuffer(content.path, file);
        if (!isSaved) return false;
    }
    SetContent(GetEntry(name), std::move(content));
    return true;
}

// Uploads.

bool CacheManager::SendFile(const String& name, const String& url) {
    CacheEntry& entry = GetEntry(name);
    Buffer data;
    if (entry.content.status != CacheEntry::kComplete || !Read(entry.content, data)) return false;
    const bool isTemporary = entry.content.path.IsEmpty();
    if (url.BeginsBy("file://")) {
        // A copy of what came from the web is nothing that the game has made for its user.
        const bool isOwn =
            isTemporary || CacheFileHeader(entry.content.path).kind == CacheFileHeader::kGameFile;
        const Game* game = EngineServices::GetInstance()->GetCurrentGame();
        const bool isExported = isOwn && game && GameFiles::Export(*game, url, data);
        entry.ForgetUpload();
        entry.sendStatus = isExported ? CacheEntry::kComplete : CacheEntry::kFailed;
        return isExported;
    }

    HTTPClient& client = *m_network.GetHTTPClient();
    if (client.GetUploadSize() > kMostUploadBytes) return false;
    const String address = m_network.BuildValidUrl(url);
    entry.ForgetUpload();
    if (isTemporary) {
        entry.upload = HTTPRequest::CreateDataPostRequest(address);
        entry.upload->AddPostValue("QMContent", data);
    } else {
        String folder, file = name;
        name.SplitAfterLastSlash(folder, file);
        entry.upload = HTTPRequest::CreateFilePostRequest(address, data, file);
    }
    entry.upload->SetCallback([&entry](HTTPRequest& request) {
        const bool hasSucceeded = request.GetState() == HTTPRequest::kSucceeded;
        entry.sendStatus = hasSucceeded ? CacheEntry::kComplete : CacheEntry::kFailed;
        entry.upload = nullptr;
    });
    entry.upload->SetLane(HTTPRequest::kUploads);
    client.Send(entry.upload);
    return true;
}

// The hook.

const CacheEntry* CacheManager::FindEntry(const String& path) const {
    // Folders may stand before the name, such as that of another pack.
    for (const char* name = FileUtils::GetPlainName(path.GetText()); name;) {
        if (const EntryPtr* entry = m_entries.Get(ConstString(name))) return entry->get();
        name = std::strchr(name, '/');
        if (name) ++name;
    }
    return nullptr;
}

bool CacheManager::OpenFile(String& path, Buffer* data, float* progress, uint32_t& offset, uint32_t& size,
                            void* owner) {
    auto& cache = *static_cast<CacheManager*>(owner);
    const std::lock_guard lock(cache.m_mutex);
    const CacheEntry* entry = cache.FindEntry(path);
    if (!entry) return false;
    const CacheEntry::Content& content = entry->content;
    const float share = content.GetProgress();
    const bool isWhole = content.status == CacheEntry::kComplete;
    const bool isWanted = share >= *progress;
    // A stream would get what lies in memory again and again.
    if (!isWanted || (content.path.IsEmpty() && *progress < 1)) return false;
    *progress = share;
    if (content.path.IsEmpty()) {
        *data = content.data;
        return true;
    }

    const uint32_t start = isWhole ? GetHeaderSize(content) : content.part->GetHeaderSize();
    // Its first bytes haven't come yet, or it has been deleted.
    if (start == 0 && !content.isLocal) return !isWhole;
    path = isWhole ? content.path : content.part->GetPartPath();
    if (offset == 0) offset = start;
    if (!isWhole) size = content.download->GetTotalSize();
    return true;
}

}  // namespace Corvane::ClientCore
