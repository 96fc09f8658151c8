#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

struct AIScriptAPI_MathTest : Testing::ScriptTest {
    AIScriptAPI_MathTest() : ScriptTest(AIScriptAPI_Math) {}
};
SCRIPT_TESTS(AIScriptAPI_MathTest);

TEST_P(AIScriptAPI_MathTest, Numbers) {
    Expect({
        {"math.clamp ( 5, 10, 0 ), math.clamp ( 15, 10, 0 ), math.clamp ( nil, 0, 1 )", "10, 0, 0"},
        {"math.clamp ( 0/0, 2, 3 ), math.clamp ( 2.5, 2, 3 )", "2, 2.5"},
        {"math.interpolate ( 0, 10, 2 ), math.interpolate ( 10, 20, 0.5 )", "10, 15"},
        {"math.sin ( 90 ), math.cos ( 180 ), math.tan ( 45 )", "1, -1, 1"},
        {"math.asin ( 1 ), math.acos ( 0 ), math.atan ( 1 ), math.atan2 ( 1, 0 )", "90, 90, 45, 90"},
        {"math.acos ( 2 ) ~= math.acos ( 2 )", "true"},
        {"math.acos ( 1.0000002 ), math.acos ( -1.0000002 ), math.asin ( 1.0000002 )", "0, 180, 90"},
        {"math.min ( 1, 2 ), math.max ( 1, 2 ), math.sqrt ( 9 ), math.pow ( 2, 10 )", "1, 2, 3, 1024"},
        {"math.floor ( -1.5 ), math.ceil ( -1.5 ), math.abs ( -1.5 )", "-2, -1, 1.5"},
        {"math.trunc ( -1.57, 0 ), math.trunc ( 1.57, -3 ), math.trunc ( -1.57, 1 )", "-1, 1, -1.5"},
        {"math.roundToNearestInteger ( 2.5 ), math.roundToNearestInteger ( 2.51 )", "2, 3"},
        {"math.roundToNearestInteger ( -2.5 )", "-3"},
        {"math.mod ( 7, 0 ), math.mod ( -7, 3 )", "0, -1"},
        {"math.log ( -1 ) == math.log ( 0 ), math.log ( 0 ) < -1e30, math.log10 ( 1000 )", "true, true, 3"},
        {"math.kPi, math.kInfinity, math.kEpsilon", "3.14159, 3.40282e+38, 1e-06"},
    });
    const struct {
        const char* number;
        const char* power;
    } powers[] = {{"0", "2"}, {"1", "1"},       {"3", "2"},  {"5", "4"},   {"6", "4"},
                  {"7", "8"}, {"1000", "1024"}, {"-5", "2"}, {"2.9", "2"}, {"5e9", "4.29497e+09"}};
    for (const auto& c : powers) {
        EXPECT_EQ(Call(std::string("math.roundToNearestPowerOfTwo ( ") + c.number + " )"), c.power)
            << c.number;
    }
}

TEST_P(AIScriptAPI_MathTest, RandomNumbersRepeatAfterTheirSeed) {
    Expect({{"math.resetRandomSeed ( 5 )", ""}});
    const std::string first = Call("math.random ( 10, 0 ), math.random ( 5, 5 ), math.random ( 0, 1 )");
    Expect({
        {"math.resetRandomSeed ( 5 )", ""},
        // Draws nothing, and has a generator of its own.
        {"math.random ( 5, 5.0000005 ), math.gaussianRandom ( 3, 0 )", "5, 3"},
        {"math.random ( 10, 0 ), math.random ( 5, 5 ), math.random ( 0, 1 )", first},
    });
}

TEST_P(AIScriptAPI_MathTest, Curves) {
    Expect({
        {"math.evaluateBezier ( 1, 2, 3, 4, -1 ), math.evaluateBezier ( 1, 2, 3, 4, 5 )", "1, 4"},
        {"math.evaluateCatmullRom ( 1, 2, 3, 4, 0 ), math.evaluateCatmullRom ( 1, 2, 3, 4, 0.5 )", "2, 2.5"},
        {"math.evaluateBSpline ( 1, 2, 3, 4, 0 ), math.evaluateBSpline ( 12, 12, 12, 12, 1 )", "1, 12"},
    });
}

TEST_P(AIScriptAPI_MathTest, Vectors) {
    Expect({
        {"math.vectorAdd ( 1, 2, 3, 4, 5, 6 )", "5, 7, 9"},
        {"math.vectorSubtract ( 1, 2, 3, 4, 5, 7 )", "-3, -3, -4"},
        {"math.vectorDotProduct ( 1, 2, 3, 4, 5, 6 )", "32"},
        {"math.vectorCrossProduct ( 1, 0, 0, 0, 1, 0 )", "0, 0, 1"},
        {"math.vectorNormalize ( 0, 3, 4 )", "0, 0.6, 0.8"},
        {"math.vectorNormalize ( 0, 0, 0 )", "0, 0, 0"},
        {"math.vectorLength ( 2, 3, 6 )", "7"},
        {"math.vectorScale ( 1, 2, 3, 2 )", "2, 4, 6"},
        {"math.vectorInterpolate ( 0, 0, 0, 1, 2, 3, 2 )", "2, 4, 6"},
        {"math.vectorReflect ( 1, -1, 0, 0, 1, 0 )", "1, 1, 0"},
        {"math.vectorSetLength ( 0, 3, 4, 10 )", "0, 6, 8"},
        {"math.vectorSetLength ( 0, 0, 0, 5 )", "0, 0, 0"},
    });
}

TEST_P(AIScriptAPI_MathTest, RaysMeetShapes) {
    Expect({
        {"math.computeRayPlaneIntersection ( 1, 5, 1, 0, -1, 0, 10, 0, 2, 0, -2 )", "1, 1, 1"},
        {"math.computeRayPlaneIntersection ( 1, 5, 1, 0, -1, 0, 3, 0, 2, 0, -2 )", "nil, nil, nil"},
        {"math.computeRayPlaneIntersection ( 1, 5, 1, 1, 0, 0, 3, 0, 2, 0, -2 )", "nil, nil, nil"},
        {"math.computeRaySphereIntersection ( 0, 0, 0, 2, 0, 0, 5, 10, 0, 0, 2 )", "8, 0, 0"},
        {"math.computeRaySphereIntersection ( 9, 0, 0, 2, 0, 0, 5, 10, 0, 0, 2 )", "9, 0, 0"},
        {"math.computeRaySphereIntersection ( 0, 0, 0, -2, 0, 0, 5, 10, 0, 0, 2 )", "nil, nil, nil"},
        {"math.computeRayAABoxIntersection ( 0, 0, 0, 0, 0, 1, 5, -1, -1, 2, 1, 1, 3 )", "0, 0, 2"},
        {"math.computeRayAABoxIntersection ( 0, 0, 0, 0, 0, 1, 1, -1, -1, 2, 1, 1, 3 )", "nil, nil, nil"},
        {"math.computeRayPlaneIntersection ( 1, 5, 1, 0, -1, 0, math.kInfinity, 0, 2, 0, -2 )", "1, 1, 1"},
        {"math.computeRaySphereIntersection ( 0, 0, 0, 2, 0, 0, math.kInfinity, 10, 0, 0, 2 )", "8, 0, 0"},
        {"math.computeRayAABoxIntersection ( 0, 0, 0, 0, 0, 1, math.kInfinity, -1, -1, 2, 1, 1, 3 )",
         "0, 0, 2"},
    });
}

}  // namespace

}  // namespace Corvane::EngineCore
