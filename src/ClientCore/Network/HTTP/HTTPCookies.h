#pragma once

#include <cstdint>
#include <map>
#include <memory>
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

private:
    std::map<std::string, Values> m_sites;
};

/// All that servers know one visitor by.
struct HTTPVisitor {
    /// Who has logged in, for the main thread. 0 for nobody.
    uint32_t account = 0;

    // The network's thread has these for itself.

    /// libcurl's. Null before the first request.
    std::shared_ptr<void> cookies;
    HTTPCookies hostCookies;
};

}  // namespace Corvane::ClientCore
