#pragma once

#include <gtest/gtest.h>

#include <random>

#include "EngineCore/LowLevel/Core/Matrix44.h"

namespace Corvane::Testing {

/// Random values that are the same in every run.
class RandomGeometry {
public:
    float Number(float min, float max) { return std::uniform_real_distribution<float>(min, max)(m_engine); }
    uint32_t Below(uint32_t limit) { return uint32_t(m_engine()) % limit; }
    EngineCore::Vector3 Vector(float min, float max) {
        return {Number(min, max), Number(min, max), Number(min, max)};
    }
    EngineCore::Vector3 Direction() {
        std::normal_distribution<float> normal;
        return EngineCore::Vector3(normal(m_engine), normal(m_engine), normal(m_engine)).Normalize();
    }
    EngineCore::Quaternion Rotation() {
        EngineCore::Quaternion rotation;
        rotation.SetAxisAngle(Direction(), Number(-3, 3));
        return rotation;
    }

private:
    std::mt19937 m_engine;
};

inline ::testing::AssertionResult IsNear(const EngineCore::Vector3& actual,
                                         const EngineCore::Vector3& expected, float tolerance = 1e-4f) {
    if (actual.IsEqualTo(expected, tolerance)) return ::testing::AssertionSuccess();
    return ::testing::AssertionFailure()
           << "(" << actual.x << ", " << actual.y << ", " << actual.z << ") instead of (" << expected.x
           << ", " << expected.y << ", " << expected.z << ")";
}

/// Whether two quaternions turn the same way; each one and its negative do.
inline ::testing::AssertionResult IsNear(const EngineCore::Quaternion& actual,
                                         const EngineCore::Quaternion& expected, float tolerance = 1e-4f) {
    const float sign = actual.Dot(expected) < 0 ? -1 : 1;
    const float difference[4] = {actual.x - sign * expected.x, actual.y - sign * expected.y,
                                 actual.z - sign * expected.z, actual.w - sign * expected.w};
    for (float d : difference) {
        if (std::abs(d) < tolerance) continue;
        return ::testing::AssertionFailure() << "(" << actual.x << ", " << actual.y << ", " << actual.z
                                             << ", " << actual.w << ") instead of (" << expected.x << ", "
                                             << expected.y << ", " << expected.z << ", " << expected.w << ")";
    }
    return ::testing::AssertionSuccess();
}

inline ::testing::AssertionResult IsNear(const EngineCore::Matrix44& actual,
                                         const EngineCore::Matrix44& expected, float tolerance = 1e-4f) {
    for (int i = 0; i < 16; ++i) {
        if (std::abs(actual[i] - expected[i]) < tolerance) continue;
        return ::testing::AssertionFailure()
               << "element " << i << " is " << actual[i] << " instead of " << expected[i];
    }
    return ::testing::AssertionSuccess();
}

}  // namespace Corvane::Testing
