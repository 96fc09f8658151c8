#pragma once

#include "EngineCore/LowLevel/Core/Vector3.h"

namespace Corvane::EngineCore {

/// Closed at both ends.
struct Cylinder {
    Vector3 start;
    Vector3 end;
    float radius = 0;
};

}  // namespace Corvane::EngineCore
