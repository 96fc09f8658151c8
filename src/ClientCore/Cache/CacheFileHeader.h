#pragma once

#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::ClientCore {

struct HTTPResponse;

/// What stands before a file's content in the cache. Of a file from the web it tells where that came from,
/// and how to ask the server whether there is a newer one:
///
///     "QMC2"   the day of the year on which it was last used (4 bytes)   the header's size (2 bytes)
///     source   Last-Modified   ETag   Content-Length   '\n'
///
/// Each text has its length in a byte before it. Behind the source and two line feeds stands the site. A file
/// that a game has made has only "SEC2".
struct CacheFileHeader {
    enum Kind : uint8_t { kNone, kWebFile, kGameFile };
    /// So many bytes tell all about a header.
    static constexpr uint32_t kMaxSize = 254;
    static constexpr char kGameFileTag[] = "SEC2";

    Kind kind = kNone;
    EngineCore::String source;
    /// Who has sent it, which an address may not tell: there are redirects.
    EngineCore::String site;
    EngineCore::String lastModified;
    EngineCore::String eTag;
    EngineCore::String contentLength;
    int day = 0;
    /// Where the content begins.
    uint32_t size = 0;

    CacheFileHeader() = default;
    CacheFileHeader(const EngineCore::String& source, const HTTPResponse& response);
    /// Of a file on disk. Its kind is `kNone` when the file is damaged or no cache file at all.
    explicit CacheFileHeader(const EngineCore::String& path);

    /// Of a file from the web, used today. Leaves out what has no room.
    EngineCore::Buffer Encode() const;

    /// The source of a file that was asked for by a name and an address, which may be the same. Two of them
    /// never have the same source, and it tells no secrets.
    static EngineCore::String GetSource(const EngineCore::String& name, const EngineCore::String& url);
    /// As the header has it.
    static EngineCore::String ShortenSite(const EngineCore::String& site);
    /// Whether the source has that name, whatever the address.
    bool HasName(const EngineCore::String& name) const;

    /// Whether the file hasn't been used for 30 days.
    bool IsTooOld() const;
    /// The file is in use today.
    static void Renew(const EngineCore::String& path);

private:
    bool Decode(const EngineCore::Buffer& head, uint32_t fileSize);
};

}  // namespace Corvane::ClientCore
