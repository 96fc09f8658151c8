#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include <cmath>

#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/Plane.h"
#include "EngineCore/LowLevel/Core/Ray3.h"
#include "EngineCore/LowLevel/Core/Sphere.h"

namespace Corvane::EngineCore {

namespace {

float Clamp(float number, float min, float max) {
    // In this order, also for bounds that are exchanged.
    if (!(number > min)) return min;
    return number < max ? number : max;
}

/// A sine or cosine. Rounding carries that of two equal directions slightly past 1.
float TrimRounding(float value) {
    const float trimmed = Clamp(value, -1, 1);
    return std::abs(value - trimmed) < Math::kEpsilon ? trimmed : value;
}

float Truncate(float value, uint32_t decimals) {
    const float scale = decimals ? std::pow(10.0f, float(decimals)) : 1;
    return std::trunc(value * scale) / scale;
}

float GetRemainder(float value, float divisor) {
    return std::abs(divisor) < Math::kEpsilon ? 0 : float(std::fmod(double(value), double(divisor)));
}

template <float (*kFunction)(float, float, float, float, float)>
constexpr auto EvaluateCurve = [](float a, float b, float c, float d, float factor) {
    return kFunction(a, b, c, d, Math::Saturate(factor));
};

/// The point where a ray meets a shape.
template <typename Shape, typename... Options>
std::optional<Vector3> Intersect(const Ray3& ray, const Shape& shape, Options... options) {
    float squaredDistance;
    if (!ray.Intersect(shape, squaredDistance, options...)) return {};
    return ray.origin + ray.GetDirection() * std::sqrt(squaredDistance);
}

std::optional<Vector3> IntersectPlane(const Vector3& origin, const Vector3& direction, float length,
                                      const Vector3& normal, float d) {
    Plane plane(normal, d);
    if (std::abs(normal.SquaredLength() - 1) >= Math::kEpsilon) plane.Normalize();
    return Intersect(Ray3(origin, direction, length), plane, false);
}

constexpr ScriptFunction kFunctions[] = {
    {"clamp", "nResult", "nNumber, nMin, nMax", Call<Clamp>},
    {"interpolate", "nResult", "nSrc, nDst, nFactor",
     [](float from, float to, float factor) { return from + (to - from) * Math::Saturate(factor); }},
    {"sin", "nResult", "nAngle", [](Degrees angle) { return std::sin(angle); }},
    {"cos", "nResult", "nAngle", [](Degrees angle) { return std::cos(angle); }},
    {"tan", "nResult", "nAngle", [](Degrees angle) { return std::tan(angle); }},
    {"asin", "nResult", "nValue", [](float value) { return Degrees(std::asin(TrimRounding(value))); }},
    {"acos", "nResult", "nValue", [](float value) { return Degrees(std::acos(TrimRounding(value))); }},
    {"atan", "nResult", "nValue", [](float value) { return Degrees(std::atan(value)); }},
    {"atan2", "nResult", "nValue1, nValue2", [](float y, float x) { return Degrees(std::atan2(y, x)); }},
    {"min", "nResult", "nValue1, nValue2", [](float a, float b) { return a < b ? a : b; }},
    {"max", "nResult", "nValue1, nValue2", [](float a, float b) { return a > b ? a : b; }},
    {"sqrt", "nResult", "nValue", [](float value) { return std::sqrt(value); }},
    {"resetRandomSeed", "", "nValue", Call<Math::SetRandomSeed>,
     "neighbouring seeds begin with similar numbers: draw a few first"},
    {"random", "nValue", "nMin, nMax", [](float min, float max) { return Math::Rand(min, max); },
     "with fractions: math.ceil ( math.random ( 0, 6 ) ) is a die"},
    {"gaussianRandom", "nValue", "nCenter, nRadius", Call<Math::GaussianRand>},
    {"pow", "nResult", "nValue, nPower", [](float value, float power) { return std::pow(value, power); }},
    {"floor", "nResult", "nValue", [](float value) { return std::floor(value); }},
    {"trunc", "nResult", "nValue, nDecimals", Call<Truncate>},
    {"roundToNearestInteger", "nResult", "nValue", Call<Math::GetNearestInteger>},
    {"roundToNearestPowerOfTwo", "nResult", "nValue", Call<Math::GetNearestPowerOfTwo>},
    {"ceil", "nResult", "nValue", [](float value) { return std::ceil(value); }},
    {"abs", "nResult", "nValue", [](float value) { return std::abs(value); }},
    {"mod", "nResult", "nValue1, nValue2", Call<GetRemainder>},
    {"log", "nResult", "nValue", [](float value) { return std::log(std::max(value, 0.0f)); }},
    {"log10", "nResult", "nValue", [](float value) { return std::log10(std::max(value, 0.0f)); }},
    {"evaluateBSpline", "nResult", "nValue1, nValue2, nValue3, nValue4, nFactor",
     EvaluateCurve<Math::EvaluateBSpline>},
    {"evaluateBezier", "nResult", "nValue1, nValue2, nValue3, nValue4, nFactor",
     EvaluateCurve<Math::EvaluateBezier>},
    {"evaluateCatmullRom", "nResult", "nValue1, nValue2, nValue3, nValue4, nFactor",
     EvaluateCurve<Math::EvaluateCatmullRom>},
    {"computeRayPlaneIntersection", "x, y, z",
     "nRayPntX, nRayPntY, nRayPntZ, nRayDirX, nRayDirY, nRayDirZ, nRayLength, "
     "nPlaneA, nPlaneB, nPlaneC, nPlaneD",
     Call<IntersectPlane>},
    {"computeRaySphereIntersection", "x, y, z",
     "nRayPntX, nRayPntY, nRayPntZ, nRayDirX, nRayDirY, nRayDirZ, nRayLength, "
     "nSphereX, nSphereY, nSphereZ, nSphereR",
     [](const Vector3& origin, const Vector3& direction, float length, const Vector3& center, float radius) {
         return Intersect(Ray3(origin, direction, length), Sphere{center, radius});
     }},
    {"computeRayAABoxIntersection", "x, y, z",
     "nRayPntX, nRayPntY, nRayPntZ, nRayDirX, nRayDirY, nRayDirZ, nRayLength, "
     "nBoxMinX, nBoxMinY, nBoxMinZ, nBoxMaxX, nBoxMaxY, nBoxMaxZ",
     [](const Vector3& origin, const Vector3& direction, float length, const Vector3& min,
        const Vector3& max) {
         return Intersect(Ray3(origin, direction, length), Box{min, max});
     }},
    {"vectorAdd", "x, y, z", "nV1x, nV1y, nV1z, nV2x, nV2y, nV2z",
     [](const Vector3& a, const Vector3& b) { return a + b; }},
    {"vectorSubtract", "x, y, z", "nV1x, nV1y, nV1z, nV2x, nV2y, nV2z",
     [](const Vector3& a, const Vector3& b) { return a - b; }},
    {"vectorDotProduct", "nResult", "nV1x, nV1y, nV1z, nV2x, nV2y, nV2z", Call<&Vector3::Dot>},
    {"vectorCrossProduct", "x, y, z", "nV1x, nV1y, nV1z, nV2x, nV2y, nV2z", Call<&Vector3::Cross>},
    {"vectorNormalize", "x, y, z", "nV1x, nV1y, nV1z", [](Vector3 v) { return v.Normalize(); }},
    {"vectorLength", "nResult", "nV1x, nV1y, nV1z", Call<&Vector3::Length>},
    {"vectorScale", "x, y, z", "nV1x, nV1y, nV1z, nScale", [](const Vector3& v, float f) { return v * f; }},
    {"vectorInterpolate", "x, y, z", "nV1x, nV1y, nV1z, nV2x, nV2y, nV2z, nFactor",
     [](const Vector3& a, const Vector3& b, float factor) { return a + (b - a) * factor; }},
    {"vectorReflect", "x, y, z", "nV1x, nV1y, nV1z, nV2x, nV2y, nV2z",
     [](const Vector3& v, const Vector3& normal) { return v - normal * (2 * v.Dot(normal)); }},
    {"vectorSetLength", "x, y, z", "nV1x, nV1y, nV1z, nLength",
     [](Vector3 v, float length) { return v.SetLength(length); }},
};

constexpr ScriptConstant kConstants[] = {
    {"kInfinity", Math::kLargest}, {"kEpsilon", Math::kEpsilon}, {"kPi", Math::kPi}};
constexpr PublicConstants kPublicConstants(kConstants);

}  // namespace

constinit ScriptPackage AIScriptAPI_Math("math", kFunctions, kConstants);

}  // namespace Corvane::EngineCore

constinit const VRNX::AIConstants VRNX::math = Corvane::EngineCore::kPublicConstants;
