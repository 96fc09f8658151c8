#include "EngineCore/LowLevel/Core/Box.h"

#include "EngineCore/LowLevel/Core/Sphere.h"
#include "tests/Support/Geometry.h"

namespace Corvane::EngineCore {

using Testing::IsNear;

TEST(Box, GrowsFromNothing) {
    Box box = Box::Nothing();
    EXPECT_FALSE(box.Intersect(Box{{-9, -9, -9}, {9, 9, 9}}));
    box.Extend({1, 5, 3});
    EXPECT_EQ(box.min, box.max);
    box.Extend(Box{{0, 6, 3}, {1, 7, 3}});
    EXPECT_EQ(box.min, Vector3(0, 5, 3));
    EXPECT_EQ(box.max, Vector3(1, 7, 3));
    EXPECT_TRUE(box.Contains({1, 5, 3}));
    EXPECT_FALSE(box.Contains({1, 5, 3.1f}));
    EXPECT_TRUE(Box().IsNull());
}

TEST(Box, TrianglesMeetUnlessADirectionSeparatesThem) {
    Testing::RandomGeometry random;
    int meeting = 0, separate = 0;
    for (int i = 0; i < 500; ++i) {
        const Vector3 halfSizes = random.Vector(0.2f, 1.5f), center = random.Vector(-1, 1);
        const Box box{center - halfSizes, center + halfSizes};
        const Vector3 corners[3] = {random.Vector(-3, 3), random.Vector(-3, 3), random.Vector(-3, 3)};
        const bool result = box.Intersect(corners[0], corners[1], corners[2]);
        // A common point proves one answer, a direction with a gap the other.
        for (int j = 0; j < 2000; ++j) {
            const float a = random.Number(0, 1), b = random.Number(0, 1 - a);
            if (box.Contains(corners[0] * (1 - a - b) + corners[1] * a + corners[2] * b)) {
                ASSERT_TRUE(result) << i;
                ++meeting;
                break;
            }
            const Vector3 direction = random.Direction();
            const float reach =
                Vector3(std::abs(direction.x), std::abs(direction.y), std::abs(direction.z)).Dot(halfSizes);
            const float nearest =
                std::min({direction.Dot(corners[0] - center), direction.Dot(corners[1] - center),
                          direction.Dot(corners[2] - center)});
            if (nearest > reach) {
                ASSERT_FALSE(result) << i;
                ++separate;
                break;
            }
        }
    }
    EXPECT_GT(meeting, 50);
    EXPECT_GT(separate, 50);
}

TEST(Sphere, ExtendsToTheSmallestOneAroundBoth) {
    const Sphere unit{{0, 0, 0}, 1};
    const struct {
        Sphere other, expected;
    } cases[] = {
        {{{0.5f, 0, 0}, 0.5f}, unit},
        {{{1, 0, 0}, 4}, {{1, 0, 0}, 4}},
        {{{0, 5, 0}, 2}, {{0, 3, 0}, 4}},
        {unit, unit},
    };
    for (const auto& c : cases) {
        Sphere sphere = unit;
        sphere.Extend(c.other);
        EXPECT_TRUE(IsNear(sphere.center, c.expected.center));
        EXPECT_NEAR(sphere.radius, c.expected.radius, 1e-5f);
    }
}

}  // namespace Corvane::EngineCore
