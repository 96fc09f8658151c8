#pragma once

#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Core/PakFile.h"

namespace Corvane::EngineCore {

/// Builds a pack that `PakFile` opens.
class PakFileWriter {
public:
    /// False when the pack has an entry of that name, or of another name with the same key.
    bool AddEntry(const String& entryName, const Buffer& content);
    /// Appends every file below a folder under its path relative to it.
    bool AddDirectory(const String& folder);
    bool Write(const String& path, const String& packName) const;

    uint32_t GetEntryCount() const { return m_entries.GetCount(); }

private:
    struct Entry {
        PakFile::Entry record;
        String name;
        Buffer stored;
    };

    /// In the order of their data: what is added together is read together.
    Array<Entry> m_entries;
    uint64_t m_dataSize = 0;
    /// From keys to positions among the entries.
    IntegerHashTable<uint32_t> m_positions;
};

}  // namespace Corvane::EngineCore
