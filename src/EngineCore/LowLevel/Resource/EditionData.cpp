#include "EngineCore/LowLevel/Resource/EditionData.h"

#include <type_traits>
#include <utility>

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Resource/FileTag.h"

namespace Corvane::EngineCore {

namespace {

using Entry = EditionData::Entry;

constexpr uint8_t kVersion = 1;
constexpr uint32_t kSaveReserve = 1 << 20;

// Types have the number of their alternative as code, but those of arrays begin at 16.
constexpr uint8_t kFirstArray = 9, kFirstArrayCode = 16;
constexpr uint8_t kTypeCount = std::variant_size_v<Entry>;

uint8_t GetTypeCode(const Entry& entry) {
    const auto index = uint8_t(entry.index());
    return index < kFirstArray ? index : index - kFirstArray + kFirstArrayCode;
}

/// An entry of the type, or one without a value for an unknown code.
template <size_t... kIndex>
Entry MakeEntry(uint8_t code, std::index_sequence<kIndex...>) {
    const uint8_t index = code < kFirstArray       ? code
                          : code < kFirstArrayCode ? 0
                                                   : code - kFirstArrayCode + kFirstArray;
    Entry entry;
    ((index == kIndex ? void(entry.emplace<kIndex>()) : void()), ...);
    return entry;
}

void WriteValue(File&, const std::monostate&) {}
template <typename T>
void WriteValue(File& file, const T& value) {
    file << value;
}
template <typename T>
void WriteValue(File& file, const Array<T>& values) {
    file << values.GetCount();
    for (const T& value : values) file << value;
}

void ReadValue(File&, std::monostate&) {}
template <typename T>
void ReadValue(File& file, T& value) {
    file >> value;
}
template <typename T>
void ReadValue(File& file, Array<T>& values) {
    uint32_t count;
    file >> count;
    for (uint32_t i = 0; i < count && !file.HasOverrun(); ++i) {
        T value;
        file >> value;
        values.Add(std::move(value));
    }
}

}  // namespace

EditionData::EditionData() : m_headerKind(EngineEnvironment::Get().resourceHeaderKind) {}

bool EditionData::AddEntry(const String& key) {
    if (!m_entries.AddEmpty(key)) return false;
    m_modified = true;
    return true;
}

void EditionData::RemoveEntry(const String& key) {
    m_entries.Remove(key);
    m_modified = true;
}

void EditionData::RemoveAllEntries() {
    if (m_entries.IsEmpty()) return;
    m_entries.RemoveAll(true);
    m_modified = true;
}

bool EditionData::GetNumberBytes(const String& key, uint32_t& bytes) const {
    const Entry* entry = m_entries.Get(key);
    if (!entry) return false;
    const auto copyBytes = [&](const auto& held) {
        using Held = std::decay_t<decltype(held)>;
        if constexpr (std::is_arithmetic_v<Held>) std::memcpy(&bytes, &held, sizeof(Held));
        return std::is_arithmetic_v<Held> || std::is_same_v<Held, std::monostate>;
    };
    return std::visit(copyBytes, *entry);
}

bool EditionData::Save(const String& path) {
    if (path.IsEmpty()) {
        Log::Warning(Log::kLoadSave, "Trying to save an edition file with no file name");
        return false;
    }
    File file;
    if (!file.OpenForSave(path, true, kSaveReserve)) return false;
    FileTag::Write(file, m_headerKind);
    file << kVersion << m_entries.GetCount();
    for (uint32_t i = 0; i < m_entries.GetCount(); ++i) {
        const Entry& entry = m_entries.GetValueAt(i);
        file.BeginWriteSection();
        file << m_entries.GetKeyAt(i) << GetTypeCode(entry);
        std::visit([&](const auto& value) { WriteValue(file, value); }, entry);
        file.EndWriteSection();
    }
    if (!file.Close()) return false;
    m_modified = false;
    return true;
}

bool EditionData::Load(const String& path) {
    RemoveAllEntries();
    if (path.IsEmpty()) {
        Log::Warning(Log::kLoadSave, "Trying to load a edition file with an empty name");
        return false;
    }
    File file;
    uint8_t version;
    uint32_t count;
    if (!file.OpenForLoad(path) || file.GetSize() == 0 || !FileTag::Read(file, m_headerKind)) return false;
    file >> version >> count;
    for (uint32_t i = 0; i < count && file.BeginReadSection(); ++i) {
        String key;
        uint8_t code;
        file >> key >> code;
        // Of two entries with one key, the first counts.
        if (AddEntry(key)) {
            Entry& entry = *m_entries.Get(key);
            entry = MakeEntry(code, std::make_index_sequence<kTypeCount>());
            std::visit([&](auto& value) { ReadValue(file, value); }, entry);
        }
        file.EndReadSection();
    }
    if (file.HasOverrun()) {
        RemoveAllEntries();
        return false;
    }
    m_modified = false;
    return true;
}

}  // namespace Corvane::EngineCore
