#pragma once

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Core/Vector3.h"

namespace Corvane::EngineCore {

struct Matrix44;

/// An axis-aligned box.
struct Box {
    Vector3 min;
    Vector3 max;

    /// A box that takes the extent of the first thing it is extended by.
    static Box Nothing() {
        constexpr float far = Math::kLargest;
        return {{far, far, far}, {-far, -far, -far}};
    }

    /// A cube that reaches equally far in all directions.
    static Box Around(const Vector3& center, float reach) {
        const Vector3 half = {reach, reach, reach};
        return {center - half, center + half};
    }

    bool IsNull() const { return min == Vector3() && max == Vector3(); }
    Vector3 GetCenter() const { return (min + max) * 0.5f; }
    float GetDiagonal() const { return min.DistTo(max); }
    Vector3 GetCorner(int index) const {
        return {index & 1 ? max.x : min.x, index & 2 ? max.y : min.y, index & 4 ? max.z : min.z};
    }

    void Extend(const Vector3& point);
    void Extend(const Box& other);
    /// The box around this one's transformed corners.
    Box GetTransformed(const Matrix44& matrix) const;

    bool Contains(const Vector3& point) const;
    /// 0 inside.
    float GetSquaredDistanceTo(const Vector3& point) const {
        return (Vector3::Max(Vector3::Min(point, max), min) - point).SquaredLength();
    }
    bool Intersect(const Box& other) const {
        return min.x <= other.max.x && min.y <= other.max.y && min.z <= other.max.z && max.x >= other.min.x &&
               max.y >= other.min.y && max.z >= other.min.z;
    }
    /// Whether the triangle meets the box.
    bool Intersect(const Vector3& a, const Vector3& b, const Vector3& c) const;
};

}  // namespace Corvane::EngineCore
