#pragma once

#include <cstring>

namespace Corvane::EngineCore {

/// Four numbers that are computed at once.
using Floats = float __attribute__((vector_size(16)));

/// They may lie anywhere.
inline Floats LoadFloats(const float* numbers) {
    Floats floats;
    std::memcpy(&floats, numbers, sizeof floats);
    return floats;
}

}  // namespace Corvane::EngineCore
