#pragma once

#include "EngineCore/LowLevel/Core/Vector3.h"

namespace Corvane::EngineCore {

/// A rotation. Angles are in radians.
///
/// As the rotation of a node or a matrix, a quaternion leads from the outside into the node:
/// `TransformVector` takes a vector given outside to what the node sees, and its conjugate takes a vector of
/// the node outside. So a node turned by `SetAngles(0, 0, a)` has turned by -a around Z.
struct Quaternion {
    float x = 0;
    float y = 0;
    float z = 0;
    float w = 1;

    Quaternion() = default;
    constexpr Quaternion(float x, float y, float z, float w) : x(x), y(y), z(z), w(w) {}

    /// In the order of matrices: with `a` the rotation of a parent and `b` that of its child, `a * b` is the
    /// child's rotation in the world. (The Hamilton product with the right operand on the left.)
    Quaternion operator*(const Quaternion& b) const {
        return {b.w * x + b.x * w + b.y * z - b.z * y, b.w * y + b.y * w + b.z * x - b.x * z,
                b.w * z + b.z * w + b.x * y - b.y * x, b.w * w - b.x * x - b.y * y - b.z * z};
    }
    bool operator==(const Quaternion&) const = default;
    float Dot(const Quaternion& q) const { return x * q.x + y * q.y + z * q.z + w * q.w; }

    /// The opposite rotation.
    Quaternion GetConjugate() const { return {-x, -y, -z, w}; }
    bool IsIdentity() const { return *this == Quaternion(); }
    /// Unchanged when it has no length to speak of.
    Quaternion& Normalize() {
        const float length = std::sqrt(Dot(*this));
        if (length > 1e-6f) *this = {x / length, y / length, z / length, w / length};
        return *this;
    }
    /// The vector part of q v q*; a length other than 1 scales the result.
    Vector3 TransformVector(const Vector3& v) const {
        const Vector3 axis(x, y, z);
        return v * (w * w - axis.SquaredLength()) + axis * (2 * axis.Dot(v)) + axis.Cross(v) * (2 * w);
    }

    void SetAngles(float x, float y, float z);
    /// The angles that `SetAngles` would take; false for a quaternion without length.
    bool GetAngles(Vector3& angles) const;
    /// Turns a node around its Y axis, then nods around its X axis, then rolls around its Z axis; positive
    /// angles turn counter-clockwise.
    void SetYawPitchRoll(float yaw, float pitch, float roll);
    /// The axis may have any length; without one there is no rotation.
    void SetAxisAngle(const Vector3& axis, float angle);
    /// The rotation of a node that has these three unit axes.
    void SetAxis(const Vector3& xAxis, const Vector3& yAxis, const Vector3& zAxis);
    /// Spherical, along the shorter arc; `factor` is clamped to 0..1.
    static Quaternion Interpolate(const Quaternion& from, const Quaternion& to, float factor);
};

}  // namespace Corvane::EngineCore
