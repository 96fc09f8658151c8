#pragma once

#include <cstdint>
#include <variant>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Core/Memory.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

/// Typed values by name that the editor keeps beside a resource, in a file of their own.
class EditionData : public Allocated<Memory::kGeneral> {
public:
    /// The number of an alternative is its type code in files, arrays being the scalar's code plus 15.
    using Scalar = std::variant<std::monostate, String, uint8_t, uint16_t, uint32_t, int8_t, int16_t, int32_t, float>;

    EditionData();
};

}  // namespace Corvane::EngineCore
