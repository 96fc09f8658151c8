#include "EngineCore/LowLevel/Core/Plane.h"

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Core/Matrix44.h"

namespace Corvane::EngineCore {

Plane::Plane(const Vector3& normal, const Vector3& point) : normal(normal) {
    this->normal.Normalize();
    distance = -this->normal.Dot(point);
}

void Plane::Normalize() {
    const float squaredLength = normal.SquaredLength();
    if (std::abs(squaredLength - 1) < Math::kEpsilon) return;
    const float factor = squaredLength <= 1e-10f ? 0 : 1 / std::sqrt(squaredLength);
    normal *= factor;
    distance *= factor;
}

Plane Plane::GetTransformed(const Matrix44& inverse) const {
    const float* m = inverse.m;
    const auto row = [&](int column) {
        return normal.Dot(inverse.GetColumn(column)) + distance * m[column * 4 + 3];
    };
    return {{row(0), row(1), row(2)}, row(3)};
}

bool Plane::ComputeIntersectionPoint(const Plane& second, const Plane& third, Vector3& point) const {
    const Vector3 across = second.normal.Cross(third.normal);
    const float volume = normal.Dot(across);
    if (std::abs(volume) < Math::kEpsilon) return false;
    point = (across * distance + third.normal.Cross(normal) * second.distance +
             normal.Cross(second.normal) * third.distance) /
            -volume;
    return true;
}

}  // namespace Corvane::EngineCore
