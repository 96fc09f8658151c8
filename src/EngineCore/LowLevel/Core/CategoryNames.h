#pragma once

#include <atomic>
#include <initializer_list>
#include <utility>

namespace Corvane::EngineCore {

/// The names of numbered categories. It keeps the addresses of the names, so they must be literals.
class CategoryNames {
public:
    CategoryNames(std::initializer_list<std::pair<int, const char*>> names);

    /// Numbers from 0 to 255 can have a name.
    void Set(int category, const char* name);
    /// The name, or the number as a text that holds until this thread asks again.
    const char* Get(int category) const;

private:
    static constexpr int kCount = 256;

    std::atomic<const char*> m_names[kCount] = {};
};

}  // namespace Corvane::EngineCore
