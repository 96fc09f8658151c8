#pragma once

#include <cstdint>

namespace Corvane::EngineCore {

/// A periodic function of time.
struct Wave {
    enum Type : uint8_t {
        kConstant = 0,
        kSine = 1,
        kTriangle = 2,
        kSquare = 3,
        kSawtooth = 4,
        kInvertedSawtooth = 5,
        kNoise = 6,
    };

    uint8_t type = kConstant;
    uint8_t reserved8 = 0;    ///< kept as stored in files
    uint16_t reserved16 = 0;  ///< kept as stored in files
    float offset = 0;
    float amplitude = 0;
    float phase = 0;
    float frequency = 0;

    float Evaluate(double time) const;
};

}  // namespace Corvane::EngineCore
