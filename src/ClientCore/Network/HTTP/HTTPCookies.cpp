#include "ClientCore/Network/HTTP/HTTPCookies.h"

#include <algorithm>

namespace Corvane::ClientCore {

using EngineCore::String;

HTTPCookies::Values HTTPCookies::Read(std::string_view pairs) {
    Values values;
    while (!pairs.empty()) {
        std::string_view pair = pairs.substr(0, pairs.find(';'));
        pairs.remove_prefix(std::min(pair.size() + 1, pairs.size()));
        pair.remove_prefix(std::min(pair.find_first_not_of(' '), pair.size()));
        const size_t separator = pair.find('=');
        if (separator == pair.npos || pair.find_first_of("\t\r\n") != pair.npos) continue;
        values[std::string(pair.substr(0, separator))] = pair.substr(separator + 1);
    }
    return values;
}

void HTTPCookies::Add(const String& site, std::string_view pairs) {
    for (const auto& [name, value] : Read(pairs)) m_sites[site.GetText()][name] = value;
}

String HTTPCookies::Get(const String& site) {
    Values values = m_sites[site.GetText()];
    values.merge(Values(m_sites[String(site).Replace("https://", "http://").GetText()]));
    std::string pairs;
    for (const auto& [name, value] : values) pairs += (pairs.empty() ? "" : "; ") + name + "=" + value;
    return {pairs.data(), uint32_t(pairs.size())};
}

}  // namespace Corvane::ClientCore
