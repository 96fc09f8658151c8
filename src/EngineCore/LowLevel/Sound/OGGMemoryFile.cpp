#include "EngineCore/LowLevel/Sound/OGGMemoryFile.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

namespace Corvane::EngineCore {

bool OGGMemoryFile::Open(const void* data, uint32_t size) {
    Close();
    m_data = static_cast<const char*>(data);
    m_size = size;
    m_cursor = 0;
    return m_isOpen = ov_open_callbacks(this, &m_file, nullptr, 0, {ReadBytes, Seek, nullptr, Tell}) == 0;
}

void OGGMemoryFile::Close() {
    if (std::exchange(m_isOpen, false)) ov_clear(&m_file);
}

uint64_t OGGMemoryFile::GetDecodedSize() {
    const ogg_int64_t length = std::clamp<ogg_int64_t>(ov_pcm_total(&m_file, -1), 0, UINT32_MAX);
    return uint64_t(length) * GetChannelCount() * sizeof(int16_t);
}

uint32_t OGGMemoryFile::Read(void* samples, uint32_t size) {
    long read;
    int section;
    // The decoder goes on behind a gap.
    do read = ov_read(&m_file, static_cast<char*>(samples), int(size), 0, 2, 1, &section);
    while (read == OV_HOLE);
    if (read < 0) Close();
    return uint32_t(std::max(read, 0L));
}

float OGGMemoryFile::GetProgress() {
    const ogg_int64_t length = ov_pcm_total(&m_file, -1);
    return length > 0 ? float(ov_pcm_tell(&m_file)) / float(length) : 0;
}

bool OGGMemoryFile::SetProgress(float progress) {
    const ogg_int64_t length = ov_pcm_total(&m_file, -1);
    if (length >= 0 && ov_pcm_seek(&m_file, ogg_int64_t(double(progress) * double(length))) == 0) return true;
    Close();
    return false;
}

size_t OGGMemoryFile::ReadBytes(void* to, size_t size, size_t count, void* self) {
    auto* file = static_cast<OGGMemoryFile*>(self);
    const size_t bytes = std::min(size * count, size_t(file->m_size - file->m_cursor));
    std::memcpy(to, file->m_data + file->m_cursor, bytes);
    file->m_cursor += int64_t(bytes);
    return bytes;
}

int OGGMemoryFile::Seek(void* self, ogg_int64_t offset, int origin) {
    auto* file = static_cast<OGGMemoryFile*>(self);
    const int64_t from = origin == SEEK_SET ? 0 : origin == SEEK_CUR ? file->m_cursor : file->m_size;
    file->m_cursor = std::clamp(from + int64_t(offset), int64_t(0), file->m_size);
    return 0;
}

long OGGMemoryFile::Tell(void* self) {
    return long(static_cast<OGGMemoryFile*>(self)->m_cursor);
}

}  // namespace Corvane::EngineCore
