#include "EngineCore/LowLevel/Core/SharedLibrary.h"

#include <gtest/gtest.h>
#include <zlib.h>

namespace Corvane::EngineCore {
namespace {

TEST(SharedLibrary, FindsSymbolsOfAnOpenLibrary) {
    SharedLibrary library;
    EXPECT_FALSE(library.Open("/nowhere/library.so"));
    EXPECT_FALSE(library.Open(""));
    EXPECT_EQ(library.GetSymbol("malloc"), nullptr) << "nothing is open";

    ASSERT_TRUE(library.Open("libz.so.1"));
    EXPECT_EQ(library.GetSymbol("no such symbol"), nullptr);
    const auto getVersion = reinterpret_cast<const char* (*)()>(library.GetSymbol("zlibVersion"));
    ASSERT_NE(getVersion, nullptr);
    EXPECT_STREQ(getVersion(), zlibVersion());

    SharedLibrary moved(std::move(library));
    EXPECT_FALSE(library.IsOpen());
    EXPECT_TRUE(moved.IsOpen());
    moved.Close();
    EXPECT_FALSE(moved.IsOpen());
}

}  // namespace
}  // namespace Corvane::EngineCore
