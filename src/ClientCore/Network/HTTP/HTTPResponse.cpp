#include "ClientCore/Network/HTTP/HTTPResponse.h"

namespace Corvane::ClientCore {

using EngineCore::String;

String HTTPResponse::GetField(const char* name, uint32_t index) const {
    // The line feed keeps a name from being found inside another or in a value.
    const String pattern = String().Format("\n%s:", name);
    int found = head.FindFirst(pattern.GetText(), 0, String::kToEnd, false);
    for (; index > 0 && found >= 0; --index)
        found = head.FindFirst(pattern.GetText(), uint32_t(found) + 1, String::kToEnd, false);
    if (found < 0) return {};
    uint32_t start = uint32_t(found) + pattern.GetLength();
    while (head[start] == ' ' || head[start] == '\t') ++start;
    const int end = head.FindFirst("\n", start);
    return head.Mid(start, end < 0 ? String::kToEnd : uint32_t(end) - start).TrimRight(" \t\r");
}

}  // namespace Corvane::ClientCore
