#include "EngineCore/LowLevel/Core/Math.h"

#include "tests/Support/Geometry.h"

namespace Corvane::EngineCore {

TEST(Math, UniformGeneratorGivesTheMinimalStandard) {
    // The check value that was published with the generator.
    Math::SetRandomSeed(1);
    for (int i = 1; i < 10000; ++i) Math::Rand();
    EXPECT_EQ(Math::Rand(), 1043618065 / 2147483648.0f);

    Math::SetRandomSeed(0);
    EXPECT_EQ(Math::Rand(), 16807 / 2147483648.0f);
}

TEST(Math, UniformGeneratorRunsWithEverySeed) {
    for (int32_t seed : {INT32_MAX, INT32_MIN, -1, -INT32_MAX, 127773}) {
        Math::SetRandomSeed(seed);
        const float first = Math::Rand(), second = Math::Rand();
        EXPECT_NE(first, second) << seed;
        EXPECT_TRUE(first > 0 && first <= 1 && second > 0 && second <= 1) << seed;
    }
}

TEST(Math, EqualBoundsDrawNoNumber) {
    Math::SetRandomSeed(7);
    const float next = Math::Rand();
    Math::SetRandomSeed(7);
    EXPECT_EQ(Math::Rand(5, 5.0000005f), 5);
    EXPECT_EQ(Math::Rand(-10, 10), -10 + 20 * next);
}

TEST(Math, GaussianNumbersFormABell) {
    constexpr int kCount = 30000;
    double sum = 0, squares = 0;
    for (int i = 0; i < kCount; ++i) {
        const float number = Math::GaussianRand(10, 3);
        ASSERT_TRUE(number >= 7 && number <= 13);
        sum += number - 10;
        squares += (number - 10) * (number - 10);
    }
    EXPECT_NEAR(sum / kCount, 0, 0.05);
    // Three numbers from -1 to 1 have a mean that spreads by a third.
    EXPECT_NEAR(std::sqrt(squares / kCount), 1, 0.05);
}

TEST(Math, Rounding) {
    const float cases[][2] = {{2.5f, 2}, {2.51f, 3}, {-2.5f, -3}, {-2.4f, -2}, {7, 7}};
    for (const auto& [value, nearest] : cases) EXPECT_EQ(Math::GetNearestInteger(value), nearest) << value;
    EXPECT_EQ(Math::InvIfNotNull(-4), -0.25f);
    EXPECT_EQ(Math::InvIfNotNull(-0.9e-6f), 0);
}

TEST(Math, FastSineStaysClose) {
    for (float angle = -3.14f; angle <= 3.14f; angle += 0.01f) {
        EXPECT_NEAR(Math::FastSin(angle), std::sin(angle), 0.0011f);
        EXPECT_NEAR(Math::FastCos(angle), std::cos(angle), 0.0011f);
    }
}

TEST(Math, CurvesMeetTheirControlValues) {
    const float a = 3, b = -1, c = 4, d = 10;
    const struct {
        float (*evaluate)(float, float, float, float, float);
        float atZero, atHalf, atOne;
    } cases[] = {
        {Math::EvaluateBSpline, a, a / 8 + 19 / 32.0f * b + 25 / 96.0f * c + d / 48,
         b / 4 + 7 * c / 12 + d / 6},
        {Math::EvaluateBezier, a, (a + 3 * b + 3 * c + d) / 8, d},
        {Math::EvaluateCatmullRom, b, (9 * (b + c) - a - d) / 16, c},
    };
    for (const auto& curve : cases) {
        EXPECT_NEAR(curve.evaluate(a, b, c, d, -2), curve.atZero, 1e-5f);
        EXPECT_NEAR(curve.evaluate(a, b, c, d, 0.5f), curve.atHalf, 1e-5f);
        EXPECT_NEAR(curve.evaluate(a, b, c, d, 2), curve.atOne, 1e-5f);
    }
}

TEST(Math, PolygonAreaInSpace) {
    // An L of three unit squares, turned and moved.
    const Vector3 corners[] = {{0, 0, 0}, {2, 0, 0}, {2, 1, 0}, {1, 1, 0}, {1, 2, 0}, {0, 2, 0}};
    Testing::RandomGeometry random;
    Matrix44 placement;
    placement.CreateTransfo({10, -20, 30}, random.Rotation(), 1);
    Vector3 placed[6];
    for (int i = 0; i < 6; ++i) placed[i] = placement.TransformVector34(corners[i]);
    EXPECT_NEAR(Math::Calculate3DPolygonArea(placed, 6), 3, 1e-4f);
    EXPECT_EQ(Math::Calculate3DPolygonArea(placed, 2), 0);
}

TEST(Math, OrientedBoxesMeetUnlessADirectionSeparatesThem) {
    Testing::RandomGeometry random;
    struct OrientedBox {
        Vector3 halfSizes, center, axes[3];
        Vector3 GetPoint(const Vector3& place) const {
            return center + axes[0] * (place.x * halfSizes.x) + axes[1] * (place.y * halfSizes.y) +
                   axes[2] * (place.z * halfSizes.z);
        }
        bool Contains(const Vector3& point) const {
            for (int i = 0; i < 3; ++i) {
                if (std::abs(axes[i].Dot(point - center)) > halfSizes[i]) return false;
            }
            return true;
        }
        float GetReach(const Vector3& direction) const {
            float reach = 0;
            for (int i = 0; i < 3; ++i) reach += std::abs(axes[i].Dot(direction)) * halfSizes[i];
            return reach;
        }
    };
    int meeting = 0, separate = 0;
    for (int round = 0; round < 400; ++round) {
        OrientedBox boxes[2];
        for (OrientedBox& box : boxes) {
            Matrix44 matrix;
            matrix.CreateRotation(random.Rotation());
            box = {random.Vector(0.2f, 2),
                   random.Vector(-1.5f, 1.5f),
                   {matrix.GetColumn(0), matrix.GetColumn(1), matrix.GetColumn(2)}};
        }
        const auto& [a, b] = boxes;
        const bool result =
            Math::TestOBBIntersection(a.halfSizes, a.center, a.axes, b.halfSizes, b.center, b.axes);
        // A common point proves one answer, a direction with a gap the other.
        for (int i = 0; i < 1000; ++i) {
            if (b.Contains(a.GetPoint(random.Vector(-1, 1)))) {
                ASSERT_TRUE(result) << round;
                ++meeting;
                break;
            }
            const Vector3 direction = random.Direction();
            if (std::abs(direction.Dot(a.center - b.center)) >
                a.GetReach(direction) + b.GetReach(direction)) {
                ASSERT_FALSE(result) << round;
                ++separate;
                break;
            }
        }
    }
    EXPECT_GT(meeting, 50);
    EXPECT_GT(separate, 50);
}

}  // namespace Corvane::EngineCore
