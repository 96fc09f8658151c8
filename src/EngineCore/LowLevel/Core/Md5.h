#pragma once

#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

class Md5 {
public:
    /// 32 lower-case hexadecimal digits.
    static String Compute(const String& text);
};

}  // namespace Corvane::EngineCore
