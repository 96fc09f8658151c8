#pragma once

#include <cmath>

#include "EngineCore/LowLevel/Core/Box.h"

namespace Corvane::EngineCore {

/// What numbers of a terrain's file make sense. Others come from damaged ones.
struct TerrainLimits {
    /// Farther away, floats can't tell neighbouring samples apart.
    static constexpr float kReach = 1e7f;
    /// Of a chunk. Narrower cells have no width at all, and rays no way across them.
    static constexpr float kLeastWidth = 1e-3f;

    /// False also for what is not a number.
    static bool IsInReach(float coordinate) { return std::abs(coordinate) <= kReach; }
    static bool IsInReach(const Vector3& point) {
        return IsInReach(point.x) && IsInReach(point.y) && IsInReach(point.z);
    }
};

}  // namespace Corvane::EngineCore
