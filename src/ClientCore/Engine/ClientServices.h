#pragma once

#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::ClientCore {

class GameManager;
class HTTPClient;

/// The client's way to servers, as the client engine drives it.
class NetworkService {
public:
    using Creator = NetworkService* (*)(GameManager* gameManager);

    virtual ~NetworkService() = default;

    virtual void RunOneFrame() = 0;
    virtual void SetClientType(int type) = 0;
    virtual void SetMaxDownloadChannels(uint32_t count) = 0;
    /// Relative addresses continue that of the first pack, if it comes from the web.
    virtual void SetHTTPRootURL(const EngineCore::String& url) = 0;
    virtual EngineCore::String BuildValidUrl(const EngineCore::String& url) = 0;
    /// Asks for a game's servers and for its user's environment. The kernel's network status is pending until
    /// the answer has come.
    virtual void RequestEnvironment(const EngineCore::String& url) = 0;
    /// For requests of one's own.
    virtual HTTPClient* GetHTTPClient() = 0;
};

/// The download cache, as the client engine uses it for packs. Files are known by their addresses.
class CacheService {
public:
    using Creator = CacheService* (*)(NetworkService* network);

    virtual ~CacheService() = default;

    /// A pack begins to run. The key is its name, and empty for the one that the player starts with, which
    /// may be a loader: it doesn't get the games that it installs among its own packs.
    virtual void InitGame(const EngineCore::String& key) = 0;
    virtual void SetClearCacheOnQuit(bool clear) = 0;
    virtual void UseW3CValidation(bool validate) = 0;
    /// Deletes what is old, or all.
    virtual void CleanCache(bool all) = 0;

    virtual void RequestPack(const EngineCore::String& url) = 0;
    /// 1 when the file is there, below 0 when it can't be had.
    virtual float GetCacheFileProgress(const EngineCore::String& url) = 0;
    virtual EngineCore::String GetCacheFileLocalPath(const EngineCore::String& url) = 0;
    /// Where in the local file the pack begins.
    virtual uint32_t GetCacheFileHeaderSize(const EngineCore::String& url) = 0;
};

}  // namespace Corvane::ClientCore
