#include "EngineCore/HighLevel/Scripting/Script.h"

#include <cctype>

namespace Corvane::EngineCore {

namespace {

/// What is no code in a script. The first kind that fits counts.
constexpr struct {
    const char* begin;
    const char* end;
    bool hasEscapes;
    char mask;
} kNoCode[] = {
    {"--[[", "]]", false, ' '}, {"--", "\n", false, ' '}, {"[[", "]]", false, '"'},
    {"\"", "\"", true, '"'},    {"'", "'", true, '"'},
};

// Patterns of words in code, and of what stands around the names in "function Table.name (".
constexpr const char* kLocal = "%f[%w_]local%f[^%w_]";
constexpr const char* kFor = "%f[%w_]for%f[^%w_]";
constexpr const char* kReturn = "%f[%w_]return%f[^%w_]";
constexpr const char* kEnd = "%f[%w_]end%f[^%w_]";
constexpr const char* kTableName[] = {"function%s+", "%."};
constexpr const char* kMemberName[] = {"function%s[^.]*%.", "%s*%("};
constexpr const char* kParameters[] = {"function%s[^(]*%(", "%)"};

bool IsAt(const String& text, uint32_t position, const char* pattern) {
    return std::strncmp(text.GetText() + position, pattern, std::strlen(pattern)) == 0;
}

/// The end of the comment or text that begins at a position, or the position itself when that is code.
uint32_t FindNoCodeEnd(const String& script, uint32_t start, char& mask) {
    for (const auto& kind : kNoCode) {
        if (!IsAt(script, start, kind.begin)) continue;
        mask = kind.mask;
        uint32_t end = start + uint32_t(std::strlen(kind.begin));
        while (end < script.GetLength() && !IsAt(script, end, kind.end))
            end += kind.hasEscapes && script[end] == '\\' ? 2 : 1;
        return std::min(end + uint32_t(std::strlen(kind.end)), script.GetLength());
    }
    return start;
}

/// The code of a script, in which blanks stand for comments and quotes for texts. Positions stay the same.
String MaskTexts(const String& script) {
    String code;
    char mask = ' ';
    for (uint32_t i = 0; i < script.GetLength();) {
        const uint32_t end = FindNoCodeEnd(script, i, mask);
        if (end == i) code += script[i++];
        for (; i < end; ++i) code += script[i] == '\n' ? '\n' : mask;
    }
    return code;
}

/// Finds what stands between the first matches of two patterns. False when that is nothing.
bool FindBetween(const String& code, const char* const (&patterns)[2], uint32_t& start, uint32_t& end) {
    uint32_t ignored;
    return code.FindFirstMatching(patterns[0], ignored, start) &&
           code.FindFirstMatching(patterns[1], end, ignored, start) && end > start;
}

bool GetBetween(const String& script, const char* const (&patterns)[2], String& text) {
    uint32_t start = 0, end = 0;
    const bool isFound = FindBetween(MaskTexts(script), patterns, start, end);
    text = isFound ? script.Mid(start, end - start) : String();
    return isFound;
}

bool ReplaceBetween(Script& script, const char* const (&patterns)[2], const String& name) {
    uint32_t start, end;
    String text = script.GetText();
    if (!FindBetween(MaskTexts(text), patterns, start, end)) return false;
    script.SetText(text.RemoveData(start, end - start).InsertData(name.GetText(), start));
    return true;
}

/// Adds the next name in the code. `position` moves behind it.
void AddName(const String& code, uint32_t& position, Array<String>& names) {
    uint32_t start;
    if (code.FindFirstMatching("[%w_]+", start, position, position))
        names.AddIfNotPresent(code.Mid(start, position - start));
}

bool IsNameCharacter(char character) {
    return std::isalnum(uint8_t(character)) || character == '_';
}

/// Whether Lua would read two characters side by side as one thing.
bool WouldJoin(char left, char right) {
    return (IsNameCharacter(left) && IsNameCharacter(right)) ||
           (std::isdigit(uint8_t(left)) && right == '.') || (left == right && (left == '-' || left == '['));
}

/// How many values the statement returns whose "return" ends at a position.
uint32_t CountReturnedValues(const String& code, uint32_t start) {
    // Not found is -1, which as an unsigned number means the end of the text.
    String values = code.Mid(start, uint32_t(code.FindFirstOf("\r\n;", start)) - start);
    uint32_t end, ignored;
    if (values.FindFirstMatching(kEnd, end, ignored)) values = values.Left(end);
    if (!values.FindFirstMatching("%S", ignored, ignored)) return 0;

    uint32_t count = 1;
    int depth = 0;
    for (uint32_t i = 0; i < values.GetLength(); ++i) {
        if (std::strchr("({[", values[i])) ++depth;
        if (std::strchr(")}]", values[i])) --depth;
        if (values[i] == ',' && depth == 0) ++count;
    }
    return count;
}

}  // namespace

bool Script::FindFunctionName(const String& text, String& name) {
    return GetBetween(text, kMemberName, name);
}
bool Script::FindFunctionMetatable(const String& text, String& name) {
    return GetBetween(text, kTableName, name);
}
bool Script::ReplaceFunctionName(const String& name) {
    return ReplaceBetween(*this, kMemberName, name);
}
bool Script::ReplaceFunctionMetatable(const String& name) {
    return ReplaceBetween(*this, kTableName, name);
}

bool Script::FindFunctionParameters(const String& text, Array<String>& names) {
    names.RemoveAll(false);
    String parameters;
    GetBetween(text, kParameters, parameters);
    for (uint32_t position = 0; position < parameters.GetLength();) {
        if (IsNameCharacter(parameters[position]))
            AddName(parameters, position, names);
        else
            ++position;
    }
    return !names.IsEmpty();
}

bool Script::FindLocalVariables(const String& text, Array<String>& names) {
    names.RemoveAll(false);
    const String code = MaskTexts(text);
    uint32_t start, end = 0;
    while (code.FindFirstMatching(kLocal, start, end, end)) {
        code.FindFirstMatching("^%s+function%f[^%w_]", start, end, end);
        do AddName(code, end, names);
        while (code.FindFirstMatching("^%s*,", start, end, end));
    }
    end = 0;
    while (code.FindFirstMatching(kFor, start, end, end)) AddName(code, end, names);
    return !names.IsEmpty();
}

bool Script::FindFunctionReturns(const String& text, uint32_t& count) {
    count = 0;
    const String code = MaskTexts(text);
    uint32_t start, end = 0;
    while (code.FindFirstMatching(kReturn, start, end, end))
        count = std::max(count, CountReturnedValues(code, end));
    return count > 0;
}

bool Script::FindIfBodyIsEmpty(const String& text, bool& empty) {
    empty = false;
    const String code = MaskTexts(text);
    const int start = code.FindFirst(")"), end = code.FindLast("end");
    if (start < 0 || end < start) return false;
    uint32_t ignored;
    empty = !code.FindFirstMatching("%S", ignored, ignored, uint32_t(start) + 1, uint32_t(end));
    return true;
}

String Script::BuildStrippedText(const String& text) {
    const String code = MaskTexts(text);
    String stripped;
    for (uint32_t i = 0; i < code.GetLength(); ++i) {
        const bool isBlank = std::strchr(" \t\r", code[i]);
        if (!isBlank)
            stripped += code[i] == '"' ? text[i] : code[i];
        else if (!stripped.IsEmpty() && i + 1 < code.GetLength() &&
                 WouldJoin(stripped[stripped.GetLength() - 1], code[i + 1]))
            stripped += ' ';
    }
    return stripped;
}

}  // namespace Corvane::EngineCore
