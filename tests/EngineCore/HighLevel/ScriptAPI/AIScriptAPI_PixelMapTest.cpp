#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Graphics/GFXPixelMap.h"
#include "tests/Support/GLTest.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

struct Screen : Testing::GLTest {
    using GLTest::GetWindow;
};

/// A map of 8 * 4 pixels, "Pixels".
class AIScriptAPI_PixelMapTest : public Testing::ScriptTest {
protected:
    AIScriptAPI_PixelMapTest() : ScriptTest(AIScriptAPI_PixelMap) {}

    void SetUp() override {
        if (!Screen::GetWindow()) GTEST_SKIP() << "There is no OpenGL ES 2.0 here.";
        ASSERT_TRUE(GFXDevice::GetInstance()->Init({0, 0, 64, 64, false, Screen::GetWindow()}));
        m_map = Ref<GFXPixelMap>::Adopt(static_cast<GFXPixelMap*>(
            Resource::GetFactory()->CreatePersistantResource(Resource::kPixelMap, "Pixels")));
        ASSERT_TRUE(m_map->Resize(8, 4));
        Name("map", m_map.Get());
    }

    Testing::LogCapture m_log;
    Ref<GFXPixelMap> m_map;
};
SCRIPT_TESTS(AIScriptAPI_PixelMapTest);

TEST_P(AIScriptAPI_PixelMapTest, PixelsChangeUnderALock) {
    Expect({
        {"pixelmap.getResourceHandle ( 'Pixels' ), pixelmap.getResourceHandle ( 'None' )", "map, nil"},
        {"pixelmap.getWidth ( map ), pixelmap.getHeight ( map )", "8, 4"},
        {"pixelmap.setPixel ( map, 0, 0, 1, 2, 3, 4 )", ""},
        {"pixelmap.getPixel ( map, 0, 0 )", "0, 0, 0, 0"},
        {"pixelmap.lock ( map )", "true"},
        // Coordinates keep 16 bits, channels 8; below 0 there is nothing.
        {"pixelmap.setPixel ( map, -5, 65538, 256, 300, -1, 255 )", ""},
        {"pixelmap.getPixel ( map, 0, 2 )", "0, 44, 0, 255"},
        {"pixelmap.setPixel ( map, 8, 0, 1, 1, 1, 1 )", ""},
        {"pixelmap.getPixel ( map, 8, 0 )", "nil, nil, nil, nil"},
        {"pixelmap.getPixel ( map, 0, 4 )", "nil, nil, nil, nil"},
        {"pixelmap.unlock ( map )", ""},
        {"pixelmap.setPixel ( map, 0, 2, 1, 1, 1, 1 )", ""},
        {"pixelmap.getPixel ( map, 0, 2 )", "0, 44, 0, 255"},
    });
}

TEST_P(AIScriptAPI_PixelMapTest, PensAndBrushesDraw) {
    Expect({
        {"pixelmap.lock ( map )", "true"},
        {"pixelmap.setBlendMode ( map, pixelmap.kBlendModeReplace )", ""},
        {"pixelmap.setPenColor ( map, 10, 20, 30, 40 )", ""},
        {"pixelmap.drawPoint ( map, 10000, 10000 )", ""},
        {"pixelmap.getPixel ( map, 7, 3 )", "10, 20, 30, 40"},
        {"pixelmap.drawLine ( map, 0, 0, 3, 0 )", ""},
        {"pixelmap.getPixel ( map, 3, 0 )", "10, 20, 30, 40"},
        {"pixelmap.getPixel ( map, 4, 0 )", "0, 0, 0, 0"},

        {"pixelmap.createBrushFromRectangle ( map, 'b', 5, 2, 2, 0 )", "true"},
        {"pixelmap.createBrushFromRectangle ( map, '', 5, 2, 2, 0 )", "false"},
        {"pixelmap.createBrushFromTexture ( map, 'c', '' )", "false"},
        {"pixelmap.createBrushFromTexture ( map, 'c', 'None' )", "false"},
        {"pixelmap.getBrushCount ( map )", "1"},
        {"pixelmap.getBrushWidth ( map, 'b' ), pixelmap.getBrushHeight ( map, 'b' )", "4, 3"},
        {"pixelmap.setBrushOrigin ( map, 'b', 100, 1 )", ""},
        {"pixelmap.getBrushOrigin ( map, 'b' )", "3, 1"},
        {"pixelmap.setBrushOrigin ( map, 'b', 0, 0 )", ""},

        {"pixelmap.setPenMode ( map, pixelmap.kPenModeNone )", ""},
        {"pixelmap.setFillMode ( map, pixelmap.kFillModeBrush )", ""},
        {"pixelmap.setFillBrush ( map, 'b' )", ""},
        {"pixelmap.setFillColor ( map, 255, 255, 255, 255 )", ""},
        {"pixelmap.drawRectangle ( map, 4, 0, 7, 2 )", ""},
        {"pixelmap.getPixel ( map, 5, 0 )", "10, 20, 30, 40"},
        {"pixelmap.getPixel ( map, 6, 0 )", "0, 0, 0, 0"},
        {"pixelmap.setPenMode ( map, pixelmap.kPenModeBrush )", ""},
        {"pixelmap.setPenColor ( map, 255, 255, 255, 255 )", ""},
        {"pixelmap.setPenBrush ( map, 'b' )", ""},
        {"pixelmap.drawPoint ( map, 0, 2 )", ""},
        {"pixelmap.getPixel ( map, 1, 2 )", "10, 20, 30, 40"},

        {"pixelmap.destroyBrush ( map, 'b' )", ""},
        {"pixelmap.getBrushWidth ( map, 'b' ), pixelmap.getBrushOrigin ( map, 'b' )", "nil, nil, nil"},
        {"pixelmap.drawPoint ( map, 4, 3 )", ""},
        {"pixelmap.getPixel ( map, 4, 3 )", "0, 0, 0, 0"},
        {"pixelmap.saveToTexture ( map, 'Saved.png' )", "false"},
    });
}

TEST_P(AIScriptAPI_PixelMapTest, WithoutAMap) {
    m_map = nullptr;
    Expect({
        {"pixelmap.getWidth ( map ), pixelmap.getHeight ( nil )", "nil, nil"},
        {"pixelmap.lock ( map ), pixelmap.getBrushCount ( map )", "false, 0"},
        {"pixelmap.getPixel ( map, 0, 0 )", "nil, nil, nil, nil"},
        {"pixelmap.drawPoint ( map, 0, 0 )", ""},
        {"pixelmap.saveToTexture ( map, 'x' )", "false"},
    });
}

TEST_P(AIScriptAPI_PixelMapTest, PluginsWorkOnThePixelsThemselves) {
    VRNX::AIEngineFunctions natives;
    AIScriptAPI_PixelMap.RegisterNatives(&natives);
    const VRNX::NativeFunction getPixels = natives.GetCallback(0x7E5B591F);
    const VRNX::NativeFunction setPixels =
        natives.GetCallback(VRNX::GetFunctionIdentifier("pixelmap", "setPixels"));
    ASSERT_TRUE(getPixels && setPixels);

    VRNX::AIVariable arguments[2], pixels;
    EXPECT_EQ(getPixels(1, arguments, &pixels), 0);
    arguments[0].type = VRNX::AIVariable::kHandle;
    arguments[0].handle = Handle::Create(Handle::kPixelMap, m_map.Get());
    ASSERT_EQ(getPixels(1, arguments, &pixels), 1);
    EXPECT_EQ(pixels.pointer, m_map->GetPixels().GetData());

    const std::vector<GFXPixelMap::Pixel> image(8 * 4, GFXColor(0x01020304));
    arguments[1].type = VRNX::AIVariable::kHandle;
    arguments[1].pointer = const_cast<GFXPixelMap::Pixel*>(image.data());
    EXPECT_EQ(setPixels(2, arguments, nullptr), 0);
    Expect({{"pixelmap.getPixel ( map, 7, 3 )", "0, 0, 0, 0"}, {"pixelmap.lock ( map )", "true"}});
    EXPECT_EQ(setPixels(2, arguments, nullptr), 0);
    Expect({{"pixelmap.getPixel ( map, 7, 3 )", "1, 2, 3, 4"}});
    // Nothing stands out there.
    const VRNX::NativeFunction applyLaplace =
        natives.GetCallback(VRNX::GetFunctionIdentifier("pixelmap", "applyLaplace"));
    ASSERT_TRUE(applyLaplace);
    EXPECT_EQ(applyLaplace(1, arguments, nullptr), 0);
    Expect({{"pixelmap.getPixel ( map, 4, 2 )", "0, 0, 0, 0"}});
    arguments[1] = VRNX::AIVariable::Number(5);
    EXPECT_EQ(setPixels(2, arguments, nullptr), 0);
}

}  // namespace

}  // namespace Corvane::EngineCore
