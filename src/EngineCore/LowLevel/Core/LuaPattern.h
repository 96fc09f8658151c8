#pragma once

#include <cstdint>

namespace Corvane::EngineCore {

/// Searches a text for a pattern of Lua 5.0's string library.
class LuaPattern {
public:
    /// All three outlive the object. The text may hold zeros, the pattern ends at its first.
    LuaPattern(const char* pattern, const char* text, const char* end)
        : m_pattern(pattern), m_text(text), m_end(end) {}

    /// Finds the first match that begins at `start` or later. `matchEnd` lies behind its last character.
    bool Find(const char* start, const char*& matchStart, const char*& matchEnd);
    /// What is wrong with the pattern, or null.
    const char* GetError() const { return m_error; }

private:
    struct Capture {
        const char* start;
        const char* end;
        /// Still without its closing bracket, or "()", which stands for a position.
        bool isOpen, isPosition;
    };

    static constexpr int kMaxCaptures = 32;
    /// Repetitions and captures that may lie within each other; it bounds the stack.
    static constexpr int kMaxDepth = 200;

    /// Each of these gives the end of the match of `pattern` at `text`, or null.
    const char* Match(const char* text, const char* pattern);
    const char* MatchItems(const char* text, const char* pattern);
    const char* MatchRepeated(const char* text, const char* item, const char* itemEnd);
    const char* MatchOpening(const char* text, const char* pattern);
    const char* MatchClosing(const char* text, const char* pattern);
    const char* MatchBalanced(const char* text, const char* brackets);
    const char* MatchCaptured(const char* text, char number);
    bool IsFrontier(const char* text, const char* set, const char* setEnd) const;

    const char* FindItemEnd(const char* item);
    bool IsItemAt(const char* text, const char* item, const char* itemEnd) const;

    const char* Fail(const char* error) {
        if (!m_error) m_error = error;
        return nullptr;
    }

    const char* m_pattern;
    const char* m_text;
    const char* m_end;
    const char* m_error = nullptr;
    Capture m_captures[kMaxCaptures] = {};
    int m_captureCount = 0;
    int m_depth = 0;
};

}  // namespace Corvane::EngineCore
