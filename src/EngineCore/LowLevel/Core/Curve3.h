#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/Vector3.h"

namespace Corvane::EngineCore {

/// A 3-D curve over control points. Every type begins in the first point and ends in the last.
class Curve3 {
public:
    enum Type : uint8_t { kPolyLine = 0, kBSpline = 1, kBezier = 2, kCatmullRom = 3 };

    Type GetType() const { return m_type; }
    void SetType(uint32_t type) { m_type = Type(uint8_t(type)); }

    uint32_t GetPointCount() const { return m_points.GetCount(); }
    Array<Vector3>& GetPoints() { return m_points; }
    const Array<Vector3>& GetPoints() const { return m_points; }
    /// Around every point since the first; removing or moving points doesn't change it. Both corners begin as
    /// 0.
    const Box& GetBounds() const { return m_bounds; }

    void AddPoint(const Vector3& point);
    bool RemovePointAt(uint32_t index);
    /// The point at `t` in 0..1.
    Vector3 Evaluate(float t) const;

private:
    Vector3 EvaluatePolyLine(float t) const;
    Vector3 EvaluateBSpline(float t) const;
    Vector3 EvaluateBezier(float t) const;
    Vector3 EvaluateCatmullRom(float t) const;

    Type m_type = kPolyLine;
    Box m_bounds;
    Array<Vector3> m_points;
};

}  // namespace Corvane::EngineCore
