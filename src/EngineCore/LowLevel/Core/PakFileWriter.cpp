#include "EngineCore/LowLevel/Core/PakFileWriter.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include "EngineCore/LowLevel/Core/CommandBuffer.h"
#include "EngineCore/LowLevel/Core/Compressor.h"
#include "EngineCore/LowLevel/Core/Crc32.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/PakFile.h"

namespace Corvane::EngineCore {

bool PakFileWriter::AddEntry(const String& entryName, const Buffer& content) {
    const char* name = FileUtils::GetPlainName(entryName.GetText());
    const uint32_t key = Crc32::Compute(name);
    if (const uint32_t* position = m_positions.Get(key)) {
        Log::WarningF(Log::kImportExport, "Could not add '%s' to a pack that has '%s'", name,
                      m_entries[*position].name.GetText());
        return false;
    }

    const uint32_t size = content.GetSize();
    Buffer stored;
    // To inflate takes longer than to read a few per cent more.
    const bool isWorthIt =
        Compressor::CompressZLIB(content.GetData(), size, stored) && stored.GetSize() < size - size / 16;
    if (!isWorthIt) stored = content;
    PakFile::Scramble(stored);

    const uint32_t crc = Crc32::Compute(size, content.GetData());
    const PakFile::Entry record = {key, uint32_t(m_dataSize), stored.GetSize(), size, crc};
    m_dataSize += stored.GetSize();
    return m_positions.Add(key, m_entries.GetCount()) &&
           m_entries.Add({record, name, std::move(stored)}) != Array<Entry>::kNone;
}

bool PakFileWriter::AddDirectory(const String& folder) {
    std::error_code error;
    std::vector<std::filesystem::path> paths;
    std::filesystem::recursive_directory_iterator file(folder.GetText(), error);
    for (; !error && file != std::filesystem::recursive_directory_iterator(); file.increment(error)) {
        if (file->is_regular_file(error)) paths.push_back(file->path());
    }
    if (error) {
        Log::WarningF(Log::kImportExport, "Could not read folder '%s'", folder.GetText());
        return false;
    }

    // The same folder gives the same pack, whatever order the disk has.
    std::sort(paths.begin(), paths.end());
    for (const std::filesystem::path& path : paths) {
        Buffer content;
        if (!FileUtils::LoadFileBuffer(path.c_str(), content)) {
            Log::WarningF(Log::kImportExport, "Could not read file '%s'", path.c_str());
            return false;
        }
        if (!AddEntry(path.lexically_relative(folder.GetText()).c_str(), content)) return false;
    }
    return true;
}

bool PakFileWriter::Write(const String& path, const String& packName) const {
    CommandBuffer table;
    table.Write_string(packName.GetText());
    for (const uint32_t position : m_positions.GetValues()) {
        table.AddData(sizeof(PakFile::Entry), &m_entries[position].record);
        table.Write_string(m_entries[position].name.GetText());
    }
    PakFile::Scramble(table);

    PakFile::Header header = {};
    std::memcpy(header.magic, PakFile::kMagic, sizeof(header.magic));
    header.version = PakFile::kVersion;
    header.tableCrc = Crc32::Compute(table.GetSize(), table.GetData());
    header.entryCount = m_entries.GetCount();
    header.dataOffset = uint32_t(sizeof(header)) + table.GetSize();

    Buffer pack;
    const uint64_t packSize = header.dataOffset + m_dataSize;
    if (packSize > UINT32_MAX || !pack.Reserve(uint32_t(packSize))) {
        Log::WarningF(Log::kImportExport, "Pack '%s' would be too large", path.GetText());
        return false;
    }
    pack.AddData(sizeof(header), &header);
    pack.AddData(table.GetSize(), table.GetData());
    for (const Entry& entry : m_entries) pack.AddData(entry.stored.GetSize(), entry.stored.GetData());
    return FileUtils::SaveFileBuffer(path, pack);
}

}  // namespace Corvane::EngineCore
