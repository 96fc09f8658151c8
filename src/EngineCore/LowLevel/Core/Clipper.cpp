#include "EngineCore/LowLevel/Core/Clipper.h"

namespace Corvane::EngineCore {

namespace {

void ClipToPlane(const Plane& plane, const Array<Vector3>& polygon, Array<Vector3>& result) {
    result.RemoveAll(false);
    if (polygon.IsEmpty()) return;
    Vector3 previous = polygon.GetLast();
    float previousDistance = plane.GetDistanceTo(previous);
    for (const Vector3& point : polygon) {
        const float distance = plane.GetDistanceTo(point);
        if ((distance < 0) != (previousDistance < 0)) {
            result.Add(previous + (point - previous) * (previousDistance / (previousDistance - distance)));
        }
        if (distance >= 0) result.Add(point);
        previous = point;
        previousDistance = distance;
    }
}

}  // namespace

bool Clipper::ClipPolygon(const Frustum& frustum, const Array<Vector3>& polygon, Array<Vector3>& result) {
    result = polygon;
    for (const Plane& plane : frustum.planes) {
        ClipToPlane(plane, result, m_scratch);
        result.Swap(m_scratch);
        if (result.IsEmpty()) return false;
    }
    return true;
}

}  // namespace Corvane::EngineCore
