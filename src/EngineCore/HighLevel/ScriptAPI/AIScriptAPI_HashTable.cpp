#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"

namespace Corvane::EngineCore {

namespace {

using HashTable = AIVariable::VariableHashTable;

float GetIndex(const HashTable& table, const String& key) {
    uint32_t index;
    return table.SearchIndex(key, index) ? float(index) : -1;
}

void Set(HashTable& table, const String& key, AnyArgument value) {
    AIVariable* element = table.Get(key);
    if (!element) return value.call.Hint("did nothing: there is no such key yet; hashtable.add makes one");
    value.StoreAsElement(*element);
}

constexpr ScriptFunction kFunctions[] = {
    {"isEmpty", "bYes", "hHashTable", [](const HashTable& table) { return table.IsEmpty(); }, Else<true>},
    {"getSize", "nSize", "hHashTable", [](const HashTable& table) { return table.GetCount(); }},
    {"get", "vElement", "hHashTable, sKey",
     [](const HashTable& table, const String& key) { return Element{table.Get(key)}; }},
    {"getAt", "vElement", "hHashTable, nIndex",
     [](const HashTable& table, uint32_t index) {
         return Element{index < table.GetCount() ? &table.GetValueAt(index) : nullptr};
     }},
    {"getIndex", "nIndex", "hHashTable, sKey", Call<GetIndex>, Else<-1>,
     "-1 when there is no such key; as an index, -1 counts as 0"},
    {"getKeyAt", "sKey", "hHashTable, nIndex",
     [](const HashTable& table, uint32_t index) {
         return index < table.GetCount() ? table.GetKeyAt(index) : String();
     }},
    {"set", "", "hHashTable, sKey, vValue", Call<Set>, "only a key that is there"},
    {"empty", "", "hHashTable", [](HashTable& table) { table.RemoveAll(false); }},
    {"add", "", "hHashTable, sKey, vValue",
     [](HashTable& table, const String& key, AnyArgument value) {
         if (table.AddEmpty(key)) Set(table, key, value);
     },
     "only a new key"},
    {"remove", "", "hHashTable, sKey", [](HashTable& table, const String& key) { table.Remove(key); }},
    {"contains", "bYes", "hHashTable, sKey",
     [](const HashTable& table, const String& key) { return table.Contains(key); }},
};

}  // namespace

constinit ScriptPackage AIScriptAPI_HashTable("hashtable", kFunctions);

}  // namespace Corvane::EngineCore
