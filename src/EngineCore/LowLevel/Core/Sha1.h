#pragma once

#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

class Sha1 {
public:
    /// 40 lower-case hexadecimal digits.
    static String Compute(const String& text);
    /// The HMAC-SHA1 of the message under the key.
    static String Compute(const String& message, const String& key);
};

}  // namespace Corvane::EngineCore
