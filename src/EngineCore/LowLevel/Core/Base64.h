#pragma once

#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

class Base64 {
public:
    static String Encode(uint32_t size, const void* bytes);
};

}  // namespace Corvane::EngineCore
