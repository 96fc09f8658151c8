#include "EngineCore/LowLevel/Core/Box.h"

#include "EngineCore/LowLevel/Core/Matrix44.h"

namespace Corvane::EngineCore {

void Box::Extend(const Vector3& point) {
    min = Vector3::Min(min, point);
    max = Vector3::Max(max, point);
}

void Box::Extend(const Box& other) {
    min = Vector3::Min(min, other.min);
    max = Vector3::Max(max, other.max);
}

Box Box::GetTransformed(const Matrix44& matrix) const {
    Box result = {matrix.GetTranslation(), matrix.GetTranslation()};
    for (int axis = 0; axis < 3; ++axis) {
        // Each axis takes the corners to one side or the other.
        const Vector3 a = matrix.GetColumn(axis) * min[axis], b = matrix.GetColumn(axis) * max[axis];
        result.min += Vector3::Min(a, b);
        result.max += Vector3::Max(a, b);
    }
    return result;
}

bool Box::Contains(const Vector3& point) const {
    return Vector3::Max(min, point) == point && Vector3::Min(max, point) == point;
}

bool Box::Intersect(const Vector3& a, const Vector3& b, const Vector3& c) const {
    const Vector3 center = GetCenter(), halfSizes = (max - min) * 0.5f;
    const Vector3 corners[3] = {a - center, b - center, c - center};
    const auto separates = [&](const Vector3& axis) {
        const float distances[3] = {axis.Dot(corners[0]), axis.Dot(corners[1]), axis.Dot(corners[2])};
        const float reach = halfSizes.Dot({std::abs(axis.x), std::abs(axis.y), std::abs(axis.z)});
        const auto [nearest, furthest] = std::minmax_element(distances, distances + 3);
        return *nearest > reach || *furthest < -reach;
    };
    const Vector3 axes[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    const Vector3 edges[3] = {b - a, c - b, a - c};
    if (separates(edges[0].Cross(edges[1]))) return false;
    for (const Vector3& axis : axes) {
        if (separates(axis)) return false;
        for (const Vector3& edge : edges) {
            if (separates(axis.Cross(edge))) return false;
        }
    }
    return true;
}

}  // namespace Corvane::EngineCore
