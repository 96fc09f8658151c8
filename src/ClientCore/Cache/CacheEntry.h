#pragma once

#include <algorithm>
#include <memory>
#include <utility>

#include "ClientCore/Cache/CacheDownload.h"
#include "ClientCore/Network/HTTP/HTTPRequest.h"

namespace Corvane::ClientCore {

/// A file of the cache that somebody has asked for.
struct CacheEntry {
    /// As scripts see it: one of these, or a number from 0 to 1 while it is on its way.
    using Status = float;
    static constexpr Status kFailed = -2, kMissing = -1, kComplete = 1;

    struct Content {
        Status status = kMissing;
        /// One of the game's own files, which is used where it lies and has no header.
        bool isLocal = false;
        /// Empty for a temporary file, which lies in `data`.
        EngineCore::String path;
        EngineCore::Buffer data;
        /// Why it has failed.
        MessageTable::Message fault = MessageTable::kDownloadFailed;
        /// While it is on its way.
        std::shared_ptr<HTTPRequest> download;
        std::shared_ptr<CacheDownload> part;

        Status GetProgress() const {
            return download ? GetShare(download->GetReceivedSize(), download->GetTotalSize()) : status;
        }
    };

    CacheEntry() = default;
    CacheEntry(const CacheEntry&) = delete;
    CacheEntry& operator=(const CacheEntry&) = delete;
    ~CacheEntry() {
        if (content.download) content.download->Cancel();
        ForgetUpload();
    }

    /// What has been sent arrives. Only its status is no more.
    void ForgetUpload() {
        if (upload) std::exchange(upload, nullptr)->SetCallback(nullptr);
    }

    Status GetSendProgress() const {
        return upload ? GetShare(upload->GetSentSize(), upload->GetSendSize()) : sendStatus;
    }

    EngineCore::String name;
    bool isPack = false;
    /// Known by its address alone. Such a pack may hold a game.
    bool isInstalled = false;
    /// Whether the running game has the pack.
    bool isInGame = false;
    Content content;

    Status sendStatus = kMissing;
    std::shared_ptr<HTTPRequest> upload;

private:
    /// Only the end of a transfer tells that it is complete.
    static Status GetShare(uint32_t size, uint32_t total) {
        return total ? std::min(float(size) / float(total), 0.99f) : 0;
    }
};

}  // namespace Corvane::ClientCore
