#include "ClientCore/Network/HTTP/HTTPFile.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <utility>

#include "EngineCore/LowLevel/Core/FileManager.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

HTTPFile::HTTPFile(const String& path, Header header) : m_path(path), m_header(std::move(header)) {
    static std::atomic<uint32_t> s_count = 0;
    m_partPath.Format("%s.%d-%u.part", path.GetText(), int(getpid()), unsigned(++s_count));
}

HTTPConsumer::Answer HTTPFile::Begin(const HTTPResponse& response, uint32_t offset) {
    if (response.status == 304) {
        // The old file is as good as the server's, and better than a part of what was there in between.
        HTTPFile::End(false);
        return kDone;
    }
    if (m_file < 0) {
        // What a killed program of the same number may have left.
        unlink(m_partPath.GetText());
        m_file = open(m_partPath.GetText(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
        if (m_file < 0 || offset > 0 || flock(m_file, LOCK_EX | LOCK_NB) != 0) return kFail;
    }
    if (offset > 0) return kContinue;
    const Buffer header = m_header ? m_header(response) : Buffer();
    if (ftruncate(m_file, 0) != 0 || lseek(m_file, 0, SEEK_SET) != 0) return kFail;
    return Write(header.GetData(), header.GetSize());
}

HTTPConsumer::Answer HTTPFile::Write(const uint8_t* data, uint32_t size) {
    while (size > 0) {
        const ssize_t written = write(m_file, data, size);
        if (written < 0) return kFail;
        data += written;
        size -= uint32_t(written);
    }
    return kContinue;
}

bool HTTPFile::End(bool isComplete) {
    if (m_file < 0) return isComplete;
    const bool isSaved = isComplete && std::rename(m_partPath.GetText(), m_path.GetText()) == 0;
    if (!isSaved) unlink(m_partPath.GetText());
    close(std::exchange(m_file, -1));
    if (FileManager* manager = FileManager::GetInstance()) manager->InvalidateEntry(m_path);
    return isSaved;
}

}  // namespace Corvane::ClientCore
