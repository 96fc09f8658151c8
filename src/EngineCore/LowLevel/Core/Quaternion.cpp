#include "EngineCore/LowLevel/Core/Quaternion.h"

#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

namespace {

/// sin(factor * angle) / sin(angle), as a series around the angle 0: as exact as the sines themselves while
/// the cosine is above 0.75, and several times faster.
float GetSineRatio(float factor, float cosine) {
    constexpr float kDivisors[] = {1 / 3.0f, 1 / 10.0f, 1 / 21.0f, 1 / 36.0f, 1 / 55.0f, 1 / 78.0f};
    const float step = std::min(cosine - 1, 0.0f);
    float term = factor, sum = factor;
    for (int i = 0; i < 6; ++i) {
        term *= (factor * factor - float((i + 1) * (i + 1))) * kDivisors[i] * step;
        sum += term;
    }
    return sum;
}

}  // namespace

void Quaternion::SetAngles(float angleX, float angleY, float angleZ) {
    const float sx = std::sin(angleX / 2), cx = std::cos(angleX / 2);
    const float sy = std::sin(angleY / 2), cy = std::cos(angleY / 2);
    const float sz = std::sin(angleZ / 2), cz = std::cos(angleZ / 2);
    *this = {sy * sz * cx + cy * cz * sx, cy * sz * sx + sy * cz * cx, cy * sz * cx - sy * cz * sx,
             cy * cz * cx - sy * sz * sx};
}

bool Quaternion::GetAngles(Vector3& angles) const {
    // In double precision, the angles stay usable close to a Z angle of a right angle.
    const double qx = x, qy = y, qz = z, qw = w;
    const double squaredLength = qx * qx + qy * qy + qz * qz + qw * qw;
    if (!(squaredLength > 1e-12)) return false;

    const double sinZ = 2 * (qx * qy + qz * qw);
    const double cosZcosY = qw * qw + qx * qx - qy * qy - qz * qz, cosZsinY = 2 * (qy * qw - qx * qz);
    const double cosZcosX = qw * qw - qx * qx + qy * qy - qz * qz, cosZsinX = 2 * (qx * qw - qy * qz);
    const double cosZ = std::hypot(cosZcosY, cosZsinY);
    angles.z = float(std::atan2(sinZ, cosZ));
    if (cosZ > 1e-7 * squaredLength) {
        angles.x = float(std::atan2(cosZsinX, cosZcosX));
        angles.y = float(std::atan2(cosZsinY, cosZcosY));
    } else {
        // X and Y turn around the same axis now: Y takes it all.
        angles.x = 0;
        angles.y = float(std::copysign(2, sinZ) * std::atan2(qx, qw));
    }
    return true;
}

void Quaternion::SetYawPitchRoll(float yaw, float pitch, float roll) {
    Quaternion yawed, pitched, rolled;
    yawed.SetAxisAngle({0, -1, 0}, yaw);
    pitched.SetAxisAngle({-1, 0, 0}, pitch);
    rolled.SetAxisAngle({0, 0, -1}, roll);
    *this = yawed * pitched * rolled;
}

void Quaternion::SetAxisAngle(const Vector3& axis, float angle) {
    const Vector3 unit = Vector3(axis).Normalize();
    if (unit == Vector3()) {
        *this = {};
        return;
    }
    const Vector3 part = unit * std::sin(angle / 2);
    *this = {part.x, part.y, part.z, std::cos(angle / 2)};
}

void Quaternion::SetAxis(const Vector3& xAxis, const Vector3& yAxis, const Vector3& zAxis) {
    // Four times the squares of the components; the largest one divides the others with the least loss.
    const float squares[4] = {1 + xAxis.x - yAxis.y - zAxis.z, 1 - xAxis.x + yAxis.y - zAxis.z,
                              1 - xAxis.x - yAxis.y + zAxis.z, 1 + xAxis.x + yAxis.y + zAxis.z};
    // Four times the products of two components.
    const float xy = xAxis.y + yAxis.x, yz = yAxis.z + zAxis.y, zx = zAxis.x + xAxis.z;
    const float xw = zAxis.y - yAxis.z, yw = xAxis.z - zAxis.x, zw = yAxis.x - xAxis.y;
    const Quaternion candidates[4] = {{squares[0], xy, zx, xw},
                                      {xy, squares[1], yz, yw},
                                      {zx, yz, squares[2], zw},
                                      {xw, yw, zw, squares[3]}};
    *this = candidates[std::max_element(squares, squares + 4) - squares];
    Normalize();
}

Quaternion Quaternion::Interpolate(const Quaternion& from, const Quaternion& to, float factor) {
    factor = Math::Saturate(factor);
    const float dot = from.Dot(to), cosine = std::abs(dot);
    float fromWeight, toWeight;
    // Most ways are short: from key to key of an animation, and between animations that are blended.
    if (cosine > 0.75f) {
        fromWeight = GetSineRatio(1 - factor, cosine);
        toWeight = GetSineRatio(factor, cosine);
    } else {
        const float angle = std::acos(cosine), inverseSine = 1 / std::sin(angle);
        fromWeight = std::sin((1 - factor) * angle) * inverseSine;
        toWeight = std::sin(factor * angle) * inverseSine;
    }
    if (dot < 0) toWeight = -toWeight;
    return {from.x * fromWeight + to.x * toWeight, from.y * fromWeight + to.y * toWeight,
            from.z * fromWeight + to.z * toWeight, from.w * fromWeight + to.w * toWeight};
}

}  // namespace Corvane::EngineCore
