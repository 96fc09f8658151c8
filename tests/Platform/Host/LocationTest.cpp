#include "Platform/Host/Host.h"
#include "tests/Support/LocationService.h"

namespace Corvane::Host {

TEST(LocationTest, AsksTheDesktopsService) {
    const Testing::SystemBus bus;
    EXPECT_FALSE(IsLocationSupported());
    EXPECT_FALSE(EnableLocationTracking(true));
    Location location;
    EXPECT_FALSE(GetLocation(location));

    const Testing::LocationService service;
    EXPECT_TRUE(IsLocationSupported());
    EXPECT_TRUE(EnableLocationTracking(true));
    for (int i = 0; i < 1000 && !GetLocation(location); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    ASSERT_TRUE(GetLocation(location));
    EXPECT_EQ(location.latitude, 48.5f);
    EXPECT_EQ(location.longitude, -2.25f);
    EXPECT_EQ(location.altitude, 0);
    EXPECT_EQ(location.heading, 90);
    EnableLocationTracking(false);
    EXPECT_FALSE(GetLocation(location));
    // Nobody may have ended it when the program ends.
    EXPECT_TRUE(EnableLocationTracking(true));
}

}  // namespace Corvane::Host
