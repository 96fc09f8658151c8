#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Frustum.h"

namespace Corvane::EngineCore {

/// Clips convex polygons; keeps its scratch list between calls.
class Clipper {
public:
    /// False when nothing of the polygon remains.
    bool ClipPolygon(const Frustum& frustum, const Array<Vector3>& polygon, Array<Vector3>& result);

private:
    Array<Vector3> m_scratch;
};

}  // namespace Corvane::EngineCore
