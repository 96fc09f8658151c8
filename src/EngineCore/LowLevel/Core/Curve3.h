#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/Vector3.h"

namespace Corvane::EngineCore {

/// A 3-D curve over control points.
class Curve3 {
public:
    enum Type : uint8_t { kPolyLine = 0, kBSpline = 1, kBezier = 2, kCatmullRom = 3 };

    Type GetType() const { return m_type; }
    void SetType(uint32_t type) { m_type = Type(uint8_t(type)); }

    uint32_t GetPointCount() const { return m_points.GetCount(); }
    Array<Vector3>& GetPoints() { return m_points; }
    const Array<Vector3>& GetPoints() const { return m_points; }
    /// Around every point ever added; both corners are 0 before the first.
    const Box& GetBounds() const { return m_bounds; }

    void AddPoint(const Vector3& point);
    bool RemovePointAt(uint32_t index);
    /// The point at `t` in 0..1.
    Vector3 Evaluate(float t) const;

private:
    Type m_type = kPolyLine;
    Box m_bounds;
    Array<Vector3> m_points;
};

}  // namespace Corvane::EngineCore
