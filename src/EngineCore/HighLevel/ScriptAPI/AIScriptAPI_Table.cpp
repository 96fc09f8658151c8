#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"

namespace Corvane::EngineCore {

namespace {

using Table = AIVariable::Table;

Element GetAt(const Table& table, uint32_t index) {
    return {index < table.GetCount() ? &table[index] : nullptr};
}

/// Of the values that scripts can't see, the last element gives no result at all.
void GetLast(const Table& table, ScriptCall& call) {
    if (table.IsEmpty()) return call.PushNil();
    switch (table.GetLast().GetType()) {
        case AIVariable::kNil:
        case AIVariable::kTable:
        case AIVariable::kHashTable:
        case AIVariable::kXMLObject:
            return;
        default:
            call.Push(Element{&table.GetLast()});
    }
}

void InsertAt(Table& table, uint32_t index, AnyArgument value) {
    if (table.InsertAt(index, AIVariable())) value.StoreAsElement(table[index]);
}

/// Whether an element is what a script looks for. An object that is gone counts as none.
bool Matches(const AIVariable& element, AnyArgument value) {
    const AIVariable::Type type = element.GetType();
    switch (value.GetType()) {
        case ScriptCall::kNil:
        case ScriptCall::kHandle:
            return type == AIVariable::kObject && element.GetObjectValue() == value.Get<Object*>();
        case ScriptCall::kBoolean:
            return type == AIVariable::kBoolean && element.GetBooleanValue() == value.Get<bool>();
        case ScriptCall::kNumber:
            return type == AIVariable::kNumber && element.GetNumberValue() == value.Get<float>();
        case ScriptCall::kText:
            return type == AIVariable::kString && element.GetStringValue() == value.Get<String>();
        default:
            return false;
    }
}

void Shuffle(Table& table) {
    const uint32_t count = table.GetCount();
    for (uint32_t i = 0; i < count; ++i) {
        // The largest random number is 1.
        const uint32_t other = std::min(uint32_t(Math::Rand() * (float(count) - Math::kEpsilon)), count - 1);
        table.Swap(i, other);
    }
}

void Swap(Table& table, uint32_t first, uint32_t second) {
    if (first < table.GetCount() && second < table.GetCount()) table.Swap(first, second);
}

bool Reserve(Table& table, uint32_t count) {
    return count <= Table::kNone - table.GetCount() && table.Reserve(table.GetCount() + count);
}

void GetRangeAt(const Table& table, uint32_t index, uint32_t count, ScriptCall& call) {
    for (; index < table.GetCount() && count > 0; ++index, --count) call.Push(Element{&table[index]});
}

void SetRangeAt(Table& table, uint32_t index, MoreArguments values) {
    for (uint32_t i = 0; i < values.GetCount() && index < table.GetCount(); ++i, ++index)
        values[i].StoreAsElement(table[index]);
}

constexpr const char* kNoLuaTables = "a Lua table counts as nil";

constexpr ScriptFunction kFunctions[] = {
    {"isEmpty", "bYes", "hTable", [](const Table& table) { return table.IsEmpty(); }, Else<true>},
    {"getSize", "nSize", "hTable", [](const Table& table) { return table.GetCount(); }},
    {"getAt", "vElement", "hTable, nIndex", Call<GetAt>},
    {"getLast", "vElement", "hTable", Call<GetLast>, Else<nullptr>},
    {"getFirst", "vElement", "hTable", [](const Table& table) { return GetAt(table, 0); }},
    {"setAt", "", "hTable, nIndex, vValue",
     [](Table& table, uint32_t index, AnyArgument value) {
         if (index < table.GetCount()) value.StoreAsElement(table[index]);
     },
     kNoLuaTables},
    {"empty", "", "hTable", [](Table& table) { table.RemoveAll(false); }},
    {"add", "", "hTable, vValue",
     [](Table& table, AnyArgument value) { InsertAt(table, table.GetCount(), value); }, kNoLuaTables},
    {"removeAt", "", "hTable, nIndex", [](Table& table, uint32_t index) { table.RemoveAt(index); }},
    {"removeLast", "", "hTable", [](Table& table) { table.RemoveAt(table.GetCount() - 1); }},
    {"removeFirst", "", "hTable", [](Table& table) { table.RemoveAt(0); }},
    {"insertAt", "", "hTable, nIndex, vValue", Call<InsertAt>, kNoLuaTables},
    {"contains", "bYes", "hTable, vValue",
     [](const Table& table, AnyArgument value) {
         return std::any_of(table.begin(), table.end(), [&](const auto& e) { return Matches(e, value); });
     }},
    {"shuffle", "", "hTable", Call<Shuffle>},
    {"reverse", "", "hTable", [](Table& table) { std::reverse(table.begin(), table.end()); }},
    {"swap", "", "hTable, nIndex0, nIndex1", Call<Swap>},
    {"reserve", "bOK", "hTable, nCount", Call<Reserve>},
    {"getRangeAt", "...", "hTable, nIndex, nCount", Call<GetRangeAt>},
    {"setRangeAt", "", "hTable, nIndex, ...", Call<SetRangeAt>, kNoLuaTables},
};

}  // namespace

constinit ScriptPackage AIScriptAPI_Table("table", kFunctions);

}  // namespace Corvane::EngineCore
