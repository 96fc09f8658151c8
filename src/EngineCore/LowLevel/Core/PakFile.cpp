#include "EngineCore/LowLevel/Core/PakFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "EngineCore/LowLevel/Core/Compressor.h"
#include "EngineCore/LowLevel/Core/Crc32.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

constexpr char kDamagedTable[] = "its table is damaged";
constexpr uint32_t kSmallEntry = 4096;
constexpr uint32_t kPieceSize = 16384;

}  // namespace

// Long, so that the loop over it runs many bytes at a time.
const uint8_t PakFile::kKey[256] = {
    0x84, 0xB1, 0xDF, 0xC3, 0xB5, 0x4E, 0xE0, 0xAF, 0xCD, 0xF3, 0x38, 0xBA, 0x13, 0x6A, 0x5A, 0xDD,
    0xC4, 0xA9, 0x4D, 0x3A, 0xC8, 0x84, 0x1C, 0xE9, 0xF2, 0x38, 0x76, 0x76, 0x8B, 0x10, 0xCF, 0x2E,
    0x05, 0x59, 0xA3, 0x98, 0xD6, 0xF1, 0x88, 0x38, 0xD1, 0xC9, 0x69, 0xBB, 0x7E, 0xE4, 0xCE, 0xFC,
    0x69, 0xA5, 0x2B, 0x9A, 0x4D, 0xE2, 0x6D, 0x2A, 0x03, 0x32, 0x8D, 0xA7, 0x71, 0x0F, 0xF4, 0x7D,
    0x34, 0xDE, 0xEB, 0x79, 0x3A, 0x7E, 0xC0, 0x72, 0x45, 0x76, 0x2E, 0xF0, 0xC4, 0xE5, 0x07, 0x7D,
    0x8B, 0xFD, 0x01, 0x90, 0xDA, 0x83, 0xD7, 0xE9, 0x58, 0x91, 0x31, 0x55, 0xB4, 0x4D, 0x76, 0xD4,
    0xE9, 0xB2, 0x70, 0x99, 0xCF, 0xCE, 0x3B, 0xD2, 0x4C, 0x50, 0x11, 0x58, 0x85, 0xEB, 0x9B, 0x7C,
    0xB7, 0x57, 0x13, 0x10, 0x0F, 0x07, 0xFC, 0x0D, 0x86, 0x71, 0x09, 0x65, 0x35, 0xE1, 0xAF, 0xCD,
    0x43, 0xFA, 0xC4, 0x19, 0xF7, 0x2A, 0xB8, 0xCD, 0x42, 0xA1, 0x4D, 0xD3, 0xB4, 0xB6, 0x56, 0x8A,
    0xEC, 0xC4, 0x08, 0x23, 0xE7, 0x3A, 0x9A, 0x72, 0xE5, 0xAF, 0xCA, 0x07, 0x1B, 0xA6, 0xE5, 0x2D,
    0x58, 0xFB, 0x93, 0x4B, 0xFD, 0x01, 0x3D, 0xF9, 0x13, 0x2D, 0x8A, 0x8B, 0x08, 0xC5, 0x07, 0x10,
    0xD9, 0x4E, 0x19, 0xE5, 0x59, 0x81, 0x3E, 0xDB, 0x5A, 0x81, 0x0C, 0x85, 0xD2, 0xFA, 0x77, 0xC1,
    0xF2, 0xDC, 0xDC, 0xC6, 0x17, 0x74, 0xB9, 0xE8, 0x51, 0x90, 0xDC, 0x8E, 0xC4, 0x85, 0xF9, 0xAB,
    0xD3, 0x0E, 0x17, 0x5D, 0x78, 0x93, 0x94, 0x8F, 0x83, 0x6D, 0x15, 0x76, 0xFA, 0xE9, 0x0D, 0xCD,
    0x98, 0x19, 0x77, 0x02, 0xFF, 0x0B, 0x4F, 0x76, 0x5D, 0xA1, 0x60, 0xB7, 0x6E, 0xBD, 0x02, 0x69,
    0x7C, 0x7D, 0xBB, 0xB4, 0x4D, 0xF1, 0xFE, 0x5B, 0xC4, 0x27, 0xCD, 0x6B, 0xC2, 0x06, 0xDB, 0x38,
};

PakFile::PakFile() = default;

PakFile::~PakFile() {
    if (m_file >= 0) close(m_file);
}

bool PakFile::LoadPakFile(const String& path, String& gameName, const String& extension, uint32_t offset) {
    const char* fault = Open(path, offset, extension, gameName);
    if (!fault) return true;
    // What that means is said by whoever needs the pack.
    Log::MessageF(Log::kLoadSave, "Could not open pack '%s': %s", path.GetText(), fault);
    return false;
}

bool PakFile::IsValid(const String& path, uint32_t offset, const std::atomic<bool>& isUnwanted) {
    PakFile pack;
    String gameName;
    Buffer content;
    return !pack.Open(path, offset, "", gameName) &&
           std::all_of(pack.m_entries.begin(), pack.m_entries.end(),
                       [&](const Entry& entry) { return !isUnwanted && pack.Extract(entry, content); });
}

const char* PakFile::Open(const String& path, uint32_t offset, const String& extension, String& gameName) {
    if (m_file >= 0) close(m_file);
    m_entries.RemoveAll(true);
    m_piece.Empty(true);
    gameName.Empty();

    String diskPath = path;
    FileUtils::ConvertToValidFileName(diskPath);
    m_file = open(diskPath.GetText(), O_RDONLY | O_CLOEXEC);
    struct stat status;
    if (m_file < 0 || fstat(m_file, &status) != 0 || !S_ISREG(status.st_mode)) return "there is no such file";

    Buffer bytes;
    Header header;
    if (!ReadBytes(offset, sizeof(header), bytes)) return "it is cut off";
    std::memcpy(&header, bytes.GetData(), sizeof(header));
    if (std::memcmp(header.magic, kMagic, sizeof(kMagic)) != 0) return "it is no pack";
    if (header.version != kVersion) return "it has another version";

    const uint64_t packSize = uint64_t(status.st_size) - offset;
    if (header.dataOffset < sizeof(header) || header.dataOffset > packSize) return "it is cut off";
    CommandBuffer table;
    if (!ReadBytes(offset + sizeof(header), header.dataOffset - uint32_t(sizeof(header)), table)) {
        return "its table can't be read";
    }
    if (Crc32::Compute(table.GetSize(), table.GetData()) != header.tableCrc) return kDamagedTable;
    m_dataStart = uint64_t(offset) + header.dataOffset;
    m_dataSize = packSize - header.dataOffset;
    return ReadTable(table, header.entryCount, extension, gameName);
}

const char* PakFile::ReadTable(CommandBuffer& table, uint32_t entryCount, const String& extension,
                               String& gameName) {
    // Deflate makes no data shorter than this fraction.
    constexpr uint64_t kHighestRatio = 1040;

    Scramble(table);
    m_name = table.Read_string();
    // An entry's name comes on top of this.
    if (entryCount > table.GetSize() / sizeof(Entry) || !m_entries.Reserve(entryCount)) return kDamagedTable;
    const String ending = "." + extension;
    for (uint32_t i = 0; i < entryCount; ++i) {
        const Entry entry = {table.Read_uint32(), table.Read_uint32(), table.Read_uint32(),
                             table.Read_uint32(), table.Read_uint32()};
        const char* name = table.Read_string();
        if (i > 0 && entry.key <= m_entries.GetLast().key) return kDamagedTable;
        if (entry.storedSize > entry.size || entry.size > entry.storedSize * kHighestRatio)
            return kDamagedTable;
        if (uint64_t(entry.offset) + entry.storedSize > m_dataSize) return "it is cut off";
        m_entries.Add(entry);
        if (gameName.IsEmpty() && !extension.IsEmpty() && ConstString(name).EndsBy(ending)) gameName = name;
    }
    return table.IsAtEnd() ? nullptr : kDamagedTable;
}

bool PakFile::ReadBytes(uint64_t offset, uint32_t size, Buffer& bytes) const {
    bytes.Empty(false);
    if (!bytes.SetDataSize(size)) return false;
    for (uint32_t done = 0; done < size;) {
        const ssize_t count = pread(m_file, bytes.GetData() + done, size - done, off_t(offset + done));
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) return false;
        done += uint32_t(count);
    }
    return true;
}

bool PakFile::ReadSmallEntry(const Entry& entry, Buffer& stored) const {
    std::lock_guard lock(m_pieceMutex);
    const uint64_t end = uint64_t(entry.offset) + entry.storedSize;
    if (entry.offset < m_pieceOffset || end > m_pieceOffset + m_piece.GetSize()) {
        m_pieceOffset = entry.offset;
        const auto size = uint32_t(std::min<uint64_t>(kPieceSize, m_dataSize - entry.offset));
        if (!ReadBytes(m_dataStart + entry.offset, size, m_piece)) {
            m_piece.Empty(false);
            return false;
        }
    }
    stored.Empty(false);
    return stored.AddData(entry.storedSize, m_piece.GetData() + (entry.offset - m_pieceOffset));
}

const PakFile::Entry* PakFile::FindEntry(const String& entryName) const {
    const char* name = FileUtils::GetPlainName(entryName.GetText());
    if (const Entry* entry = FindEntry(name)) return entry;
    const uint32_t length = m_name.GetLength();
    const bool hasPackName =
        length > 0 && std::strncmp(name, m_name.GetText(), length) == 0 && name[length] == '/';
    return hasPackName ? FindEntry(name + length + 1) : nullptr;
}

const PakFile::Entry* PakFile::FindEntry(const char* plainName) const {
    const uint32_t key = Crc32::Compute(plainName);
    const Entry* entry = std::lower_bound(m_entries.begin(), m_entries.end(), key,
                                          [](const Entry& entry, uint32_t key) { return entry.key < key; });
    return entry != m_entries.end() && entry->key == key ? entry : nullptr;
}

bool PakFile::Contains(const String& entryName) const {
    return FindEntry(entryName) != nullptr;
}

uint32_t PakFile::GetCRC(const String& entryName) const {
    const Entry* entry = FindEntry(entryName);
    return entry ? entry->crc : 0;
}

bool PakFile::ReadEntry(const String& entryName, Buffer& content) const {
    const Entry* entry = FindEntry(entryName);
    if (!entry) return false;
    if (Extract(*entry, content)) return true;
    content.Empty(false);
    Log::WarningF(Log::kLoadSave, "File '%s' of pack '%s' is damaged", entryName.GetText(), m_name.GetText());
    return false;
}

uint32_t PakFile::GetPlainSize(const String& entryName) const {
    const Entry* entry = FindEntry(entryName);
    return entry && entry->storedSize == entry->size ? entry->size : 0;
}

bool PakFile::ReadPiece(const String& entryName, uint32_t offset, uint32_t size, Buffer& piece) const {
    const uint32_t wholeSize = GetPlainSize(entryName);
    size = std::min(size, wholeSize - std::min(offset, wholeSize));
    if (size == 0 || !ReadBytes(m_dataStart + FindEntry(entryName)->offset + offset, size, piece))
        return false;
    piece.ApplyKey(kKey, sizeof(kKey), 0, size, offset);
    return true;
}

bool PakFile::Extract(const Entry& entry, Buffer& content) const {
    const bool isCompressed = entry.storedSize < entry.size;
    Buffer packed;
    Buffer& stored = isCompressed ? packed : content;
    const bool isRead = entry.storedSize <= kSmallEntry
                            ? ReadSmallEntry(entry, stored)
                            : ReadBytes(m_dataStart + entry.offset, entry.storedSize, stored);
    if (!isRead) return false;
    Scramble(stored);
    if (!isCompressed) return Crc32::Compute(content.GetSize(), content.GetData()) == entry.crc;

    // Compressed data has a check value of its own.
    content.Empty(false);
    uint32_t size = entry.size;
    return content.SetDataSize(size) &&
           Compressor::DecompressZLIB(packed.GetData(), packed.GetSize(), content.GetData(), size) &&
           size == entry.size;
}

}  // namespace Corvane::EngineCore
