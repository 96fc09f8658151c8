#pragma once

#include <algorithm>

#include "EngineCore/LowLevel/Core/Vector3.h"

namespace Corvane::EngineCore {

struct Box;
struct Cylinder;
struct Plane;
struct Sphere;

/// A segment. The tests with a distance give the squared distance from the origin to the first hit, 0 when
/// the origin is inside, and answer whether the hit lies within the segment.
struct Ray3 {
    /// Without end for all that is in a scene, while its square and what comes of it are still numbers.
    static constexpr float kLongest = 1e12f;

    Vector3 origin;
    Vector3 end;

    Ray3() = default;
    Ray3(const Vector3& origin, const Vector3& end) : origin(origin), end(end) {}
    /// To origin + direction × length, up to `kLongest`; the direction is taken as it is.
    Ray3(const Vector3& origin, const Vector3& direction, float length)
        : origin(origin), end(origin + direction * std::min(length, kLongest)) {}

    float GetLength() const { return origin.DistTo(end); }
    Vector3 GetDirection() const { return Vector3(end - origin).Normalize(); }
    void SetLength(float length) { end = origin + GetDirection() * length; }

    bool Intersect(const Sphere& sphere) const;
    bool Intersect(const Sphere& sphere, float& squaredDistance) const;
    bool Intersect(const Cylinder& cylinder) const;
    bool Intersect(const Cylinder& cylinder, float& squaredDistance) const;
    bool Intersect(const Box& box, float& squaredDistance) const;
    bool Intersect(const Plane& plane, float& squaredDistance, bool frontOnly) const;
    bool Intersect(const Vector3& a, const Vector3& b, const Vector3& c, float& squaredDistance,
                   bool cullBackFaces) const;
};

}  // namespace Corvane::EngineCore
