#pragma once

#include <cstdarg>
#include <cstdint>
#include <cstring>
#include <utility>

#include "EngineCore/LowLevel/Core/StringManager.h"

namespace Corvane::EngineCore {

/// An owned text. Its size counts the terminating zero, and is 0 when the text is empty.
/// Positions and counts are in bytes. Texts of up to 15 characters lie inside the object, which may be moved
/// bit for bit. Without memory for a change the text stays as it was, or empty.
///
/// Any thread may have texts, and read one that nobody changes. A text may go on another thread than its own.
class String {
public:
    /// As an `end`: up to the end of the text.
    static constexpr uint32_t kToEnd = 0xFFFFFFFF;

    String() {}
    String(const char* text) { Assign(text, text ? uint32_t(std::strlen(text)) : 0); }
    String(const char* text, uint32_t length) { Assign(text, length); }
    String(const String& other) {
        if (other.m_capacity == kShortCapacity)
            CopyBits(other);
        else
            Assign(other.m_long, other.GetLength());
    }
    String(String&& other) noexcept {
        if (other.m_capacity == kBorrowed)
            Assign(other.m_long, other.GetLength());
        else
            TakeBits(other);
    }
    ~String() { Release(); }

    String& operator=(const String& other) {
        if (m_capacity != kShortCapacity || other.m_capacity != kShortCapacity)
            return SetData(other.GetText(), other.GetLength());
        CopyBits(other);
        return *this;
    }
    String& operator=(String&& other) noexcept {
        if (other.m_capacity == kBorrowed) return *this = other;
        if (this == &other) return *this;
        Release();
        TakeBits(other);
        return *this;
    }
    String& operator=(const char* text) { return SetData(text, text ? uint32_t(std::strlen(text)) : 0); }

    /// Never null.
    const char* GetText() const { return m_capacity == kShortCapacity ? m_short : m_long; }
    uint32_t GetSize() const { return m_size; }
    uint32_t GetLength() const { return m_size ? m_size - 1 : 0; }
    bool IsEmpty() const { return m_size == 0; }
    /// The character at a position below the length.
    char operator[](uint32_t index) const { return GetText()[index]; }
    char& operator[](uint32_t index) { return Edit()[index]; }

    bool operator==(const String& other) const { return CompareFast(other) == 0; }
    bool operator==(const char* text) const {
        const size_t length = text ? std::strlen(text) : 0;
        return length == GetLength() && std::memcmp(GetText(), text, length) == 0;
    }

    /// Orders by size first, then by bytes: the order of sorted tables.
    int CompareFast(const String& other) const {
        if (m_size != other.m_size) return m_size < other.m_size ? -1 : 1;
        return std::memcmp(GetText(), other.GetText(), m_size);
    }
    /// Alphabetical order; without case, letters compare as upper case.
    int Compare(const String& other, bool caseSensitive = true) const;
    bool BeginsBy(const String& prefix) const;
    bool EndsBy(const String& suffix) const;
    bool Contains(const char* text) const { return FindFirst(text) >= 0; }
    /// Whether the text from `start` on is `pattern`, in which '*' stands for any run of characters. An empty
    /// text or pattern never matches.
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
    String& operator+=(char character) {
        if (m_size == 0 || m_size >= m_capacity) return AddData(1, &character);
        char* end = Edit() + m_size++;
        end[-1] = character;
        end[0] = 0;
        return *this;
    }
    String& AddData(uint32_t count, const char* bytes);
    String& InsertData(const char* text, uint32_t position);
    String& RemoveData(uint32_t position, uint32_t count);
    /// Writes `ending` over the last characters.
    String& ReplaceEndChars(const char* ending);
    String& Replace(char from, char to);
    /// Replaces every occurrence, from left to right.
    String& Replace(const char* pattern, const char* replacement);
    String& TrimRight(const char* characters);
    String& ToLower();
    String& ToUpper();
    String& URLEncode();
    String& URLDecode();
    /// Gives references to the special characters of a text. Those of UTF-8 stay, other bytes are Latin-1.
    String& HTMLEncode();
    /// Numeric references become UTF-8, named ones single bytes.
    String& HTMLDecode();

    /// Replaces the text with a formatted one.
    String& Format(const char* format, ...) __attribute__((format(printf, 2, 3)));
    String& FormatList(const char* format, va_list arguments);
    /// Whether the whole text is a decimal number.
    bool IsFloat(float& number) const;

    void Empty() {
        Release();
        Clear();
    }

protected:
    static constexpr uint32_t kShortCapacity = 16;
    static constexpr uint32_t kBorrowed = 0;

    uint32_t m_size = 0;
    /// Room for characters: `kShortCapacity` inside the object, more in a buffer of ours, `kBorrowed` in a
    /// text that belongs to somebody else.
    uint32_t m_capacity = kShortCapacity;
    union {
        char m_short[kShortCapacity] = {};
        char* m_long;
    };

private:
    friend String operator+(const String& a, const String& b);

    /// Fills a new object.
    void Assign(const char* text, uint32_t length) {
        if (length >= kShortCapacity) return AssignLong(text, length);
        if (length == 0) return;
        CopyShort(text, length);
        m_size = length + 1;
    }
    /// Copies 1 to 15 characters.
    void CopyShort(const char* text, uint32_t length);
    void AssignLong(const char* text, uint32_t length);
    void Clear() {
        m_size = 0;
        m_capacity = kShortCapacity;
        m_short[0] = 0;
    }
    void CopyBits(const String& other) {
        m_size = other.m_size;
        m_capacity = other.m_capacity;
        std::memcpy(m_short, other.m_short, sizeof(m_short));
    }
    void TakeBits(String& other) {
        CopyBits(other);
        other.Clear();
    }
    void Release() {
        if (m_capacity > kShortCapacity) StringManager::ReleaseBuffer(m_capacity, m_long);
    }

    String& SetData(const char* text, uint32_t length) {
        if (length >= m_capacity) return *this = String(text, length);
        // The new text may be a piece of the old one.
        if (length) std::memmove(Edit(), text, length);
        SetLength(length);
        return *this;
    }
    /// Puts `added` characters in place of the `removed` ones at `position`, which must exist.
    String& Splice(uint32_t position, uint32_t removed, const char* text, uint32_t added);
    /// Gives an empty text room for `size` characters. False without memory.
    bool Reserve(uint64_t size);
    /// The characters, in a buffer of our own.
    char* Edit() {
        if (m_capacity == kBorrowed) *this = String(m_long, GetLength());
        return m_capacity == kShortCapacity ? m_short : m_long;
    }
    void SetLength(uint32_t length) {
        m_size = length ? length + 1 : 0;
        (m_capacity == kShortCapacity ? m_short : m_long)[length] = 0;
    }
};

inline void String::CopyShort(const char* text, uint32_t length) {
    const auto load = [text](auto word, uint32_t position) {
        std::memcpy(&word, text + position, sizeof(word));
        return uint64_t(word);
    };
    uint64_t low, high = 0;
    if (length >= 8) {
        low = load(uint64_t(), 0);
        // The last 8 characters without those in `low`. In two steps, as none may shift by all 64 bits.
        high = load(uint64_t(), length - 8) >> 8 >> 8 * (15 - length);
    } else if (length >= 4) {
        low = load(uint32_t(), 0) | load(uint32_t(), length - 4) << 8 * (length - 4);
    } else {
        const uint32_t middle = length / 2, last = length - 1;
        low = load(uint8_t(), 0) | load(uint8_t(), middle) << 8 * middle | load(uint8_t(), last) << 8 * last;
    }
    // One write of 16 bytes: after smaller ones the processor stalls when the object is copied or moved.
    typedef uint64_t Words __attribute__((vector_size(kShortCapacity)));
    const Words words = {low, high};
    std::memcpy(m_short, &words, sizeof(words));
}

String operator+(const String& a, const String& b);
String operator+(const String& a, char b);

/// A view of a zero-terminated text that outlives it, for looking names up without a copy.
class ConstString : public String {
public:
    ConstString(const char* text) {
        if (!text || !*text) return;
        m_size = uint32_t(std::strlen(text)) + 1;
        m_capacity = kBorrowed;
        m_long = const_cast<char*>(text);
    }
    ConstString(const ConstString&) = delete;
    ConstString& operator=(const ConstString&) = delete;
};

}  // namespace Corvane::EngineCore
