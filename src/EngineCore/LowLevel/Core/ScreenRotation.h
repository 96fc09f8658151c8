#pragma once

#include "EngineCore/LowLevel/Core/Matrix44.h"

namespace Corvane::EngineCore {

/// How the user holds the screen. When it is turned by 90 degrees, what lies at the device's right edge is up
/// for the user. Points are relative to the middle, in any unit.
class ScreenRotation {
public:
    /// 0, 90, -90 or 180; any other angle counts as 0.
    constexpr ScreenRotation(int degrees = 0) : m_quarters(degrees % 90 == 0 ? degrees / 90 & 3 : 0) {}
    constexpr ScreenRotation operator-() const { return -90 * m_quarters; }
    constexpr bool operator==(const ScreenRotation&) const = default;

    /// Whether width and height change places.
    constexpr bool IsOnItsSide() const { return m_quarters & 1; }

    /// From the device's picture to the user's.
    Vector2 ToUser(const Vector2& point) const {
        const Vector2 turned = IsOnItsSide() ? Vector2(-point.y, point.x) : point;
        return m_quarters & 2 ? turned * -1 : turned;
    }
    Vector2 ToDevice(const Vector2& point) const { return (-*this).ToUser(point); }
    /// The same as `ToDevice`, for what is drawn.
    Matrix44 GetMatrix() const {
        const Vector2 right = ToDevice({1, 0}), up = ToDevice({0, 1});
        Matrix44 matrix;
        matrix.SetColumn(0, {right.x, right.y, 0});
        matrix.SetColumn(1, {up.x, up.y, 0});
        return matrix;
    }

private:
    int m_quarters;
};

}  // namespace Corvane::EngineCore
