#pragma once

#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::ClientCore {

/// How a server's answer begins.
struct HTTPResponse {
    /// The answer's number, such as 200 or 404; 0 while there is none.
    uint32_t status = 0;
    /// All lines before the body.
    EngineCore::String head;
    /// Who has answered, behind all redirects; see `HTTPClient::GetSite`.
    EngineCore::String site;

    /// A field's value, whatever the case of its name: `GetField("ETag")`. Empty when there is none. Some
    /// come more than once.
    EngineCore::String GetField(const char* name, uint32_t index = 0) const;
    /// Then its length and its parts are not those of the body that arrives.
    bool IsCompressed() const { return !GetField("Content-Encoding").IsEmpty(); }
};

}  // namespace Corvane::ClientCore
