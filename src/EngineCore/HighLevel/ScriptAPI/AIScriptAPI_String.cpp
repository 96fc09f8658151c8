#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include <cctype>
#include <cstdlib>
#include <cstring>

#include "EngineCore/External/LUA/Lua50.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/LowLevel/Core/Base64.h"
#include "EngineCore/LowLevel/Core/Crc32.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Md5.h"
#include "EngineCore/LowLevel/Core/Sha1.h"

namespace Corvane::EngineCore {

namespace {

// Positions count bytes, from 0 on.

int GetByte(const String& text, uint32_t index) {
    return index < text.GetLength() ? static_cast<signed char>(text[index]) : -1;
}

/// Nothing at all is in every text.
bool Contains(AnyArgument text, AnyArgument pattern) {
    const char* searched = text.call.GetText(text.position);
    const char* wanted = pattern.call.GetText(pattern.position);
    return !wanted || (searched && std::strstr(searched, wanted));
}

std::tuple<int, uint32_t> FindFirstMatching(const String& text, const char* pattern, uint32_t start) {
    uint32_t matchStart, matchEnd;
    if (!text.FindFirstMatching(pattern, matchStart, matchEnd, start)) return {-1, 0};
    return {int(matchStart), matchEnd - matchStart};
}

/// Adds the pieces between the delimiters; false when there is no delimiter.
bool Explode(const String& text, AIVariable::Table& result, const String& delimiter) {
    const auto addPiece = [&](uint32_t start, uint32_t length) {
        AIVariable piece;
        piece.SetStringValue(text.Mid(start, length));
        result.Add(std::move(piece));
    };
    uint32_t start = 0;
    for (int end; (end = text.FindFirst(delimiter.GetText(), start)) >= 0;) {
        addPiece(start, uint32_t(end) - start);
        start = uint32_t(end) + delimiter.GetLength();
    }
    if (start > 0 && start < text.GetLength()) addPiece(start, String::kToEnd);
    return start > 0;
}

/// Gives no result, not even nil, for what is no number.
void ToNumber(const String& text, ScriptCall& call) {
    float number;
    if (text.BeginsBy("0x"))
        call.Push(float(std::min(std::strtoull(text.GetText(), nullptr, 16), 0xFFFFFFFFull)));
    else if (text.IsFloat(number))
        call.Push(number);
}

/// A negative start counts from the end.
String GetSubString(const String& text, int32_t start, int32_t length) {
    if (length <= 0) return {};
    if (start < 0) start = std::max(start + int32_t(text.GetLength()), 0);
    return text.Mid(uint32_t(start), uint32_t(length));
}

String Reverse(String text) {
    if (!text.IsEmpty()) std::reverse(&text[0], &text[0] + text.GetLength());
    return text;
}

int Compare(const char* text, const char* other) {
    const int order = std::strcmp(text, other);
    return (order > 0) - (order < 0);
}

String EncodeBase64(const String& text, bool isHexadecimal) {
    if (!isHexadecimal) return Base64::Encode(text.GetLength(), text.GetText());
    if (text.GetLength() % 2) return {};
    Array<uint8_t> bytes;
    for (uint32_t i = 0; i < text.GetLength(); i += 2)
        bytes.Add(uint8_t(std::strtoul(text.Mid(i, 2).GetText(), nullptr, 16)));
    return Base64::Encode(bytes.GetCount(), bytes.GetData());
}

template <String& (String::*kMethod)()>
constexpr auto Changed = [](const String& text) {
    String result = text;
    return (result.*kMethod)();
};

// Formatting.

/// One item of a format: a conversion letter with what stands between it and the percent sign.
class FormatItem {
public:
    /// Begins behind the percent sign.
    explicit FormatItem(const char* start) : m_start(start), m_letter(start) {
        while (*m_letter && std::strchr("-+ #0", *m_letter)) ++m_letter;
        SkipTwoDigits();
        m_hasPrecision = *m_letter == '.';
        if (!m_hasPrecision) return;
        ++m_letter;
        SkipTwoDigits();
    }

    /// The format goes on there.
    const char* GetEnd() const { return *m_letter ? m_letter + 1 : m_letter; }

    void AppendTo(String& text, AnyArgument value) const {
        constexpr ptrdiff_t kMaxLength = 18;
        const auto warn = [](const char* reason) { Log::Warning(Log::kScripting, reason); };
        if (std::isdigit(static_cast<unsigned char>(*m_letter)))
            warn("invalid format (width or precision too long)");
        if (m_letter - m_start > kMaxLength) return warn("invalid format (too long)");

        switch (*m_letter) {
            case 'c':
            case 'd':
            case 'i':
                return Append(text, value.Get<int32_t>());
            case 'o':
            case 'u':
            case 'x':
            case 'X':
                return Append(text, value.Get<uint32_t>());
            case 'e':
            case 'E':
            case 'f':
            case 'g':
            case 'G':
                return Append(text, double(value.Get<float>()));
            case 's':
                return AppendText(text, value.call.GetText(value.position));
            default:
                warn("invalid option to `format'");
        }
    }

private:
    void SkipTwoDigits() {
        for (int i = 0; i < 2 && std::isdigit(static_cast<unsigned char>(*m_letter)); ++i) ++m_letter;
    }
    /// Long texts are taken whole, whatever the width.
    void AppendText(String& text, const char* value) const {
        constexpr size_t kLongText = 100;
        if (!value) return;
        if (!m_hasPrecision && std::strlen(value) >= kLongText)
            text += value;
        else
            Append(text, value);
    }
    template <typename T>
    void Append(String& text, T value) const {
        const String format = "%" + String(m_start, uint32_t(m_letter - m_start + 1));
        char buffer[512];
        std::snprintf(buffer, sizeof(buffer), format.GetText(), value);
        text += buffer;
    }

    const char* m_start;
    const char* m_letter;
    bool m_hasPrecision;
};

String Format(const char* format, MoreArguments values) {
    String text;
    uint32_t next = 0;
    while (const char* percent = std::strchr(format, '%')) {
        text.AddData(uint32_t(percent - format), format);
        if (percent[1] == '%') {
            text += '%';
            format = percent + 2;
            continue;
        }
        const FormatItem item(percent + 1);
        item.AppendTo(text, values[next++]);
        format = item.GetEnd();
    }
    return text += format;
}

constexpr ScriptFunction kFunctions[] = {
    {"isEmpty", "bEmpty", "sString", Call<&String::IsEmpty>},
    {"getLength", "nLength", "sString", Call<&String::GetLength>,
     "in bytes, as all places in texts: \"ü\" has two, a Japanese letter three"},
    {"getByte", "nByte", "sString, nIndex", Call<GetByte>},
    {"format", "sString", "sFormat, ...", Call<Format>,
     "\"%d\" writes a whole number in full, which .. rounds to six digits"},
    {"replace", "sString", "sString, sPattern0, sPattern1",
     [](const String& text, const char* pattern, const char* replacement) {
         return String(text).Replace(pattern, replacement);
     }},
    {"contains", "bYes", "sString, sPattern", Call<Contains>},
    {"findFirst", "nIndex", "sString, sPattern, nStartIndex",
     [](const String& text, const char* pattern, uint32_t start) { return text.FindFirst(pattern, start); }},
    {"findFirstMatching", "nIndex, nLength", "sString, sPattern, nStartIndex", Call<FindFirstMatching>},
    {"explode", "bOK", "sString, tResult, sDelimiter", Call<Explode>,
     "adds the pieces to the table, but not the last one when it is empty; false, and none, when the text "
     "has no delimiter"},
    {"lower", "sString", "sString", Changed<&String::ToLower>},
    {"upper", "sString", "sString", Changed<&String::ToUpper>},
    {"toNumber", "nNumber", "sString", Call<ToNumber>},
    {"getSubString", "sString", "sString, nStart, nLength", Call<GetSubString>},
    {"crc32", "sString", "sString",
     [](const char* text) { return String().Format("%08x", Crc32::Compute(text)); }},
    {"md5", "sString", "sString", Call<&Md5::Compute>},
    {"sha1", "sString", "sString", [](const String& text) { return Sha1::Compute(text); }},
    {"hmacsha1", "sString", "sString, sKey",
     [](const String& text, const String& key) { return Sha1::Compute(text, key); }},
    {"reverse", "sString", "sString", [](const String& text) { return Reverse(text); }},
    {"compare", "nResult", "sString, sOtherString", Call<Compare>},
    {"encodeHTML", "sString", "sString", Changed<&String::HTMLEncode>},
    {"decodeHTML", "sString", "sString", Changed<&String::HTMLDecode>},
    {"encodeURL", "sString", "sString", Changed<&String::URLEncode>},
    {"decodeURL", "sString", "sString", Changed<&String::URLDecode>},
    {"encodeBase64", "sString", "sString, bHexadecimal", Call<EncodeBase64>},
    {"len", lua_string_len},
    {"sub", lua_string_sub},
    {"char", lua_string_char},
    {"rep", lua_string_rep},
    {"byte", lua_string_byte},
    {"dump", lua_string_dump},
    {"find", lua_string_find},
    {"gfind", lua_string_gfind},
    {"gsub", lua_string_gsub},
};

}  // namespace

constinit ScriptPackage AIScriptAPI_String("string", kFunctions);

}  // namespace Corvane::EngineCore
