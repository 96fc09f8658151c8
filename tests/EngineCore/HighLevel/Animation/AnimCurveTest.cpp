#include "EngineCore/HighLevel/Animation/AnimCurve.h"

#include <cmath>
#include <limits>

#include "EngineCore/LowLevel/Core/Math.h"
#include "tests/Support/Geometry.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {
namespace {

using Testing::IsNear;

TEST(AnimCurveTest, GoesFromKeyToKey) {
    AnimCurve curve;
    Vector3 value(7, 7, 7);
    EXPECT_FALSE(curve.Evaluate(0, value));
    EXPECT_EQ(value, Vector3(7, 7, 7));
    EXPECT_TRUE(curve.AddKey(2, Vector3(0, 0, 0)));
    EXPECT_FALSE(curve.AddKey(1, Vector3())) << "before the last one";
    EXPECT_FALSE(curve.AddKey(3, Quaternion())) << "of another type";
    curve.AddKey(12, Vector3(10, 20, 30));
    curve.AddKey(13, Vector3(0, 0, 0));
    const std::pair<float, float> rows[] = {
        {-3, 0},   {2, 0},  {7, 5},     {12, 10},
        {12.5, 5}, {13, 0}, {1e30f, 0}, {std::numeric_limits<float>::quiet_NaN(), 0}};
    for (const auto& [time, x] : rows) {
        ASSERT_TRUE(curve.Evaluate(time, value));
        EXPECT_TRUE(IsNear(value, {x, 2 * x, 3 * x})) << time;
    }
    Quaternion rotation;
    EXPECT_FALSE(curve.Evaluate(5, rotation));
}

TEST(AnimCurveTest, FindsKeysAtAnyDistances) {
    Testing::RandomGeometry random;
    for (uint32_t largestStep : {1, 2, 100}) {
        // The value is the frame itself, or half of it behind a gap.
        AnimCurve curve;
        uint32_t frame = 5;
        for (int i = 0; i < 200; ++i) {
            curve.AddKey(frame, Vector3(float(frame), 0, 0));
            frame += 1 + random.Below(largestStep);
        }
        EXPECT_EQ(curve.GetFirstFrame(), 5u);
        for (int i = 0; i < 2000; ++i) {
            const float time = i % 2 ? random.Number(5, float(curve.GetLastFrame()))
                                     : std::min(5 + float(i), float(curve.GetLastFrame()));
            Vector3 value;
            curve.Evaluate(time, value);
            EXPECT_NEAR(value.x, time, 0.01f);
        }
    }
}

TEST(AnimCurveTest, SurvivesFallingFrames) {
    const Testing::TemporaryFolder folder;
    const String path = (folder / "keys").c_str();
    File file;
    file.OpenForSave(path);
    file.BeginWriteSection();
    file << AnimCurve::kVector3 << 48u;
    for (uint32_t frame : {30, 20, 10}) file << frame << Vector3();
    file.EndWriteSection();
    ASSERT_TRUE(file.Close() && file.OpenForLoad(path));
    AnimCurve curve;
    ASSERT_TRUE(curve.Load(file, 4));
    ASSERT_EQ(curve.GetFirstFrame(), 30u);
    for (float time = 0; time < 40; ++time) {
        Vector3 value;
        EXPECT_TRUE(curve.Evaluate(time, value));
    }
}

TEST(AnimCurveTest, TurnsTheShorterWay) {
    AnimCurve curve;
    Quaternion quarter;
    quarter.SetAxisAngle({0, 1, 0}, Math::kPi / 2);
    curve.AddKey(0, Quaternion());
    curve.AddKey(10, Quaternion(-quarter.x, -quarter.y, -quarter.z, -quarter.w));
    Quaternion value, expected;
    curve.Evaluate(5, value);
    expected.SetAxisAngle({0, 1, 0}, Math::kPi / 4);
    EXPECT_TRUE(IsNear(value, expected));
}

}  // namespace
}  // namespace Corvane::EngineCore
