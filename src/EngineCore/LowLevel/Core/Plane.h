#pragma once

#include "EngineCore/LowLevel/Core/Vector3.h"

namespace Corvane::EngineCore {

struct Matrix44;

/// The points p with n·p + d = 0.
struct Plane {
    Vector3 normal;
    float distance = 0;

    Plane() = default;
    Plane(const Vector3& normal, float distance) : normal(normal), distance(distance) {}
    /// The normal may have any length.
    Plane(const Vector3& normal, const Vector3& point);

    /// Gives the normal a length of 1; a plane without a normal becomes all 0.
    void Normalize();
    /// This plane where a matrix takes it, given the inverse of that matrix. The normal's length is whatever
    /// comes out.
    Plane GetTransformed(const Matrix44& inverse) const;

    /// Positive on the normal's side.
    float GetDistanceTo(const Vector3& point) const { return normal.Dot(point) + distance; }
    /// The point that three planes share; false when two of them are as good as parallel.
    bool ComputeIntersectionPoint(const Plane& second, const Plane& third, Vector3& point) const;
};

}  // namespace Corvane::EngineCore
