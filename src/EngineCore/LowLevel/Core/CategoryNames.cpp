#include "EngineCore/LowLevel/Core/CategoryNames.h"

#include <cstdio>

namespace Corvane::EngineCore {

CategoryNames::CategoryNames(std::initializer_list<std::pair<int, const char*>> names) {
    for (const auto& [category, name] : names) Set(category, name);
}

void CategoryNames::Set(int category, const char* name) {
    if (category >= 0 && category < kCount) m_names[category] = name;
}

const char* CategoryNames::Get(int category) const {
    const char* name = category >= 0 && category < kCount ? m_names[category].load() : nullptr;
    if (name) return name;
    static thread_local char number[16];
    std::snprintf(number, sizeof(number), "%d", category);
    return number;
}

}  // namespace Corvane::EngineCore
