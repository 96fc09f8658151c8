#include "EngineCore/LowLevel/Core/Math.h"

#include <atomic>
#include <ctime>

#include "EngineCore/LowLevel/Core/Vector3.h"

namespace Corvane::EngineCore {

namespace {

constexpr int64_t kModulus = 0x7FFFFFFF;

// Any thread may draw numbers. Two threads may draw the same one: that does no harm.
std::atomic<uint32_t> s_uniformState = 1;
std::atomic<uint32_t> s_gaussianState = 1;

}  // namespace

void Math::Init() {
    const uint32_t time = uint32_t(std::time(nullptr)) & 0x7FFFFFFF;
    SetRandomSeed(int32_t(time));
    s_gaussianState = time ? time : 1;
    // Neighbouring seeds begin with neighbouring numbers.
    for (int i = 0; i < 8; ++i) Rand();
}

void Math::SetRandomSeed(int32_t seed) {
    // The generator runs through 1 to modulus - 1 and would never leave 0 or the modulus.
    const int64_t state = (seed % kModulus + kModulus) % kModulus;
    s_uniformState = state ? uint32_t(state) : 1;
}

float Math::Rand() {
    const uint64_t previous = s_uniformState.load(std::memory_order_relaxed);
    const uint32_t state = uint32_t(previous * 16807 % kModulus);
    s_uniformState.store(state, std::memory_order_relaxed);
    return float(state) * 0x1p-31f;
}

float Math::Rand(float from, float to) {
    const float range = to - from;
    return std::abs(range) < kEpsilon ? from : from + Rand() * range;
}

float Math::GaussianRand(float center, float radius) {
    uint32_t state = s_gaussianState.load(std::memory_order_relaxed);
    double sum = 0;
    for (int i = 0; i < 3; ++i) {
        const uint32_t previous = state;
        state ^= state << 13;
        state ^= state >> 17;
        state ^= state << 5;
        sum += int32_t(previous + state) * (0x1p-31 * (1 + 0x1p-31));
    }
    s_gaussianState.store(state, std::memory_order_relaxed);
    return center + radius * (float(sum) / 3);
}

float Math::EvaluateBSpline(float a, float b, float c, float d, float t) {
    t = Saturate(t);
    const float s = 1 - t;
    return s * s * s * a + t * (3 + t * (-9.0f / 2 + t * 21 / 12)) * b +
           t * t * (3.0f / 2 - t * 11 / 12) * c + t * t * t / 6 * d;
}

float Math::EvaluateBezier(float a, float b, float c, float d, float t) {
    t = Saturate(t);
    return a + t * (3 * (b - a) + t * (3 * (a - 2 * b + c) + t * (3 * (b - c) + d - a)));
}

float Math::EvaluateCatmullRom(float a, float b, float c, float d, float t) {
    t = Saturate(t);
    return b + 0.5f * t * (c - a + t * (2 * a - 5 * b + 4 * c - d + t * (3 * (b - c) + d - a)));
}

float Math::Calculate3DPolygonArea(const Vector3* points, uint32_t count) {
    Vector3 sum;
    for (uint32_t i = 2; i < count; ++i) sum += (points[i - 1] - points[0]).Cross(points[i] - points[0]);
    return sum.Length() / 2;
}

bool Math::TestOBBIntersection(const Vector3& halfSizesA, const Vector3& centerA, const Vector3 axesA[3],
                               const Vector3& halfSizesB, const Vector3& centerB, const Vector3 axesB[3]) {
    const Vector3 between = centerB - centerA;
    const auto separates = [&](const Vector3& axis) {
        float reach = 0;
        for (int i = 0; i < 3; ++i) {
            reach +=
                halfSizesA[i] * std::abs(axesA[i].Dot(axis)) + halfSizesB[i] * std::abs(axesB[i].Dot(axis));
        }
        return std::abs(between.Dot(axis)) > reach;
    };
    for (int i = 0; i < 3; ++i) {
        if (separates(axesA[i]) || separates(axesB[i])) return false;
    }
    for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j) {
            const Vector3 axis = axesA[i].Cross(axesB[j]);
            // Parallel edges add no direction of their own.
            if (axis.SquaredLength() > kEpsilon && separates(axis)) return false;
        }
    }
    return true;
}

}  // namespace Corvane::EngineCore
