#pragma once

#include <cstdint>

#include "EngineCore/LowLevel/Core/File.h"

namespace Corvane::EngineCore {

/// The text with which every engine file begins. It names the kind of its header: 1 "NcP", 2 "NcI", 3 "NcX".
class FileTag {
public:
    static void Write(File& file, uint8_t headerKind);
    /// False when the file begins with anything else.
    static bool Read(File& file, uint8_t& headerKind);
};

}  // namespace Corvane::EngineCore
