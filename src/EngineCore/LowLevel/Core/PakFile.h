#pragma once

#include <atomic>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/CommandBuffer.h"
#include "EngineCore/LowLevel/Core/String.h"
#include "EngineCore/LowLevel/Core/Thread.h"

namespace Corvane::EngineCore {

/// A pack opened for reading: many files in one, found by the CRC-32 of their names.
///
/// Names are paths below the packed folder, such as "Games/Sample.gam", and are looked up as they are
/// written. In front of them a path may have "file://", the engine's work path, "./", and the pack's name
/// with a slash.
///
/// The pack begins at any offset of the file on disk: a `Header`, the table, and the data of the files. The
/// table holds the pack's name and then, for each file, an `Entry` and the file's name, sorted by key. A text
/// is a 32-bit length that counts the terminating zero, the characters, and the zero. All values are
/// little-endian.
///
/// The table and each file are scrambled: XORed with the bytes of `kKey`, over and over. That hides texts
/// from a casual look, nothing more.
class PakFile {
public:
    PakFile();
    PakFile(const PakFile&) = delete;
    PakFile& operator=(const PakFile&) = delete;
    ~PakFile();

    /// Opens the pack that begins `offset` bytes into a file. `gameName` receives the name of an entry
    /// with the extension, or an empty text.
    bool LoadPakFile(const String& path, String& gameName, const String& extension, uint32_t offset = 0);
    /// Whether a complete pack begins `offset` bytes into the file, without damage. Reads all of it, unless
    /// another thread says meanwhile that nobody wants to know any more.
    static bool IsValid(const String& path, uint32_t offset = 0, const std::atomic<bool>& isUnwanted = false);

    const String& GetName() const { return m_name; }
    void SetName(const String& name) { m_name = name; }

    bool Contains(const String& entryName) const;
    /// The CRC-32 of the entry's content, 0 when the pack has no such entry.
    uint32_t GetCRC(const String& entryName) const;
    /// Reads an entry whole; false when it is absent or damaged. Any thread may call it.
    bool ReadEntry(const String& entryName, Buffer& content) const;
    /// The size of an entry that can also be read in pieces; 0 when it is absent or compressed.
    uint32_t GetPlainSize(const String& entryName) const;
    /// Reads up to `size` bytes of such an entry. False when there are none.
    bool ReadPiece(const String& entryName, uint32_t offset, uint32_t size, Buffer& piece) const;

private:
    friend class PakFileWriter;

    struct Header {
        char magic[4];      ///< `kMagic`
        uint32_t version;   ///< `kVersion`
        uint32_t tableCrc;  ///< CRC-32 of the table as it is stored
        uint32_t entryCount;
        uint32_t dataOffset;  ///< from the pack's beginning
    };
    struct Entry {
        uint32_t key;         ///< CRC-32 of the file's name
        uint32_t offset;      ///< from the data's beginning
        uint32_t storedSize;  ///< below `size` when the file is compressed with zlib
        uint32_t size;
        uint32_t crc;  ///< CRC-32 of the content
    };

    static constexpr char kMagic[4] = {'C', 'V', 'P', 'K'};
    static constexpr uint32_t kVersion = 1;
    static const uint8_t kKey[256];

    static void Scramble(Buffer& data) { data.ApplyKey(kKey, sizeof(kKey), 0, data.GetSize()); }

    /// What is wrong with the pack, or null.
    const char* Open(const String& path, uint32_t offset, const String& extension, String& gameName);
    const char* ReadTable(CommandBuffer& table, uint32_t entryCount, const String& extension,
                          String& gameName);
    /// Fills the buffer with bytes of the file on disk; false when fewer than `size` follow.
    bool ReadBytes(uint64_t offset, uint32_t size, Buffer& bytes) const;
    bool ReadSmallEntry(const Entry& entry, Buffer& stored) const;
    const Entry* FindEntry(const String& entryName) const;
    const Entry* FindEntry(const char* plainName) const;
    bool Extract(const Entry& entry, Buffer& content) const;

    int m_file = -1;
    uint64_t m_dataStart = 0;
    uint64_t m_dataSize = 0;
    String m_name;
    Array<Entry> m_entries;

    /// A piece of the data, from which small entries are taken: it costs more to begin a read than to copy
    /// them.
    mutable Thread::Mutex m_pieceMutex;
    mutable Buffer m_piece;
    mutable uint64_t m_pieceOffset = 0;
};

}  // namespace Corvane::EngineCore
