#include "EngineCore/LowLevel/Core/Ray3.h"

#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/Cylinder.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Core/Plane.h"
#include "EngineCore/LowLevel/Core/Sphere.h"

namespace Corvane::EngineCore {

namespace {

/// The part of a segment that lies inside all the shapes it was clipped to, as fractions of its length.
struct Span {
    float enter = 0;
    float leave = 1;

    bool Clip(float from, float to) {
        enter = std::max(enter, from);
        leave = std::min(leave, to);
        return enter <= leave;
    }
    /// Between two parallel planes, along their normal.
    bool ClipToSlab(float origin, float step, float min, float max) {
        if (step == 0) return origin >= min && origin <= max;
        const float first = (min - origin) / step, second = (max - origin) / step;
        return step > 0 ? Clip(first, second) : Clip(second, first);
    }
};

bool ReportMiss(float& squaredDistance) {
    squaredDistance = Math::kLargest;
    return false;
}

}  // namespace

bool Ray3::Intersect(const Sphere& sphere) const {
    float squaredDistance;
    return Intersect(sphere, squaredDistance);
}

bool Ray3::Intersect(const Sphere& sphere, float& squaredDistance) const {
    squaredDistance = 0;
    const Vector3 towardsCenter = sphere.center - origin;
    const float outside = towardsCenter.SquaredLength() - sphere.radius * sphere.radius;
    if (outside < 0) return true;
    const float along = towardsCenter.Dot(GetDirection());
    const float squaredHalfChord = along * along - outside;
    if (along < 0 || squaredHalfChord <= 0) return ReportMiss(squaredDistance);
    const float distance = along - std::sqrt(squaredHalfChord);
    squaredDistance = distance * distance;
    return squaredDistance <= (end - origin).SquaredLength() || ReportMiss(squaredDistance);
}

bool Ray3::Intersect(const Cylinder& cylinder) const {
    float squaredDistance;
    return Intersect(cylinder, squaredDistance);
}

bool Ray3::Intersect(const Cylinder& cylinder, float& squaredDistance) const {
    const Vector3 axis = Vector3(cylinder.end - cylinder.start).Normalize();
    const Vector3 step = end - origin, fromStart = origin - cylinder.start;
    Span span;
    if (!span.ClipToSlab(axis.Dot(fromStart), axis.Dot(step), 0, cylinder.start.DistTo(cylinder.end))) {
        return ReportMiss(squaredDistance);
    }

    // What is left looks at the cylinder from above, as at a circle.
    const Vector3 stepAcross = step - axis * axis.Dot(step), across = fromStart - axis * axis.Dot(fromStart);
    const float a = stepAcross.SquaredLength(), b = stepAcross.Dot(across);
    const float c = across.SquaredLength() - cylinder.radius * cylinder.radius;
    if (a <= 1e-12f * step.SquaredLength()) {
        if (c > 0) return ReportMiss(squaredDistance);
    } else {
        const float discriminant = b * b - a * c;
        if (discriminant < 0) return ReportMiss(squaredDistance);
        const float root = std::sqrt(discriminant);
        if (!span.Clip((-b - root) / a, (-b + root) / a)) return ReportMiss(squaredDistance);
    }
    squaredDistance = (step * span.enter).SquaredLength();
    return true;
}

bool Ray3::Intersect(const Box& box, float& squaredDistance) const {
    const Vector3 step = end - origin;
    Span span;
    for (int axis = 0; axis < 3; ++axis) {
        if (!span.ClipToSlab(origin[axis], step[axis], box.min[axis], box.max[axis])) {
            return ReportMiss(squaredDistance);
        }
    }
    squaredDistance = (step * span.enter).SquaredLength();
    return true;
}

bool Ray3::Intersect(const Plane& plane, float& squaredDistance, bool frontOnly) const {
    constexpr float kNearlyNothing = 1e-10f;
    const Vector3 step = end - origin;
    const float approach = plane.normal.Dot(step);
    if (std::abs(approach) < kNearlyNothing || (frontOnly && approach > 0))
        return ReportMiss(squaredDistance);
    const float fraction = -plane.GetDistanceTo(origin) / approach;
    if (fraction <= -kNearlyNothing) return ReportMiss(squaredDistance);
    squaredDistance = (step * fraction).SquaredLength();
    return squaredDistance <= step.SquaredLength() || ReportMiss(squaredDistance);
}

bool Ray3::Intersect(const Vector3& a, const Vector3& b, const Vector3& c, float& squaredDistance,
                     bool cullBackFaces) const {
    const Vector3 step = end - origin, ab = b - a, ac = c - a, fromA = origin - a;
    // Six times the volumes between the segment, the triangle's corners and the origin.
    const Vector3 normal = ab.Cross(ac), side = fromA.Cross(step);
    const float approach = -normal.Dot(step);
    if (approach == 0 || (cullBackFaces && approach < 0)) return ReportMiss(squaredDistance);
    const float towardsB = ac.Dot(side) / approach, towardsC = -ab.Dot(side) / approach;
    const float fraction = normal.Dot(fromA) / approach;
    if (towardsB < 0 || towardsC < 0 || towardsB + towardsC > 1 || fraction < 0 || fraction > 1) {
        return ReportMiss(squaredDistance);
    }
    squaredDistance = (step * fraction).SquaredLength();
    return true;
}

}  // namespace Corvane::EngineCore
