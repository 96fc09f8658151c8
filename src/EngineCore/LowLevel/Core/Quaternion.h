#pragma once

#include "EngineCore/LowLevel/Core/Vector3.h"

namespace Corvane::EngineCore {

/// A rotation. Angles are in radians.
struct Quaternion {
    float x = 0;
    float y = 0;
    float z = 0;
    float w = 1;

    Quaternion() = default;
    constexpr Quaternion(float x, float y, float z, float w) : x(x), y(y), z(z), w(w) {}

    /// `a * b` turns by `a` first: the Hamilton product with the right operand on the left.
    Quaternion operator*(const Quaternion& b) const;
    bool operator==(const Quaternion&) const = default;
    float Dot(const Quaternion& q) const { return x * q.x + y * q.y + z * q.z + w * q.w; }

    Quaternion GetConjugate() const { return {-x, -y, -z, w}; }
    bool IsIdentity() const { return *this == Quaternion(); }
    /// Unchanged when it has no length to speak of.
    Quaternion& Normalize();
    Vector3 TransformVector(const Vector3& v) const;

    void SetAngles(float x, float y, float z);
    /// The angles that `SetAngles` would take.
    bool GetAngles(Vector3& angles) const;
    void SetYawPitchRoll(float yaw, float pitch, float roll);
    void SetAxisAngle(const Vector3& axis, float angle);
    /// The rotation whose basis vectors are the three unit axes.
    void SetAxis(const Vector3& xAxis, const Vector3& yAxis, const Vector3& zAxis);
    /// Spherical, along the shorter arc; `factor` is clamped to 0..1.
    static Quaternion Interpolate(const Quaternion& from, const Quaternion& to, float factor);
};

}  // namespace Corvane::EngineCore
