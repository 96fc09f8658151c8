#include "EngineCore/HighLevel/Services/LocationManager.h"

#include "tests/Support/AITest.h"
#include "tests/Support/LocationService.h"

namespace Corvane::EngineCore {

using LocationManagerTest = Testing::AITest;

TEST_F(LocationManagerTest, EveryGameAsksForItself) {
    const Testing::SystemBus bus;
    const Testing::LocationService service;
    LocationManager& location = *EngineServices::GetInstance()->GetLocationManager();
    EXPECT_TRUE(location.EnableLocation(true));
    for (int i = 0; i < 1000 && location.GetLatitude() == 0; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        location.Update();
    }
    EXPECT_EQ(location.GetLatitude(), 48.5f);
    m_game->Reset();
    EXPECT_FALSE(location.IsLocationEnabled());
    EXPECT_EQ(location.GetLatitude(), 0);
}

}  // namespace Corvane::EngineCore
