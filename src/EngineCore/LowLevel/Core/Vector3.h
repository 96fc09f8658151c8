#pragma once

#include <algorithm>
#include <cmath>

namespace Corvane::EngineCore {

struct Vector3 {
    float x = 0;
    float y = 0;
    float z = 0;

    Vector3() = default;
    constexpr Vector3(float x, float y, float z) : x(x), y(y), z(z) {}

    Vector3 operator+(const Vector3& v) const { return {x + v.x, y + v.y, z + v.z}; }
    Vector3 operator-(const Vector3& v) const { return {x - v.x, y - v.y, z - v.z}; }
    Vector3 operator*(const Vector3& v) const { return {x * v.x, y * v.y, z * v.z}; }
    Vector3 operator*(float f) const { return {x * f, y * f, z * f}; }
    Vector3 operator/(float f) const { return *this * (1 / f); }
    Vector3 operator-() const { return {-x, -y, -z}; }
    Vector3& operator+=(const Vector3& v) { return *this = *this + v; }
    Vector3& operator-=(const Vector3& v) { return *this = *this - v; }
    Vector3& operator*=(const Vector3& v) { return *this = *this * v; }
    Vector3& operator*=(float f) { return *this = *this * f; }
    bool operator==(const Vector3&) const = default;
    float& operator[](int axis) { return (&x)[axis]; }
    float operator[](int axis) const { return (&x)[axis]; }

    float Dot(const Vector3& v) const { return x * v.x + y * v.y + z * v.z; }
    Vector3 Cross(const Vector3& v) const {
        return {y * v.z - z * v.y, z * v.x - x * v.z, x * v.y - y * v.x};
    }
    float SquaredLength() const { return Dot(*this); }
    float Length() const { return std::sqrt(Dot(*this)); }
    float DistTo(const Vector3& v) const { return (v - *this).Length(); }
    /// Every coordinate differs by less than `epsilon`.
    bool IsEqualTo(const Vector3& v, float epsilon) const {
        return std::abs(x - v.x) < epsilon && std::abs(y - v.y) < epsilon && std::abs(z - v.z) < epsilon;
    }
    /// In place; a vector without a length to speak of becomes zero.
    Vector3& Normalize() {
        const float squaredLength = SquaredLength();
        return *this *= squaredLength <= 1e-10f ? 0 : 1 / std::sqrt(squaredLength);
    }
    /// In place; zero stays zero.
    Vector3& SetLength(float length) { return Normalize() *= length; }
    /// This vector turned around an axis of length 1, by an angle in radians.
    Vector3 RotateAroundVector(const Vector3& axis, float angle) const {
        const Vector3 along = axis * axis.Dot(*this);
        return (*this * axis.SquaredLength() - along) * std::cos(angle) + along +
               axis.Cross(*this) * std::sin(angle);
    }

    /// On the straight way between two vectors.
    static Vector3 Interpolate(const Vector3& from, const Vector3& to, float factor) {
        return from + (to - from) * factor;
    }
    static Vector3 Min(const Vector3& a, const Vector3& b) {
        return {std::min(a.x, b.x), std::min(a.y, b.y), std::min(a.z, b.z)};
    }
    static Vector3 Max(const Vector3& a, const Vector3& b) {
        return {std::max(a.x, b.x), std::max(a.y, b.y), std::max(a.z, b.z)};
    }
};

}  // namespace Corvane::EngineCore
