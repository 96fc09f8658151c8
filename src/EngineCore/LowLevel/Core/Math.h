#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>

namespace Corvane::EngineCore {

struct Vector2;
struct Vector3;

class Math {
public:
    static constexpr float kPi = 3.14159265f;
    static constexpr float kDegreesToRadians = 0.017453292f;
    static constexpr float kRadiansToDegrees = 57.29578f;
    /// Below this, lengths and scales count as zero.
    static constexpr float kEpsilon = 1e-6f;
    static constexpr float kLargest = 3.4028235e38f;

    /// Seeds both random generators with the time.
    static void Init();
    /// 0 counts as 1. The bell-shaped generator keeps its own state.
    static void SetRandomSeed(int32_t seed);
    /// The next number in (0, 1] of the one minimal-standard generator (multiplier 16807, modulus 2^31 - 1).
    static float Rand();
    /// Between two bounds; draws nothing when they are as good as equal.
    static float Rand(float from, float to);
    /// A bell-shaped number around `center`, never further away than `radius`.
    static float GaussianRand(float center, float radius);

    /// 1 / value, or 0 for a value as good as 0.
    static float InvIfNotNull(float value) { return std::abs(value) < kEpsilon ? 0 : 1 / value; }
    /// Halves go down.
    static float GetNearestInteger(float value) {
        const float floor = std::floor(value);
        return value - floor > 0.5f ? floor + 1 : floor;
    }
    /// In the middle the lower one counts as the nearest; 2 for 0.
    static constexpr uint64_t GetNearestPowerOfTwo(uint32_t value) {
        const uint64_t low = std::bit_floor(value);
        return value > 0 && value - low <= low / 2 ? low : std::max<uint64_t>(2, 2 * low);
    }
    /// Clamped to 0..1; what is not a number becomes 0.
    static float Saturate(float value) { return value > 0 ? value < 1 ? value : 1 : 0; }

    /// Within 0.0011 of the sine, for angles between -π and π.
    static float FastSin(float angle) {
        const float y = 1.2732395f * angle - 0.4052847f * angle * std::abs(angle);
        return y + 0.225f * (y * std::abs(y) - y);
    }
    static float FastCos(float angle) {
        const float shifted = angle + kPi / 2;
        return FastSin(shifted > kPi ? shifted - 2 * kPi : shifted);
    }

    /// The first span of a cubic B-spline that begins in `a`.
    static float EvaluateBSpline(float a, float b, float c, float d, float t);
    static float EvaluateBezier(float a, float b, float c, float d, float t);
    /// From `b` at 0 to `c` at 1.
    static float EvaluateCatmullRom(float a, float b, float c, float d, float t);

    static float Calculate3DPolygonArea(const Vector3* points, uint32_t count);
    /// Whether two oriented boxes, each given by half sizes, centre and three axes, meet.
    static bool TestOBBIntersection(const Vector3& halfSizesA, const Vector3& centerA, const Vector3 axesA[3],
                                    const Vector3& halfSizesB, const Vector3& centerB,
                                    const Vector3 axesB[3]);
};

}  // namespace Corvane::EngineCore
