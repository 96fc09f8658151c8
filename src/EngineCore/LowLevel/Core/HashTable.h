#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

struct KeyOrder {
    static int Compare(const String& a, const String& b) { return a.CompareFast(b); }
    template <typename Key>
    static int Compare(Key a, Key b) {
        return a < b ? -1 : a > b;
    }
    /// Sorts keys that stand beside their positions; equal ones by these. It knows no values, so that all
    /// tables share it.
    template <typename Key>
    static void Sort(Array<std::pair<const Key*, uint32_t>>& keys) {
        std::sort(keys.begin(), keys.end(), [](const auto& a, const auto& b) {
            const int order = Compare(*a.first, *b.first);
            return order ? order < 0 : a.second < b.second;
        });
    }
};

/// A map held in two parallel arrays that are sorted by key; indices therefore run in key order.
template <typename Key, typename Value, uint8_t Category = Memory::kGeneral>
class HashTable {
public:
    uint32_t GetCount() const { return m_keys.GetCount(); }
    bool IsEmpty() const { return m_keys.IsEmpty(); }
    const Key& GetKeyAt(uint32_t index) const { return m_keys[index]; }
    Value& GetValueAt(uint32_t index) { return m_values[index]; }
    const Value& GetValueAt(uint32_t index) const { return m_values[index]; }
    Array<Value, Category>& GetValues() { return m_values; }
    const Array<Value, Category>& GetValues() const { return m_values; }

    /// The index of the key, or, when it is absent, the index at which it would stand.
    bool SearchIndex(const Key& key, uint32_t& index) const {
        uint32_t low = 0, high = m_keys.GetCount();
        while (low < high) {
            const uint32_t middle = (low + high) / 2;
            const int order = KeyOrder::Compare(m_keys[middle], key);
            if (order == 0) {
                index = middle;
                return true;
            }
            if (order < 0)
                low = middle + 1;
            else
                high = middle;
        }
        index = low;
        return false;
    }
    bool Contains(const Key& key) const {
        uint32_t index;
        return SearchIndex(key, index);
    }
    /// The value, or null.
    Value* Get(const Key& key) {
        uint32_t index;
        return SearchIndex(key, index) ? &m_values[index] : nullptr;
    }
    const Value* Get(const Key& key) const { return const_cast<HashTable*>(this)->Get(key); }

    /// False, without a change, when the key is there already.
    bool Add(const Key& key, const Value& value) {
        uint32_t index;
        if (SearchIndex(key, index) || !m_keys.InsertAt(index, key)) return false;
        if (m_values.InsertAt(index, value)) return true;
        m_keys.RemoveAt(index);
        return false;
    }
    bool AddEmpty(const Key& key) { return Add(key, Value()); }
    /// Adds many in any order, which would take quadratic time one by one. Of several with one key, the first
    /// is added. Nothing is when there isn't enough memory.
    void AddAll(const Array<std::pair<Key, Value>>& pairs) {
        Array<std::pair<const Key*, uint32_t>> keys;
        for (uint32_t i = 0; i < pairs.GetCount(); ++i) {
            if (!Contains(pairs[i].first)) keys.Add({&pairs[i].first, i});
        }
        KeyOrder::Sort(keys);
        const auto isEqual = [](const auto& a, const auto& b) {
            return KeyOrder::Compare(*a.first, *b.first) == 0;
        };
        const auto count = uint32_t(std::unique(keys.begin(), keys.end(), isEqual) - keys.begin());
        uint32_t from = GetCount(), to = from + count;
        if (!m_keys.Reserve(to) || !m_values.Reserve(to)) return;
        m_keys.AddEmpty(count);
        m_values.AddEmpty(count);
        // From the end, so that each element moves once.
        for (uint32_t i = count; i-- > 0;) {
            const auto& [key, index] = keys[i];
            for (; from > 0 && KeyOrder::Compare(m_keys[from - 1], *key) > 0; --from) {
                m_keys.Swap(from - 1, --to);
                m_values.Swap(from - 1, to);
            }
            m_keys[--to] = *key;
            m_values[to] = pairs[index].second;
        }
    }
    bool Remove(const Key& key) {
        uint32_t index;
        if (!SearchIndex(key, index)) return false;
        RemoveAt(index);
        return true;
    }
    void RemoveAt(uint32_t index) {
        m_keys.RemoveAt(index);
        m_values.RemoveAt(index);
    }
    void RemoveAll(bool freeStorage) {
        m_keys.RemoveAll(freeStorage);
        m_values.RemoveAll(freeStorage);
    }
    void Copy(const HashTable& source) { *this = source; }

private:
    Array<Key, Category> m_keys;
    Array<Value, Category> m_values;
};

template <typename Value, uint8_t Category = Memory::kGeneral>
using StringHashTable = HashTable<String, Value, Category>;
template <typename Value, uint8_t Category = Memory::kGeneral>
using IntegerHashTable = HashTable<uint32_t, Value, Category>;
template <typename Value, uint8_t Category = Memory::kGeneral>
using IntegerHashTable64 = HashTable<uint64_t, Value, Category>;
/// Keyed by addresses.
template <typename Value, uint8_t Category = Memory::kGeneral>
using PointerHashTable = HashTable<uintptr_t, Value, Category>;

}  // namespace Corvane::EngineCore
