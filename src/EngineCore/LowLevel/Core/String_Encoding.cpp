#include "EngineCore/LowLevel/Core/String.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>

#include "EngineCore/LowLevel/Core/Unicode.h"

namespace Corvane::EngineCore {

namespace {

/// Special characters that HTML names, ordered by their byte in Latin-1 (and in Windows-1252 below 160).
struct Entity {
    uint8_t byte;
    const char* name;
};

constexpr Entity kEntities[] = {
    {32, "nbsp"},    {34, "quot"},    {38, "amp"},     {60, "lt"},      {62, "gt"},      {128, "euro"},
    {150, "mdash"},  {161, "iexcl"},  {162, "cent"},   {163, "pound"},  {165, "yen"},    {167, "sect"},
    {169, "copy"},   {171, "laquo"},  {174, "reg"},    {177, "plusmn"}, {181, "micro"},  {182, "para"},
    {183, "middot"}, {187, "raquo"},  {191, "iquest"}, {192, "Agrave"}, {193, "Aacute"}, {194, "Acirc"},
    {195, "Atilde"}, {196, "Auml"},   {197, "Aring"},  {198, "AElig"},  {199, "Ccedil"}, {200, "Egrave"},
    {201, "Eacute"}, {202, "Ecirc"},  {203, "Euml"},   {204, "Igrave"}, {205, "Iacute"}, {206, "Icirc"},
    {207, "Iuml"},   {209, "Ntilde"}, {210, "Ograve"}, {211, "Oacute"}, {212, "Ocirc"},  {213, "Otilde"},
    {214, "Ouml"},   {216, "Oslash"}, {217, "Ugrave"}, {218, "Uacute"}, {219, "Ucirc"},  {220, "Uuml"},
    {223, "szlig"},  {224, "agrave"}, {225, "aacute"}, {226, "acirc"},  {227, "atilde"}, {228, "auml"},
    {229, "aring"},  {230, "aelig"},  {231, "ccedil"}, {232, "egrave"}, {233, "eacute"}, {234, "ecirc"},
    {235, "euml"},   {236, "igrave"}, {237, "iacute"}, {238, "icirc"},  {239, "iuml"},   {241, "ntilde"},
    {242, "ograve"}, {243, "oacute"}, {244, "ocirc"},  {245, "otilde"}, {246, "ouml"},   {247, "divide"},
    {248, "oslash"}, {249, "ugrave"}, {250, "uacute"}, {251, "ucirc"},  {252, "uuml"},   {255, "yuml"},
};

/// The number that stands for a byte in HTML, or 0 when the byte stands for itself.
uint32_t GetReferenceNumber(uint8_t byte) {
    // A plain space and an ampersand depend on their neighbours; two signs have other numbers in Unicode.
    if (byte == ' ' || byte == '&') return 0;
    if (byte == 128) return 8364;
    if (byte == 150) return 8211;
    for (const Entity& entity : kEntities) {
        if (entity.byte == byte) return byte;
    }
    return 0;
}

/// Appends what a reference stands for. `reference` is the text between '&' and ';'. False for unknown names.
bool DecodeReference(const String& reference, String& result) {
    if (reference[0] == '#') {
        uint8_t bytes[Unicode::kMaxBytes];
        const uint32_t code = uint32_t(std::strtoul(reference.GetText() + 1, nullptr, 10));
        if (code) result.AddData(Unicode::UCS4toUTF8(code, bytes), reinterpret_cast<char*>(bytes));
        return true;
    }
    for (const Entity& entity : kEntities) {
        if (reference == entity.name) {
            result += char(entity.byte);
            return true;
        }
    }
    return false;
}

int GetDigitValue(char hexadecimal) {
    return hexadecimal <= '9' ? hexadecimal - '0' : std::tolower(hexadecimal) - 'a' + 10;
}

}  // namespace

String& String::URLEncode() {
    static constexpr char kDigits[] = "0123456789ABCDEF";
    String result;
    for (uint32_t i = 0; i < GetLength(); ++i) {
        const auto byte = uint8_t(GetText()[i]);
        const char code[] = {'%', kDigits[byte >> 4], kDigits[byte & 15]};
        if (std::isalnum(byte))
            result += char(byte);
        else if (byte == ' ')
            result += '+';
        else
            result.AddData(sizeof(code), code);
    }
    return *this = std::move(result);
}

String& String::URLDecode() {
    char* text = Edit();
    char* write = text;
    const char* end = text + GetLength();
    for (const char* read = text; read < end; ++read) {
        const bool isCode = *read == '%' && end - read > 2 && std::isxdigit(uint8_t(read[1])) &&
                            std::isxdigit(uint8_t(read[2]));
        if (!isCode) {
            *write++ = *read == '+' ? ' ' : *read;
            continue;
        }
        const int byte = GetDigitValue(read[1]) * 16 + GetDigitValue(read[2]);
        // A zero would cut the text off.
        if (byte) *write++ = char(byte);
        read += 2;
    }
    SetLength(uint32_t(write - text));
    return *this;
}

String& String::HTMLEncode() {
    String result;
    for (uint32_t i = 0; i < GetLength(); ++i) {
        const char c = GetText()[i];
        uint32_t code;
        const uint32_t length = Unicode::UTF8toUCS4(reinterpret_cast<const uint8_t*>(GetText() + i), code);
        if (length > 1) {
            result.AddData(length, GetText() + i);
            i += length - 1;
            continue;
        }
        uint32_t number = GetReferenceNumber(uint8_t(c));
        // Browsers show a run of spaces as one; every second one becomes fixed.
        if (c == ' ' && !result.IsEmpty() && result.GetText()[result.GetLength() - 1] == ' ') number = 160;
        if (c == '&' && GetText()[i + 1] == '#') number = '&';
        if (!number) {
            result += c;
            continue;
        }
        char reference[12];
        std::snprintf(reference, sizeof(reference), "&#%u;", number);
        result += reference;
    }
    return *this = std::move(result);
}

String& String::HTMLDecode() {
    String result;
    for (uint32_t i = 0; i < GetLength();) {
        const char* text = GetText() + i;
        // The ';' stands at most 7 bytes behind the '&'.
        const size_t reach = std::min<size_t>(GetLength() - i, 8);
        const void* end = *text == '&' ? std::memchr(text, ';', reach) : nullptr;
        const auto length = end ? uint32_t(static_cast<const char*>(end) - text) : 0;
        if (end && DecodeReference(String(text + 1, length - 1), result)) {
            i += length + 1;
        } else {
            result += *text;
            ++i;
        }
    }
    return *this = std::move(result);
}

}  // namespace Corvane::EngineCore
