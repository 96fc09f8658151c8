#pragma once

#include <cstdint>
#include <cstring>
#include <variant>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Core/Memory.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

/// Typed values by name that the editor keeps for a resource, in a file of their own.
class EditionData : public Allocated<Memory::kGeneral> {
public:
    /// The alternatives stand in the order of their type codes in files. A new entry has no value.
    using Entry = std::variant<std::monostate, String, uint8_t, uint16_t, uint32_t, int8_t, int16_t, int32_t,
                               float, Array<String>, Array<uint8_t>, Array<uint16_t>, Array<uint32_t>,
                               Array<int8_t>, Array<int16_t>, Array<int32_t>, Array<float>>;

    EditionData();

    /// Entries run in key order.
    const StringHashTable<Entry>& GetEntries() const { return m_entries; }
    /// False when the key is there already.
    bool AddEntry(const String& key);
    void RemoveEntry(const String& key);
    void RemoveAllEntries();

    bool IsModified() const { return m_modified; }
    void SetModified(bool modified) { m_modified = modified; }

    /// The setters give an existing entry a new type and value; false when the key is absent.
    bool SetEntryValueAsString(const String& key, const String& in) { return Set(key, in); }
    bool SetEntryValueAsUInt8(const String& key, uint8_t in) { return Set(key, in); }
    bool SetEntryValueAsUInt16(const String& key, uint16_t in) { return Set(key, in); }
    bool SetEntryValueAsUInt32(const String& key, uint32_t in) { return Set(key, in); }
    bool SetEntryValueAsInt8(const String& key, int8_t in) { return Set(key, in); }
    bool SetEntryValueAsInt16(const String& key, int16_t in) { return Set(key, in); }
    bool SetEntryValueAsInt32(const String& key, int32_t in) { return Set(key, in); }
    bool SetEntryValueAsFloat32(const String& key, float in) { return Set(key, in); }
    bool SetEntryValueAsArrayOfString(const String& key, const Array<String>& in) { return Set(key, in); }
    bool SetEntryValueAsArrayOfUInt8(const String& key, const Array<uint8_t>& in) { return Set(key, in); }
    bool SetEntryValueAsArrayOfUInt16(const String& key, const Array<uint16_t>& in) { return Set(key, in); }
    bool SetEntryValueAsArrayOfUInt32(const String& key, const Array<uint32_t>& in) { return Set(key, in); }
    bool SetEntryValueAsArrayOfInt8(const String& key, const Array<int8_t>& in) { return Set(key, in); }
    bool SetEntryValueAsArrayOfInt16(const String& key, const Array<int16_t>& in) { return Set(key, in); }
    bool SetEntryValueAsArrayOfInt32(const String& key, const Array<int32_t>& in) { return Set(key, in); }
    bool SetEntryValueAsArrayOfFloat32(const String& key, const Array<float>& in) { return Set(key, in); }

    /// The getters answer false when the key is absent or can't be read as their type. A number is read from
    /// the bytes of any other, so that -1 in 8 bits is 255 without its sign.
    bool GetEntryValueAsString(const String& key, String& out) const { return Get(key, out); }
    bool GetEntryValueAsUInt8(const String& key, uint8_t& out) const { return GetNumber(key, out); }
    bool GetEntryValueAsUInt16(const String& key, uint16_t& out) const { return GetNumber(key, out); }
    bool GetEntryValueAsUInt32(const String& key, uint32_t& out) const { return GetNumber(key, out); }
    bool GetEntryValueAsInt8(const String& key, int8_t& out) const { return GetNumber(key, out); }
    bool GetEntryValueAsInt16(const String& key, int16_t& out) const { return GetNumber(key, out); }
    bool GetEntryValueAsInt32(const String& key, int32_t& out) const { return GetNumber(key, out); }
    bool GetEntryValueAsFloat32(const String& key, float& out) const { return GetNumber(key, out); }
    bool GetEntryValueAsArrayOfString(const String& key, Array<String>& out) const { return Get(key, out); }
    bool GetEntryValueAsArrayOfUInt8(const String& key, Array<uint8_t>& out) const { return Get(key, out); }
    bool GetEntryValueAsArrayOfUInt16(const String& key, Array<uint16_t>& out) const { return Get(key, out); }
    bool GetEntryValueAsArrayOfUInt32(const String& key, Array<uint32_t>& out) const { return Get(key, out); }
    bool GetEntryValueAsArrayOfInt8(const String& key, Array<int8_t>& out) const { return Get(key, out); }
    bool GetEntryValueAsArrayOfInt16(const String& key, Array<int16_t>& out) const { return Get(key, out); }
    bool GetEntryValueAsArrayOfInt32(const String& key, Array<int32_t>& out) const { return Get(key, out); }
    bool GetEntryValueAsArrayOfFloat32(const String& key, Array<float>& out) const { return Get(key, out); }

    bool Save(const String& path);
    /// Replaces the entries. Damaged data leaves none.
    bool Load(const String& path);

private:
    template <typename T>
    bool Set(const String& key, const T& value) {
        Entry* entry = m_entries.Get(key);
        if (!entry) return false;
        // It may be the entry's own.
        *entry = Entry(std::in_place_type<T>, value);
        m_modified = true;
        return true;
    }
    template <typename T>
    bool Get(const String& key, T& value) const {
        const Entry* entry = m_entries.Get(key);
        if (!entry) return false;
        const T* held = std::get_if<T>(entry);
        if (!held && !std::holds_alternative<std::monostate>(*entry)) return false;
        value = held ? *held : T();
        return true;
    }
    template <typename T>
    bool GetNumber(const String& key, T& value) const {
        uint32_t bytes = 0;
        if (!GetNumberBytes(key, bytes)) return false;
        std::memcpy(&value, &bytes, sizeof(T));
        return true;
    }
    bool GetNumberBytes(const String& key, uint32_t& bytes) const;

    bool m_modified = false;
    uint8_t m_headerKind;
    StringHashTable<Entry> m_entries;
};

}  // namespace Corvane::EngineCore
