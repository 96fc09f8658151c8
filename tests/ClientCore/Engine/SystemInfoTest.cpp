#include "ClientCore/Engine/SystemInfo.h"

#include <gtest/gtest.h>

namespace Corvane::ClientCore {

TEST(SystemInfoTest, NamesFilesByTheHalvesOfTheirNames) {
    EXPECT_EQ(SystemInfo::ComputeKeyFileName(""), "00000000000000001");
    EXPECT_EQ(SystemInfo::ComputeKeyFileName("a"), "e8b7be43000000001");
    EXPECT_EQ(SystemInfo::ComputeKeyFileName("ab"), "e8b7be4371beeff91");
    EXPECT_EQ(SystemInfo::ComputeKeyFileName("aaa"), "e8b7be43078a19d71");
}

}  // namespace Corvane::ClientCore
