#include "EngineCore/LowLevel/Core/Md5.h"

#include <md5.h>

namespace Corvane::EngineCore {

String Md5::Compute(const String& text) {
    char digits[MD5_DIGEST_STRING_LENGTH];
    return MD5Data(reinterpret_cast<const uint8_t*>(text.GetText()), text.GetLength(), digits);
}

}  // namespace Corvane::EngineCore
