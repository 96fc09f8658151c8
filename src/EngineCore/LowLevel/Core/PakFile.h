#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

/// A pack opened for reading: many files in one, found by the CRC-32 of their names.
///
/// The pack begins at any offset of the file on disk. All values are little-endian:
///   header  magic "CVPK", u16 version, the pack's name, u32 check value over the entry table,
///           u32 entry count, u32 offset of the data from the pack's beginning
///   table   one entry a file, sorted by key, scrambled
///   data    the files one after the other, compressed with zlib where that helps, scrambled
class PakFile {
public:
    PakFile();
    PakFile(const PakFile&) = delete;
    PakFile& operator=(const PakFile&) = delete;
    ~PakFile();

    /// Opens the pack that begins `offset` bytes into a file. `gameName` receives the name of the first entry with
    /// the extension, or an empty text.
    bool LoadPakFile(const String& path, String& gameName, const String& extension, uint32_t offset = 0);
    /// Whether a complete pack begins `offset` bytes into the file.
    static bool IsValid(const String& path, uint32_t offset = 0);

    const String& GetName() const { return m_name; }
    void SetName(const String& name) { m_name = name; }

    bool Contains(const String& entryName) const;
    /// The CRC-32 of the entry's content, 0 when the pack has no such entry.
    uint32_t GetCRC(const String& entryName) const;
    /// Reads an entry whole; false when it is absent or damaged. Any thread may call it.
    bool ReadEntry(const String& entryName, Buffer& content) const;

private:
    struct Entry;

    const Entry* FindEntry(const String& entryName) const;

    String m_path;
    String m_name;
    uint32_t m_dataOffset = 0;
    Array<Entry> m_entries;
};

}  // namespace Corvane::EngineCore
