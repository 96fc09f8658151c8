#pragma once

#include <memory>
#include <type_traits>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Core/String.h"
#include "EngineCore/LowLevel/Core/Thread.h"

namespace Corvane::EngineCore {

class FileManager;
class PakFile;
struct Vector2;
struct Vector3;
struct Vector4;
struct Quaternion;
struct GFXColor;
struct Wave;

/// Values whose bytes in files are those in memory.
template <typename T>
concept StoredAsIs = std::is_arithmetic_v<T> || std::is_enum_v<T> || std::is_same_v<T, Vector2> ||
    std::is_same_v<T, Vector3> || std::is_same_v<T, Vector4> || std::is_same_v<T, Quaternion> ||
    std::is_same_v<T, GFXColor> || std::is_same_v<T, Wave>;

/// A whole file in memory, read or written in binary (little-endian) or as text.
///
/// A read past the end of the file or of the innermost open section gives zeros or empty texts and sets
/// `HasOverrun`, so that a reader may check once at its end; the first such read of a binary file is logged.
/// Counts that size an allocation are checked first, with `CanHold`.
///
/// Any thread may have files. Each file belongs to one thread.
class File {
public:
    // The cache's hooks run on the thread that opens or closes the file, and for more of a streamed file on
    // the file manager's: maybe on several at once. A hook may open and close other files, and replace
    // itself.

    /// May replace the path by that of a local copy, and tells from where on to read it.
    using OpenCacheFileCallback = bool (*)(String& path, Buffer* data, float* progress, uint32_t& offset,
                                           uint32_t& size, void* owner);
    using CloseCacheFileCallback = bool (*)(const String& path, void* owner);

    File() = default;
    File(const File&) = delete;
    File& operator=(const File&) = delete;
    /// Only `Close` writes: a file whose saving gave up halfway leaves the old one as it was.
    ~File() { Reset(); }

    /// Looks for the path in the read-ahead data, the packs, the cache hook and the disk, in this order.
    /// Texts end at the separators; without separators a text goes up to the file's end. Of a streamed file
    /// only the beginning may be there; the rest follows as its reader removes bytes from the stream's front.
    bool OpenForLoad(const String& path, bool binary = true, const char* separators = " ",
                     bool streamed = false);
    /// Nothing touches the disk before `Close`.
    bool OpenForSave(const String& path, bool binary = true, uint32_t reserve = 0);
    /// False when a file opened for saving could not be written; the old file then stands as it was. So does
    /// one that the editor couldn't read whole.
    bool Close();
    bool IsOpen() const { return m_mode != Mode::kClosed; }

    const String& GetPath() const { return m_path; }
    uint32_t GetSize() const { return m_data.GetSize(); }
    /// The size of the whole file, of which a streamed one holds a part.
    uint32_t GetTotalSize() const { return m_totalSize; }
    uint32_t GetPosition() const { return m_position; }
    /// For reading; writes always append.
    void SetPosition(uint32_t position) { m_position = std::min(position, m_data.GetSize()); }
    /// Bytes up to the end of the innermost open section, or of the file.
    uint32_t GetBytesLeft() const;
    /// Whether `count` elements of at least `elementSize` bytes can still follow.
    bool CanHold(uint32_t count, uint32_t elementSize) const;
    bool HasOverrun() const { return m_overrun; }
    /// For a reader that keeps what it couldn't read: nothing is lost when the file is written again.
    void ForgetOverrun() { m_overrun = false; }

    /// The content. While the file is streamed, the stream is locked for every look at it.
    Buffer& GetStream() { return m_data; }
    void LockStream(bool lock);
    bool IsStreaming() const { return m_streaming; }
    /// Whether it comes from further away than the disk.
    bool IsDownloading() const { return m_streaming && m_fromCacheHook; }

    /// A section is a 32-bit byte count and its content; a reader leaves at its end, whatever it took.
    bool BeginWriteSection();
    void EndWriteSection();
    bool BeginReadSection();
    void EndReadSection();
    uint32_t GetCurrentSectionSize() const;

    /// False when the elements are not all there; the rest is then zero.
    bool ReadBuffer(void* data, uint32_t elementSize, uint32_t count);
    bool WriteBuffer(const void* data, uint32_t elementSize, uint32_t count);
    /// A 32-bit size and zlib data.
    bool ReadCompressedBuffer(void* data, uint32_t size);
    bool WriteCompressedBuffer(const void* data, uint32_t size);

    template <StoredAsIs T>
    File& operator<<(const T& value) {
        WriteBuffer(&value, sizeof(T), 1);
        return *this;
    }
    template <StoredAsIs T>
    File& operator>>(T& value) {
        ReadBuffer(&value, sizeof(T), 1);
        return *this;
    }
    File& operator>>(bool& value);
    /// As text, the characters alone are written.
    File& operator<<(const String& text);
    File& operator<<(const char* text) { return *this << String(text); }
    File& operator>>(String& text);

    /// Whether a pack, the disk or the cache has the path.
    static bool Exists(const String& path);
    /// The CRC-32 that an open pack stores for the path; 0 when none holds it.
    static uint32_t GetCRC(const String& path);
    /// One hook in the process; null removes it. When this returns, no other thread is inside the old one.
    static void SetOpenCacheFileCallback(OpenCacheFileCallback callback, void* owner);
    static void SetCloseCacheFileCallback(CloseCacheFileCallback callback, void* owner);

private:
    friend class FileManager;

    enum class Mode : uint8_t { kClosed, kLoad, kSave };
    struct Section {
        uint32_t start;
        uint32_t size;
    };

    void Reset();
    bool OpenStream(FileManager& manager);
    bool OpenPackedStream(FileManager& manager);
    bool ReadWhole(const FileManager* manager);
    /// Reads from `offset` to the end of the file that lies on disk under the path, or under it below the
    /// work path.
    static bool ReadLocalFile(const String& path, uint32_t offset, Buffer& content);
    bool CallOpenHook(float& progress);
    void ContinueLocalFile();
    enum class Refill : uint8_t { kNoRoom, kTaken, kNothingYet, kEnd };
    /// Takes what has come of the content, as far as there is room.
    Refill FillStream();
    void SetOverrun();

    Mode m_mode = Mode::kClosed;
    bool m_binary = true;
    bool m_overrun = false;
    String m_path;
    String m_separators;
    Buffer m_data;
    uint32_t m_position = 0;
    Array<Section> m_sections;

    std::atomic<bool> m_streaming = false;
    std::atomic<uint32_t> m_totalSize = 0;
    Thread::Mutex m_streamMutex;
    bool m_fromCacheHook = false;
    /// The pack or the file on disk that the content comes from, and the position up to which it was taken.
    std::shared_ptr<const PakFile> m_pack;
    String m_localPath;
    uint32_t m_localOffset = 0;
};

}  // namespace Corvane::EngineCore
