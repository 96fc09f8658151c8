#pragma once

#include "EngineCore/LowLevel/Core/Vector3.h"

namespace Corvane::EngineCore {

struct Sphere {
    Vector3 center;
    float radius = 0;

    /// Grows to enclose the other one.
    void Extend(const Sphere& other);
};

}  // namespace Corvane::EngineCore
