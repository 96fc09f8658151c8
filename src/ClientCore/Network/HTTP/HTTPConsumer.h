#pragma once

#include "ClientCore/Network/HTTP/HTTPResponse.h"

namespace Corvane::ClientCore {

/// Takes what a server answers, while it arrives. The network's thread calls it, in the order of the
/// functions; other requests wait meanwhile. It gets successful answers only, and redirects are followed
/// before.
class HTTPConsumer {
public:
    enum Answer : uint8_t {
        kContinue,
        kDone,  ///< The rest isn't needed; the request has succeeded.
        kFail,
    };

    virtual ~HTTPConsumer() = default;

    /// The body's bytes come next, from `offset` on. That is where a request stood that was paused or that
    /// asked for the rest of a file, or 0: then all that came before is void, since the server has a newer
    /// file or gives no parts. A status of 304 says that the file is the one that the request's conditions
    /// name.
    virtual Answer Begin(const HTTPResponse& /*response*/, uint32_t /*offset*/) { return kContinue; }
    virtual Answer Write(const uint8_t* data, uint32_t size) = 0;
    /// The last call, also for a request that fails before `Begin`. `isComplete`: all has come, or `kDone`
    /// was answered. False makes the request fail, for example when the disk is full.
    virtual bool End(bool isComplete) { return isComplete; }
    /// From another thread, at any time: nobody waits for the rest, so a long end may be cut short.
    virtual void Cancel() {}
};

}  // namespace Corvane::ClientCore
