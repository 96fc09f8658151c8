#include "EngineCore/HighLevel/Animation/AnimCurve.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>

#include "EngineCore/LowLevel/Core/Math.h"
#include "tests/Support/Geometry.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {
namespace {

using testing::ElementsAre;
using Testing::IsNear;

TEST(AnimCurveTest, GoesFromKeyToKey) {
    AnimCurve curve;
    Vector3 value(7, 7, 7);
    EXPECT_FALSE(curve.Evaluate(0, value));
    EXPECT_EQ(value, Vector3(7, 7, 7));
    EXPECT_TRUE(curve.AddKey(2, Vector3(0, 0, 0)));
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

template <typename T>
class AnimCurveTypesTest : public testing::Test {};
using LinearTypes = testing::Types<float, Vector2, Vector3, Vector4>;
TYPED_TEST_SUITE(AnimCurveTypesTest, LinearTypes);

TYPED_TEST(AnimCurveTypesTest, GoStraightFromKeyToKey) {
    // Each of its numbers is another one.
    constexpr size_t kCount = sizeof(TypeParam) / sizeof(float);
    const auto make = [](float factor) {
        const float numbers[] = {factor, 2 * factor, 3 * factor, 4 * factor};
        TypeParam value;
        std::memcpy(static_cast<void*>(&value), numbers, kCount * sizeof(float));
        return value;
    };
    AnimCurve curve;
    EXPECT_TRUE(curve.AddKey(0, make(0)) && curve.AddKey(10, make(1)) && curve.SetKey(10, make(2)));
    EXPECT_TRUE(curve.Scale(4));
    TypeParam value{};
    for (const auto& [time, factor] : {std::pair(-3.f, 0.f), {5, 4}, {10, 8}, {12, 8}}) {
        ASSERT_TRUE(curve.Evaluate(time, value));
        EXPECT_EQ(value, make(factor)) << time;
    }
    Quaternion rotation;
    EXPECT_FALSE(curve.Evaluate(5, rotation));
}

TEST(AnimCurveTest, TheLastOfEqualFramesCounts) {
    AnimCurve curve;
    for (const float value : {1.f, 2.f, 3.f}) curve.AddKey(5, value);
    for (const uint32_t lastFrame : {5, 9}) {
        curve.AddKey(lastFrame, 3.f);
        for (const auto& [time, expected] : {std::pair(4.f, 1.f), {5, 3}, {6, 3}, {10, 3}}) {
            float value;
            ASSERT_TRUE(curve.Evaluate(time, value));
            EXPECT_EQ(value, expected) << time << " of " << lastFrame;
        }
    }
}

TEST(AnimCurveTest, KeysCanBeEdited) {
    AnimCurve curve;
    const auto getValues = [&curve] {
        std::vector<float> values;
        for (uint32_t frame = 0; frame <= curve.GetLastFrame(); frame += 10) {
            Vector3 value;
            curve.Evaluate(float(frame), value);
            values.push_back(value.x);
        }
        return values;
    };
    for (uint32_t frame : {30, 10, 40, 0}) curve.AddKey(frame, Vector3(float(frame), 0, 0));
    EXPECT_THAT(getValues(), ElementsAre(0, 10, 20, 30, 40));
    EXPECT_TRUE(curve.SetKey(20, Vector3(5, 0, 0)));
    EXPECT_TRUE(curve.SetKey(10, Vector3(5, 0, 0)));
    EXPECT_FALSE(curve.SetKey(10, Quaternion()));
    EXPECT_TRUE(curve.Scale(2));
    curve.RemoveKeyAt(0);
    curve.RemoveKeyAt(4);
    EXPECT_EQ(curve.GetKeyCount(), 4u);
    EXPECT_THAT(getValues(), ElementsAre(10, 10, 10, 60, 80));

    for (uint32_t frame : {0, 15, 50, 60, 70}) curve.AddKey(frame, Vector3(10, 0, 0));
    const std::vector<float> values = getValues();
    curve.Optimize();
    EXPECT_EQ(curve.GetKeyCount(), 6u) << "0, 20, 30, 40, 50 and 70";
    EXPECT_EQ(getValues(), values);
}

TEST(AnimCurveTest, MakesRotationsContinuous) {
    AnimCurve curve;
    for (uint32_t i = 0; i < 20; ++i) {
        Quaternion rotation;
        rotation.SetAngles(0, float(i) * 0.7f, 0);
        // Both stand for the same rotation.
        if (i % 3 == 0) rotation = {-rotation.x, -rotation.y, -rotation.z, -rotation.w};
        curve.AddKey(i, rotation);
    }
    curve.MakeRotationsContinuous();
    for (uint32_t i = 0; i < 20; ++i) {
        Quaternion before, rotation;
        ASSERT_TRUE(curve.Evaluate(float(i), rotation) && curve.Evaluate(float(i) - 1, before));
        EXPECT_GT(rotation.Dot(before), 0.9f) << i;
        EXPECT_NEAR(std::abs(rotation.w), std::abs(std::cos(float(i) * 0.35f)), 1e-5f) << i;
    }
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
