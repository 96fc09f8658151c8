#include "EngineCore/LowLevel/Core/Frustum.h"

#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/Clipper.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Core/Sphere.h"
#include "tests/Support/Geometry.h"

namespace Corvane::EngineCore {

class FrustumTest : public ::testing::Test {
protected:
    FrustumTest() {
        placement.CreateTransfo({3, -2, 5}, random.Rotation(), 1);
        Matrix44 view;
        view.SetInverse(placement);
        projection.CreatePersp(0.6f, 0.45f, 1, 15);
        viewProjection = projection * view;
        frustum.Setup(view, projection);
    }

    bool Sees(const Vector3& point) const {
        const Vector4 p = viewProjection.TransformVector44(Vector4(point, 1));
        return std::max({std::abs(p.x), std::abs(p.y), std::abs(p.z)}) < p.w;
    }
    Vector3 GetPointNearby() { return placement.TransformVector34(random.Vector(-8, 8) + Vector3(0, 0, -7)); }

    Testing::RandomGeometry random;
    Matrix44 placement, projection, viewProjection;
    Frustum frustum;
};

TEST_F(FrustumTest, PlanesBoundWhatIsSeen) {
    // In the order of the sides, the middle of each one.
    const Vector3 middles[] = {{1, 0, 0}, {-1, 0, 0}, {0, -1, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, -1}};
    Matrix44 inverse;
    inverse.SetInverse(viewProjection);
    for (int side = 0; side < Frustum::kSideCount; ++side) {
        EXPECT_NEAR(frustum.planes[side].normal.Length(), 1, 1e-5f);
        EXPECT_NEAR(frustum.planes[side].GetDistanceTo(inverse.TransformVector44(middles[side])), 0, 1e-4f)
            << side;
    }
    // A point is a box without size.
    for (int i = 0; i < 1000; ++i) {
        const Vector3 point = GetPointNearby();
        EXPECT_EQ(frustum.IntersectFast(Box{point, point}), Sees(point));
    }
}

TEST_F(FrustumTest, BoxesAndSpheresAgreeWithTheirPoints) {
    int answers[3] = {};
    for (int i = 0; i < 500; ++i) {
        const Vector3 center = GetPointNearby(), halfSizes = random.Vector(0.1f, 1.5f);
        const Box box{center - halfSizes, center + halfSizes};
        const Sphere sphere{center, halfSizes.x};
        const Frustum::Result boxResult = frustum.Intersect(box), sphereResult = frustum.Intersect(sphere);
        EXPECT_EQ(frustum.IntersectFast(box), boxResult != Frustum::kOutside);
        EXPECT_EQ(frustum.IntersectFast(sphere), sphereResult != Frustum::kOutside);
        ++answers[boxResult];

        // The planes may let a shape pass that nobody sees, but never the other way round.
        for (int j = 0; j < 100; ++j) {
            const bool seesBox = Sees(center + halfSizes * random.Vector(-1, 1));
            const bool seesSphere =
                Sees(center + random.Direction() * (sphere.radius * random.Number(0, 0.999f)));
            ASSERT_TRUE(boxResult == Frustum::kIntersecting || seesBox == (boxResult == Frustum::kInside));
            ASSERT_TRUE(sphereResult == Frustum::kIntersecting ||
                        seesSphere == (sphereResult == Frustum::kInside));
        }
    }
    for (int count : answers) EXPECT_GT(count, 10);
}

TEST_F(FrustumTest, TransformsWithItsContent) {
    Matrix44 matrix;
    matrix.CreateTransfo({1, 2, 3}, random.Rotation(), {0.5f, 2, 3}, {0.3f, 0, 0.2f});
    Frustum moved = frustum;
    moved.Transform(matrix);
    for (int i = 0; i < 1000; ++i) {
        const Vector3 point = GetPointNearby(), movedPoint = matrix.TransformVector34(point);
        EXPECT_EQ(moved.IntersectFast(Box{movedPoint, movedPoint}), Sees(point));
    }
}

TEST_F(FrustumTest, ClipperCutsPolygonsToTheView) {
    const auto clip = [&](std::initializer_list<Vector3> corners, Array<Vector3>& result) {
        Array<Vector3> polygon;
        for (const Vector3& corner : corners) polygon.Add(placement.TransformVector34(corner));
        return Clipper().ClipPolygon(frustum, polygon, result);
    };
    Array<Vector3> result;
    // Much wider than the view: what remains is the view's own window at that depth.
    ASSERT_TRUE(clip({{-99, -99, -4}, {99, -99, -4}, {99, 99, -4}, {-99, 99, -4}}, result));
    const float top = 4 * std::tan(0.45f), right = top * 0.45f / 0.6f;
    EXPECT_NEAR(Math::Calculate3DPolygonArea(result.GetData(), result.GetCount()), 4 * top * right, 1e-2f);

    // One corner outside on the right.
    ASSERT_TRUE(clip({{0, 0, -4}, {2 * right, 0, -4}, {0, top / 2, -4}}, result));
    EXPECT_EQ(result.GetCount(), 4u);
    EXPECT_NEAR(Math::Calculate3DPolygonArea(result.GetData(), result.GetCount()), right * top * 3 / 8,
                1e-3f);

    EXPECT_FALSE(clip({{0, 0, 4}, {1, 0, 4}, {0, 1, 4}}, result));
    EXPECT_FALSE(clip({}, result));
}

}  // namespace Corvane::EngineCore
