#include "EngineCore/LowLevel/Core/Ray3.h"

#include <functional>

#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/Cylinder.h"
#include "EngineCore/LowLevel/Core/Plane.h"
#include "EngineCore/LowLevel/Core/Sphere.h"
#include "tests/Support/Geometry.h"

namespace Corvane::EngineCore {

using Testing::IsNear;

TEST(Ray3, EntersSolidsWhereAWalkDoes) {
    Testing::RandomGeometry random;
    int hits = 0, misses = 0, insides = 0;
    for (int i = 0; i < 600; ++i) {
        const Ray3 ray(random.Vector(-2.5f, 2.5f), random.Vector(-2.5f, 2.5f));
        const Sphere sphere{random.Vector(-0.5f, 0.5f), random.Number(0.5f, 1.5f)};
        const Box box{random.Vector(-1.5f, -0.2f), random.Vector(0.2f, 1.5f)};
        const Cylinder cylinder{random.Vector(-1, 1), random.Vector(-1, 1), random.Number(0.4f, 1)};
        const Vector3 axis = cylinder.end - cylinder.start;

        float squaredDistance;
        std::function<bool(const Vector3&)> contains;
        bool hit;
        if (i % 3 == 0) {
            hit = ray.Intersect(sphere, squaredDistance);
            EXPECT_EQ(ray.Intersect(sphere), hit);
            contains = [&](const Vector3& p) { return p.DistTo(sphere.center) <= sphere.radius; };
        } else if (i % 3 == 1) {
            hit = ray.Intersect(box, squaredDistance);
            contains = [&](const Vector3& p) { return box.Contains(p); };
        } else {
            hit = ray.Intersect(cylinder, squaredDistance);
            EXPECT_EQ(ray.Intersect(cylinder), hit);
            contains = [&](const Vector3& p) {
                const float along = axis.Dot(p - cylinder.start) / axis.SquaredLength();
                return along >= 0 && along <= 1 &&
                       (cylinder.start + axis * along).DistTo(p) <= cylinder.radius;
            };
        }

        constexpr int kSteps = 4000;
        int step = 0;
        while (step <= kSteps && !contains(ray.origin + (ray.end - ray.origin) * (float(step) / kSteps)))
            ++step;
        ASSERT_EQ(hit, step <= kSteps) << i;
        if (hit) {
            EXPECT_NEAR(std::sqrt(squaredDistance), ray.GetLength() * step / kSteps, 3e-3f) << i;
        }
        ++(!hit ? misses : step == 0 ? insides : hits);
    }
    EXPECT_GT(hits, 100);
    EXPECT_GT(misses, 100);
    EXPECT_GT(insides, 10);
}

TEST(Ray3, FlatAndParallelBoxes) {
    const Box wall{{0, 0, 5}, {2, 2, 5}};
    const struct {
        const char* name;
        Ray3 ray;
        Box box;
        bool hit;
    } cases[] = {
        {"through a wall", {{1, 1, 0}, {1, 1, 9}}, wall, true},
        {"along a wall", {{-1, 1, 5}, {9, 1, 5}}, wall, true},
        {"beside a wall", {{-1, 1, 5.1f}, {9, 1, 5.1f}}, wall, false},
        {"ends before it", {{1, 1, 0}, {1, 1, 4.9f}}, wall, false},
        {"looks away", {{1, 1, 0}, {1, 1, -9}}, wall, false},
        {"an empty box", {{1, 1, 0}, {2, 2, 9}}, Box::Nothing(), false},
        {"a point inside", {{1, 1, 1}, {1, 1, 1}}, {{0, 0, 0}, {2, 2, 2}}, true},
    };
    for (const auto& c : cases) {
        float squaredDistance;
        EXPECT_EQ(c.ray.Intersect(c.box, squaredDistance), c.hit) << c.name;
    }
}

TEST(Ray3, Planes) {
    const Plane ground({0, 1, 0}, -1.0f);
    const struct {
        const char* name;
        Ray3 ray;
        bool hit, hitFromFront;
        float squaredDistance;
    } cases[] = {
        {"from above", {{0, 4, 0}, {0, -4, 0}}, true, true, 9},
        {"from below", {{0, -1, 0}, {0, 4, 0}}, true, false, 4},
        {"ends at it", {{0, 3, 0}, {0, 1, 0}}, true, true, 4},
        {"ends before it", {{0, 4, 0}, {0, 1.1f, 0}}, false, false, 0},
        {"looks away", {{0, 4, 0}, {0, 9, 0}}, false, false, 0},
        {"parallel", {{0, 4, 0}, {5, 4, 0}}, false, false, 0},
    };
    for (const auto& c : cases) {
        float squaredDistance;
        EXPECT_EQ(c.ray.Intersect(ground, squaredDistance, true), c.hitFromFront) << c.name;
        EXPECT_EQ(c.ray.Intersect(ground, squaredDistance, false), c.hit) << c.name;
        if (c.hit) {
            EXPECT_NEAR(squaredDistance, c.squaredDistance, 1e-4f) << c.name;
        }
    }
}

TEST(Ray3, Triangles) {
    Testing::RandomGeometry random;
    int hits = 0, misses = 0;
    for (int i = 0; i < 1000; ++i) {
        const Vector3 a = random.Vector(-2, 2), b = random.Vector(-2, 2), c = random.Vector(-2, 2);
        // Aims at a chosen point of the triangle's plane.
        const float u = random.Number(-0.5f, 1.5f), v = random.Number(-0.5f, 1.5f),
                    reach = random.Number(0.5f, 1.5f);
        const Vector3 target = a + (b - a) * u + (c - a) * v, origin = random.Vector(-9, 9);
        const Ray3 ray(origin, target - origin, reach);
        const bool expected = u >= 0 && v >= 0 && u + v <= 1 && reach >= 1;
        const bool fromFront = (b - a).Cross(c - b).Dot(target - origin) < 0;
        float squaredDistance;
        ASSERT_EQ(ray.Intersect(a, b, c, squaredDistance, true), expected && fromFront) << i;
        ASSERT_EQ(ray.Intersect(a, b, c, squaredDistance, false), expected) << i;
        if (expected) {
            EXPECT_NEAR(std::sqrt(squaredDistance), origin.DistTo(target), 1e-2f) << i;
        }
        ++(expected ? hits : misses);
    }
    EXPECT_GT(hits, 50);
    EXPECT_GT(misses, 50);
}

TEST(Plane, CommonPointOfThree) {
    Testing::RandomGeometry random;
    const Vector3 point = random.Vector(-9, 9);
    const Plane planes[3] = {
        {random.Direction() * 5, point}, {random.Direction(), point}, {random.Direction(), point}};
    Vector3 common;
    ASSERT_TRUE(planes[0].ComputeIntersectionPoint(planes[1], planes[2], common));
    EXPECT_TRUE(IsNear(common, point, 1e-3f));
    common = {1, 2, 3};
    EXPECT_FALSE(planes[0].ComputeIntersectionPoint(planes[1], planes[0], common));
    EXPECT_EQ(common, Vector3(1, 2, 3));
}

}  // namespace Corvane::EngineCore
