#include "EngineCore/LowLevel/Core/String.h"

#include <algorithm>
#include <cctype>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/LuaPattern.h"

namespace Corvane::EngineCore {

namespace {

bool AreEqual(char a, char b, bool caseSensitive) {
    return a == b || (!caseSensitive && std::toupper(uint8_t(a)) == std::toupper(uint8_t(b)));
}

/// One search for a text within a range of another.
class Search {
public:
    Search(const String& text, const char* pattern, uint32_t start, uint32_t end, bool caseSensitive,
           bool wholeWords)
        : m_text(text.GetText()),
          m_pattern(pattern),
          m_length(pattern ? uint32_t(std::strlen(pattern)) : 0),
          m_start(start),
          m_end(end == String::kToEnd ? text.GetLength() : end),
          m_caseSensitive(caseSensitive),
          m_wholeWords(wholeWords) {
        m_isPossible = m_length && m_end <= text.GetLength() && start <= m_end && m_length <= m_end - start;
    }

    int FindFirst() const {
        if (!m_isPossible) return -1;
        for (uint32_t i = m_start; i <= m_end - m_length; ++i) {
            if (IsAt(i)) return int(i);
        }
        return -1;
    }
    int FindLast() const {
        if (!m_isPossible) return -1;
        for (uint32_t i = m_end - m_length + 1; i-- > m_start;) {
            if (IsAt(i)) return int(i);
        }
        return -1;
    }

private:
    bool IsAt(uint32_t position) const {
        for (uint32_t i = 0; i < m_length; ++i) {
            if (!AreEqual(m_text[position + i], m_pattern[i], m_caseSensitive)) return false;
        }
        if (!m_wholeWords) return true;
        const uint32_t behind = position + m_length;
        return !(position > m_start && std::isalnum(uint8_t(m_text[position - 1]))) &&
               !(behind < m_end && std::isalnum(uint8_t(m_text[behind])));
    }

    const char* m_text;
    const char* m_pattern;
    uint32_t m_length, m_start, m_end;
    bool m_caseSensitive, m_wholeWords, m_isPossible;
};

}  // namespace

int String::Compare(const String& other, bool caseSensitive) const {
    const uint32_t common = std::min(GetLength(), other.GetLength());
    for (uint32_t i = 0; i < common; ++i) {
        const char a = GetText()[i], b = other.GetText()[i];
        if (AreEqual(a, b, caseSensitive)) continue;
        return caseSensitive ? uint8_t(a) - uint8_t(b) : std::toupper(uint8_t(a)) - std::toupper(uint8_t(b));
    }
    return GetLength() < other.GetLength() ? -1 : GetLength() > other.GetLength();
}

bool String::BeginsBy(const String& prefix) const {
    const uint32_t length = prefix.GetLength();
    return length <= GetLength() && std::memcmp(GetText(), prefix.GetText(), length) == 0;
}

bool String::EndsBy(const String& suffix) const {
    const uint32_t length = suffix.GetLength();
    return length <= GetLength() &&
           std::memcmp(GetText() + GetLength() - length, suffix.GetText(), length) == 0;
}

bool String::Match(const char* pattern, uint32_t start, bool caseSensitive) const {
    if (!pattern || !*pattern || start >= GetLength()) return false;
    const char* text = GetText() + start;
    const char* end = GetText() + GetLength();
    // Where to go on when the characters behind the last star don't match: one character later.
    const char* afterStar = nullptr;
    const char* retry = nullptr;
    while (text < end) {
        if (*pattern == '*') {
            afterStar = ++pattern;
            retry = text;
        } else if (*pattern && AreEqual(*text, *pattern, caseSensitive)) {
            ++pattern;
            ++text;
        } else if (afterStar) {
            pattern = afterStar;
            text = ++retry;
        } else {
            return false;
        }
    }
    while (*pattern == '*') ++pattern;
    return !*pattern;
}

int String::FindFirst(const char* text, uint32_t start, uint32_t end, bool caseSensitive,
                      bool wholeWords) const {
    return Search(*this, text, start, end, caseSensitive, wholeWords).FindFirst();
}

int String::FindLast(const char* text, uint32_t start, uint32_t end, bool caseSensitive,
                     bool wholeWords) const {
    return Search(*this, text, start, end, caseSensitive, wholeWords).FindLast();
}

int String::FindFirstOf(const char* characters, uint32_t start, uint32_t end, bool caseSensitive) const {
    if (!characters) return -1;
    end = std::min(end, GetLength());
    for (uint32_t i = start; i < end; ++i) {
        for (const char* c = characters; *c; ++c) {
            if (AreEqual(GetText()[i], *c, caseSensitive)) return int(i);
        }
    }
    return -1;
}

bool String::FindFirstMatching(const char* pattern, uint32_t& matchStart, uint32_t& matchEnd, uint32_t start,
                               uint32_t end) const {
    if (!pattern || !*pattern || IsEmpty() || start > GetLength()) return false;
    const char* text = GetText();
    LuaPattern matcher(pattern, text, text + std::min(end, GetLength()));
    const char *first, *last;
    if (matcher.Find(text + start, first, last)) {
        matchStart = uint32_t(first - text);
        matchEnd = uint32_t(last - text);
        return true;
    }
    if (matcher.GetError()) Log::Warning(Log::kGeneral, matcher.GetError());
    return false;
}

String& String::Replace(const char* pattern, const char* replacement) {
    String result;
    uint32_t done = 0;
    for (int found; (found = FindFirst(pattern, done)) >= 0;) {
        result.AddData(uint32_t(found) - done, GetText() + done);
        result += replacement;
        done = uint32_t(found) + uint32_t(std::strlen(pattern));
    }
    if (done == 0) return *this;
    result.AddData(GetLength() - done, GetText() + done);
    return *this = std::move(result);
}

}  // namespace Corvane::EngineCore
