#include "EngineCore/LowLevel/Core/SystemUtils.h"

#include <gtest/gtest.h>

#include <ctime>

#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "Platform/Host/Host.h"

namespace Corvane::EngineCore {
namespace {

TEST(SystemUtils, LanguagesHaveTheirScriptNumbers) {
    const struct {
        const char* code;
        int language;
    } cases[] = {
        {"en", 10},    {"en_gb", 10}, {"de_de", 13}, {"zh-cn", 6}, {"ur", 33}, {"sq_al", 1},
        {"nb_no", 21}, {"fil_ph", 0}, {"csb_pl", 0}, {"eo", 0},    {"e", 0},   {"", 0},
    };
    for (const auto& c : cases) EXPECT_EQ(SystemUtils::GetLanguage(c.code), c.language) << c.code;
}

TEST(SystemUtils, KnowsTheMachine) {
    uint32_t major = 0, minor = 0, bugfix = 0;
    EXPECT_TRUE(SystemUtils::GetVersion(major, minor, bugfix));
    EXPECT_GT(major, 0u);
    EXPECT_STREQ(SystemUtils::GetVersionString().GetText(), Host::GetSystemName().c_str());
    EXPECT_STREQ(SystemUtils::GetDeviceName().GetText(), Host::GetDeviceName().c_str());

    // The device's own identifier stays with the user.
    const String& identifier = SystemUtils::GetDeviceUniqueIdentifier();
    EXPECT_EQ(identifier.GetLength(), Host::GetUniqueIdentifier().empty() ? 0u : 32u);
    EXPECT_TRUE(identifier.IsEmpty() || !(identifier == Host::GetUniqueIdentifier().c_str()));

    String path;
    EXPECT_TRUE(SystemUtils::GetTemporaryDirectory(path));
    EXPECT_TRUE(FileUtils::DirectoryExists(path));
    EXPECT_FALSE(SystemUtils::GetCurrentUserPicturesDirectory(path));
    EXPECT_TRUE(path.IsEmpty());
}

TEST(SystemUtils, TellsTheLocalTime) {
    SystemUtils::LocalTime time;
    ASSERT_TRUE(SystemUtils::GetLocalTime(time));
    std::tm parts = {};
    parts.tm_year = time.year;
    parts.tm_mon = time.month;
    parts.tm_mday = time.day;
    parts.tm_hour = time.hour;
    parts.tm_min = time.minute;
    parts.tm_sec = time.second;
    parts.tm_isdst = -1;
    EXPECT_NEAR(double(std::mktime(&parts)), double(SystemUtils::GetTimestamp()), 2);
    EXPECT_EQ(parts.tm_wday, time.dayOfWeek);
    EXPECT_EQ(time.millisecond, 0);
}

}  // namespace
}  // namespace Corvane::EngineCore
