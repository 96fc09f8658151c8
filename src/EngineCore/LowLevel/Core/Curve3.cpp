#include "EngineCore/LowLevel/Core/Curve3.h"

#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

namespace {

/// Which of `spans` equal parts of 0..1 holds `t`; `t` becomes the place inside it.
uint32_t FindSpan(float& t, uint32_t spans) {
    const float place = t * float(spans);
    const uint32_t span = std::min(uint32_t(place), spans - 1);
    t = place - float(span);
    return span;
}

}  // namespace

void Curve3::AddPoint(const Vector3& point) {
    if (m_points.IsEmpty()) m_bounds = {point, point};
    m_bounds.Extend(point);
    m_points.Add(point);
}

bool Curve3::RemovePointAt(uint32_t index) {
    if (index >= m_points.GetCount()) return false;
    m_points.RemoveAt(index);
    return true;
}

Vector3 Curve3::Evaluate(float t) const {
    if (m_points.IsEmpty()) return {};
    if (m_points.GetCount() == 1) return m_points[0];
    t = Math::Saturate(t);
    if (m_points.GetCount() == 2) return EvaluatePolyLine(t);
    switch (m_type) {
        case kBSpline:
            return EvaluateBSpline(t);
        case kBezier:
            return EvaluateBezier(t);
        case kCatmullRom:
            return EvaluateCatmullRom(t);
        default:
            return EvaluatePolyLine(t);
    }
}

Vector3 Curve3::EvaluatePolyLine(float t) const {
    const uint32_t span = FindSpan(t, m_points.GetCount() - 1);
    return Vector3::Interpolate(m_points[span], m_points[span + 1], t);
}

/// Cubic, or quadratic over three points; all knots lie one apart except those piled up at both ends.
Vector3 Curve3::EvaluateBSpline(float t) const {
    const int degree = std::min(3, int(m_points.GetCount()) - 1);
    const int spans = int(m_points.GetCount()) - degree;
    const int span = int(FindSpan(t, uint32_t(spans)));
    const auto getKnot = [=](int index) { return float(std::clamp(index - degree, 0, spans)); };

    // Each round mixes neighbours until one point is left.
    Vector3 points[4];
    for (int i = 0; i <= degree; ++i) points[i] = m_points[uint32_t(span + i)];
    for (int round = 1; round <= degree; ++round) {
        for (int i = degree; i >= round; --i) {
            const float from = getKnot(span + i), to = getKnot(span + i + degree + 1 - round);
            points[i] =
                Vector3::Interpolate(points[i - 1], points[i], (float(span) + t - from) / (to - from));
        }
    }
    return points[degree];
}

/// One curve whose degree grows with the number of points.
Vector3 Curve3::EvaluateBezier(float t) const {
    const uint32_t degree = m_points.GetCount() - 1;
    if (t == 1) return m_points[degree];

    // The weights are those of a binomial distribution. Measured against the largest one, they neither
    // overflow nor vanish with many points, and the far ones can be left out.
    constexpr float kNegligible = 1e-8f;
    const float odds = t / (1 - t);
    const uint32_t peak = uint32_t(float(degree) * t);
    Vector3 sum = m_points[peak];
    float total = 1;
    float weight = 1;
    for (uint32_t i = peak + 1; i <= degree && weight > kNegligible; ++i) {
        weight *= odds * float(degree + 1 - i) / float(i);
        sum += m_points[i] * weight;
        total += weight;
    }
    weight = 1;
    for (uint32_t i = peak; i > 0 && weight > kNegligible; --i) {
        weight *= float(i) / float(degree + 1 - i) / odds;
        sum += m_points[i - 1] * weight;
        total += weight;
    }
    return sum / total;
}

Vector3 Curve3::EvaluateCatmullRom(float t) const {
    const uint32_t last = m_points.GetCount() - 1;
    const uint32_t span = FindSpan(t, last);
    // The end points stand in for the neighbours that they lack.
    const Vector3& a = m_points[span > 0 ? span - 1 : 0];
    const Vector3& b = m_points[span];
    const Vector3& c = m_points[span + 1];
    const Vector3& d = m_points[std::min(span + 2, last)];
    return {Math::EvaluateCatmullRom(a.x, b.x, c.x, d.x, t), Math::EvaluateCatmullRom(a.y, b.y, c.y, d.y, t),
            Math::EvaluateCatmullRom(a.z, b.z, c.z, d.z, t)};
}

}  // namespace Corvane::EngineCore
