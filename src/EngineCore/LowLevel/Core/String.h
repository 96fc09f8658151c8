#pragma once

#include <cstdint>
#include <cstring>

#include "EngineCore/LowLevel/Core/StringManager.h"

namespace Corvane::EngineCore {

/// An owned text. Its size counts the terminating zero: 0 and 1 both mean empty.
/// Positions and counts are in bytes. Texts of up to 15 characters lie inside the object, which may be moved bit
/// for bit.
class String {
public:
    /// As an `end`: up to the end of the text.
    static constexpr uint32_t kToEnd = 0xFFFFFFFF;

    String() = default;
    String(const char* text) { Assign(text, text ? uint32_t(std::strlen(text)) : 0); }
    String(const char* text, uint32_t length) { Assign(text, length); }
    String(const String& other) { Assign(other.GetText(), other.GetLength()); }
    String(String&& other) noexcept { MoveFrom(other); }
    ~String() { Release(); }

    String& operator=(const String& other);
    String& operator=(String&& other) noexcept;
    String& operator=(const char* text);

    /// Never null.
    const char* GetText() const { return m_capacity == kShortCapacity ? m_short : m_long; }
    uint32_t GetSize() const { return m_size; }
    uint32_t GetLength() const { return m_size ? m_size - 1 : 0; }
    bool IsEmpty() const { return m_size <= 1; }
    /// The character at a position below the length.
    char operator[](uint32_t index) const { return GetText()[index]; }
    char& operator[](uint32_t index) { return Edit()[index]; }

    bool operator==(const String& other) const;
    bool operator==(const char* text) const;

    /// Orders by size first, then by bytes: the order of sorted tables.
    int CompareFast(const String& other) const;
    /// Alphabetical order; without case, letters compare as upper case.
    int Compare(const String& other, bool caseSensitive = true) const;
    bool BeginsBy(const String& prefix) const;
    bool EndsBy(const String& suffix) const;
    bool Contains(const char* text) const { return FindFirst(text) >= 0; }
    /// Whether the text from `start` on is `pattern`, in which '*' stands for any run of characters.
    bool Match(const char* pattern, uint32_t start = 0, bool caseSensitive = true) const;

    /// Positions of the first and last occurrence that lies within [start, end), or -1.
    int FindFirst(const char* text, uint32_t start = 0, uint32_t end = kToEnd, bool caseSensitive = true,
                  bool wholeWords = false) const;
    int FindLast(const char* text, uint32_t start = 0, uint32_t end = kToEnd, bool caseSensitive = true,
                 bool wholeWords = false) const;
    int FindFirstOf(const char* characters, uint32_t start = 0, uint32_t end = kToEnd,
                    bool caseSensitive = true) const;
    /// Finds the first match of a Lua pattern. `matchEnd` lies behind the match.
    bool FindFirstMatching(const char* pattern, uint32_t& matchStart, uint32_t& matchEnd, uint32_t start = 0,
                           uint32_t end = kToEnd) const;

    String Left(uint32_t count) const { return Mid(0, count); }
    String Mid(uint32_t start, uint32_t count = kToEnd) const;
    /// The text up to its last slash, or an empty text.
    String TrimAfterLastSlash(bool withoutSlash = false) const;
    /// False, with the outputs untouched, when there is no slash.
    bool SplitAfterLastSlash(String& head, String& tail, bool withoutSlash = false) const;

    String& operator+=(const String& other) { return AddData(other.GetLength(), other.GetText()); }
    String& operator+=(const char* text) { return AddData(text ? uint32_t(std::strlen(text)) : 0, text); }
    String& operator+=(char character) { return AddData(1, &character); }
    String& AddData(uint32_t count, const char* bytes);
    String& InsertData(const char* text, uint32_t position);
    String& RemoveData(uint32_t position, uint32_t count);
    String& ReplaceEndChars(const char* ending);
    String& Replace(char from, char to);
    /// Replaces every occurrence, from left to right. With `wholeWords`, only between two of the separators.
    String& Replace(const char* pattern, const char* replacement, bool wholeWords = false,
                    const char* separators = "");
    String& TrimRight(const char* characters);
    String& ToLower();
    String& ToUpper();
    String& URLEncode();
    String& URLDecode();
    String& HTMLEncode();
    String& HTMLDecode();

    /// Replaces the text with a formatted one.
    String& Format(const char* format, ...) __attribute__((format(printf, 2, 3)));
    /// Whether the whole text is a decimal number.
    bool IsFloat(float& number) const;

    void Empty();

protected:
    static constexpr uint32_t kShortCapacity = 16;
    static constexpr uint32_t kBorrowed = 0;

    void Assign(const char* text, uint32_t length) {
        if (length == 0) return;
        if (length < kShortCapacity) {
            std::memcpy(m_short, text, length);
            m_short[length] = 0;
            m_size = length + 1;
            return;
        }
        AssignLong(text, length);
    }

    uint32_t m_size = 0;
    /// Room for characters: `kShortCapacity` inside the object, more in a buffer of ours, `kBorrowed` in a text
    /// that belongs to somebody else.
    uint32_t m_capacity = kShortCapacity;
    union {
        char m_short[kShortCapacity] = {};
        char* m_long;
    };

private:
    void AssignLong(const char* text, uint32_t length);
    void MoveFrom(String& other) noexcept;
    void Release() {
        if (m_capacity > kShortCapacity) StringManager::ReleaseBuffer(m_capacity, m_long);
    }
    /// The characters, in a buffer of our own.
    char* Edit();
    /// Makes room for `size` characters, keeping the text. False without memory.
    bool Reserve(uint32_t size);
};

String operator+(const String& a, const String& b);
String operator+(const String& a, char b);

/// A view of a zero-terminated text that outlives it, for looking names up without a copy.
class ConstString : public String {
public:
    ConstString(const char* text);
    ConstString(const ConstString&) = delete;
    ConstString& operator=(const ConstString&) = delete;
};

}  // namespace Corvane::EngineCore
