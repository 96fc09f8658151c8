#include "EngineCore/LowLevel/Core/Quaternion.h"

#include "EngineCore/LowLevel/Core/Math.h"
#include "tests/Support/Geometry.h"

namespace Corvane::EngineCore {

using Testing::IsNear;

TEST(Quaternion, AgreesWithMatrices) {
    Testing::RandomGeometry random;
    for (int i = 0; i < 100; ++i) {
        const Quaternion a = random.Rotation(), b = random.Rotation();
        Matrix44 matrixA, matrixB, product;
        matrixA.CreateRotation(a);
        matrixB.CreateRotation(b);
        product.CreateRotation(a * b);
        EXPECT_TRUE(IsNear(product, matrixA * matrixB));

        // A node's matrix leads outside, its quaternion inside.
        const Vector3 v = random.Vector(-5, 5);
        EXPECT_TRUE(IsNear(a.TransformVector(matrixA.TransformVector33(v)), v));
        EXPECT_TRUE(IsNear(a.GetConjugate().TransformVector(v), matrixA.TransformVector33(v)));

        Quaternion fromAxes;
        fromAxes.SetAxis(matrixA.GetColumn(0), matrixA.GetColumn(1), matrixA.GetColumn(2));
        EXPECT_TRUE(IsNear(fromAxes, a));
    }
    // Half turns, where the usual formula divides by nothing.
    for (const Quaternion& half : {Quaternion(1, 0, 0, 0), Quaternion(0, 1, 0, 0), Quaternion(0, 0, 1, 0)}) {
        Matrix44 matrix;
        matrix.CreateRotation(half);
        Quaternion fromAxes;
        fromAxes.SetAxis(matrix.GetColumn(0), matrix.GetColumn(1), matrix.GetColumn(2));
        EXPECT_TRUE(IsNear(fromAxes, half));
    }
}

TEST(Quaternion, TurnsTheRightWay) {
    constexpr float kQuarter = Math::kPi / 2;
    const auto getAngles = [](float x, float y, float z) {
        Quaternion q;
        q.SetAngles(x, y, z);
        return q;
    };
    const auto getYawPitchRoll = [](float yaw, float pitch, float roll) {
        Quaternion q;
        q.SetYawPitchRoll(yaw, pitch, roll);
        return q;
    };
    const struct {
        const char* name;
        Quaternion rotation;
        Vector3 local, outside;
    } cases[] = {
        {"angle x", getAngles(kQuarter, 0, 0), {1, 2, 3}, {1, 3, -2}},
        {"angle y", getAngles(0, kQuarter, 0), {1, 2, 3}, {-3, 2, 1}},
        {"angle z", getAngles(0, 0, kQuarter), {1, 2, 3}, {2, -1, 3}},
        // Y turns first, then Z, then X.
        {"angles", getAngles(kQuarter, kQuarter, kQuarter), {1, 2, 3}, {2, 1, -3}},
        // Looking against Z: yaw turns left, pitch looks up, a positive roll raises the right side.
        {"yaw", getYawPitchRoll(kQuarter, 0, 0), {0, 0, -1}, {-1, 0, 0}},
        {"pitch", getYawPitchRoll(0, kQuarter, 0), {0, 0, -1}, {0, 1, 0}},
        {"roll", getYawPitchRoll(0, 0, kQuarter), {1, 0, 0}, {0, 1, 0}},
        {"yaw, then pitch", getYawPitchRoll(kQuarter, kQuarter / 2, 0), {0, 0, -1}, {-0.70711f, 0.70711f, 0}},
    };
    for (const auto& c : cases) {
        Matrix44 matrix;
        matrix.CreateRotation(c.rotation);
        EXPECT_TRUE(IsNear(matrix.TransformVector33(c.local), c.outside)) << c.name;
    }

    Quaternion q;
    q.SetAxisAngle({0, 0, 20}, 0.7f);
    EXPECT_TRUE(IsNear(q, getAngles(0, 0, 0.7f)));
    q.SetAxisAngle({0, 0, 0}, 0.7f);
    EXPECT_TRUE(q.IsIdentity());
}

TEST(Quaternion, AnglesGiveTheRotationBack) {
    Testing::RandomGeometry random;
    for (int i = 0; i < 2000; ++i) {
        Quaternion q = random.Rotation();
        // Also at and around the Z angles where X and Y turn around the same axis.
        if (i % 2)
            q.SetAngles(random.Number(-3, 3), random.Number(-3, 3),
                        (i % 4 - 2) * Math::kPi / 2 + i % 5 * 1e-4f);
        Vector3 angles;
        ASSERT_TRUE(q.GetAngles(angles));
        Quaternion back;
        back.SetAngles(angles.x, angles.y, angles.z);
        ASSERT_TRUE(IsNear(back, q, 2e-6f)) << i;
    }
    Quaternion q;
    Vector3 angles;
    q.SetAngles(0.5f, -0.8f, 1.1f);
    q.GetAngles(angles);
    EXPECT_TRUE(IsNear(angles, {0.5f, -0.8f, 1.1f}, 1e-6f));
    EXPECT_FALSE(Quaternion(0, 0, 0, 0).GetAngles(angles));
}

TEST(Quaternion, InterpolatesAlongTheShorterArc) {
    Quaternion from, to;
    from.SetAngles(0, 0.2f, 0);
    for (const float way : {0.001f, 0.1f, 1.0f, 1.4f, 1.5f, 3.0f}) {
        to.SetAngles(0, 0.2f + way, 0);
        for (const Quaternion& end : {to, Quaternion(-to.x, -to.y, -to.z, -to.w)}) {
            for (const float factor : {-1.0f, 0.0f, 0.25f, 0.9f, 1.0f, 3.0f}) {
                Quaternion expected;
                expected.SetAngles(0, 0.2f + way * std::clamp(factor, 0.0f, 1.0f), 0);
                EXPECT_TRUE(IsNear(Quaternion::Interpolate(from, end, factor), expected, 1e-6f))
                    << way << " " << factor;
            }
            EXPECT_TRUE(IsNear(Quaternion::Interpolate(end, end, 0.5f), end, 1e-6f));
        }
    }
}

}  // namespace Corvane::EngineCore
