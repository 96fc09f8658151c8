#include "ClientCore/Engine/SystemInfo.h"

#include "EngineCore/LowLevel/Core/Crc32.h"
#include "Platform/Host/Host.h"

namespace Corvane::ClientCore {

using EngineCore::Crc32;
using EngineCore::String;

String SystemInfo::GetWorkDirectory() {
    return Host::GetProgramFolder().c_str();
}

String SystemInfo::ComputeKeyFileName(const String& name) {
    // One character goes to the first half, more are split evenly.
    const uint32_t length = name.GetLength();
    const uint32_t middle = length == 1 ? 1 : length / 2;
    const char* text = name.GetText();
    return String().Format("%.8x%.8x1", Crc32::Compute(middle, text),
                           Crc32::Compute(length - middle, text + middle));
}

}  // namespace Corvane::ClientCore
