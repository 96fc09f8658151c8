#pragma once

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
    /// A bell-shaped number around `center`, never further away than `radius`.
    static float GaussianRand(float center, float radius);

    static float InvIfNotNull(float value);
    static float GetNearestInteger(float value);
    /// Clamped to 0..1.
    static float Saturate(float value) { return value <= 0 ? 0 : value >= 1 ? 1 : value; }

    static float EvaluateBSpline(float a, float b, float c, float d, float t);
    static float EvaluateBezier(float a, float b, float c, float d, float t);
    /// From `b` at 0 to `c` at 1.
    static float EvaluateCatmullRom(float a, float b, float c, float d, float t);

    static float Calculate3DPolygonArea(const Vector3* points, uint32_t count);
    /// Whether two oriented boxes, each given by half sizes, centre and three axes, meet.
    static bool TestOBBIntersection(const Vector3& halfSizesA, const Vector3& centerA, const Vector3 axesA[3],
                                    const Vector3& halfSizesB, const Vector3& centerB, const Vector3 axesB[3]);
};

}  // namespace Corvane::EngineCore
