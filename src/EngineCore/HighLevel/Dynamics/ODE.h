#pragma once

#include <ode/ode.h>

#include <algorithm>
#include <cmath>

#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/Quaternion.h"

/// What lies between the engine's types and those of the physics library.
///
/// The library stops the program when it is given what makes no sense: not a number, a body without mass,
/// a place beyond the stars. So everything is looked at before it gets there.
namespace Corvane::EngineCore::ODE {

/// How far from the origin things may be, on each axis. Floats have steps of 6 cm there.
inline constexpr float kFarthest = 1e6f;

inline bool IsFinite(const Vector3& v) {
    return std::isfinite(v.SquaredLength());
}
/// What lies outside stands at the border, and so do broken numbers.
inline Vector3 GetPlaceInWorld(const Vector3& place) {
    constexpr Vector3 kCorner = {kFarthest, kFarthest, kFarthest};
    return Vector3::Max(-kCorner, Vector3::Min(kCorner, place));
}
inline bool IsInWorld(const Vector3& place) {
    return place == GetPlaceInWorld(place);
}

/// Broken numbers and zeros have no length.
inline bool IsRotation(const Quaternion& q) {
    return std::abs(q.Dot(q) - 1) < 0.01f;
}

inline Vector3 ToVector3(const dReal* v) {
    return {float(v[0]), float(v[1]), float(v[2])};
}
inline Box ToBox(const dReal* bounds) {
    return {{float(bounds[0]), float(bounds[2]), float(bounds[4])},
            {float(bounds[1]), float(bounds[3]), float(bounds[5])}};
}
inline Box GetBounds(dGeomID geom) {
    dReal bounds[6];
    dGeomGetAABB(geom, bounds);
    return ToBox(bounds);
}

/// That of the largest ball around its centre that a body's shape holds.
inline float GetInnerRadius(dGeomID geom) {
    dVector3 size = {};
    switch (dGeomGetClass(geom)) {
        case dBoxClass:
            dGeomBoxGetLengths(geom, size);
            return float(std::min({size[0], size[1], size[2]}) / 2);
        case dCapsuleClass:
            dGeomCapsuleGetParams(geom, &size[0], &size[1]);
            return float(size[0]);
        default:
            return float(dGeomSphereGetRadius(geom));
    }
}

/// The library's quaternions begin with w, and lead from a node to the outside.
struct Rotation {
    explicit Rotation(const Quaternion& q) : values{-q.w, q.x, q.y, q.z} {}
    dQuaternion values;
};
inline Quaternion ToQuaternion(const dReal* q) {
    return {float(q[1]), float(q[2]), float(q[3]), float(-q[0])};
}

}  // namespace Corvane::EngineCore::ODE
