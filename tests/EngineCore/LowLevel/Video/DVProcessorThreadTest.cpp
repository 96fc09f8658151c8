#include "EngineCore/LowLevel/Video/DVProcessorThread.h"

#include <gtest/gtest.h>

#include <chrono>

#include "EngineCore/LowLevel/Video/VIDDevice.h"
#include "tests/Support/FakeCamera.h"

namespace Corvane::EngineCore {
namespace {

/// Finds the width of the picture.
class Ruler final : public DVProcessorThread {
public:
    ~Ruler() override { Stop(); }

protected:
    void RunOneFrame(uint16_t width, uint16_t, const uint8_t*, Zones& zones) override {
        for (Zone& zone : zones.GetValues()) {
            for (std::optional<Tracker>& tracker : zone.trackers) {
                if (!tracker) continue;
                tracker->isReady = tracker->isStarted;
                tracker->value = float(width);
            }
        }
    }
};

TEST(DVProcessorThreadTest, FindsValuesInZones) {
    VIDDevice device;
    const Testing::FakeCamera camera(V4L2_PIX_FMT_YUYV, 64, 32);
    ASSERT_TRUE(device.CaptureStart());
    Ruler ruler;
    EXPECT_TRUE(ruler.AddZone("Door", {1, 2}, {3, 4}));
    EXPECT_FALSE(ruler.AddZone("Door", {}, {}));
    for (const uint8_t type : {0, 6}) EXPECT_FALSE(ruler.AddZoneTracker("Door", type));
    for (const uint8_t type : {2, 5}) {
        EXPECT_TRUE(ruler.AddZoneTracker("Door", type));
        EXPECT_TRUE(ruler.StartZoneTracker("Door", type));
    }
    EXPECT_FALSE(ruler.StartZoneTracker("Door", 1));
    EXPECT_FALSE(ruler.StartZoneTracker("Window", 2));

    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    while (!ruler.IsZoneTrackerReady("Door", 2) && std::chrono::steady_clock::now() < end) Thread::Sleep(1);
    float width = 0;
    EXPECT_TRUE(ruler.GetZoneTrackerValue("Door", 2, width));
    EXPECT_EQ(width, 64);
    Vector3 place;
    EXPECT_FALSE(ruler.GetZoneTrackerValue("Door", 2, place));
    EXPECT_FALSE(ruler.GetZoneTrackerValue("Door", 1, width));

    EXPECT_TRUE(ruler.RemoveZoneTracker("Door", 2));
    EXPECT_FALSE(ruler.IsZoneTrackerReady("Door", 2));
    EXPECT_TRUE(ruler.RemoveZone("Door"));
    EXPECT_FALSE(ruler.IsZoneTrackerReady("Door", 5));
}

}  // namespace
}  // namespace Corvane::EngineCore
