#include "EngineCore/LowLevel/Core/Octree.h"

#include "EngineCore/LowLevel/Core/Math.h"
#include "tests/Support/Geometry.h"

namespace Corvane::EngineCore {

TEST(Octree, FindsWhatASearchThroughAllTrianglesFinds) {
    Testing::RandomGeometry random;
    Array<Vector3> points;
    for (int i = 0; i < 3000; ++i) {
        // Some make a flat floor, whose boxes have no height.
        const Vector3 size(1, i % 3 ? 1 : 0, 1), place = random.Vector(-50, 50);
        for (int j = 0; j < 3; ++j) points.Add((place + random.Vector(-6, 6)) * size);
    }
    for (const uint32_t maxDepth : {0u, 1u, 3u, 32u}) {
        Octree octree;
        ASSERT_TRUE(octree.Build(points, maxDepth));
        int hits = 0;
        for (int i = 0; i < 300; ++i) {
            const Vector3 start = random.Vector(-50, 50);
            const Ray3 segment(start, start + random.Direction() * random.Number(1, 50));
            const bool cull = i % 2;
            bool expected = false;
            float squaredDistance, nearest = Math::kLargest;
            for (uint32_t j = 0; j < points.GetCount(); j += 3) {
                if (!segment.Intersect(points[j], points[j + 1], points[j + 2], squaredDistance, cull))
                    continue;
                expected = true;
                nearest = std::min(nearest, squaredDistance);
            }
            ASSERT_EQ(octree.CheckIntersection(segment, cull), expected) << i;
            ASSERT_EQ(octree.SearchNearestIntersection(segment, cull, squaredDistance), expected) << i;
            ASSERT_EQ(squaredDistance, nearest) << i;
            hits += expected;
        }
        EXPECT_TRUE(hits > 50 && hits < 250) << hits;
    }
}

TEST(Octree, TakesAnyTriangles) {
    const Ray3 segment({0.2f, 0.2f, -1}, {0.2f, 0.2f, 1});
    Octree octree;
    EXPECT_FALSE(octree.CheckIntersection(segment, false));
    EXPECT_TRUE(octree.Build({}, 32));
    EXPECT_FALSE(octree.CheckIntersection(segment, false));
    // The same one many times over can't be split.
    Array<Vector3> points;
    for (int i = 0; i < 1000; ++i) {
        for (const Vector3& corner : {Vector3(0, 0, 0), Vector3(1, 0, 0), Vector3(0, 1, 0)})
            points.Add(corner);
    }
    EXPECT_TRUE(octree.Build(points, 32));
    EXPECT_TRUE(octree.CheckIntersection(segment, false));
}

}  // namespace Corvane::EngineCore
