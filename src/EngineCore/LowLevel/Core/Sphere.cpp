#include "EngineCore/LowLevel/Core/Sphere.h"

namespace Corvane::EngineCore {

void Sphere::Extend(const Sphere& other) {
    const Vector3 between = other.center - center;
    const float distance = between.Length();
    if (distance + other.radius <= radius) return;
    if (distance + radius <= other.radius) {
        *this = other;
        return;
    }
    // From the far side of one to the far side of the other.
    const float newRadius = (distance + radius + other.radius) / 2;
    center += between * ((newRadius - radius) / distance);
    radius = newRadius;
}

}  // namespace Corvane::EngineCore
