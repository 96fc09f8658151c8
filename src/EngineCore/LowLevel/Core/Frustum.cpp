#include "EngineCore/LowLevel/Core/Frustum.h"

#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/Matrix44.h"
#include "EngineCore/LowLevel/Core/Sphere.h"

namespace Corvane::EngineCore {

namespace {

/// The corner that lies furthest along a direction.
Vector3 GetFurthestCorner(const Box& box, const Vector3& direction) {
    return {direction.x > 0 ? box.max.x : box.min.x, direction.y > 0 ? box.max.y : box.min.y,
            direction.z > 0 ? box.max.z : box.min.z};
}

}  // namespace

void Frustum::Setup(const Matrix44& view, const Matrix44& projection) {
    // What is seen lies between -w and w on each axis of clip space.
    const Plane clipPlanes[kSideCount] = {{{-1, 0, 0}, 1}, {{1, 0, 0}, 1},  {{0, 1, 0}, 1},
                                          {{0, -1, 0}, 1}, {{0, 0, -1}, 1}, {{0, 0, 1}, 1}};
    // The inverse of the way from clip space back to the world.
    const Matrix44 viewProjection = projection * view;
    for (int side = 0; side < kSideCount; ++side) {
        Plane& plane = planes[side];
        plane = clipPlanes[side].GetTransformed(viewProjection);
        // That of the far end gets very short. Without any length it lies at no end, and hides nothing.
        const float length = plane.normal.Length();
        plane = length > 0 ? Plane{plane.normal / length, plane.distance / length} : Plane{{0, 0, 0}, 1};
    }
}

void Frustum::Transform(const Matrix44& matrix) {
    Matrix44 inverse;
    if (!inverse.SetInverse(matrix)) return;
    for (Plane& plane : planes) {
        plane = plane.GetTransformed(inverse);
        plane.Normalize();
    }
}

Frustum::Result Frustum::Intersect(const Box& box) const {
    Result result = kInside;
    for (const Plane& plane : planes) {
        if (plane.GetDistanceTo(GetFurthestCorner(box, plane.normal)) <= 0) return kOutside;
        if (plane.GetDistanceTo(GetFurthestCorner(box, -plane.normal)) < 0) result = kIntersecting;
    }
    return result;
}

Frustum::Result Frustum::Intersect(const Sphere& sphere) const {
    Result result = kInside;
    for (const Plane& plane : planes) {
        const float distance = plane.GetDistanceTo(sphere.center);
        if (distance <= -sphere.radius) return kOutside;
        if (distance < sphere.radius) result = kIntersecting;
    }
    return result;
}

bool Frustum::IntersectFast(const Sphere& sphere) const {
    for (const Plane& plane : planes) {
        if (plane.GetDistanceTo(sphere.center) <= -sphere.radius) return false;
    }
    return true;
}

bool Frustum::IntersectFast(const Box& box) const {
    for (const Plane& plane : planes) {
        if (plane.GetDistanceTo(GetFurthestCorner(box, plane.normal)) <= 0) return false;
    }
    return true;
}

bool Frustum::GetCorners(Vector3 (&corners)[8]) const {
    for (int i = 0; i < 8; ++i) {
        const Plane& side = planes[i & 1 ? kRight : kLeft];
        const Plane& height = planes[i & 2 ? kTop : kBottom];
        const Plane& depth = planes[i & 4 ? kFar : kNear];
        if (!depth.ComputeIntersectionPoint(height, side, corners[i])) return false;
    }
    return true;
}

}  // namespace Corvane::EngineCore
