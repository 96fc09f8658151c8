#pragma once

#include <set>
#include <string>

#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

/// The names in a scene, as the editor knows them. A new one is found without a look at all others.
class ObjectNames {
public:
    // Several objects may have the same name. Empty ones don't count.

    void Add(const String& name);
    void Remove(const String& name);
    void Clear() { m_entries.clear(); }

    /// "Box", or "Box (4)" when there is a "Box (3)".
    String MakeNew(const String& base) const;

private:
    /// A text, and a number that some name has behind it.
    using Entry = std::pair<std::string, long>;

    template <typename Call>
    static void ForEachEntry(const String& name, Call call);

    std::multiset<Entry> m_entries;
};

}  // namespace Corvane::EngineCore
