#include "EngineCore/LowLevel/Core/Matrix44.h"

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Core/Plane.h"
#include "tests/Support/Geometry.h"

namespace Corvane::EngineCore {

using Testing::IsNear;

TEST(Matrix44, InverseOfPlacementsAndProjections) {
    Testing::RandomGeometry random;
    for (int i = 0; i < 100; ++i) {
        Matrix44 placement, projection;
        placement.CreateTransfo(random.Vector(-9, 9), random.Rotation(), random.Vector(0.3f, 3),
                                random.Vector(-1, 1));
        projection.CreatePersp(0.6f, 0.5f, random.Number(0.1f, 1), random.Number(5, 50));
        for (const Matrix44& matrix : {placement, projection, projection * placement}) {
            Matrix44 inverse;
            ASSERT_TRUE(inverse.SetInverse(matrix));
            EXPECT_TRUE(IsNear(matrix * inverse, Matrix44(), 1e-3f));
            EXPECT_TRUE(IsNear(inverse * matrix, Matrix44(), 1e-3f));
        }
    }
    Matrix44 flat;
    flat.CreateTransfo({1, 2, 3}, random.Rotation(), {1, 0, 1});
    const Matrix44 before = flat;
    EXPECT_FALSE(flat.Invert());
    EXPECT_EQ(flat, before);
}

TEST(Matrix44, ExtractingUndoesCreating) {
    Testing::RandomGeometry random;
    for (int i = 0; i < 200; ++i) {
        const Vector3 translation = random.Vector(-9, 9), shear = random.Vector(-1, 1);
        const Quaternion rotation = random.Rotation();
        Vector3 scale = random.Vector(0.1f, 4);
        if (i % 2) scale.x = -scale.x;
        Matrix44 matrix;
        matrix.CreateTransfo(translation, rotation, scale, shear);
        Vector3 gotTranslation, gotScale, gotShear;
        Quaternion gotRotation;
        ASSERT_TRUE(matrix.ExtractTransfo(gotTranslation, gotRotation, gotScale, gotShear));
        EXPECT_EQ(gotTranslation, translation);
        EXPECT_TRUE(IsNear(gotRotation, rotation));
        EXPECT_TRUE(IsNear(gotScale, scale));
        EXPECT_TRUE(IsNear(gotShear, shear));

        // Mirrored in other ways, the parts may differ but not the whole.
        matrix.CreateTransfo(translation, rotation, {scale.x, -scale.y, scale.z}, shear);
        ASSERT_TRUE(matrix.ExtractTransfo(gotTranslation, gotRotation, gotScale, gotShear));
        Matrix44 again;
        again.CreateTransfo(gotTranslation, gotRotation, gotScale, gotShear);
        EXPECT_TRUE(IsNear(again, matrix));
    }
    Matrix44 flat;
    flat.Scale(1, 1, 0);
    Vector3 v;
    Quaternion q;
    EXPECT_FALSE(flat.ExtractTransfo(v, q, v, v));
}

TEST(Matrix44, StepsActInTheModelsOwnFrame) {
    Testing::RandomGeometry random;
    const Vector3 translation = random.Vector(-9, 9), scale = random.Vector(0.3f, 3);
    const Quaternion rotation = random.Rotation();
    Matrix44 whole, steps;
    whole.CreateTransfo(translation, rotation, scale);
    steps.Translate(translation);
    steps.Rotate(rotation);
    steps.Scale(scale);
    EXPECT_TRUE(IsNear(steps, whole));
    const Vector3 v = random.Vector(-5, 5);
    steps.Translate(v);
    EXPECT_TRUE(IsNear(steps.GetTranslation(), whole.TransformVector34(v)));
}

TEST(Matrix44, PerspectiveShowsItsWindow) {
    constexpr float kNear = 0.5f, kFar = 20, kAngleX = 0.6f, kAngleY = 0.4f, kDepth = 7;
    // The upper right corner of the view at some depth.
    const float top = kDepth * std::tan(kAngleY), right = top * kAngleY / kAngleX;
    constexpr float kSeenDepth = (kFar + kNear - 2 * kFar * kNear / kDepth) / (kFar - kNear);
    Matrix44 whole, tile, stereo, ortho;
    whole.CreatePersp(kAngleX, kAngleY, kNear, kFar);
    tile.CreatePerspTile(kAngleX, kAngleY, kNear, kFar, {0.5f, 0.25f}, {1, 0.5f});
    // An eye 0.2 left of the middle that meets the other one 7 away.
    stereo.CreatePerspStereo(kAngleX, kAngleY, kNear, kFar, 0.2f * kNear, kDepth);
    ortho.CreateOrtho({-right, -top}, {right, top}, kNear, kFar);

    const struct {
        const char* name;
        const Matrix44& projection;
        Vector3 point, expected;
    } cases[] = {
        {"corner", whole, {right, top, -kDepth}, {1, 1, kSeenDepth}},
        {"near", whole, {0, 0, -kNear}, {0, 0, -1}},
        {"far", whole, {0, 0, -kFar}, {0, 0, 1}},
        {"tile, bottom left", tile, {0, -top / 2, -kDepth}, {-1, -1, kSeenDepth}},
        {"tile, top right", tile, {right, 0, -kDepth}, {1, 1, kSeenDepth}},
        {"stereo", stereo, {right + 0.2f, top, -kDepth}, {1, 1, kSeenDepth}},
        {"orthographic, near", ortho, {right, -top, -kNear}, {1, -1, -1}},
        {"orthographic, far", ortho, {-right, top, -kFar}, {-1, 1, 1}},
    };
    for (const auto& c : cases) {
        EXPECT_TRUE(IsNear(c.projection.TransformVector44(c.point), c.expected)) << c.name;
    }
}

TEST(Matrix44, ObliqueProjectionBeginsAtThePlane) {
    Testing::RandomGeometry random;
    Matrix44 view, projection, oblique;
    view.CreateTransfo({0, 0, -2}, random.Rotation(), 1);
    projection.CreatePersp(0.7f, 0.7f, 0.1f, 100);
    // Faces away from the eye, a little askew.
    Matrix44 placement;
    placement.SetInverse(view);
    const Plane plane(placement.TransformVector33({0.3f, 0.2f, -1}), placement.TransformVector34({0, 0, -5}));
    oblique.CreateOblique(projection * view, plane);
    const Matrix44 corrected = oblique * projection * view;
    for (int i = 0; i < 200; ++i) {
        const Vector3 point =
            placement.TransformVector34({random.Number(-2, 2), random.Number(-2, 2), random.Number(-9, -3)});
        const Vector4 seen = corrected.TransformVector44(Vector4(point, 1));
        const Vector4 usual = (projection * view).TransformVector44(Vector4(point, 1));
        EXPECT_EQ(seen.z > -seen.w, plane.GetDistanceTo(point) > 0);
        EXPECT_EQ(Vector3(seen.x, seen.y, seen.w), Vector3(usual.x, usual.y, usual.w));
    }
}

TEST(Matrix44, BillboardsFaceTheEye) {
    const Vector3 position(1, 2, 3), scale(2, 3, 4);
    const struct {
        const char* name;
        Vector3 eye, up;
    } cases[] = {{"aside", {5, 3, -4}, {0, 1, 0}},
                 {"along the axis", {1, 9, 3}, {0, 1, 0}},
                 {"in place", position, {0, 0, 1}}};
    for (const auto& c : cases) {
        Matrix44 point, axis;
        point.CreatePointBillboardTransfo(position, c.eye, c.up, scale);
        axis.CreateAxisBillboardTransfo(position, c.eye, c.up, scale);
        for (const Matrix44& matrix : {point, axis}) {
            // Still a placement that is neither sheared nor mirrored.
            Vector3 gotPosition, gotScale, gotShear;
            Quaternion rotation;
            ASSERT_TRUE(matrix.ExtractTransfo(gotPosition, rotation, gotScale, gotShear)) << c.name;
            EXPECT_TRUE(IsNear(gotPosition, position)) << c.name;
            EXPECT_TRUE(IsNear(gotScale, scale)) << c.name;
            EXPECT_TRUE(IsNear(gotShear, {})) << c.name;
        }
        const Vector3 towardsEye = Vector3(c.eye - position).Normalize();
        EXPECT_NEAR(point.GetColumn(2).Dot(towardsEye), 4 * towardsEye.Length(), 1e-4f) << c.name;
        EXPECT_TRUE(IsNear(axis.GetColumn(1), c.up * 3)) << c.name;
        EXPECT_GE(axis.GetColumn(2).Dot(towardsEye), -1e-5f) << c.name;
    }
    Matrix44 lookAt;
    lookAt.CreateLookAt(position, {1, 2, 10}, {0, 1, 0});
    EXPECT_TRUE(IsNear(lookAt.TransformVector34({1, 2, 7}), {2, 4, 10}));
}

TEST(Matrix44, BatchesKeepWhatLiesBetween) {
    struct Vertex {
        Vector3 position;
        uint32_t color;
    };
    Testing::RandomGeometry random;
    Matrix44 matrix;
    matrix.CreateTransfo({1, 2, 3}, random.Rotation(), 2);
    Vertex vertices[5];
    Vector3 expected[5], directions[5];
    for (uint32_t i = 0; i < 5; ++i) {
        vertices[i] = {random.Vector(-5, 5), i};
        expected[i] = matrix.TransformVector34(vertices[i].position);
    }
    matrix.BatchTransformVector33(5, &vertices[0].position, sizeof(Vertex), directions, sizeof(Vector3));
    matrix.BatchTransformVector34(5, &vertices[0].position, sizeof(Vertex), &vertices[0].position,
                                  sizeof(Vertex));
    for (uint32_t i = 0; i < 5; ++i) {
        EXPECT_EQ(vertices[i].position, expected[i]);
        EXPECT_TRUE(IsNear(directions[i] + Vector3(1, 2, 3), expected[i]));
        EXPECT_EQ(vertices[i].color, i);
    }
}

}  // namespace Corvane::EngineCore
