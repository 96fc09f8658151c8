#include "EngineCore/LowLevel/Core/String.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstdio>

namespace Corvane::EngineCore {

void String::AssignLong(const char* text, uint32_t length) {
    if (!Reserve(uint64_t(length) + 1)) return;
    std::memcpy(m_long, text, length);
    m_long[length] = 0;
    m_size = length + 1;
}

bool String::Reserve(uint64_t size) {
    if (size <= kShortCapacity) return true;
    // Whole pool blocks: what is left of one lets the text grow in place.
    const uint64_t capacity = (size + 31) & ~uint64_t(31);
    if (capacity > UINT32_MAX) return false;
    char* buffer = StringManager::GetBuffer(uint32_t(capacity));
    if (!buffer) return false;
    m_capacity = uint32_t(capacity);
    m_long = buffer;
    return true;
}

String& String::Splice(uint32_t position, uint32_t removed, const char* text, uint32_t added) {
    const uint32_t length = GetLength();
    const uint32_t tail = length - position - removed;
    const uint64_t newSize = uint64_t(position) + added + tail + 1;
    const char* old = GetText();
    const bool isOwnPiece = uintptr_t(text) - uintptr_t(old) <= length;

    if (newSize <= m_capacity && !isOwnPiece) {
        char* place = Edit() + position;
        if (tail) std::memmove(place + added, place + removed, tail);
        if (added) std::memcpy(place, text, added);
        SetLength(uint32_t(newSize - 1));
        return *this;
    }
    String result;
    // A text that grows once will grow again.
    if (!result.Reserve(std::max<uint64_t>(newSize, length ? uint64_t(m_capacity) * 2 : 0))) return *this;
    char* place = result.Edit();
    std::memcpy(place, old, position);
    if (added) std::memcpy(place + position, text, added);
    std::memcpy(place + position + added, old + position + removed, tail);
    result.SetLength(uint32_t(newSize - 1));
    return *this = std::move(result);
}

String operator+(const String& a, const String& b) {
    String sum;
    if (!sum.Reserve(uint64_t(a.GetLength()) + b.GetLength() + 1)) return sum;
    sum += a;
    sum += b;
    return sum;
}

String operator+(const String& a, char b) {
    return a + String(&b, 1);
}

String String::Mid(uint32_t start, uint32_t count) const {
    if (start >= GetLength()) return String();
    return String(GetText() + start, std::min(count, GetLength() - start));
}

String String::TrimAfterLastSlash(bool withoutSlash) const {
    String head, tail;
    SplitAfterLastSlash(head, tail, withoutSlash);
    return head;
}

bool String::SplitAfterLastSlash(String& head, String& tail, bool withoutSlash) const {
    const char* text = GetText();
    const void* slash = memrchr(text, '/', GetLength());
    if (!slash) return false;
    const auto position = uint32_t(static_cast<const char*>(slash) - text);
    // Either output may be this very text.
    String newHead = Left(withoutSlash ? position : position + 1);
    tail = Mid(position + 1);
    head = std::move(newHead);
    return true;
}

String& String::AddData(uint32_t count, const char* bytes) {
    return bytes ? Splice(GetLength(), 0, bytes, count) : *this;
}

String& String::InsertData(const char* text, uint32_t position) {
    return text ? Splice(std::min(position, GetLength()), 0, text, uint32_t(std::strlen(text))) : *this;
}

String& String::RemoveData(uint32_t position, uint32_t count) {
    if (position >= GetLength()) return *this;
    return Splice(position, std::min(count, GetLength() - position), "", 0);
}

String& String::ReplaceEndChars(const char* ending) {
    const uint32_t count = ending ? uint32_t(std::strlen(ending)) : 0;
    if (count > GetLength()) return *this;
    return Splice(GetLength() - count, count, ending, count);
}

String& String::Replace(char from, char to) {
    char* text = Edit();
    std::replace(text, text + GetLength(), from, to);
    return *this;
}

String& String::TrimRight(const char* characters) {
    uint32_t length = GetLength();
    while (length && std::strchr(characters, GetText()[length - 1])) --length;
    return RemoveData(length, kToEnd);
}

String& String::ToLower() {
    char* text = Edit();
    std::transform(text, text + GetLength(), text, [](unsigned char c) { return char(std::tolower(c)); });
    return *this;
}

String& String::ToUpper() {
    char* text = Edit();
    std::transform(text, text + GetLength(), text, [](unsigned char c) { return char(std::toupper(c)); });
    return *this;
}

String& String::Format(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    FormatList(format, arguments);
    va_end(arguments);
    return *this;
}

String& String::FormatList(const char* format, va_list arguments) {
    va_list again;
    va_copy(again, arguments);
    char start[256];
    const int length = std::vsnprintf(start, sizeof(start), format, arguments);
    // A new text, as the arguments may point into the old one.
    String result;
    if (length > 0 && length < int(sizeof(start))) {
        result.Assign(start, uint32_t(length));
    } else if (length > 0 && result.Reserve(uint64_t(length) + 1)) {
        result.m_size = uint32_t(length) + 1;
        std::vsnprintf(result.m_long, result.m_size, format, again);
    }
    va_end(again);
    return *this = std::move(result);
}

bool String::IsFloat(float& number) const {
    if (IsEmpty()) return false;
    float value = 0, exponent = 0;
    // The weight of the last digit of a fraction; 10 before the point.
    float step = 10;
    bool isNegative = false, hasExponent = false, isExponentNegative = false;
    for (uint32_t i = 0; i < GetLength(); ++i) {
        const char c = (*this)[i];
        if (c >= '0' && c <= '9') {
            const auto digit = float(c - '0');
            if (hasExponent)
                exponent = exponent * 10 + digit;
            else if (step == 10)
                value = value * 10 + digit;
            else
                value += digit * (step /= 10);
        } else if (c == '.') {
            step = 1;
        } else if (c == 'e' || c == 'E') {
            exponent *= 10;
            hasExponent = true;
        } else if (c == '-') {
            if (hasExponent)
                isExponentNegative = true;
            else if (value == 0)
                isNegative = true;
            else
                return false;
        } else if (c != '+') {
            return false;
        }
    }
    if (hasExponent) value *= std::pow(10.0f, isExponentNegative ? -exponent : exponent);
    number = isNegative ? -value : value;
    return true;
}

}  // namespace Corvane::EngineCore
