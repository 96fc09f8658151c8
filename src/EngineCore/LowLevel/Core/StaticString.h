#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace Corvane::EngineCore {

/// A text in a fixed array of characters; what does not fit is cut off.
template <uint32_t Capacity>
class StaticString {
public:
    StaticString() = default;
    StaticString(const char* text)
        : m_length(std::min<uint32_t>(text ? std::strlen(text) : 0, Capacity - 1)) {
        if (m_length) std::memcpy(m_text, text, m_length);
    }

    const char* GetText() const { return m_text; }
    uint32_t GetLength() const { return m_length; }

private:
    uint32_t m_length = 0;
    char m_text[Capacity] = {};
};

}  // namespace Corvane::EngineCore
