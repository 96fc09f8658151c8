#pragma once

#include <cstdint>
#include <functional>

namespace Corvane::ClientCore {

/// A way to the web that the program around the player has itself; see `HTTPClient::SetHostTransport`. The
/// client calls it in its frames. A channel is a small number that has one request at a time.
///
/// Redirects are answers like others: the client must know who answers in the end, and asks there itself.
struct HTTPHostTransport {
    /// What has come since the last call. The program keeps it until the next one.
    struct Progress {
        /// All lines before the body, from "HTTP/1.1 200 OK" on. An answer without them is a good one.
        const char* head = nullptr;
        const char* data = nullptr;
        uint32_t size = 0;
        /// Of the whole body, when the head doesn't tell it. 0 while unknown.
        uint32_t totalSize = 0;
        /// Of what is posted, how much has left so far. A request fails when nothing moves for long.
        uint32_t sentSize = 0;
    };

    /// Begin a request, or answer false. The fields are lines such as "Referer: localhost". All that the
    /// program is given stays until the channel's `cancel`.
    std::function<bool(int channel, const char* url, const char* fields)> get;
    /// `isFile` for a form that holds a file.
    std::function<bool(int channel, const char* url, const char* data, uint32_t size, bool isFile,
                       const char* fields)>
        post;
    /// Answers false when nothing more will come.
    std::function<bool(int channel, Progress& progress)> progress;
    /// The channel's request has ended, or nobody wants it any more. May be missing.
    std::function<void(int channel)> cancel;
    /// Whether the fields' lines end with a line feed alone.
    bool lineFeedMode = false;
};

}  // namespace Corvane::ClientCore
