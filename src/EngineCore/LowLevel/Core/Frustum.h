#pragma once

#include "EngineCore/LowLevel/Core/Plane.h"

namespace Corvane::EngineCore {

struct Box;
struct Matrix44;
struct Sphere;

/// Six planes whose normals point inwards.
struct Frustum {
    enum Side { kRight, kLeft, kBottom, kTop, kFar, kNear, kSideCount };
    enum Result { kOutside = 0, kIntersecting = 1, kInside = 2 };

    Plane planes[kSideCount];

    /// The world-space volume that the two matrices see.
    void Setup(const Matrix44& view, const Matrix44& projection);
    void Transform(const Matrix44& matrix);

    Result Intersect(const Box& box) const;
    Result Intersect(const Sphere& sphere) const;
    /// False when the volume lies outside one of the planes.
    bool IntersectFast(const Sphere& sphere) const;
    bool IntersectFast(const Box& box) const;

    /// In the order of `Box::GetCorner`: from left to right, from bottom to top, from near to far. False when
    /// it is too flat to have any.
    bool GetCorners(Vector3 (&corners)[8]) const;
};

}  // namespace Corvane::EngineCore
