#include "EngineCore/LowLevel/Graphics/GFXCurve.h"
#include "tests/Support/DeviceTest.h"

namespace Corvane::EngineCore {
namespace {

class GFXDevice_CurvesTest : public Testing::DeviceTest {
protected:
    static GFXCurve Create(Curve3::Type type, std::initializer_list<Vector3> points) {
        GFXCurve curve;
        curve.curve.SetType(type);
        for (const Vector3& point : points) curve.curve.AddPoint(point);
        return curve;
    }
};

TEST_F(GFXDevice_CurvesTest, EveryTypeReachesItsEnd) {
    // Half pixels, so that no line lies between two rows.
    Matrix44 projection;
    projection.CreateOrtho({0, 0}, {kWidth, kHeight}, -1, 1);
    device->SetProjMatrix(projection);
    device->SetViewMatrix(Matrix44());
    device->Clear(true, true, true, GFXColor(0x000000FF));
    ASSERT_TRUE(device->DrawCurveBegin());
    for (int type = 0; type < 4; ++type) {
        Matrix44 model;
        model.Translate({0, float(type) * 50, 0});
        device->SetModelMatrix(model);
        GFXCurve curve =
            Create(Curve3::Type(type), {{10, 10.5f, 0}, {100, 80, 0}, {200, -40, 0}, {310, 10.5f, 0}});
        curve.startColor = GFXColor(0xFF0000FF);
        curve.endColor = GFXColor(0x00FF00FF);
        device->DrawCurve(curve, false, 1);
    }
    device->DrawCurveEnd();
    for (int type = 0; type < 4; ++type) {
        const auto findColor = [&](int x) {
            for (uint32_t color : ReadPixels(x, type * 50, 1, 50).pixels)
                if (color >> 8) return color;
            return 0u;
        };
        EXPECT_GT(findColor(11) >> 24, 240u) << type;
        EXPECT_GT(findColor(307) >> 16 & 0xFF, 240u) << type;
    }
}

TEST_F(GFXDevice_CurvesTest, OpacityCountsForTheWholeCurve) {
    device->SetProjMatrix(Matrix44());
    device->SetViewMatrix(Matrix44());
    device->SetModelMatrix(Matrix44());
    const float y = 0.5f / kHeight;
    const struct {
        uint8_t startAlpha, endAlpha;
        bool additive;
        float opacity;
        uint32_t start, end;
    } rows[] = {{255, 255, false, 1, 0xFF, 0xFF},    {255, 0, false, 1, 0xFF, 0x40},
                {255, 255, false, 0.5f, 0xA0, 0xA0}, {255, 255, true, 0.5f, 0xC0, 0xC0},
                {0, 0, false, 1, 0x40, 0x40},        {255, 255, false, 0, 0x40, 0x40}};
    for (const auto& row : rows) {
        device->Clear(true, true, true, GFXColor(0x404040FF));
        ASSERT_TRUE(device->DrawCurveBegin());
        GFXCurve curve = Create(Curve3::kPolyLine, {{-1, y, 0}, {1, y, 0}});
        curve.startColor = GFXColor(0xFFFFFF00u | row.startAlpha);
        curve.endColor = GFXColor(0xFFFFFF00u | row.endAlpha);
        device->DrawCurve(curve, row.additive, row.opacity);
        device->DrawCurve(Create(Curve3::kBezier, {{-1, -1, 0}}), false, 1);
        device->DrawCurveEnd();
        EXPECT_TRUE(IsColor(ReadPixels(0, kHeight / 2, 1, 1), row.start * 0x01010100 | 0xFF, 3))
            << int(row.endAlpha);
        EXPECT_TRUE(IsColor(ReadPixels(kWidth - 2, kHeight / 2, 1, 1), row.end * 0x01010100 | 0xFF, 3))
            << row.opacity;
    }
}

}  // namespace
}  // namespace Corvane::EngineCore
