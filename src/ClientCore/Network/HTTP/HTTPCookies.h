#pragma once

#include <map>
#include <string>
#include <string_view>

#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::ClientCore {

/// What servers know their visitor by, where libcurl doesn't keep it. A site's cookies are for it alone, and
/// for the same one with encryption.
class HTTPCookies {
public:
    using Values = std::map<std::string, std::string>;

    /// Of pairs "name=value", separated by ';'.
    static Values Read(std::string_view pairs);

    void Add(const EngineCore::String& site, std::string_view pairs);
    EngineCore::String Get(const EngineCore::String& site);
    void Forget() { m_sites.clear(); }

private:
    std::map<std::string, Values> m_sites;
};

}  // namespace Corvane::ClientCore
