#pragma once

#include "EngineCore/LowLevel/Core/Vector3.h"

namespace Corvane::EngineCore {

struct Sphere {
    Vector3 center;
    float radius = 0;

    /// Spheres that only touch don't meet.
    bool Intersect(const Sphere& other) const {
        const float reach = radius + other.radius;
        return (other.center - center).SquaredLength() < reach * reach;
    }
    /// Grows to enclose the other one.
    void Extend(const Sphere& other);
};

}  // namespace Corvane::EngineCore
