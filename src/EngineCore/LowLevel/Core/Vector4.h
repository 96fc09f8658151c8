#pragma once

#include "EngineCore/LowLevel/Core/Vector3.h"

namespace Corvane::EngineCore {

struct Vector4 {
    float x = 0;
    float y = 0;
    float z = 0;
    float w = 0;

    Vector4() = default;
    constexpr Vector4(float x, float y, float z, float w) : x(x), y(y), z(z), w(w) {}
    constexpr Vector4(const Vector3& v, float w) : x(v.x), y(v.y), z(v.z), w(w) {}

    Vector4 operator+(const Vector4& v) const { return {x + v.x, y + v.y, z + v.z, w + v.w}; }
    Vector4 operator-(const Vector4& v) const { return {x - v.x, y - v.y, z - v.z, w - v.w}; }
    Vector4 operator*(float f) const { return {x * f, y * f, z * f, w * f}; }
    bool operator==(const Vector4&) const = default;

    float Dot(const Vector4& v) const { return x * v.x + y * v.y + z * v.z + w * v.w; }
};

}  // namespace Corvane::EngineCore
