#include "EngineCore/LowLevel/Video/VIDDevice.h"
#include "tests/Support/FakeCamera.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {
namespace {

struct VideoTest : Testing::ScriptTest {
    VideoTest() : ScriptTest(AIScriptAPI_Video) {}
    VIDDevice device;
};
SCRIPT_TESTS(VideoTest);

TEST_P(VideoTest, HasNoCameraButKeepsWhatIsWished) {
    Expect({
        {"video.getCaptureDeviceCount ( ), video.getCaptureDeviceNameAt ( 0 )", "0, ''"},
        {"video.startCaptureToPixelMap ( 'Missing' ), video.stopCapture ( )", "false"},
        {"video.getCaptureWidth ( ), video.getCaptureHeight ( )", "0, 0"},
        {"video.getCaptureHorizontalFlip ( )", "true"},
        {"video.setCaptureHorizontalFlip ( false )", ""},
        {"video.getCaptureHorizontalFlip ( )", "false"},
    });
    struct Row {
        const char* number;
        int side, rate;
    };
    for (const Row& row : {Row{"5000", 1024, 60}, {"-3", 0, 1}, {"0", 0, 1}, {"31.9", 31, 31}}) {
        for (const char* name : {"Width", "Height", "Rate"})
            Call("video.setCapture" + std::string(name) + " ( " + row.number + " )");
        EXPECT_EQ(device.wishes.width, row.side);
        EXPECT_EQ(device.wishes.height, row.side);
        EXPECT_EQ(device.wishes.rate, row.rate);
    }
    Call("video.setActiveCaptureDevice ( 258 )");
    EXPECT_EQ(device.wishes.device, 2);
    device.Reset();
    EXPECT_EQ(device.wishes.rate, 15);
}

TEST_P(VideoTest, TellsOfTheCamera) {
    Testing::FakeCamera camera(V4L2_PIX_FMT_YUYV, 64, 32);
    Expect({
        {"video.getCaptureDeviceCount ( ), video.getCaptureDeviceNameAt ( 0 )", "1, 'Test camera'"},
        {"video.getCaptureDeviceNameAt ( 1 )", "''"},
    });
    ASSERT_TRUE(device.CaptureToTextureAddRef());
    Expect({
        {"video.getCaptureWidth ( ), video.getCaptureHeight ( )", "64, 32"},
        {"video.setActiveCaptureDevice ( 1 )", ""},
        {"video.stopCapture ( )", ""},
    });
    EXPECT_EQ(device.wishes.device, 0);
    EXPECT_TRUE(camera.IsFilming());
}

}  // namespace
}  // namespace Corvane::EngineCore
