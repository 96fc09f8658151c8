#include "EngineCore/HighLevel/HUD/HUDCursor.h"

#include <gtest/gtest.h>

#include "tests/Support/AITest.h"

namespace Corvane::EngineCore {

namespace {

using HUDCursorTest = Testing::AITest;

}  // namespace

TEST_F(HUDCursorTest, TellsNothing) {
    m_folder.Write("Resources/Cursors/Arrow.cur", "something");
    ResourceFactory* factory = Resource::GetFactory();
    EXPECT_FALSE(factory->Get<Resource>(Resource::kCursor, "Arrow"));
    const auto cursor = Ref<Resource>::Adopt(factory->CreatePersistantResource(Resource::kCursor, "Arrow"));
    EXPECT_TRUE(cursor->Save());
    EXPECT_EQ(m_folder.Read("Resources/Cursors/Arrow.cur"), "");
}

}  // namespace Corvane::EngineCore
