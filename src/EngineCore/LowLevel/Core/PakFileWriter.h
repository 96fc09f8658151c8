#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

/// Builds a pack that `PakFile` opens.
class PakFileWriter {
public:
    /// False when the pack has an entry of that name, or of another name with the same key.
    bool AddEntry(const String& entryName, const Buffer& content);
    /// Appends every file below a folder under its path relative to it.
    bool AddDirectory(const String& folder);
    bool Write(const String& path, const String& packName) const;

private:
    struct Entry {
        uint32_t key;
        uint32_t crc;
        uint32_t size;
        Buffer stored;
    };

    Array<Entry> m_entries;
};

}  // namespace Corvane::EngineCore
