#include "EngineCore/LowLevel/Core/Crc32.h"

#include <zlib.h>

#include <cstring>

namespace Corvane::EngineCore {

uint32_t Crc32::Compute(uint32_t length, const void* data) {
    return length ? uint32_t(crc32(0, static_cast<const Bytef*>(data), length)) : 0;
}

uint32_t Crc32::Compute(const char* text) {
    return text ? Compute(uint32_t(std::strlen(text)), text) : 0;
}

}  // namespace Corvane::EngineCore
