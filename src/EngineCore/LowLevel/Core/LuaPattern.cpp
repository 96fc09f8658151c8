#include "EngineCore/LowLevel/Core/LuaPattern.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <functional>

namespace Corvane::EngineCore {

namespace {

constexpr struct {
    char name;
    int (*isMember)(int);
} kClasses[] = {
    {'a', isalpha}, {'c', iscntrl}, {'d', isdigit}, {'l', islower},  {'p', ispunct},
    {'s', isspace}, {'u', isupper}, {'w', isalnum}, {'x', isxdigit}, {'z', [](int c) { return int(c == 0); }},
};

/// The name in upper case stands for the characters outside of the class.
bool IsInClass(uint8_t character, uint8_t name) {
    for (const auto& [className, isMember] : kClasses) {
        if (className == std::tolower(name)) return bool(isMember(character)) != bool(std::isupper(name));
    }
    return name == character;
}

/// `end` lies behind the closing bracket.
bool IsInSet(uint8_t character, const char* set, const char* end) {
    const bool isComplement = set[1] == '^';
    const char* last = end - 1;
    for (const char* p = set + (isComplement ? 2 : 1); p < last; ++p) {
        bool isMember;
        if (*p == '%') {
            isMember = IsInClass(character, uint8_t(*++p));
        } else if (p[1] == '-' && p + 2 < last) {
            isMember = uint8_t(p[0]) <= character && character <= uint8_t(p[2]);
            p += 2;
        } else {
            isMember = uint8_t(*p) == character;
        }
        if (isMember) return !isComplement;
    }
    return isComplement;
}

}  // namespace

bool LuaPattern::Find(const char* start, const char*& matchStart, const char*& matchEnd) {
    const bool isAnchored = *m_pattern == '^';
    for (const char* text = start; text <= m_end && !m_error; ++text) {
        m_captureCount = 0;
        if (const char* end = Match(text, m_pattern + isAnchored)) {
            matchStart = text;
            matchEnd = end;
            return true;
        }
        if (isAnchored) break;
    }
    return false;
}

const char* LuaPattern::Match(const char* text, const char* pattern) {
    if (m_error) return nullptr;
    if (m_depth == kMaxDepth) return Fail("pattern too complex");
    ++m_depth;
    const char* end = MatchItems(text, pattern);
    --m_depth;
    return end;
}

const char* LuaPattern::MatchItems(const char* text, const char* pattern) {
    while (text && *pattern) {
        const char next = pattern[1];
        if (*pattern == '(') return MatchOpening(text, pattern + 1);
        if (*pattern == ')') return MatchClosing(text, pattern + 1);
        if (*pattern == '$' && !next) {
            if (text != m_end) return nullptr;
            break;
        }
        if (*pattern == '%' && next == 'b') {
            if (!pattern[2] || !pattern[3]) return Fail("unbalanced pattern");
            text = MatchBalanced(text, pattern + 2);
            pattern += 4;
            continue;
        }
        if (*pattern == '%' && std::isdigit(uint8_t(next))) {
            text = MatchCaptured(text, next);
            pattern += 2;
            continue;
        }
        const bool isFrontier = *pattern == '%' && next == 'f';
        if (isFrontier && pattern[2] != '[') return Fail("missing `[' or `(' after `%f' in pattern");
        const char* item = isFrontier ? pattern + 2 : pattern;
        const char* itemEnd = FindItemEnd(item);
        if (!itemEnd) return nullptr;
        if (isFrontier) {
            if (!IsFrontier(text, item, itemEnd)) return nullptr;
        } else {
            if (*itemEnd && std::strchr("*+-?", *itemEnd)) return MatchRepeated(text, item, itemEnd);
            if (!IsItemAt(text, item, itemEnd)) return nullptr;
            ++text;
        }
        pattern = itemEnd;
    }
    const bool isComplete =
        std::none_of(m_captures, m_captures + m_captureCount, std::mem_fn(&Capture::isOpen));
    return isComplete || !text ? text : Fail("malformed pattern (missing `)')");
}

const char* LuaPattern::MatchRepeated(const char* text, const char* item, const char* itemEnd) {
    const char quantifier = *itemEnd;
    const char* rest = itemEnd + 1;
    if (quantifier == '-') {
        // As few as possible.
        for (;; ++text) {
            if (const char* end = Match(text, rest)) return end;
            if (m_error || !IsItemAt(text, item, itemEnd)) return nullptr;
        }
    }
    const char* least = quantifier == '+' ? text + 1 : text;
    const char* last = text;
    while (IsItemAt(last, item, itemEnd)) {
        ++last;
        if (quantifier == '?') break;
    }
    for (; last >= least && !m_error; --last) {
        if (const char* end = Match(last, rest)) return end;
    }
    return nullptr;
}

const char* LuaPattern::MatchOpening(const char* text, const char* pattern) {
    if (m_captureCount == kMaxCaptures) return Fail("too many captures");
    const bool isPosition = *pattern == ')';
    m_captures[m_captureCount++] = {text, text, !isPosition, isPosition};
    const char* end = Match(text, pattern + isPosition);
    if (!end) --m_captureCount;
    return end;
}

const char* LuaPattern::MatchClosing(const char* text, const char* pattern) {
    int index = m_captureCount - 1;
    while (index >= 0 && !m_captures[index].isOpen) --index;
    if (index < 0) return Fail("invalid capture index");
    m_captures[index].end = text;
    m_captures[index].isOpen = false;
    const char* end = Match(text, pattern);
    if (!end) m_captures[index].isOpen = true;
    return end;
}

const char* LuaPattern::MatchBalanced(const char* text, const char* brackets) {
    if (text == m_end || *text != brackets[0]) return nullptr;
    int depth = 1;
    while (++text < m_end) {
        if (*text == brackets[1]) {
            if (--depth == 0) return text + 1;
        } else if (*text == brackets[0]) {
            ++depth;
        }
    }
    return nullptr;
}

const char* LuaPattern::MatchCaptured(const char* text, char number) {
    const int index = number - '1';
    if (index < 0 || index >= m_captureCount || m_captures[index].isOpen)
        return Fail("invalid capture index");
    const Capture& capture = m_captures[index];
    const auto length = capture.end - capture.start;
    const bool isSame = !capture.isPosition && length <= m_end - text &&
                        std::memcmp(capture.start, text, size_t(length)) == 0;
    return isSame ? text + length : nullptr;
}

bool LuaPattern::IsFrontier(const char* text, const char* set, const char* setEnd) const {
    const char before = text == m_text ? '\0' : text[-1];
    const char after = text == m_end ? '\0' : *text;
    return !IsInSet(uint8_t(before), set, setEnd) && IsInSet(uint8_t(after), set, setEnd);
}

const char* LuaPattern::FindItemEnd(const char* item) {
    const char* p = item;
    if (*p == '%') return p[1] ? p + 2 : Fail("malformed pattern (ends with `%')");
    if (*p != '[') return p + 1;
    if (*++p == '^') ++p;
    // A "]" at the beginning is a member.
    do {
        if (*p == '%' && p[1]) ++p;
        if (!*p) return Fail("malformed pattern (missing `]')");
        ++p;
    } while (*p != ']');
    return p + 1;
}

bool LuaPattern::IsItemAt(const char* text, const char* item, const char* itemEnd) const {
    if (text >= m_end) return false;
    switch (*item) {
        case '.':
            return true;
        case '%':
            return IsInClass(uint8_t(*text), uint8_t(item[1]));
        case '[':
            return IsInSet(uint8_t(*text), item, itemEnd);
        default:
            return *text == *item;
    }
}

}  // namespace Corvane::EngineCore
