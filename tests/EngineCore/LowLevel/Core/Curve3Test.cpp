#include "EngineCore/LowLevel/Core/Curve3.h"

#include "tests/Support/Geometry.h"

namespace Corvane::EngineCore {

using Testing::IsNear;

namespace {

Curve3 MakeCurve(uint32_t type, uint32_t pointCount) {
    Testing::RandomGeometry random;
    Curve3 curve;
    curve.SetType(type);
    for (uint32_t i = 0; i < pointCount; ++i) curve.AddPoint(random.Vector(-5, 5));
    return curve;
}

}  // namespace

TEST(Curve3, EveryTypeRunsFromTheFirstPointToTheLast) {
    for (uint32_t type = 0; type < 5; ++type) {
        EXPECT_EQ(MakeCurve(type, 0).Evaluate(0.5f), Vector3());
        for (const uint32_t count : {1u, 2u, 3u, 4u, 7u, 5000u}) {
            const Curve3 curve = MakeCurve(type, count);
            const Array<Vector3>& points = curve.GetPoints();
            EXPECT_TRUE(IsNear(curve.Evaluate(-1), points[0])) << type << ", " << count;
            EXPECT_TRUE(IsNear(curve.Evaluate(2), points[count - 1])) << type << ", " << count;
            if (count == 2) {
                EXPECT_TRUE(IsNear(curve.Evaluate(0.25f), points[0] * 0.75f + points[1] * 0.25f));
            }
            // No jumps, and no values out of nowhere.
            Vector3 previous = curve.Evaluate(0);
            for (int i = 1; i <= 1000 && count < 10; ++i) {
                const Vector3 point = curve.Evaluate(float(i) / 1000);
                ASSERT_TRUE(IsNear(point, previous, 0.5f)) << type << ", " << count << " at " << i;
                previous = point;
            }
        }
    }
}

TEST(Curve3, AgreesWithTheFormulasForFourValues) {
    const struct {
        uint32_t type, pointCount, spans, span, first;
        float (*evaluate)(float, float, float, float, float);
    } cases[] = {
        {Curve3::kBSpline, 8, 5, 0, 0, Math::EvaluateBSpline},
        {Curve3::kBezier, 4, 1, 0, 0, Math::EvaluateBezier},
        {Curve3::kCatmullRom, 6, 5, 2, 1, Math::EvaluateCatmullRom},
    };
    for (const auto& c : cases) {
        const Curve3 curve = MakeCurve(c.type, c.pointCount);
        const Vector3* p = &curve.GetPoints()[c.first];
        for (float t = 0; t < 1; t += 0.1f) {
            const Vector3 expected(c.evaluate(p[0].x, p[1].x, p[2].x, p[3].x, t),
                                   c.evaluate(p[0].y, p[1].y, p[2].y, p[3].y, t),
                                   c.evaluate(p[0].z, p[1].z, p[2].z, p[3].z, t));
            EXPECT_TRUE(IsNear(curve.Evaluate((float(c.span) + t) / float(c.spans)), expected))
                << c.type << ", " << t;
        }
    }
}

TEST(Curve3, BoundsStayWhenPointsGo) {
    Curve3 curve;
    EXPECT_TRUE(curve.GetBounds().IsNull());
    curve.AddPoint({5, 5, 5});
    curve.AddPoint({6, 4, 5});
    EXPECT_TRUE(curve.RemovePointAt(0));
    EXPECT_FALSE(curve.RemovePointAt(1));
    EXPECT_EQ(curve.GetPointCount(), 1u);
    EXPECT_EQ(curve.GetBounds().min, Vector3(5, 4, 5));
    EXPECT_EQ(curve.GetBounds().max, Vector3(6, 5, 5));
}

}  // namespace Corvane::EngineCore
