#pragma once

#include <cmath>

namespace Corvane::EngineCore {

struct Vector2 {
    float x = 0;
    float y = 0;

    Vector2() = default;
    constexpr Vector2(float x, float y) : x(x), y(y) {}

    Vector2 operator+(const Vector2& v) const { return {x + v.x, y + v.y}; }
    Vector2 operator-(const Vector2& v) const { return {x - v.x, y - v.y}; }
    Vector2 operator*(const Vector2& v) const { return {x * v.x, y * v.y}; }
    Vector2 operator*(float f) const { return {x * f, y * f}; }
    Vector2& operator+=(const Vector2& v) { return *this = *this + v; }
    Vector2& operator-=(const Vector2& v) { return *this = *this - v; }
    Vector2& operator*=(float f) { return *this = *this * f; }
    bool operator==(const Vector2&) const = default;

    float Dot(const Vector2& v) const { return x * v.x + y * v.y; }
    float Length() const { return std::sqrt(Dot(*this)); }
};

}  // namespace Corvane::EngineCore
