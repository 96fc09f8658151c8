#pragma once

#include <atomic>

#include "ClientCore/Network/HTTP/HTTPFile.h"

namespace Corvane::ClientCore {

/// A file on its way from a server into the cache. A pack takes its place there only when all of it is whole.
class CacheDownload : public HTTPFile {
public:
    /// `source` is that of `CacheFileHeader`.
    CacheDownload(const EngineCore::String& path, const EngineCore::String& source, bool isPack);

    /// Where the content begins in the part, which may be read while it grows. 0 until there is one.
    uint32_t GetHeaderSize() const { return m_headerSize; }

    /// When a pack hasn't come, whether the old copy is whole.
    bool HasCopy() const { return m_hasCopy; }

    Answer Begin(const HTTPResponse& response, uint32_t offset) override;
    bool End(bool isComplete) override;
    void Cancel() override { m_isCancelled = true; }

private:
    bool IsCopyWhole() const;

    const EngineCore::String m_cachePath;
    const bool m_isPack;
    bool m_hasCopy = false;
    std::atomic<uint32_t> m_headerSize = 0;
    std::atomic<bool> m_isCancelled = false;
};

}  // namespace Corvane::ClientCore
