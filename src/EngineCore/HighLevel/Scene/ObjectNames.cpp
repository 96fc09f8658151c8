#include "EngineCore/HighLevel/Scene/ObjectNames.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

namespace Corvane::EngineCore {

/// "Box (3)" stands there as itself, and as number 3 of "Box".
template <typename Call>
void ObjectNames::ForEachEntry(const String& name, Call call) {
    if (name.IsEmpty()) return;
    const std::string text = name.GetText();
    call(Entry(text, 0));
    if (!text.ends_with(')')) return;
    // Nobody counts deeper. A long name of nothing else would take gigabytes.
    constexpr int kMaxDepth = 8;
    size_t place = text.npos;
    for (int i = 0; i < kMaxDepth && place > 0 && (place = text.rfind(" (", place - 1)) != text.npos; ++i) {
        const long number = std::strtol(text.c_str() + place + 2, nullptr, 10);
        // Nobody has counted up to the largest numbers.
        const bool isCounted = number > 0 && number < std::numeric_limits<int>::max();
        call(Entry(text.substr(0, place), isCounted ? number : 0));
    }
}

void ObjectNames::Add(const String& name) {
    ForEachEntry(name, [this](Entry&& entry) { m_entries.insert(std::move(entry)); });
}

void ObjectNames::Remove(const String& name) {
    ForEachEntry(name, [this](const Entry& entry) {
        // Of equal ones, only one goes.
        const auto found = m_entries.find(entry);
        if (found != m_entries.end()) m_entries.erase(found);
    });
}

String ObjectNames::MakeNew(const String& base) const {
    // "Box (3)" counts on from "Box".
    const int suffix = base.GetLength() >= 3 ? base.FindLast(" (") : -1;
    const String stem = suffix >= 0 ? base.Left(uint32_t(suffix)) : base;
    if (stem.IsEmpty()) return "New Object";

    const std::string text = stem.GetText();
    const auto first = m_entries.lower_bound({text, 0});
    if (first == m_entries.end() || !first->first.starts_with(text)) return stem;
    const auto end = m_entries.upper_bound({text, std::numeric_limits<long>::max()});
    const long highest = end == first ? 0 : std::prev(end)->second;
    return String().Format("%s (%ld)", stem.GetText(), highest + 1);
}

}  // namespace Corvane::EngineCore
