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
    StaticString(const char* text) { *this += text; }

    const char* GetText() const { return m_text; }
    uint32_t GetLength() const { return m_length; }

    StaticString& operator+=(const char* text) {
        const uint32_t count = std::min<uint32_t>(text ? std::strlen(text) : 0, Capacity - 1 - m_length);
        if (count) std::memcpy(m_text + m_length, text, count);
        m_length += count;
        m_text[m_length] = 0;
        return *this;
    }
    void Empty() { m_text[m_length = 0] = 0; }

private:
    uint32_t m_length = 0;
    char m_text[Capacity] = {};
};

using PathString = StaticString<1024>;

}  // namespace Corvane::EngineCore
