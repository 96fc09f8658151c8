#include "EngineCore/LowLevel/Core/ScriptTarget.h"

#include <gtest/gtest.h>

#include <memory>

namespace Corvane::EngineCore {

namespace {

struct Thing : ScriptTarget {};

class ScriptTargetTest : public testing::Test {
protected:
    ~ScriptTargetTest() override { Handle::RemoveAll(true); }

    static const ScriptTarget* Find(uint32_t handle) {
        const Handle* found = Handle::Get(handle);
        return found ? found->target : nullptr;
    }
};

TEST_F(ScriptTargetTest, AllHandlesOfAnObjectEndWithIt) {
    auto first = std::make_unique<Thing>();
    Thing second;
    const uint32_t handles[] = {
        Handle::Create(Handle::kMesh, first.get()), Handle::Create(Handle::kMesh, &second),
        Handle::Create(Handle::kMesh, first.get()), Handle::Create(Handle::kServer, 7u)};
    // A copy is another object.
    { Thing copy(*first); }
    second = *first;
    EXPECT_EQ(Find(handles[0]), first.get());
    EXPECT_EQ(Find(handles[2]), first.get());

    first.reset();
    EXPECT_EQ(Handle::Get(handles[0]), nullptr);
    EXPECT_EQ(Handle::Get(handles[2]), nullptr);
    EXPECT_EQ(Find(handles[1]), &second);
    EXPECT_EQ(Handle::Get(handles[3])->identifier, 7u);
    EXPECT_EQ(Handle::Get(0), nullptr);
    EXPECT_EQ(Handle::Get(5), nullptr);
}

TEST_F(ScriptTargetTest, HandlesOfEarlierCallsAreForgotten) {
    Thing other;
    {
        Thing thing;
        Handle::Create(Handle::kMesh, &other);
        Handle::Create(Handle::kMesh, &thing);
        Handle::RemoveAll();
        // The numbers begin anew, and name other objects.
        Handle::Create(Handle::kMesh, &thing);
        Handle::Create(Handle::kMesh, &other);
        Handle::Create(Handle::kMesh, &other);
    }
    EXPECT_EQ(Handle::Get(1), nullptr);
    EXPECT_EQ(Find(2), &other);
    other.InvalidateHandles();
    EXPECT_EQ(Handle::Get(2), nullptr);
    EXPECT_EQ(Handle::Get(3), nullptr);
    EXPECT_NE(Find(Handle::Create(Handle::kMesh, &other)), nullptr);
}

}  // namespace

}  // namespace Corvane::EngineCore
