#include "EngineCore/LowLevel/Core/Wave.h"

#include <cmath>

#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

namespace {

float EvaluateShape(uint8_t type, float x) {
    const float angle = 2 * Math::kPi * x;
    switch (type) {
        case Wave::kConstant:
            return 1;
        case Wave::kSine:
            return std::sin(angle);
        case Wave::kTriangle:
            return x < 0.5f ? 4 * x - 1 : 3 - 4 * x;
        case Wave::kSquare:
            return x < 0.5f ? 1 : -1;
        case Wave::kSawtooth:
            return x;
        case Wave::kInvertedSawtooth:
            return 1 - x;
        case Wave::kNoise:
            return std::sin(angle) * std::sin(2 * angle) * std::sin(10 * angle);
        default:
            return 0;
    }
}

}  // namespace

float Wave::Evaluate(double time) const {
    const double turns = phase + time * frequency;
    return offset + amplitude * EvaluateShape(type, float(turns - std::floor(turns)));
}

}  // namespace Corvane::EngineCore
