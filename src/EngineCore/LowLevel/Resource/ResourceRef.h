#pragma once

#include <cstdint>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

/// The kind and name of a resource that something refers to, collected for preloading.
struct ResourceRef {
    /// As a kind to search for: every kind.
    static constexpr uint32_t kEveryType = 0x7fffffff;

    uint8_t type = 0;
    String name;

    bool operator==(const ResourceRef&) const = default;
};

using ResourceRefs = Array<ResourceRef>;

}  // namespace Corvane::EngineCore
