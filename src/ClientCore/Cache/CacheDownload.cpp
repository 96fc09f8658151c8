#include "ClientCore/Cache/CacheDownload.h"

#include "ClientCore/Cache/CacheFileHeader.h"
#include "EngineCore/LowLevel/Core/PakFile.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

CacheDownload::CacheDownload(const String& path, const String& source, bool isPack)
    : HTTPFile(path,
               [this, source](const HTTPResponse& response) {
                   Buffer header = CacheFileHeader(source, response).Encode();
                   m_headerSize = header.GetSize();
                   return header;
               }),
      m_cachePath(path),
      m_isPack(isPack) {}

HTTPConsumer::Answer CacheDownload::Begin(const HTTPResponse& response, uint32_t offset) {
    if (response.status == 304) {
        // What came of a newer file, which the server has no more, goes.
        m_headerSize = 0;
        // The server only knows that the old one was whole when it came.
        if (m_isPack && !IsCopyWhole()) return kFail;
    }
    return HTTPFile::Begin(response, offset);
}

bool CacheDownload::End(bool isComplete) {
    // A network that wants a login first answers with a page of its own.
    const bool isDamaged = isComplete && m_isPack && m_headerSize > 0 &&
                           !PakFile::IsValid(GetPartPath(), m_headerSize, m_isCancelled);
    const bool isSaved = HTTPFile::End(isComplete && !isDamaged);
    m_hasCopy = !isSaved && m_isPack && IsCopyWhole();
    return isSaved;
}

bool CacheDownload::IsCopyWhole() const {
    return PakFile::IsValid(m_cachePath, CacheFileHeader(m_cachePath).size, m_isCancelled);
}

}  // namespace Corvane::ClientCore
