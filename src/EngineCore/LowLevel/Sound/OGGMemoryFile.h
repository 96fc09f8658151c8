#pragma once

#include <vorbis/vorbisfile.h>

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace Corvane::EngineCore {

/// Decodes an Ogg Vorbis file that lies in memory, and must stay there.
class OGGMemoryFile {
public:
    OGGMemoryFile() = default;
    OGGMemoryFile(const OGGMemoryFile&) = delete;
    OGGMemoryFile& operator=(const OGGMemoryFile&) = delete;
    ~OGGMemoryFile() { Close(); }

    /// Whether it looks like one.
    static bool IsOgg(const void* data, uint32_t size) {
        return size >= 4 && std::memcmp(data, "OggS", 4) == 0;
    }
    bool Open(const void* data, uint32_t size);
    /// Also after an error: the library refuses broken code books once, and would divide by zero at the next
    /// try.
    void Close();

    uint32_t GetChannelCount() const { return uint32_t(m_file.vi->channels); }
    uint32_t GetFrequency() const { return uint32_t(m_file.vi->rate); }
    /// Of all samples, in bytes; the file says so.
    uint64_t GetDecodedSize();
    /// Decodes at most `size` bytes of 16-bit samples, those of the channels side by side. Gives how many
    /// bytes there are; 0 at the end, and where the file is damaged beyond repair.
    uint32_t Read(void* samples, uint32_t size);
    bool Rewind() { return SetProgress(0); }
    /// From 0 to 1.
    float GetProgress();
    bool SetProgress(float progress);
    /// 0 when the file doesn't say it.
    float GetLengthInSeconds() { return float(std::max(ov_time_total(&m_file, -1), 0.0)); }

private:
    static size_t ReadBytes(void* to, size_t size, size_t count, void* self);
    static int Seek(void* self, ogg_int64_t offset, int origin);
    static long Tell(void* self);

    const char* m_data = nullptr;
    int64_t m_size = 0;
    int64_t m_cursor = 0;
    bool m_isOpen = false;
    OggVorbis_File m_file;
};

}  // namespace Corvane::EngineCore
